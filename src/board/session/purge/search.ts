// Quick looks into long texts. Parsing them all would hold the page, and most name none of the purged cards.
import { literally } from '../../../base/prose.ts';

/** Whether a JSON text, or one inside it, may name one of these cards. */
export function nameSearch(ids: Iterable<string>): (text: string) => boolean {
  const names = [...ids];
  // Texts inside texts quote such a name in many ways.
  if (names.some((name) => /[^\w-]/.test(name))) return () => true;
  const pattern = new RegExp(`${names.join('|')}|\\\\u`);
  return (text) => pattern.test(text);
}

/** Whether a board's text may hold one of these cards. Its tombstones name them as well, and do not count. */
export function cardSearch(ids: Iterable<string>): (board: string) => boolean {
  const names = Array.from(ids, (id) => literally(JSON.stringify(id).slice(1, -1))).join('|');
  const pattern = new RegExp(`"(?:${names})":\\{|"id":"?(?:${names})[",}]`);
  return (board) => pattern.test(board);
}
