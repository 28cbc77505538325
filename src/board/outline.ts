import { type Fields, recordOf } from '../base/json.ts';
import { cardIds, purgedIds } from './document.ts';
import type { StoredBoardDocument } from './records.ts';

/** Which cards a board holds alive, in its trash and as purged, and nothing else. It reads like a whole document. */
export interface BoardOutline {
  boards: [{ cards: Fields }];
  tombstones: Fields;
  purgadas: Fields;
}

const flagged = (ids: string[]): Fields => Object.fromEntries(ids.map((id) => [id, true]));

export function outlineOf(board: StoredBoardDocument): BoardOutline {
  return {
    boards: [{ cards: flagged(cardIds(board)) }],
    tombstones: recordOf(board.tombstones),
    purgadas: flagged(purgedIds(board)),
  };
}
