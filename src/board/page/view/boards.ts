// The boards: which is shown, a new one, and the end of one.
import { showToast, t } from '../../../ui/page/index.ts';
import { KB_ALL_ID } from '../../live/general.ts';
import { emptyBoard } from '../../live/normalize.ts';
import type { Board } from '../../records.ts';
import { agreesToDelete } from '../hand/agreement.ts';
import { clearKbSel } from '../hand/selection.ts';
import { outside, session } from '../outside.ts';
import { nameField } from './board-name.ts';
import { renderKanban } from './paint.ts';

export function switchBoard(id: string): void {
  const { KB } = session.live;
  if (id !== KB_ALL_ID && !KB.boards.some((board) => board.id === id)) return;
  KB.activeId = id;
  clearKbSel();
  session.saveKanban();
  renderKanban();
}

export function addBoard(): void {
  const { KB } = session.live;
  const board = emptyBoard(outside.clock, KB.boards.length + 1);
  KB.boards.push(board);
  switchBoard(board.id);
  nameField().select();
}

export async function deleteBoard(id: string): Promise<void> {
  const find = () => session.live.KB.boards.find((board) => board.id === id);
  const board = find();
  if (!board) return;
  if (session.live.KB.boards.length === 1) {
    showToast(t('kbMinBoard'));
    return;
  }
  const called = `el tablero «${board.name || t('kbDefaultBoard')}»`;
  const cards = () => Object.values(find()?.cards ?? {});
  if (await agreesToDelete({ called, cards })) removeBoard(find());
}

/** Deletes a board. It comes back when the disk does not take its deletion. */
function removeBoard(board: Board | undefined): void {
  const { KB } = session.live;
  // Another device may have deleted the others meanwhile.
  if (!board || KB.boards.length === 1) return;
  const { id } = board;
  const antes = JSON.stringify(KB);
  const undoAntes = [...session.state.kbUndo];
  KB.boards.splice(KB.boards.indexOf(board), 1);
  if (KB.activeId === id) KB.activeId = KB.boards[0]?.id ?? KB_ALL_ID;
  const isGone = session.kbEntierra({
    ids: Object.keys(board.cards),
    antes,
    undoAntes,
    retirados: { tableros: { [id]: board } },
  });
  if (isGone) session.saveKanban();
  renderKanban();
}
