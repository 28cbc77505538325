/*
 * Defines the four fixed columns and finds them on a board by id. The lookups change nothing and
 * return the board's own record, whereas fixedColumn and kbDefaultCols build new records on each
 * call, so no two boards share one.
 */
import type { Clock } from '../../base/clock.ts';
import { timedId } from '../../base/ids.ts';
import { textOf } from '../../base/json.ts';
import { type TextKey, t } from '../../ui/strings.ts';
import type { Board, BoardColumn } from '../records.ts';

export const kbCid = (clock: Clock) => timedId(clock, 'col', 3);

/** A new column takes the colour at its place. */
export const KB_COL_COLORS = [
  '#f5a623',
  '#a767e5',
  '#12bcfe',
  '#4fcf70',
  '#ff7ab6',
  '#7c9cff',
  '#ffd166',
  '#2ec4b6',
] as const;

/** The columns that every board has, in their usual order. */
const FIXED_COLUMNS = {
  waiting: ['kbColWaiting', '#a767e5'],
  progress: ['kbColProgress', '#12bcfe'],
  review: ['kbColReview', '#ff7ab6'],
  done: ['kbColDone', '#4fcf70'],
} as const satisfies Record<string, readonly [title: TextKey, color: string]>;

export type FixedColumn = keyof typeof FIXED_COLUMNS;

export const isFixedColumn = (id: string): id is FixedColumn => Object.hasOwn(FIXED_COLUMNS, id);

export function fixedColumn(id: FixedColumn): BoardColumn {
  const [title, color] = FIXED_COLUMNS[id];
  return { id, title: t(title), color };
}

export const kbDefaultCols = (): BoardColumn[] => (Object.keys(FIXED_COLUMNS) as FixedColumn[]).map(fixedColumn);

/** What the column's head shows. */
export function kbColTitle({ id, title, tituloPropio }: BoardColumn): string {
  // A stored title of a fixed column counts only with tituloPropio: a column with id done and
  // title Listo shows the standard name until that flag is set.
  return isFixedColumn(id) && !tituloPropio ? t(FIXED_COLUMNS[id][0]) : textOf(title);
}

const columnWithId = ({ cols }: Board, id: FixedColumn) => cols.find((column) => column.id === id);

/**
 * The last column stands in for a missing done column; only a board without columns gives
 * undefined.
 */
export const kbDoneCol = (board: Board): BoardColumn | undefined => columnWithId(board, 'done') ?? board.cols.at(-1);

export const kbRevisionCol = (board: Board): BoardColumn | undefined => columnWithId(board, 'review');

/**
 * Failing the id, the first column whose title contains progress or proceso, in upper or lower
 * case.
 */
export const kbColEnProceso = (board: Board): BoardColumn | undefined =>
  columnWithId(board, 'progress') ?? board.cols.find(({ title }) => /progress|proceso/i.test(textOf(title)));
