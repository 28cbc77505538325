import { attempt } from '../../base/answer.ts';

const NAMED: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };
const ENTITY = /&(?:(amp|lt|gt|quot|apos)|#(\d+|x[\da-fA-F]+));/g;

/** Undoes the escapes of XML, and so those of `escapeHtml`. In one pass: "&amp;lt;" becomes "&lt;". */
export function unescapeMarkup(markup: string): string {
  return markup.replace(
    ENTITY,
    (entity, name?: string, code?: string) =>
      (name ? NAMED[name] : attempt(() => String.fromCodePoint(Number(`0${code}`)))) ?? entity,
  );
}
