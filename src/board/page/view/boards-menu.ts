import { $, create, createDropDown, isShown, t } from '../../../ui/page/index.ts';
import { KB_ALL_ID, kbAllName } from '../../live/general.ts';
import { session } from '../outside.ts';
import { addBoard, deleteBoard, switchBoard } from './boards.ts';

const menu = () => $('kbBoardsMenu');

function entry(id: string, name: string): HTMLElement {
  const isActive = session.live.KB.activeId === id;
  const choice = create(
    'button',
    { type: 'button', role: 'menuitemradio', ariaChecked: String(isActive), className: 'kb-bm-name' },
    name,
  );
  const element = create('div', { className: isActive ? 'kb-bm-item on' : 'kb-bm-item', role: 'none' }, choice);
  element.dataset.id = id;
  return element;
}

function boardEntry({ id, name }: { id: string; name: string }): HTMLElement {
  const element = entry(id, name);
  const label = `${t('kbDeleteBoard')}: ${name}`;
  const bin = create(
    'button',
    { type: 'button', role: 'menuitem', className: 'kb-bm-del', title: t('kbDeleteBoard'), ariaLabel: label },
    create('span', { className: 'glyph glyph-bin' }, '🗑'),
  );
  bin.dataset.del = id;
  element.append(bin);
  return element;
}

function renderBoardsMenu(): void {
  menu().replaceChildren(
    entry(KB_ALL_ID, kbAllName()),
    ...session.live.KB.boards.map(boardEntry),
    create('button', { type: 'button', role: 'menuitem', id: 'kbBmAdd', className: 'kb-bm-add' }, t('kbNewBoard')),
  );
}

const chosen = (menu: HTMLElement) => menu.querySelector<HTMLElement>('.on > button');

const dropDown = createDropDown('kbBoards', 'kbBoardsMenu', { fill: renderBoardsMenu, first: chosen });

export const closeBoardsMenu = dropDown.close;

async function deleteFromMenu(id: string): Promise<void> {
  await deleteBoard(id);
  // An answer to its question is a click outside, which closes the menu.
  if (!isShown(menu())) {
    $('kbBoards').focus();
    return;
  }
  renderBoardsMenu();
  chosen(menu())?.focus();
}

function choose({ detail, target }: MouseEvent): void {
  // The second half of a double click would delete the board that has moved up.
  if (!(target instanceof HTMLElement) || detail > 1) return;
  const item = target.closest<HTMLElement>('.kb-bm-item');
  const bin = target.closest<HTMLElement>('.kb-bm-del');
  if (bin?.dataset.del) void deleteFromMenu(bin.dataset.del);
  else if (item?.dataset.id) {
    closeBoardsMenu();
    switchBoard(item.dataset.id);
  } else if (target.id === 'kbBmAdd') {
    closeBoardsMenu();
    addBoard();
  }
}

export function startBoardsMenu(): void {
  dropDown.start();
  menu().addEventListener('click', choose);
}
