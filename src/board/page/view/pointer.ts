// What the pointer does on the board. The board listens for all of its cards; each control of a card keeps what is meant
// for it.
import { $ } from '../../../ui/page/index.ts';
import { clickAnswer, doubleClickAnswer, keyInAnswer, pressAnswer } from '../card/answer-events.ts';
import { openAgent, playCard } from '../card/controls.ts';
import { kbSueltaTextoDeRespuesta, noteFocus, noteInput } from '../card/reading.ts';
import { openKbEditor } from '../editor/open.ts';
import { kbDragStart } from '../hand/drag/card.ts';
import { kbColDragStart } from '../hand/drag/column.ts';
import { openKbBoardMenu, openKbCardMenu, openKbColMenu } from '../hand/menus.ts';
import { kbCardClick, paintKbSelection, selection, selectKbCol } from '../hand/selection.ts';
import { isBoardShown } from './shown.ts';
import { keepTabStop, moveTabStop } from './tab-stop.ts';

/** What the pointer may meet: parts of a card with a meaning of their own, the card itself, and what lies around it. */
const MEETS = {
  answer: '.kb-card-resp',
  play: '.kb-card-play',
  pill: '.kb-agent-pill',
  /** Where a title is typed. */
  field: '.kb-inline-title, .kb-inline-agent-wrap, .kb-col-title-input',
  card: '.kb-card',
  head: '.kb-col-head',
  column: '.kb-col',
};

interface Hit {
  kind: keyof typeof MEETS | 'board';
  /** The element of that kind. */
  element: HTMLElement;
  cardId: string;
  colId: string;
}

function hitOf({ target, currentTarget }: Event): Hit {
  const at = (selector: string) => (target as Element).closest<HTMLElement>(selector);
  const cardId = at(MEETS.card)?.dataset.id ?? '';
  const colId = at(MEETS.column)?.dataset.col ?? '';
  for (const [kind, selector] of Object.entries(MEETS)) {
    const element = at(selector);
    if (element) return { kind: kind as keyof typeof MEETS, element, cardId, colId };
  }
  return { kind: 'board', element: currentTarget as HTMLElement, cardId, colId };
}

function onPointerDown(event: PointerEvent): void {
  const { kind, cardId, colId } = hitOf(event);
  if (kind === 'answer') pressAnswer(event, cardId);
  else if (kind === 'card') kbDragStart(event, cardId);
  else if (kind === 'head') kbColDragStart(event, colId);
}

/** Hears a press on an answer. On a scroll bar, it may come as this event alone. */
function onMouseDown(event: MouseEvent): void {
  const { kind, cardId } = hitOf(event);
  if (kind === 'answer') pressAnswer(event, cardId);
}

/** What the first of several clicks hit. It may have ended a title, so that something else lies here by the second. */
let clicked: Pick<Hit, 'cardId' | 'kind'> = { kind: 'board', cardId: '' };

function onClick(event: MouseEvent): void {
  const { kind, element, cardId, colId } = hitOf(event);
  if (event.detail < 2) clicked = { kind, cardId };
  else if (kind !== clicked.kind || cardId !== clicked.cardId) return;
  if (kind === 'answer') clickAnswer(event, element, cardId);
  else if (kind === 'play') playCard(cardId);
  else if (kind === 'pill') openAgent(element);
  else if (kind === 'head' || kind === 'column') selectKbCol(colId);
  else if (kind === 'card') kbCardClick(event, cardId);
}

function onDoubleClick(event: MouseEvent): void {
  const { kind, cardId } = hitOf(event);
  if (kind === 'answer') doubleClickAnswer(event, cardId);
  if (clicked.kind !== 'card') return;
  event.preventDefault();
  openKbEditor(clicked.cardId);
}

function selectAlone(cardId: string): void {
  selection.kbSelCards.clear();
  selection.kbSelCards.add(cardId);
  selection.kbSelectedCol = null;
  selection._kbLastClicked = cardId;
  paintKbSelection();
}

function onContextMenu(event: MouseEvent): void {
  const { kind, cardId, colId } = hitOf(event);
  // These have the system's menu, for their text.
  if (kind === 'answer' || kind === 'field') return;
  event.preventDefault();
  event.stopPropagation();
  if (cardId) {
    kbSueltaTextoDeRespuesta();
    if (!selection.kbSelCards.has(cardId)) selectAlone(cardId);
    openKbCardMenu(event, cardId);
  } else if (colId) {
    openKbColMenu(event, colId);
  } else {
    openKbBoardMenu(event);
  }
}

function onFocusIn(event: FocusEvent): void {
  noteFocus(event);
  const target = event.target as HTMLElement;
  const card = target.closest<HTMLElement>(MEETS.card);
  if (card) moveTabStop(card);
  // After a press beside the cards, the arrows begin at the tab stop.
  else if (target.matches('.kb-col-body')) target.blur();
}

function onKeyDown(event: KeyboardEvent): void {
  if (hitOf(event).kind === 'answer') keyInAnswer(event);
}

export function followPointer(): void {
  const board = $('kbBoard');
  board.addEventListener('pointerdown', onPointerDown);
  board.addEventListener('mousedown', onMouseDown);
  board.addEventListener('click', onClick);
  board.addEventListener('dblclick', onDoubleClick);
  board.addEventListener('contextmenu', onContextMenu);
  board.addEventListener('focusin', onFocusIn);
  // Heard before any key of the board's own.
  board.addEventListener('keydown', onKeyDown, true);
  for (const type of ['pointerdown', 'keydown']) document.addEventListener(type, noteInput, true);
  document.addEventListener('keydown', ({ key }) => key === 'Tab' && isBoardShown() && keepTabStop(board), true);
}
