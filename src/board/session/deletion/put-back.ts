// Deleted cards, columns and boards come back into a board document that may have changed since.
import { recordOf } from '../../../base/json.ts';
import { listOf } from '../../live/order.ts';
import type { Board, BoardDocument, KanbanCard } from '../../records.ts';
import type { Removed } from '../state.ts';

export interface Deleted {
  ids: ReadonlySet<string>;
  /** The board from before the deletion, which knows every place. */
  before: BoardDocument;
  /** The very objects that left the live board. */
  removed: Removed;
}

/** The live board gets the removed object itself, because the page holds it; an undo step gets a copy. */
type Taker = <Item>(removed: Record<string, Item> | undefined, id: string, former: Item) => Item;

const takeObject: Taker = (removed, id, former) =>
  removed && Object.hasOwn(removed, id) ? (removed[id] as typeof former) : structuredClone(former);

const takeCopy: Taker = (_removed, _id, former) => structuredClone(former);

function putColumns(home: Board, former: Board, { columnas }: Removed, take: Taker): void {
  former.cols.forEach((column, at) => {
    const isMissing = columnas && Object.hasOwn(columnas, column.id) && !home.cols.some(({ id }) => id === column.id);
    if (!isMissing) return;
    home.cols.splice(at, 0, take(columnas, column.id, column));
    home.cardOrder[column.id] = [];
  });
}

function putCards(home: Board, former: Board, { ids, removed }: Deleted, take: Taker): void {
  const missing = new Map<string, KanbanCard>();
  for (const [id, card] of Object.entries(former.cards)) {
    if (ids.has(id) && !Object.hasOwn(home.cards, id)) missing.set(id, take(removed.tarjetas, id, card));
  }
  if (missing.size === 0) return;
  home.cards = { ...home.cards, ...Object.fromEntries(missing) };
  for (const { id: colId } of home.cols) {
    const list = listOf(home, colId);
    former.cardOrder[colId]?.forEach((id, at) => {
      if (missing.has(id)) list.splice(at, 0, id);
    });
  }
}

export function putBack(document: BoardDocument, deleted: Deleted, isLive: boolean): void {
  const { ids, before, removed } = deleted;
  const take = isLive ? takeObject : takeCopy;
  const tombstones = recordOf(document.tombstones);
  for (const id of ids) delete tombstones[id];
  before.boards.forEach((former, at) => {
    const home = document.boards.find(({ id }) => id === former.id);
    if (home) {
      putColumns(home, former, removed, take);
      putCards(home, former, deleted, take);
    } else if (
      Object.hasOwn(removed.tableros ?? {}, former.id) ||
      Object.keys(former.cards).some((id) => ids.has(id))
    ) {
      const board = take(removed.tableros, former.id, former);
      // Another writer may have deleted the board, and its other cards with it.
      board.cards = Object.fromEntries(Object.entries(board.cards).filter(([id]) => ids.has(id)));
      document.boards.splice(at, 0, board);
    }
  });
}
