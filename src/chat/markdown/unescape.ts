import { attempt } from '../../base/answer.ts';

const NAMED: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' };
const ENTITY = /&(?:(amp|lt|gt|quot|apos|nbsp)|#(\d+|x[\da-f]+));/gi;

/** Undoes the escapes of XML and of simple HTML, and so those of `escapeHtml`. In one pass: "&amp;lt;" becomes "&lt;". */
export function unescapeMarkup(markup: string): string {
  return markup.replace(
    ENTITY,
    (entity, name?: string, code?: string) =>
      (name ? NAMED[name.toLowerCase()] : attempt(() => String.fromCodePoint(Number(`0${code}`)))) ?? entity,
  );
}
