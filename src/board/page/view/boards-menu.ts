import {
  $,
  borrowFocus,
  create,
  followMenuKeys,
  hide,
  isShown,
  placeBelow,
  returnFocus,
  show,
  t,
} from '../../../ui/page/index.ts';
import { KB_ALL_ID, kbAllName } from '../../live/general.ts';
import { session } from '../outside.ts';
import { addBoard, deleteBoard, switchBoard } from './boards.ts';

const menu = () => $('kbBoardsMenu');
const button = () => $('kbBoards');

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

export function renderBoardsMenu(): void {
  menu().replaceChildren(
    entry(KB_ALL_ID, kbAllName()),
    ...session.live.KB.boards.map(boardEntry),
    create('button', { type: 'button', role: 'menuitem', id: 'kbBmAdd', className: 'kb-bm-add' }, t('kbNewBoard')),
  );
}

export function openBoardsMenu(): void {
  borrowFocus(menu());
  renderBoardsMenu();
  show(menu());
  button().ariaExpanded = 'true';
  placeBelow(menu(), button());
  menu().querySelector<HTMLElement>('.on > button')?.focus();
}

export function closeBoardsMenu(): void {
  returnFocus(menu(), button());
  hide(menu());
  button().ariaExpanded = 'false';
}

function choose({ target }: MouseEvent): void {
  if (!(target instanceof HTMLElement)) return;
  const item = target.closest<HTMLElement>('.kb-bm-item');
  const bin = target.closest<HTMLElement>('.kb-bm-del');
  if (bin?.dataset.del) {
    deleteBoard(bin.dataset.del);
    renderBoardsMenu();
    menu().querySelector<HTMLElement>('.on > button')?.focus();
  } else if (item?.dataset.id) {
    closeBoardsMenu();
    switchBoard(item.dataset.id);
  } else if (target.id === 'kbBmAdd') {
    closeBoardsMenu();
    addBoard();
  }
}

export function startBoardsMenu(): void {
  button().addEventListener('click', () => (isShown(menu()) ? closeBoardsMenu() : openBoardsMenu()));
  menu().addEventListener('click', choose);
  followMenuKeys(menu(), closeBoardsMenu);
  // While it descends: others keep their clicks from the document.
  document.addEventListener(
    'click',
    ({ target }) => {
      const inside = target instanceof Element && target.closest('#kbBoardsMenu, #kbBoards');
      if (!inside && isShown(menu())) closeBoardsMenu();
    },
    true,
  );
}
