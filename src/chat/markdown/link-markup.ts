// The only place where words of a reply enter an attribute. They come in as plain text, after every decoding.
import { escapeHtml } from '../../ui/escape.ts';

export interface LocalTarget {
  path: string;
  /** Decimal digits, never 0. */
  line?: string;
  column?: string;
}

export const REVEAL_LABEL = 'Abrir en Finder';

const REVEAL_ICON = `title="Show in Finder" role="button" tabindex="0" aria-label="${REVEAL_LABEL}"`;

const attribute = (name: string, value: string | undefined) =>
  value === undefined ? '' : ` ${name}="${escapeHtml(value)}"`;

export function webLinkHtml(labelHtml: string, address: string): string {
  return `<a${attribute('href', address)} target="_blank">${labelHtml}</a>`;
}

export function fileLinkHtml(labelHtml: string, { path, line, column }: LocalTarget): string {
  const place = attribute('data-path', path) + attribute('data-line', line) + attribute('data-column', column);
  return `<a href="#" class="file-link"${place}>${labelHtml}</a><span class="file-reveal"${place} ${REVEAL_ICON}>📁</span>`;
}
