// The boards: which is shown, its name, a new one, and the end of one.
import { $, showToast, t } from '../../../ui/page/index.ts';
import { KB_ALL_ID, kb, kbAllName, kbIsAll } from '../../live/general.ts';
import { emptyBoard } from '../../live/normalize.ts';
import type { Board } from '../../records.ts';
import { agreesToDelete, clearKbSel } from '../hand/index.ts';
import { outside, session } from '../outside.ts';
import { renderKanban } from './paint.ts';

const nameField = () => $<HTMLInputElement>('kbBoardName');

/** The board whose name the field holds. */
let named: string | undefined;

export function renderBoardName(): void {
  const { KB } = session.live;
  const field = nameField();
  const { id, name } = kbIsAll(KB) ? { id: KB_ALL_ID, name: kbAllName() } : kb(KB);
  // A repaint may come while the user types a name, which is for that board alone.
  if (document.activeElement !== field || id !== named) field.value = name || t('kbDefaultBoard');
  named = id;
  field.readOnly = id === KB_ALL_ID;
}

export function renameBoard(): void {
  const { KB } = session.live;
  const field = nameField();
  if (!kbIsAll(KB)) {
    kb(KB).name = field.value.trim() || t('kbDefaultBoard');
    session.saveKanban();
  }
  field.value = kb(KB).name;
}

/** Keeps a name that is still being typed when the page ends. */
export function keepBoardName(): void {
  if (document.activeElement === nameField()) renameBoard();
}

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
