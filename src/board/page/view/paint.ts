import { attempt } from '../../../base/answer.ts';
import { applyKbFilter, kbFilterState } from '../../../chat/page/find/index.ts';
import { $, arrange } from '../../../ui/page/index.ts';
import { kb } from '../../live/general.ts';
import { kbAparcadasEnSuSitio } from '../../live/parking.ts';
import type { Board, KanbanCard } from '../../records.ts';
import { kbCardEl, paintCard } from '../card/element.ts';
import { openPass, type Pass } from '../card/pass.ts';
import { kbSyncEmbeds } from '../embeds/embed.ts';
import { paintKbSelection } from '../hand/selection.ts';
import { outside, session } from '../outside.ts';
import { renderBoardName } from './board-name.ts';
import { columnElement, paintColumn, type ShownColumn } from './columns.ts';
import { drawLater, isDrawnLater } from './drawn-later.ts';
import { cardElements, isBoardShown, noteCards } from './shown.ts';
import { keepTabStop } from './tab-stop.ts';

/** The most cards of a column that a high window shows. */
const IN_VIEW = 40;

/** The columns on the board, by their ids. */
let columns = new Map<string, ShownColumn>();

/** The board that stands there. Columns of one name are the same elements on every board. */
let painted = '';

function cardsOf({ cardOrder, cards }: Board, colId: string): KanbanCard[] {
  return (cardOrder[colId] ?? []).flatMap((cardId) => (Object.hasOwn(cards, cardId) ? (cards[cardId] ?? []) : []));
}

/** The element of a card, up to date. `at`: its place in the column. */
function elementFor(card: KanbanCard, at: number, pass: Pass): HTMLElement {
  const shown = cardElements().get(card.id);
  const isInView = at < IN_VIEW;
  if (!shown) return isInView ? kbCardEl(card, pass) : drawLater(card);
  // While its title is being typed it stays as it is.
  if ((isInView || !isDrawnLater(shown)) && !shown.classList.contains('kb-editing')) paintCard(shown, card, pass);
  return shown;
}

function paintBoard(board: Board): void {
  if (board.id !== painted) for (const { body } of columns.values()) body.scrollTop = 0;
  painted = board.id;
  const pass = openPass();
  const nextCards = new Map<string, HTMLElement>();
  const next = board.cols.map((column) => {
    const shown = columns.get(column.id) ?? columnElement(column);
    paintColumn(shown, column, board.cardOrder[column.id]?.length ?? 0);
    const elements = cardsOf(board, column.id).map((card, at) => {
      const element = elementFor(card, at, pass);
      nextCards.set(card.id, element);
      return element;
    });
    return { id: column.id, shown, elements };
  });
  for (const [cardId, element] of cardElements()) if (!nextCards.has(cardId)) element.remove();
  noteCards(nextCards);

  for (const { shown, elements } of next) arrange(shown.body, elements);
  const nextColumns = new Map(next.map(({ id, shown }) => [id, shown]));
  for (const [colId, { element }] of columns) if (!nextColumns.has(colId)) element.remove();
  columns = nextColumns;

  const grid = $('kbBoard');
  const tracks = Math.max(next.length, 1);
  grid.style.gridTemplateColumns = `repeat(${tracks}, minmax(0, 1fr))`;
  grid.style.setProperty('--columns', String(tracks));
  arrange(
    grid,
    next.map(({ shown }) => shown.element),
  );
  keepTabStop(grid);
}

/** Keeps what is being typed on the board. Given at the start, because an end of the typing repaints the board. */
let keepTyped: () => void;

export function keepTypedBy(keep: typeof keepTyped): void {
  keepTyped = keep;
}

function paint(): void {
  attempt(() => kbAparcadasEnSuSitio(session.live.KB, outside.clock));
  attempt(keepTyped);
  // What that has saved is part of this repaint.
  isOutdated = false;
  outside.cards.inOnePass(() => {
    kbSyncEmbeds();
    renderBoardName();
    paintBoard(kb(session.live.KB));
  });
  paintKbSelection();
  if (kbFilterState._kbFilter) applyKbFilter();
}

let isPainting = false;
let isOutdated = false;

/**
 * Brings the board and its cards in the chats up to date. It may be called at any moment, also by what a repaint itself
 * sets off. A board that is not shown is painted when it is.
 */
export function renderKanban(): void {
  if (!isBoardShown()) {
    outside.cards.inOnePass(kbSyncEmbeds);
    return;
  }
  isOutdated = true;
  if (isPainting) return;
  isPainting = true;
  try {
    while (isOutdated) paint();
  } finally {
    isPainting = false;
  }
}

/** Repaints the board, or else the manager's overview, which tells of the cards under way. */
export function repaintIfShown(): void {
  if (isBoardShown()) renderKanban();
  else outside.managerView.scheduleRenderZuvBoard();
}
