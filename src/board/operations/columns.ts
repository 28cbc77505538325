// What the user does with whole columns of one board. Nothing here saves or repaints.
import type { Clock } from '../../base/clock.ts';
import { textOf } from '../../base/json.ts';
import { type TextKey, t } from '../../ui/strings.ts';
import { isFixedColumn, KB_COL_COLORS, kbCid, kbColTitle } from '../live/columns.ts';
import { kb, kbIsAll } from '../live/general.ts';
import { listOf } from '../live/order.ts';
import type { Board, BoardColumn, BoardDocument, KanbanCard } from '../records.ts';
import { addCleanCopy } from './cards.ts';

function placeAfter({ cols }: Board, colId: string | null, column: BoardColumn): void {
  const at = cols.findIndex(({ id }) => id === colId);
  cols.splice(at < 0 ? cols.length : at + 1, 0, column);
}

/** Adds a column after `afterColId`, or at the end. */
export function addColumn(board: Board, afterColId: string | null, clock: Clock): BoardColumn {
  const color = KB_COL_COLORS[board.cols.length % KB_COL_COLORS.length] ?? KB_COL_COLORS[0];
  const column = { id: kbCid(clock), title: t('kbNewColTitle'), color };
  placeAfter(board, afterColId, column);
  board.cardOrder[column.id] = [];
  return column;
}

/** Copies a column, with clean copies of its cards, and puts the copy right behind it. */
export function duplicateColumn(document: BoardDocument, colId: string, clock: Clock): BoardColumn | undefined {
  const board = kb(document);
  const source = board.cols.find(({ id }) => id === colId);
  if (!source) return undefined;
  const column = { id: kbCid(clock), title: textOf(source.title) + t('kbCopySuffix'), color: source.color };
  const cards = listOf(board, colId).flatMap((cardId) => board.cards[cardId] ?? []);
  board.cardOrder[column.id] = cards.map((card) => {
    const copy = addCleanCopy(document, board, card, clock);
    copy.column = column.id;
    return copy.id;
  });
  placeAfter(board, colId, column);
  return column;
}

/** The reason why the shown board keeps this column, or nothing. */
export function whyColumnStays(document: BoardDocument, colId: string): TextKey | undefined {
  if (kbIsAll(document)) return 'kbNotInAll';
  if (kb(document).cols.length <= 1) return 'kbMinCol';
  return isFixedColumn(colId) ? 'kbColFija' : undefined;
}

/** Removes a column with its cards, and answers what there was. */
export function removeColumn(
  board: Board,
  colId: string,
): { ids: string[]; tarjetas: Record<string, KanbanCard>; columnas: Record<string, BoardColumn> } {
  const ids = [...listOf(board, colId)];
  const cards = ids.flatMap((id) => board.cards[id] ?? []);
  const column = board.cols.find(({ id }) => id === colId);
  for (const { id } of cards) delete board.cards[id];
  if (column) board.cols.splice(board.cols.indexOf(column), 1);
  delete board.cardOrder[colId];
  return {
    ids,
    tarjetas: Object.fromEntries(cards.map((card) => [card.id, card])),
    columnas: column ? Object.fromEntries([[colId, column]]) : {},
  };
}

/**
 * Moves a column before the first of `following` that the board has, else to the end. False when that changes nothing.
 */
export function moveColumn({ cols }: Board, colId: string, following: readonly string[]): boolean {
  const from = cols.findIndex(({ id }) => id === colId);
  const [column] = from < 0 ? [] : cols.splice(from, 1);
  if (!column) return false;
  const next = following.find((id) => cols.some((other) => other.id === id));
  const to = next === undefined ? cols.length : cols.findIndex(({ id }) => id === next);
  cols.splice(to, 0, column);
  return to !== from;
}

/** Renames a column. An empty title, or the one that it shows, keeps the column as it is. False then. */
export function renameColumn(column: BoardColumn, typed: string): boolean {
  const title = typed.trim();
  if (!title || title === kbColTitle(column)) return false;
  Object.assign(column, { title, tituloPropio: true });
  return true;
}
