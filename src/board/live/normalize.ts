// Turns a stored document of any version, also a damaged one, into the shape that the page works on. It runs before each
// save, so a document that has that shape already must keep its very text.
import { attempt } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import { type Fields, isRecord, recordOf, textOf } from '../../base/json.ts';
import { t } from '../../ui/strings.ts';
import type { Board, BoardColumn, BoardDocument } from '../records.ts';
import { KB_COL_COLORS, kbDefaultCols } from './columns.ts';
import { KB_ALL_ID } from './general.ts';
import { kbMigraColumnas, planCards } from './migrate.ts';
import { listOf } from './order.ts';
import { kbAparcadasEnSuSitio } from './parking.ts';
import { keepCardTexts, keepTexts } from './texts.ts';

const numberedBoardName = (number: number) => `${t('kbDefaultBoard')} ${number}`;

const boardId = (clock: Clock) => `b${clock.now().toString(36)}`;

/** A new board, which holds nothing. */
export function emptyBoard(clock: Clock, number: number): Board {
  const cols = kbDefaultCols();
  const cardOrder = Object.fromEntries(cols.map(({ id }) => [id, []]));
  return { id: boardId(clock), name: numberedBoardName(number), cols, cardOrder, cards: {} };
}

/** The id as a text. Another program may have written it as a number. */
const idOf = (value: unknown): string => (typeof value === 'number' ? String(value) : textOf(value));

function keepRecords(list: unknown[]): Fields[] {
  for (let at = list.length - 1; at >= 0; at--) {
    const entry = list[at];
    if (!isRecord(entry)) list.splice(at, 1);
    else if (typeof entry.id === 'number') entry.id = idOf(entry.id);
  }
  return list as Fields[];
}

/**
 * Makes each id unique: what is empty or comes a second time becomes `stem` and a number. Two computers may repair the
 * same file, and their boards are then merged by these ids, so nothing here is left to chance.
 */
function uniqueIds(ids: readonly string[], stem: string): string[] {
  const taken = new Set(['', ...ids]);
  const met = new Set(['']);
  return ids.map((id) => {
    let free = id;
    if (met.has(id)) for (let number = 2; taken.has(free); number++) free = `${stem}${number}`;
    taken.add(free);
    met.add(free);
    return free;
  });
}

/** The document with a list of boards. The first version held one board, without a name. */
function withBoardList(stored: Fields, clock: Clock): Fields & { boards: unknown[] } {
  const { boards, columns, cards } = stored;
  if (Array.isArray(boards)) return Object.assign(stored, { boards });
  return { boards: columns && cards ? [{ id: boardId(clock), name: numberedBoardName(1), columns, cards }] : [] };
}

/** Gives a board of the second version its columns. It had these alone, and no list of them. */
function nameColumns(board: Board, { columns }: Fields): void {
  const former = recordOf(columns);
  const idsIn = (colId: string) => (Array.isArray(former[colId]) ? [...former[colId]] : []);
  board.cols = kbDefaultCols();
  board.cardOrder = Object.fromEntries(board.cols.map(({ id }) => [id, idsIn(id)]));
  planCards(board, idsIn('todo'));
}

function repairColumns(board: Board): void {
  const ids = uniqueIds(
    board.cols.map(({ id }) => textOf(id)),
    'col',
  );
  board.cols.forEach((column: Partial<BoardColumn>, at) => {
    const id = ids[at] ?? '';
    column.id = id;
    keepTexts(column, ['title', 'color']);
    if (typeof column.title !== 'string') column.title = t('kbNewColTitle');
    column.color ||= KB_COL_COLORS[at % KB_COL_COLORS.length];
    listOf(board, id);
  });
  const known = new Set(ids);
  for (const colId of Object.keys(board.cardOrder)) if (!known.has(colId)) delete board.cardOrder[colId];
}

/** Each card stands once, in one column. What no column lists goes to the end of the first. */
function placeCards(board: Board): void {
  const placed = new Set<string>();
  for (const { id } of board.cols) {
    const list = listOf(board, id);
    const kept = list.map(idOf).filter((cardId) => {
      const stands = Object.hasOwn(board.cards, cardId) && !placed.has(cardId);
      if (stands) placed.add(cardId);
      return stands;
    });
    if (list.some((cardId, at) => cardId !== kept[at])) board.cardOrder[id] = kept;
  }
  const cardIds = Object.keys(board.cards);
  const first = board.cols[0];
  if (first && placed.size < cardIds.length) {
    listOf(board, first.id).push(...cardIds.filter((cardId) => !placed.has(cardId)));
  }
}

/** Gives each card the id under which it stands, and drops what is no card. */
function repairCards(cards: Fields): void {
  for (const [cardId, card] of Object.entries(cards)) {
    if (!isRecord(card)) {
      delete cards[cardId];
      continue;
    }
    if (card.id !== cardId) card.id = cardId;
    keepCardTexts(card);
  }
}

function normalizeBoard(stored: Fields, at: number): void {
  keepTexts(stored, ['name']);
  if (!stored.name) stored.name = numberedBoardName(at + 1);
  if (!isRecord(stored.cards)) stored.cards = {};
  repairCards(stored.cards as Fields);

  const board = stored as unknown as Board;
  if (!Array.isArray(stored.cols)) {
    nameColumns(board, stored);
    delete stored.columns;
  } else if (keepRecords(stored.cols).length === 0) stored.cols = kbDefaultCols();
  if (!isRecord(stored.cardOrder)) stored.cardOrder = {};

  kbMigraColumnas(board);
  repairColumns(board);
  placeCards(board);
}

function repairTemplates(templates: Fields[]): void {
  const ids = uniqueIds(
    templates.map(({ id }) => textOf(id)),
    'tpl',
  );
  templates.forEach((template, at) => {
    template.id = ids[at];
    keepCardTexts(template);
  });
}

/** Brings a stored document into today's shape. It changes it in place, unless it is none or of the first version. */
export function kbNormalize(stored: unknown, clock: Clock): BoardDocument {
  const document = withBoardList(isRecord(stored) ? stored : {}, clock);
  const boards = keepRecords(document.boards);
  const isFresh = boards.length === 0 || document !== stored;
  if (!Array.isArray(document.templates)) document.templates = [];
  repairTemplates(keepRecords(document.templates as unknown[]));
  for (const register of ['tombstones', 'purgadas']) if (!isRecord(document[register])) delete document[register];
  if (boards.length === 0) boards.push(emptyBoard(clock, 1) as unknown as Fields);
  const ids = uniqueIds(
    boards.map(({ id }, at) => textOf(id) || `b${at}${clock.now().toString(36)}`),
    'b',
  );
  boards.forEach((board, at) => {
    board.id = ids[at];
    normalizeBoard(board, at);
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
