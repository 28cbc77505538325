/*
 * Runs the find bar, which lies over the chat or card it searches. `openOn` leaves the former
 * scope, watches the new one and shows the bar; typing then reaches `find`, which replaces the
 * running search with one for the new query. These steps share `open`, which is unset while the
 * bar has no scope and holds a search only while the query is not empty. The watch moves the bar
 * along with its container and closes it once the scope is gone or hidden.
 */
import type { Cancel } from '../../../base/clock.ts';
import { type ChatPanel, chatState, releasePlace } from '../../../conversations/page/index.ts';
import { $, create, isModalOpen, setText } from '../../../ui/page/index.ts';
import { NO_MATCHES } from '../../find-text.ts';
import { outside } from '../outside.ts';
import { addBar, barButton, hideBar, searchField, showBar } from './bar-parts.ts';
import { openCard, panelScope, type Scope, scopeInFront } from './scope.ts';
import { findState, type Search, startSearch } from './search.ts';

const MARGIN = 8;
/** How often the bar looks where it belongs: nothing tells of a view that comes to the front, or a panel that moves. */
const LOOK_MS = 200;

let open: { scope: Scope; unwatch: Cancel; search?: Search } | undefined;

const isInFront = (scope: Scope) => scope.stands() && scope.container.checkVisibility();

function tell(counter: string): void {
  const label = $('findCount');
  setText(label, counter);
  // A counter such as `3/12` starts with a digit and gets no class, while `Buscando…` does. An
  // empty text matches nothing, so it clears the class.
  label.classList.toggle('in-words', /^\D/.test(counter));
}

function find(query: string): void {
  if (!open) return;
  const { container, panel } = open.scope;
  // The old search has to end before the next starts: both mark the same container and write to
  // `findState`, and ending resets both.
  open.search?.end();
  open.search = query ? startSearch(container, panel, query, tell) : undefined;
  if (!query) tell(NO_MATCHES);
}

export function gotoHit(step: 1 | -1): void {
  open?.search?.step(step);
}

function stepOnEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter' || event.isComposing) return;
  event.preventDefault();
  gotoHit(event.shiftKey ? -1 : 1);
}

function ensureFindBar(): HTMLElement {
  const built = document.getElementById('findBar');
  if (built) return built;
  const field = searchField('findInput', 'Find in chat…', 'Buscar texto', find);
  field.addEventListener('keydown', stepOnEnter);
  return addBar(
    'findBar',
    field,
    create('span', { id: 'findCount', role: 'status' }),
    barButton('findPrev', '↑', 'Coincidencia anterior', () => gotoHit(-1)),
    barButton('findNext', '↓', 'Coincidencia siguiente', () => gotoHit(1)),
    barButton('findClose', '✕', 'Cerrar la búsqueda', closeFind),
  );
}

function placeOver(container: HTMLElement): void {
  const { top, right, width } = container.getBoundingClientRect();
  // A container with its top at 50 and its right edge at 900, in a window 1000 wide, gives top
  // 58px and right 108px. If it reaches past the window's edge, the bar still stays 8px inside.
  Object.assign(ensureFindBar().style, {
    top: `${Math.max(MARGIN, top + MARGIN)}px`,
    right: `${Math.max(MARGIN, innerWidth - right + MARGIN)}px`,
    maxWidth: `${width - 2 * MARGIN}px`,
  });
}

/** Keeps the bar over what it searches, and closes it when that goes. */
function watch(scope: Scope): Cancel {
  const look = () => (isInFront(scope) ? placeOver(scope.container) : closeFind());
  const size = new ResizeObserver(look);
  // Replaced children are noticed here at once, without waiting for the next timed look.
  const content = new MutationObserver(() => scope.stands() || closeFind());
  size.observe(scope.container);
  content.observe(scope.container, { childList: true });
  const stopLooking = outside.clock.every(LOOK_MS, look);
  return () => {
    size.disconnect();
    content.disconnect();
    stopLooking();
  };
}

function leaveScope(): void {
  if (!open) return;
  const { scope, search, unwatch } = open;
  // Unset before the cleanup, so that a `closeFind` from here on returns at once.
  open = undefined;
  unwatch();
  search?.end();
  scope.container.classList.remove('under-find-bar');
  findState.container = null;
  if (scope.panel) releasePlace(scope.panel);
}

function openOn(scope: Scope | undefined, query = ''): void {
  // With nothing to search, a bar that is already open stays as it is.
  if (!scope) return;
  leaveScope();
  const bar = ensureFindBar();
  const field = $<HTMLInputElement>('findInput');
  open = { scope, unwatch: watch(scope) };
  findState.container = scope.container;
  scope.container.classList.add('under-find-bar');
  bar.classList.toggle('over-grid', scope.panel !== undefined && chatState.panels.includes(scope.panel));
  placeOver(scope.container);
  field.value = query;
  tell('');
  showBar(bar, field);
  // Setting the field's value fires no input event, so a given query has to be started by hand.
  if (query) find(query);
}

export const openFindInAgent = () => openOn(scopeInFront());

export const openFindInKbCard = () => openOn(openCard());

/** Opens the bar on a chat, unless the user has turned to something else. */
export function findInPanel(panel: ChatPanel, query: string): void {
  const scope = panelScope(panel);
  if (isInFront(scope) && !isModalOpen()) openOn(scope, query);
}

export function closeFind(): void {
  if (!open) return;
  leaveScope();
  hideBar(ensureFindBar());
}
