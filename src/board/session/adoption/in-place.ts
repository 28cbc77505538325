// A document takes the place of the live one, and the objects stay: panels, turns and the editor hold boards and cards.
import { isPurged, isTombstoned, tarjetasVivas } from '../../document.ts';
import type { Board, BoardDocument } from '../../records.ts';
import type { Removed } from '../state.ts';

/** Gives an object the fields of another. Texts of boards are compared, so the fields take the order of `next`, too. */
function become<T extends object>(kept: T | undefined, next: T): T {
  if (!kept || kept === next) return next;
  const keys = Object.keys(kept);
  const nextKeys = Object.keys(next);
  if (keys.length !== nextKeys.length || keys.some((key, at) => key !== nextKeys[at])) {
    for (const key of keys) delete kept[key as keyof T];
  }
  return Object.assign(kept, next);
}

/** Makes the function that hands out each earlier object once, with the fields of the next. */
function keeper<T extends object>(entries: Iterable<readonly [string, T]>) {
  const kept = new Map(entries);
  return (id: string, next: T): T => {
    const object = kept.get(id);
    kept.delete(id);
    return become(object, next);
  };
}

const columnsOf = (board?: Board) => (board?.cols ?? []).map((column) => [column.id, column] as const);

/** Puts `next` in the place of the live document, and answers how many of its tombstones outlived that. */
export function restoreInPlace(live: BoardDocument, next: BoardDocument, removed?: Removed | null): number {
  const earlier = [...Object.values(removed?.tableros ?? {}), ...live.boards];
  const keepBoard = keeper(earlier.map((board) => [board.id, board] as const));
  const keepCard = keeper([
    ...Object.entries(removed?.tarjetas ?? {}),
    ...earlier.flatMap(({ cards }) => Object.entries(cards)),
  ]);
  const columns = new Map(earlier.map((board) => [board.id, columnsOf(board)]));

  const boards = next.boards.map((board) => {
    const keepColumn = keeper([...Object.entries(removed?.columnas ?? {}), ...(columns.get(board.id) ?? [])]);
    return keepBoard(board.id, {
      ...board,
      cols: board.cols.map((column) => keepColumn(column.id, column)),
      cards: Object.fromEntries(Object.entries(board.cards).map(([id, card]) => [id, keepCard(id, card)])),
    });
  });

  const { rev, purgadas, tombstones } = live;
  become(live, {
    ...next,
    boards,
    ...(rev !== undefined && next.rev === undefined && { rev }),
    ...(purgadas && !next.purgadas && { purgadas }),
  });

  const alive = tarjetasVivas(live);
  const outlived = Object.entries(tombstones ?? {}).filter(
    ([id]) => !alive?.has(id) && !isPurged(live, id) && !isPurged({ purgadas }, id) && !isTombstoned(live, id),
  );
  if (outlived.length > 0) live.tombstones = { ...live.tombstones, ...Object.fromEntries(outlived) };
  return outlived.length;
}
