// The top bar's button and its drop-down of workspaces.
import { readStored } from '../../../base/storage.ts';
import { chatState, closeHistory, focusPanel } from '../../../conversations/page/index.ts';
import { $, create, followMenuKeys, hide, isShown, placeBelow, show } from '../../../ui/page/index.ts';
import type { Workspace } from '../../records.ts';
import { muestraEnPanel } from '../layout/dashboard.ts';
import { openWorkspace } from '../layout/open.ts';
import { outside } from '../outside.ts';
import { workspaceState } from '../state.ts';
import { filtraEspacios } from './filter.ts';

const menu = () => $('wsMenu');
const button = () => $('wsMenuBtn');
const search = () => $<HTMLInputElement>('wsSearch');
const chips = () => [...menu().querySelectorAll<HTMLElement>('.ws-chip')];

/** Only the display: the list keeps its order, on which the number shortcuts count. */
export function wsMenuOrder(): Workspace[] {
  const list = workspaceState.WORKSPACES;
  if (readStored(outside.storage, 'wsUserOrder') === '1') return [...list];
  return [...list.filter(({ shared }) => shared), ...list.filter(({ shared }) => !shared)];
}

function sharedPill({ sharedWith }: Workspace): HTMLElement {
  const people = Array.isArray(sharedWith) ? sharedWith.filter((address) => typeof address === 'string') : [];
  const title = `Espacio de trabajo compartido con ${people.join(', ') || 'otra persona'}`;
  return create('span', { className: 'h-share', title }, '↔ compartido');
}

function choose(id: string): void {
  closeWsMenu();
  muestraEnPanel(id);
  openWorkspace(id);
  // The workspace that was already in view takes no focus by itself.
  focusPanel(chatState.activePanel);
}

function chipOf(workspace: Workspace): HTMLElement {
  const { id, name, shared, shareId } = workspace;
  const active = id === workspaceState.activeWsId;
  const chip = create(
    'button',
    { type: 'button', className: 'kb-ctx-item ws-chip', ariaCurrent: String(active) },
    create('span', { className: 'ws-name', title: name }, name),
  );
  chip.dataset.id = id;
  chip.classList.toggle('active', active);
  chip.classList.toggle('ws-shared', Boolean(shared));
  if (shareId) chip.append(sharedPill(workspace));
  chip.addEventListener('click', () => choose(id));
  return chip;
}

/** The button and the search field stay: the list may change while the user is typing or walking through it. */
export function renderWsChips(): void {
  const focusedId = chips().find((chip) => chip === document.activeElement)?.dataset.id;
  $('wsList').replaceChildren(...wsMenuOrder().map(chipOf));
  filtraEspacios(menu(), workspaceState._wsFiltro);
  if (focusedId !== undefined) (chips().find(({ dataset }) => dataset.id === focusedId) ?? search()).focus();
}

function setFilter(text: string): void {
  workspaceState._wsFiltro = text;
  if (search().value !== text) search().value = text;
  filtraEspacios(menu(), text);
}

export function openWsMenu(): void {
  closeHistory();
  show(menu());
  button().ariaExpanded = 'true';
  placeBelow(menu(), button());
  menu().querySelector('.active')?.scrollIntoView({ block: 'nearest' });
}

export function closeWsMenu(): void {
  if (menu().contains(document.activeElement)) button().focus();
  hide(menu());
  button().ariaExpanded = 'false';
  setFilter('');
}

export function toggleWsMenu(): void {
  if (isShown(menu())) {
    closeWsMenu();
    return;
  }
  openWsMenu();
  search().focus();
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

function closeFromOutside({ target }: Event): void {
  const inside = target instanceof Node && (menu().contains(target) || button().contains(target));
  if (!inside && isShown(menu())) closeWsMenu();
}

export function startWsMenu(): void {
  button().addEventListener('click', (event) => {
    event.stopPropagation();
    toggleWsMenu();
  });
  search().addEventListener('input', () => setFilter(search().value));
  search().addEventListener('keydown', onSearchKey);
  followMenuKeys(menu(), closeWsMenu);
  // While it descends: other buttons keep their clicks from the document too.
  document.addEventListener('click', closeFromOutside, true);
}
