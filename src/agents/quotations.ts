// No quotation in a reply acts: nothing in a comment, a blockquote, a table row or «…» is a directive, as nothing in
// fenced code is. Only, an agent may have put one of its own there by mistake, so that its payload could be a secret.
import { type Span, stretchesOutsideCode } from '../base/fences.ts';
import { MARK } from './directives.ts';

const BEGINNING = '@@ZUV:';
/** Finds the signs of quotations: without any of these a reply quotes nothing. */
const SIGNS = /[|>«]|<!--/;
const QUOTED_LINE = /(?<![^\n])[ \t]*(?:(?:[-*+]|\d+[.)])[ \t]+)*(?:>[ \t]*)+/g;
const DELIMITER_ROW = /^[ \t]*\|?[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)+\|?\s*$/;
const LINE_END = /\n/g;
const EMPTY_LINE = /\n[ \t\r]*(?=\n)/g;
/** Finds what encloses a quotation. What a directive or a code span holds neither begins nor ends one. */
const ENCLOSING = /@@ZUV:(?:[^\n@]*(?:@(?!@)[^\n@]*)*(?=@@))?|(`{1,3})(?:(?!@@ZUV:|\1)[^\n])*\1|<!--|[«»]/g;
/** Finds a quotation in »…«, as German is printed. */
const INWARD = /(?<![\p{L}\p{N}])»(?=\S)[^«»\n]*(?<=\S)«/uy;

/** The text with dots for code, and every other character where it was. */
function withoutCode(text: string): string {
  const pieces: string[] = [];
  let from = 0;
  for (const { start, end } of stretchesOutsideCode(text)) {
    // An empty line in it ends no paragraph.
    const hidden = text.slice(from, start).replace(/[^\n]+|\n(?=\n)/g, ({ length }) => '.'.repeat(length));
    pieces.push(hidden, text.slice(start, end));
    from = end;
  }
  return pieces.join('');
}

/**
 * The rows of tables, also of those whose rows begin without a "|". A directive may stand right below one, and hold
 * such signs itself.
 */
function tableRows(text: string): Span[] {
  const lines = text.split('\n');
  const rows: Span[] = [];
  let start = 0;
  let isTable = false;
  lines.forEach((line, at) => {
    const isHead = DELIMITER_ROW.test(lines[at + 1] ?? '');
    isTable = line.trim() !== '' && (isTable || isHead);
    const cells = isTable ? line.replace(/@@ZUV:[^@]*(?:@(?!@)[^@]*)*/g, '') : line.trimStart().slice(0, 1);
    if (cells.includes('|')) rows.push({ start, end: start + line.length });
    start += line.length + 1;
  });
  return rows;
}

/**
 * The stretches in comments and in «…». A comment that never ends does so with its paragraph, and «… with its line: the
 * reply's own directives follow there.
 */
function enclosed(text: string): Span[] {
  const spans: Span[] = [];
  const open: number[] = [];
  const lastEnd = text.lastIndexOf('-->');
  const signs = new RegExp(ENCLOSING);

  /** The end of the line or the paragraph. */
  function endBy(pattern: RegExp, from: number): number {
    pattern.lastIndex = from;
    return pattern.exec(text)?.index ?? text.length;
  }

  for (let sign = signs.exec(text); sign; sign = signs.exec(text)) {
    const { 0: written, index: start } = sign;
    if (written === '«') open.push(start);
    else if (written === '»') {
      const from = open.pop();
      INWARD.lastIndex = start;
      if (from !== undefined) spans.push({ start: from, end: start });
      else if (INWARD.test(text)) {
        signs.lastIndex = INWARD.lastIndex;
        spans.push({ start, end: INWARD.lastIndex });
      }
    } else if (written === '<!--') {
      const end = start < lastEnd ? text.indexOf('-->', start) : endBy(EMPTY_LINE, start);
      spans.push({ start, end });
      signs.lastIndex = end;
    }
  }
  let end = 0;
  for (const start of open) {
    if (start >= end) end = endBy(LINE_END, start);
    spans.push({ start, end });
  }
  return spans;
}

/** Tells which places lie in one of the spans. To be asked in the order of the text. */
function within(spans: Span[]): (at: number) => boolean {
  const sorted = spans.sort((one, other) => one.start - other.start);
  let next = 0;
  let end = 0;
  return (at) => {
    for (let span = sorted[next]; span && span.start <= at; span = sorted[++next]) end = Math.max(end, span.end);
    return at < end;
  };
}

/** A directive's name: what a reader of the chat needs of it. */
const nameOf = (mark: string) => mark.replace(/^@@ZUV:(\w*)(:?).*$/s, (_mark, name, colon) => name + (colon && ':…'));

/** The reply with the mere name of each directive that it quotes. Code stays as it is. */
export function withoutQuotedDirectives(reply: string): string {
  if (!reply.includes(BEGINNING) || !SIGNS.test(reply)) return reply;
  const quotes: Span[] = [];
  const code = withoutCode(reply);
  const text = code.replace(QUOTED_LINE, (prefix, start: number) => {
    const end = code.indexOf('\n', start);
    quotes.push({ start, end: end < 0 ? code.length : end });
    return ' '.repeat(prefix.length);
  });
  const isQuoted = within([...quotes, ...tableRows(text), ...enclosed(text)]);
  let lines: string | undefined;
  let rest = '';
  let from = 0;
  for (let at = text.indexOf(BEGINNING); at >= 0; at = text.indexOf(BEGINNING, Math.max(from, at + 1))) {
    if (!isQuoted(at)) continue;
    // A directive that never closes ends there at the latest, as it does with a line. Two such signs are no empty line: a
    // closed one may hold them.
    lines ??= text.replace(/(?<![»|][ \t]*)[»|]|-->/g, (sign) => '\n'.repeat(sign.length));
    MARK.lastIndex = at;
    const [mark = BEGINNING] = MARK.exec(lines) ?? [];
    rest += reply.slice(from, at) + nameOf(mark);
    from = at + mark.length;
  }
  return rest + reply.slice(from);
}
