import { closeKbFilter } from '../../../chat/page/find/index.ts';
import { pasteState } from '../../../chat/page/index.ts';
import { isCommand, viewWithKeys } from '../../../conversations/page/index.ts';
import { showToast } from '../../../ui/page/index.ts';
import { kb } from '../../live/general.ts';
import { isFocusedByKey, kbEnRespuesta } from '../card/reading.ts';
import { closeKbEditor, openKbEditor } from '../editor/open.ts';
import { outside, session } from '../outside.ts';
import { isBoardShown } from '../view/shown.ts';
import { hideKanban, showKanban } from '../view/start.ts';
import { kbDeleteCards, kbDuplicateCards, kbQuickNewCard } from './cards.ts';
import { isTyping } from './elements.ts';
import { isForLostField } from './inline/lost-keys.ts';
import { cardsToDelete, kbCardClick, onShow, selection, selectKbCol } from './selection.ts';
import { stopOf } from './stops.ts';
import { type Arrow, carry, firstStop, walk } from './walk.ts';

type Action = (() => void) | undefined;

const ARROWS = new Map<string, Arrow>([
  ['ArrowLeft', { x: -1, y: 0 }],
  ['ArrowRight', { x: 1, y: 0 }],
  ['ArrowUp', { x: 0, y: -1 }],
  ['ArrowDown', { x: 0, y: 1 }],
]);

const SECTIONS = [
  ['p', 'prompts'],
  ['s', 'skills'],
  ['l', 'loops'],
] as const;

const NOTHING_DELETED =
  'No se ha eliminado ninguna tarjeta: acabas de escribir. Si querías eliminarla, espera un momento y pulsa otra vez.';

let _kbCopiedCards: string[] = [];

const isBoardInFront = () => isBoardShown() && viewWithKeys()?.level === 'board';

function copyCards(ids: string[]): void {
  _kbCopiedCards = ids;
  showToast(ids.length === 1 ? 'Card copied' : `${ids.length} cards copied`);
}

function pasteCards(): void {
  // The composer would look for a picture on the clipboard.
  pasteState.lastPasteHandled = outside.clock.now();
  const { cards } = kb(session.live.KB);
  const ids = _kbCopiedCards.filter((id) => Object.hasOwn(cards, id));
  if (ids.length === 0) return;
  // It would hide the copies, too, and nothing would seem to happen.
  if (onShow(ids).length < ids.length) closeKbFilter();
  kbDuplicateCards(ids);
}

const columnOf = (stop: HTMLElement) => stop.closest<HTMLElement>('.kb-col')?.dataset.col ?? null;

function newCard(): void {
  if (viewWithKeys()?.level === 'card') closeKbEditor();
  const stop = stopOf(document.activeElement);
  // The next one then goes there too, though the focus is on this card by then.
  if (stop && !stop.dataset.id && isFocusedByKey(stop)) selectKbCol(columnOf(stop));
  kbQuickNewCard();
}

function commandAction(event: KeyboardEvent): Action {
  if (event.shiftKey || event.altKey) return undefined;
  if (isCommand(event, 'n')) return isBoardShown() ? newCard : undefined;
  if (isTyping(event)) return undefined;
  if (isCommand(event, 'k')) return showKanban;
  const [, section] = SECTIONS.find(([key]) => isCommand(event, key)) ?? [];
  if (section) return () => outside.managerView.showList(section);
  if (!isBoardInFront()) return undefined;
  if (isCommand(event, 'c')) {
    const ids = kbEnRespuesta() ? [] : onShow(selection.kbSelCards);
    return ids.length > 0 ? () => copyCards(ids) : undefined;
  }
  return isCommand(event, 'v') && _kbCopiedCards.length > 0 ? pasteCards : undefined;
}

/** Opens the menu as a right click does, and leaves the title in view. */
function openMenu(stop: HTMLElement): void {
  const { left, bottom } = stop.getBoundingClientRect();
  const place = { clientX: left + 16, clientY: bottom };
  stop.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, ...place }));
}

function stopAction(event: KeyboardEvent, stop: HTMLElement): Action {
  const { key, shiftKey, altKey, ctrlKey, metaKey } = event;
  if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) return () => openMenu(stop);
  // In an answer they scroll.
  const arrow = (event.target as Element).matches('.kb-resp-body') ? undefined : ARROWS.get(key);
  if (arrow && !shiftKey && !ctrlKey && !metaKey) return () => (altKey ? carry : walk)(stop, arrow);
  if (event.target !== stop || altKey) return undefined;
  const { id } = stop.dataset;
  if (id === undefined) return key === ' ' || key === 'Enter' ? () => selectKbCol(columnOf(stop)) : undefined;
  if (key === ' ') return () => kbCardClick({ shiftKey, metaKey: true, ctrlKey }, id);
  return key === 'Enter' ? () => openKbEditor(id) : undefined;
}

function boardAction(event: KeyboardEvent): Action {
  const { key } = event;
  const stop = stopOf(event.target);
  if (key === 'Delete' || key === 'Backspace') {
    const isOnHead = stop && !stop.dataset.id;
    // A press may have left the focus on a card that nothing marks, or a card beside it may have gone.
    const marked = isFocusedByKey(stop) ? stop?.dataset.id : undefined;
    const ids = isOnHead || kbEnRespuesta() ? [] : cardsToDelete(marked);
    return ids.length > 0 ? () => kbDeleteCards(ids) : undefined;
  }
  if (stop) return stopAction(event, stop);
  const isAbove = (event.target as Element).matches('body, .bar-btn');
  return ARROWS.has(key) && isAbove ? () => firstStop()?.focus() : undefined;
}

function escapeAction(): Action {
  if (viewWithKeys()?.level === 'card') return closeKbEditor;
  return isBoardInFront() ? hideKanban : undefined;
}

function actionFor(event: KeyboardEvent): Action {
  if (event.key === 'Escape') return escapeAction();
  if (!viewWithKeys()) return undefined;
  return commandAction(event) ?? (isBoardInFront() && !isTyping(event) ? boardAction(event) : undefined);
}

export function onBoardKey(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing || outside.updates.holdsInput()) return;
  const isLost = isForLostField(event);
  const action = actionFor(event);
  if (!action) return;
  event.preventDefault();
  if (isLost) {
    showToast(NOTHING_DELETED);
    return;
  }
  // Held down, a key only walks.
  if (!event.repeat || ARROWS.has(event.key)) action();
}
