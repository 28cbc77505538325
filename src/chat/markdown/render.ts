// Markdown by lines: paragraphs, lists, headings, quotations and code.
import { escapeHtml } from '../../ui/escape.ts';
import { cutFences } from './fences.ts';
import { inlineHtml } from './inline.ts';
import { indentOf, openLists } from './lists.ts';
import { tableHtml, tableLength } from './tables.ts';

const DRAWN = /[\u2500-\u259f]|^\s*(?:\|[\s|-]|\+[-=+]|[`\\]--)/;
const GAP = /[^\s.:!?](?: {2,}|\t)\S/;

/** What any line with columns holds. */
const HINT = /[\u2500-\u259f|\t]| {2}|[+`\\]-/;

interface Part {
  columns: boolean;
  rows: string[];
}

const blanksBefore = (line: string) => line.length - line.trimStart().length;

/**
 * Splits lines that follow each other. Those that belong under each other, as in tables, folder trees, drawings and
 * listings, get an element that does not wrap them.
 */
function partsOf(lines: string[]): Part[] {
  const parts: Part[] = [];
  function add(columns: boolean, row: string): void {
    const last = parts.at(-1);
    if (last?.columns === columns) last.rows.push(row);
    else parts.push({ columns, rows: [row] });
  }
  const mayHoldColumns = lines.some((line) => HINT.test(line));
  let isListing = false;
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at] ?? '';
    const length = mayHoldColumns ? tableLength(lines, at) : 0;
    // One gap may be a slip of the pen. Two under each other are columns, and what follows them is more of the same.
    isListing ||= mayHoldColumns && GAP.test(line) && GAP.test(lines[at + 1] ?? '');
    if (length > 0) {
      for (const row of tableHtml(lines.slice(at, at + length))) add(true, row);
      at += length - 1;
    } else {
      add(isListing || (mayHoldColumns && DRAWN.test(line)), inlineHtml(line));
    }
  }
  return parts;
}

/** Takes away the indentation that an item's further lines have in common. */
function withoutMargin(lines: string[], first: number): string[] {
  const margin = lines
    .slice(first)
    .reduce((least, line) => Math.min(least, blanksBefore(line)), Number.POSITIVE_INFINITY);
  return lines.map((line, at) => (at < first ? line : line.slice(margin)));
}

/** The markup of lines at top level, of a list item's further text, or of its first lines, which need no paragraph. */
function paragraphHtml(lines: string[], place: 'top' | 'inner' | 'item'): string {
  const flush = place === 'top' ? lines : withoutMargin(lines, place === 'item' ? 1 : 0);
  return partsOf(flush)
    .map(({ columns, rows }, at) => {
      const text = rows.join('<br>');
      if (place === 'item' && at === 0 && !columns) return text;
      const joined = at > 0 ? 'joined' : '';
      if (columns) return `<pre class="${`columns ${joined}`.trim()}">${text}</pre>`;
      return joined ? `<p class="${joined}">${text}</p>` : `<p>${text}</p>`;
    })
    .join('');
}

const HEADING = /^(#{1,6})\s+/;
const ITEM = /^\s*(?:[-*+]|(\d{1,4})\.)\s+/;
const QUOTE = /^\s*>\s?/;
const RULE = /^\s*(?:---|\*\*\*|___)\s*$/;

const copyButton = (place: 'top' | 'bot') =>
  `<button class="code-copy code-copy-${place}" title="Copy code" aria-label="Copiar código">📋</button>`;

const codeBlockHtml = (code: string) =>
  `<div class="code-wrap">${copyButton('top')}<pre><code>${escapeHtml(code)}</code></pre>${copyButton('bot')}</div>`;

function blockWriter() {
  const lists = openLists();
  let markup = '';
  let paragraph: string[] = [];
  let startsItem = false;

  function endParagraph(): void {
    if (paragraph.length > 0) {
      markup += paragraphHtml(paragraph, startsItem ? 'item' : lists.isInside() ? 'inner' : 'top');
    }
    paragraph = [];
    startsItem = false;
  }

  /** `indent` tells whether it is part of an item. */
  function addBlock(html: string, indent: number): void {
    endParagraph();
    markup += lists.endAt(indent) + html;
  }

  return {
    addBlock,
    addLine(line: string): void {
      const indent = indentOf(/^\s*/.exec(line)?.[0] ?? '');
      const level = HEADING.exec(line)?.[1]?.length;
      const item = ITEM.exec(line);
      if (!line.trim()) {
        endParagraph();
      } else if (level) {
        addBlock(`<h${level}>${inlineHtml(line.replace(HEADING, ''))}</h${level}>`, 0);
      } else if (item) {
        endParagraph();
        markup += lists.begin(indent, item[1]);
        paragraph = [line.slice(item[0].length)];
        startsItem = true;
      } else if (QUOTE.test(line)) {
        addBlock(`<blockquote>${inlineHtml(line.replace(QUOTE, ''))}</blockquote>`, indent);
      } else if (RULE.test(line)) {
        addBlock('<hr>', indent);
      } else {
        if (lists.isPast(indent)) addBlock('', indent);
        paragraph.push(line);
      }
    },
    end(): string {
      addBlock('', 0);
      return markup;
    },
  };
}

/** The markup of a reply, whatever its text. A fence in mid-line ends that line. */
export function renderMarkdown(text: string): string {
  const writer = blockWriter();
  for (const piece of cutFences(text)) {
    if (typeof piece === 'string') piece.split(/\r?\n/).forEach(writer.addLine);
    else writer.addBlock(codeBlockHtml(piece.code), piece.indent);
  }
  return writer.end();
}
