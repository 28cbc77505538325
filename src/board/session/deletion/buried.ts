import { recordOf, recordsOf } from '../../../base/json.ts';
import { isTombstoned, textIds } from '../../document.ts';
import type { Burial } from '../ports.ts';

/** Whether a board document has taken the deletion. Only an empty column or board leaves no tombstone. */
export function isBuriedIn(document: unknown, { ids, retirados: { columnas, tableros } }: Burial): boolean {
  if (ids.length > 0) return ids.every((id) => isTombstoned(document, id));
  const boards = recordsOf(recordOf(document).boards);
  const standing = new Set([boards, ...boards.map(({ cols }) => cols)].flatMap(textIds));
  return !Object.keys({ ...columnas, ...tableros }).some((id) => standing.has(id));
}
