// What was made on this page since a step was taken: undoing the step takes it away.
import { cardIds, textIds } from '../../document.ts';
import type { BoardDocument } from '../../records.ts';
import { sinTarjetas } from '../../without-cards.ts';
import type { SessionState } from '../state.ts';
import { stepMarker } from './photos.ts';

/** The ids of all boards, columns, cards and templates. */
export function idsIn(document: BoardDocument): string[] {
  const { boards, templates } = document;
  return [templates, boards, ...boards.map(({ cols }) => cols)].flatMap(textIds).concat(cardIds(document));
}

/** The live board without what was made here. A board or column stays while it holds a card that was not made here. */
export function withoutMade(live: BoardDocument, isMade: (id: string) => boolean): BoardDocument {
  const boards = sinTarjetas(live, isMade).boards.flatMap((board) => {
    if (isMade(board.id) && Object.keys(board.cards).length === 0) return [];
    return { ...board, cols: board.cols.filter(({ id }) => !isMade(id) || board.cardOrder[id]?.length) };
  });
  return { ...live, boards, templates: live.templates.filter(({ id }) => !isMade(id)) };
}

/** No step taken so far takes away what has these ids. */
export function keepFromUndo(state: SessionState, ids: readonly string[]): void {
  for (const id of ids) state._kbAjenas.add(id);
  if (ids.length > 0) state.kbUndo = state.kbUndo.map(stepMarker());
}
