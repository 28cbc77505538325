// Turns a stored document of any version, also a damaged one, into the shape that the page works on. It runs before each
// save, so a document that has that shape already must keep its very text.
import { attempt } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import { timedId } from '../../base/ids.ts';
import { type Fields, isRecord, textOf } from '../../base/json.ts';
import { t } from '../../ui/strings.ts';
import type { Board, BoardColumn, BoardDocument } from '../records.ts';
import { KB_COL_COLORS, kbDefaultCols } from './columns.ts';
import { KB_ALL_ID } from './general.ts';
import { kbMigraColumnas } from './migrate.ts';
import { listOf } from './order.ts';
import { kbAparcadasEnSuSitio } from './parking.ts';

export const kbCid = (clock: Clock) => timedId(clock, 'col', 3);

export const numberedBoardName = (number: number) => `${t('kbDefaultBoard')} ${number}`;

const boardId = (clock: Clock) => `b${clock.now().toString(36)}`;

/** A new board, which holds nothing. */
export function emptyBoard(clock: Clock, number: number): Board {
  const cols = kbDefaultCols();
  const cardOrder = Object.fromEntries(cols.map(({ id }) => [id, []]));
  return { id: boardId(clock), name: numberedBoardName(number), cols, cardOrder, cards: {} };
}

function keepRecords(list: unknown[]): Fields[] {
  for (let at = list.length - 1; at >= 0; at--) if (!isRecord(list[at])) list.splice(at, 1);
  return list as Fields[];
}

/** The first version held one board, without a name. */
function withBoardList(stored: Fields, clock: Clock): Fields & { boards: unknown[] } {
  const { boards, columns, cards } = stored;
  if (Array.isArray(boards)) return Object.assign(stored, { boards });
  return { boards: columns && cards ? [{ id: boardId(clock), name: numberedBoardName(1), columns, cards }] : [] };
}

/** The second version had these columns alone, and no list of them. */
function nameColumns(board: Fields): void {
  const former = isRecord(board.columns) ? board.columns : {};
  const cards = board.cards as Board['cards'];
  const idsIn = (colId: string) => (Array.isArray(former[colId]) ? [...former[colId]] : []);
  const cols = kbDefaultCols();
  const cardOrder = Object.fromEntries(cols.map(({ id }) => [id, idsIn(id)]));
  const waiting = cardOrder.waiting ?? [];
  for (const cardId of idsIn('todo')) {
    if (waiting.includes(cardId)) continue;
    waiting.push(cardId);
    const card = cards[cardId];
    if (card) card.column = 'waiting';
  }
  delete board.columns;
  Object.assign(board, { cols, cardOrder });
}

function repairColumns(board: Board, clock: Clock): void {
  const taken = new Set<string>();
  board.cols.forEach((column: Partial<BoardColumn>, at) => {
    // A column of this name could not have a list.
    if (!textOf(column.id) || column.id === '__proto__' || taken.has(column.id ?? '')) column.id = kbCid(clock);
    if (typeof column.title !== 'string') column.title = t('kbNewColTitle');
    column.color ||= KB_COL_COLORS[at % KB_COL_COLORS.length];
    taken.add(column.id ?? '');
    listOf(board, column.id ?? '');
  });
  for (const colId of Object.keys(board.cardOrder)) if (!taken.has(colId)) delete board.cardOrder[colId];
}

/** Each card stands once, in one column. What no column lists goes to the end of the first. */
function placeCards(board: Board): void {
  const placed = new Set<string>();
  for (const { id } of board.cols) {
    const list = listOf(board, id);
    const kept = list.filter((cardId) => {
      const stands = Object.hasOwn(board.cards, cardId) && !placed.has(cardId);
      if (stands) placed.add(cardId);
      return stands;
    });
    if (kept.length < list.length) board.cardOrder[id] = kept;
  }
  const cardIds = Object.keys(board.cards);
  const first = board.cols[0];
  if (first && placed.size < cardIds.length) {
    listOf(board, first.id).push(...cardIds.filter((cardId) => !placed.has(cardId)));
  }
}

function normalizeBoard(stored: Fields, at: number, clock: Clock): void {
  if (!textOf(stored.id)) stored.id = `b${at}${clock.now().toString(36)}`;
  if (!textOf(stored.name)) stored.name = numberedBoardName(at + 1);
  if (!isRecord(stored.cards)) stored.cards = {};
  const cards = stored.cards as Fields;
  for (const [cardId, card] of Object.entries(cards)) if (!isRecord(card)) delete cards[cardId];

  if (!Array.isArray(stored.cols)) nameColumns(stored);
  else if (keepRecords(stored.cols).length === 0) stored.cols = kbDefaultCols();
  if (!isRecord(stored.cardOrder)) stored.cardOrder = {};

  const board = stored as unknown as Board;
  kbMigraColumnas(board);
  repairColumns(board, clock);
  placeCards(board);
}

/** Changes the document in place, unless it is none or of the first version. */
export function kbNormalize(stored: unknown, clock: Clock): BoardDocument {
  const document = withBoardList(isRecord(stored) ? stored : {}, clock);
  const boards = keepRecords(document.boards);
  const isFresh = boards.length === 0 || document !== stored;
  if (!Array.isArray(document.templates)) document.templates = [];
  if (boards.length === 0) boards.push(emptyBoard(clock, 1) as unknown as Fields);
  boards.forEach((board, at) => {
    normalizeBoard(board, at, clock);
  });
  if (isFresh && !document.activeId) document.activeId = KB_ALL_ID;
  if (document.activeId !== KB_ALL_ID && !boards.some(({ id }) => id === document.activeId)) {
    document.activeId = boards[0]?.id;
  }
  document.version = 3;
  const normal = document as unknown as BoardDocument;
  attempt(() => kbAparcadasEnSuSitio(normal, clock));
  return normal;
}
