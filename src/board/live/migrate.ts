// Brings the columns of any earlier version into today's four fixed ones, beside the user's own.
import { textOf } from '../../base/json.ts';
import type { Board, BoardColumn } from '../records.ts';
import { type FixedColumn, fixedColumn, isFixedColumn } from './columns.ts';
import { listOf } from './order.ts';

const placeOf = ({ cols }: Board, id: string) => cols.findIndex((column) => column.id === id);

function insert(board: Board, id: FixedColumn, at: number): void {
  board.cols.splice(at, 0, fixedColumn(id));
  listOf(board, id);
}

/** Puts cards to the end of "Planificado", in their order. */
export function planCards(board: Board, cardIds: Iterable<string>): void {
  const waiting = listOf(board, 'waiting');
  const planned = new Set(waiting);
  for (const cardId of cardIds) {
    if (planned.has(cardId)) continue;
    planned.add(cardId);
    waiting.push(cardId);
    if (Object.hasOwn(board.cards, cardId)) Object.assign(board.cards[cardId] ?? {}, { column: 'waiting' });
  }
}

/** Folds "todo", the former first column, into "Planificado". A card that also stands elsewhere stays there. */
function foldTodo(board: Board): void {
  if (placeOf(board, 'todo') < 0) return;
  board.cols = board.cols.filter(({ id }) => id !== 'todo');
  const elsewhere = new Map<string, string>();
  for (const { id } of board.cols) {
    for (const cardId of listOf(board, id)) if (!elsewhere.has(cardId)) elsewhere.set(cardId, id);
  }
  const moving = [...listOf(board, 'todo')];
  for (const [cardId, card] of Object.entries(board.cards)) {
    if (card.column !== 'todo') continue;
    card.column = elsewhere.get(cardId) ?? 'todo';
    moving.push(cardId);
  }
  planCards(
    board,
    moving.filter((cardId) => !elsewhere.has(cardId)),
  );
}

/** Makes a last column of the user's own the done column, on the board's first pass. */
function adoptDone(board: Board, last: BoardColumn): void {
  const cards = [...listOf(board, 'done'), ...listOf(board, last.id)];
  delete board.cardOrder[last.id];
  board.cardOrder.done = [...new Set(cards)];
  for (const card of Object.values(board.cards)) if (card.column === last.id) card.column = 'done';
  Object.assign(last, { id: 'done', tituloPropio: true });
}

function ensureDone(board: Board): void {
  if (placeOf(board, 'done') >= 0) return;
  const last = board.cols.at(-1);
  if (!board.kbCols22 && last && textOf(last.id) && !isFixedColumn(last.id)) adoptDone(board, last);
  else insert(board, 'done', board.cols.length);
}

/** Adds "Para revisar" where it is missing. Never last: the last column stands in for a missing done column. */
function ensureReview(board: Board): void {
  if (placeOf(board, 'review') >= 0) return;
  const progress = placeOf(board, 'progress');
  const done = placeOf(board, 'done');
  insert(board, 'review', progress < done ? progress + 1 : done);
}

export function kbMigraColumnas(board: Board): void {
  if (placeOf(board, 'waiting') < 0) insert(board, 'waiting', 0);
  foldTodo(board);
  if (placeOf(board, 'progress') < 0) insert(board, 'progress', placeOf(board, 'waiting') + 1);
  ensureDone(board);
  ensureReview(board);
  board.kbCols22 = true;
}
