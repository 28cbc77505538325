// Plain text as the HTML that a card holds.
import { escapeHtml } from '../../ui/escape.ts';

/** A line, with the blanks and tabs that the browser would draw together. */
export const htmlOfLine = (line: string): string =>
  escapeHtml(line)
    .replace(/^[^\S\t]|[^\S\t](?=\s)/g, '&nbsp;')
    .replace(/\t+/g, '<span style="white-space: pre">$&</span>');

/** Whether a text has blanks or tabs that the browser would draw together. */
export const hasWideBlanks = (text: string): boolean => /\t|\S {2}/.test(text);

/** One of several lines. An empty one has a height only by its break. */
const blockOfLine = (line: string) => `<div>${line.trim() ? htmlOfLine(line) : '<br>'}</div>`;

/** Lines as they stand when each is typed into a rich text. */
export const htmlOfTyped = (lines: readonly string[]): string =>
  lines.length === 1 ? lines.map(htmlOfLine).join('') : lines.map(blockOfLine).join('');

export const htmlOfText = (text: string): string =>
  text
    .split(/\r\n?|\n/)
    .map(htmlOfLine)
    .join('<br>');
