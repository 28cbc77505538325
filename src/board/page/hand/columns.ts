// What the user does with columns: each step is saved and shown at once.
import { showToast, t } from '../../../ui/page/index.ts';
import { kbColTitle } from '../../live/columns.ts';
import { kb } from '../../live/general.ts';
import { listOf } from '../../live/order.ts';
import { addColumn, duplicateColumn, moveColumn, removeColumn, whyColumnStays } from '../../operations/columns.ts';
import { hasColumn } from '../../operations/lists.ts';
import type { KanbanCard } from '../../records.ts';
import { outside, session } from '../outside.ts';
import { renderKanban } from '../view/paint.ts';
import { agreesToDelete, isRefusedOnGeneral } from './agreement.ts';
import { saveAndShow } from './cards.ts';
import { columnElement } from './elements.ts';
import { startColRename } from './inline/column-title.ts';
import { selection } from './selection.ts';
import { keepingFocus } from './stops.ts';

/** Adds a column after that one, or at the end. */
export function kbAddCol(afterColId: string | null): void {
  if (isRefusedOnGeneral()) return;
  const column = addColumn(kb(session.live.KB), afterColId, outside.clock);
  saveAndShow();
  // Comes after the repaint, which is what puts the new column on the page.
  startColRename(column.id);
}

export function kbDuplicateCol(colId: string): void {
  if (isRefusedOnGeneral()) return;
  if (duplicateColumn(session.live.KB, colId, outside.clock)) saveAndShow();
}

/** The cards of a column on the board in view, which may be another one by now. */
function cardsInColumn(colId: string): KanbanCard[] | undefined {
  const board = kb(session.live.KB);
  // The two kinds of nothing differ for agreesToDelete: undefined means that the column is gone
  // and counts as a no, while an empty list counts as a yes without a question. Ids in the order
  // that have no card on this board are left out.
  return hasColumn(board, colId) ? listOf(board, colId).flatMap((id) => board.cards[id] ?? []) : undefined;
}

export async function kbDeleteCol(colId: string): Promise<void> {
  const { KB } = session.live;
  const reason = whyColumnStays(KB, colId);
  if (reason) {
    showToast(t(reason));
    return;
  }
  const column = kb(KB).cols.find(({ id }) => id === colId);
  const called = `la columna «${column ? kbColTitle(column) : ''}»`;
  // The cards are passed as a function, because agreesToDelete reads them again after each yes and
  // asks once more if new ones have come in.
  const question = { called, cards: () => cardsInColumn(colId), element: columnElement(colId) };
  if (await agreesToDelete(question)) deleteColumn(colId);
}

function deleteColumn(colId: string): void {
  const { KB } = session.live;
  // Both copies have to be taken before removeColumn changes the board, since they hold the state
  // from before the deletion.
  const antes = JSON.stringify(KB);
  const undoAntes = [...session.state.kbUndo];
  const { ids, ...retirados } = removeColumn(kb(KB), colId);
  if (selection.kbSelectedCol === colId) selection.kbSelectedCol = null;
  const isGone = session.kbEntierra({ ids, antes, undoAntes, retirados });
  if (isGone) session.saveKanban();
  else selection.kbSelectedCol ??= colId;
  keepingFocus(renderKanban);
}

export function dropColumn(colId: string, following: readonly string[]): void {
  // Only a real move is saved, but the repaint comes either way, as a drag that ends here leaves
  // the painting to this function.
  if (moveColumn(kb(session.live.KB), colId, following)) session.saveKanban();
  renderKanban();
}
