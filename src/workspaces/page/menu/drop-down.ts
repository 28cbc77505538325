// The top bar's button and its drop-down of workspaces.
import { chatState, closeHistory, focusPanel, viewInFront, workspaceState } from '../../../conversations/page/index.ts';
import {
  $,
  borrowFocus,
  followMenuKeys,
  hide,
  isShown,
  placeBelow,
  returnFocus,
  show,
} from '../../../ui/page/index.ts';
import { muestraEnPanel } from '../layout/dashboard.ts';
import { openWorkspace } from '../layout/open.ts';
import { chipAt, chips, idOf, renderWsChips } from './chips.ts';
import { filtraEspacios } from './filter.ts';

const menu = () => $('wsMenu');
const button = () => $('wsMenuBtn');
const search = () => $<HTMLInputElement>('wsSearch');

function choose({ target }: Event): void {
  const chip = chipAt(target);
  if (!chip) return;
  const id = idOf(chip);
  closeWsMenu();
  muestraEnPanel(id);
  openWorkspace(id);
  // The workspace that was already in view takes no focus by itself.
  focusPanel(chatState.activePanel);
}

function setFilter(text: string): void {
  workspaceState._wsFiltro = text;
  if (search().value !== text) search().value = text;
  filtraEspacios(menu(), text);
}

function openWsMenu(): void {
  // Whoever walked to the button by key goes back to the text too.
  if (document.activeElement !== button()) borrowFocus(menu());
  closeHistory();
  show(menu());
  button().ariaExpanded = 'true';
  placeBelow(menu(), button());
  menu().querySelector('.active')?.scrollIntoView({ block: 'nearest' });
  menu().querySelector<HTMLElement>('.ws-edit')?.focus();
}

export function closeWsMenu(): void {
  returnFocus(menu(), viewInFront()?.chat?.()?.input ?? button());
  hide(menu());
  button().ariaExpanded = 'false';
  setFilter('');
}

function toggleWsMenu(): void {
  if (isShown(menu())) {
    closeWsMenu();
    return;
  }
  openWsMenu();
  search().focus();
}

export function renameInMenu(id: string): void {
  setFilter('');
  openWsMenu();
  renderWsChips(id);
}

function onSearchKey(event: KeyboardEvent): void {
  if (event.isComposing) event.stopPropagation();
  else if (event.key === 'Escape' && search().value) {
    event.stopPropagation();
    setFilter('');
  } else if (event.key === 'Enter') {
    const first = chips().find(isShown);
    if (first) event.preventDefault();
    first?.click();
  }
}

/**
 * Closes the drop-down at a click outside. A workspace's own menu is not outside: it hands the focus back to its chip
 * before its items close the drop-down.
 */
function closeFromOutside({ target }: Event): void {
  const inside = target instanceof Element && target.closest('#wsMenu, #wsMenuBtn, .ws-ctx');
  if (!inside && isShown(menu())) closeWsMenu();
}

export function startDropDown(): void {
  button().addEventListener('click', (event) => {
    event.stopPropagation();
    toggleWsMenu();
  });
  search().addEventListener('input', () => setFilter(search().value));
  search().addEventListener('keydown', onSearchKey);
  $('wsList').addEventListener('click', choose);
  followMenuKeys(menu(), closeWsMenu);
  // Heard on its way down: other buttons keep their clicks from the document too.
  document.addEventListener('click', closeFromOutside, true);
}
