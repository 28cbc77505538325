import { escapeHtml } from '../../ui/escape.ts';
import { linkifyBarePaths } from './bare-paths.ts';
import { emphasize } from './emphasis.ts';
import { replaceMarkdownLinks } from './links.ts';

const FENCE = '```';
/** A name such as "c++" counts whole only where it ends the line. */
const LANGUAGE = /^[ \t]*(?:\w[\w+#-]*(?=\r?\n)|\w*)(?:\r?\n)?/;
/** With the indentation of the closing fence, as in a list item. Copied into a terminal, a last break runs the code. */
const TRAILING_BREAKS = /(?<![\r\n])[\r\n]+[ \t]*$/;

const HEADING = /^(#{1,6})\s+/;
const BULLET = /^\s*[-*+]\s+/;
const NUMBER = /^\s*\d+\.\s+/;
const QUOTE = /^\s*>\s?/;
const RULE = /^\s*(?:---|\*\*\*|___)\s*$/;

/** The element that neighbouring lines of one kind share. */
type Group = 'p' | 'ul' | 'ol';

export function mdInline(escapedLine: string): string {
  return linkifyBarePaths(replaceMarkdownLinks(emphasize(escapedLine)));
}

function lineHtml(line: string): { html: string; group?: Group } {
  const element = (tag: string, marker: RegExp) => `<${tag}>${mdInline(escapeHtml(line.replace(marker, '')))}</${tag}>`;
  if (!line.trim()) return { html: '' };
  const level = HEADING.exec(line)?.[1]?.length;
  if (level) return { html: element(`h${level}`, HEADING) };
  if (BULLET.test(line)) return { html: element('li', BULLET), group: 'ul' };
  if (NUMBER.test(line)) return { html: element('li', NUMBER), group: 'ol' };
  if (QUOTE.test(line)) return { html: element('blockquote', QUOTE) };
  if (RULE.test(line)) return { html: '<hr>' };
  return { html: mdInline(escapeHtml(line)), group: 'p' };
}

function proseHtml(text: string): string {
  let markup = '';
  let open: Group | undefined;
  for (const line of text.split(/\r?\n/)) {
    const { html, group } = lineHtml(line);
    if (group !== open) markup += (open ? `</${open}>` : '') + (group ? `<${group}>` : '');
    else if (group === 'p') markup += '<br>';
    markup += html;
    open = group;
  }
  return open ? `${markup}</${open}>` : markup;
}

const copyButton = (place: 'top' | 'bot') =>
  `<button class="code-copy code-copy-${place}" title="Copy code" aria-label="Copiar código">📋</button>`;

function codeBlockHtml(fenced: string): string {
  // A block within one line names no language: its first word is code.
  const code = fenced.includes('\n') ? fenced.replace(LANGUAGE, '').replace(TRAILING_BREAKS, '') : fenced;
  return `<div class="code-wrap">${copyButton('top')}<pre><code>${escapeHtml(code)}</code></pre>${copyButton('bot')}</div>`;
}

/**
 * The markup of a reply, whatever its text. Code and prose are cut apart and never meet again, so there is no stand-in
 * for a block that a reply could forge or carry into a link. A fence in mid-line ends that line.
 */
export function renderMarkdown(text: string): string {
  const pieces = text.split(FENCE);
  const lastFenceIsOpen = pieces.length % 2 === 0;
  if (lastFenceIsOpen) pieces.push(pieces.splice(-2).join(FENCE));
  return pieces.map((piece, index) => (index % 2 === 0 ? proseHtml(piece) : codeBlockHtml(piece))).join('');
}
