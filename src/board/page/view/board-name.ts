// The field that shows the board's name, and renames it.
import { $, t } from '../../../ui/page/index.ts';
import { KB_ALL_ID, kb, kbAllName, kbIsAll } from '../../live/general.ts';
import { session } from '../outside.ts';

export const nameField = () => $<HTMLInputElement>('kbBoardName');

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
