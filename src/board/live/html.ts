// Plain text as the HTML that a card holds.
import { escapeHtml } from '../../ui/escape.ts';

/** A line, with the blanks and tabs that the browser would draw together. */
export const htmlOfLine = (line: string): string =>
  escapeHtml(line)
    .replace(/^[^\S\t]|[^\S\t](?=\s)/g, '&nbsp;')
    .replace(/\t+/g, '<span style="white-space: pre">$&</span>');

export const htmlOfText = (text: string): string =>
  text
    .split(/\r\n?|\n/)
    .map(htmlOfLine)
    .join('<br>');
