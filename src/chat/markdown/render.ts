import { escapeHtml } from '../../ui/escape.ts';
import { cutFences } from './fences.ts';
import { inlineHtml } from './inline.ts';
import { indentOf, openLists } from './lists.ts';
import { paragraphHtml } from './paragraph.ts';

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
