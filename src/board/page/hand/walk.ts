// The board by keyboard: arrows go from card to card and from column to column, and with Alt they take the card along.
import { kb } from '../../live/general.ts';
import { inBoardOrder } from '../../operations/lists.ts';
import { placeInRow } from '../../operations/place.ts';
import { session } from '../outside.ts';
import { cardElements } from '../view/shown.ts';
import { isRefusedOnGeneral } from './agreement.ts';
import { dropOnBoard } from './cards.ts';
import { dropColumn } from './columns.ts';
import { columnElements, isOnShow } from './elements.ts';
import { cardsFor } from './selection.ts';
import { cardsIn, headOf } from './stops.ts';

export interface Arrow {
  x: number;
  y: number;
}

/** Where the keyboard begins: the card that last had the focus. */
export const firstStop = (): HTMLElement | undefined => {
  const cards = [...cardElements().values()].filter(isOnShow);
  return cards.find(({ tabIndex }) => tabIndex === 0) ?? cards[0] ?? headOf(columnElements()[0]);
};

/** The card beside this one, or the column's head when it holds none. */
function beside(stop: HTMLElement, column: Element | undefined): HTMLElement | undefined {
  const cards = stop.dataset.id ? cardsIn(column) : [];
  const { top, height } = stop.getBoundingClientRect();
  const at = placeInRow(cards.length, (at) => cards[at]?.getBoundingClientRect().bottom, top + height / 2);
  return cards[Math.min(at, cards.length - 1)] ?? headOf(column);
}

export function walk(stop: HTMLElement, { x, y }: Arrow): void {
  const columns = columnElements();
  const column = columns.find((column) => column.contains(stop));
  const stops = [headOf(column), ...cardsIn(column)];
  const next = y === 0 ? beside(stop, columns[columns.indexOf(column ?? stop) + x]) : stops[stops.indexOf(stop) + y];
  next?.focus();
}

function carryCard(element: HTMLElement, cardId: string, { x, y }: Arrow): void {
  const columns = columnElements();
  const from = columns.findIndex((column) => column.contains(element));
  const target = columns[from + x];
  const ids = inBoardOrder(kb(session.live.KB), new Set(cardsFor(cardId)));
  const moving = new Set(ids);
  const others = (column: Element | undefined) =>
    cardsIn(column).filter(({ dataset }) => !moving.has(dataset.id ?? ''));
  const above = others(columns[from]).filter(
    (other) => other.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING,
  );
  const to = above.length + y;
  const rest = others(target);
  if (!target || to < 0 || (y > 0 && to > rest.length)) return;
  const following = rest.slice(to).map(({ dataset }) => dataset.id ?? '');
  dropOnBoard({ ids, colId: target.dataset.col ?? '', following });
  cardElements().get(cardId)?.scrollIntoView({ block: 'nearest' });
}

function carryColumn(colId: string, { x }: Arrow): void {
  if (x === 0 || isRefusedOnGeneral()) return;
  const { cols } = kb(session.live.KB);
  const to = cols.findIndex(({ id }) => id === colId) + x;
  const others = cols.map(({ id }) => id).filter((id) => id !== colId);
  if (to >= 0 && to <= others.length) dropColumn(colId, others.slice(to));
}

export function carry(stop: HTMLElement, arrow: Arrow): void {
  const { id } = stop.dataset;
  if (id) carryCard(stop, id, arrow);
  else carryColumn(stop.closest<HTMLElement>('.kb-col')?.dataset.col ?? '', arrow);
}
