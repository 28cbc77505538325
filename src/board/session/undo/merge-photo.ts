// A merge photo brings back what it holds, and takes nothing away.
import { isTombstoned } from '../../document.ts';
import type { Board, BoardDocument } from '../../records.ts';

const idsOf = (entries: readonly { id: string }[]) => new Set(entries.map(({ id }) => id));

/** Its own entries in their order, and behind them what only the other has. */
function joined<E extends { id: string }>(first: readonly E[], second: readonly E[]): E[] {
  const known = idsOf(first);
  return [...first, ...second.filter(({ id }) => !known.has(id))];
}

export function without(board: Board, gone: (id: string) => boolean): Board {
  return {
    ...board,
    cards: Object.fromEntries(Object.entries(board.cards).filter(([id]) => !gone(id))),
    cardOrder: Object.fromEntries(
      Object.entries(board.cardOrder).map(([col, list]) => [col, list.filter((id) => !gone(id))]),
    ),
  };
}

/** The photo's cards stand in its columns and order, ahead of those that only the live board has. */
function mergeBoard(home: Board, photo: Board): Board {
  const cols = joined(photo.cols, home.cols);
  const [own, others] = [photo, home].map(({ cardOrder }) => new Map(Object.entries(cardOrder)));
  const lists = cols.map(({ id }) => [id, [...(own?.get(id) ?? []), ...(others?.get(id) ?? [])]]);
  return {
    ...home,
    ...photo,
    cols,
    cardOrder: Object.fromEntries(lists),
    cards: { ...home.cards, ...photo.cards },
  };
}

/** Both are normalized; neither is changed. */
export function mergePhoto(live: BoardDocument, photo: BoardDocument): BoardDocument {
  const brought = photo.boards.map((board) => without(board, (id) => isTombstoned(live, id)));
  const returning = new Set(brought.flatMap(({ cards }) => Object.keys(cards)));
  const byId = new Map(brought.map((board) => [board.id, board]));
  const homes = live.boards.map((board) => {
    const home = without(board, (id) => returning.has(id));
    const back = byId.get(board.id);
    return back ? mergeBoard(home, back) : home;
  });
  const templates = new Map(photo.templates.map((template) => [template.id, template]));
  return {
    ...live,
    boards: joined(homes, brought),
    templates: joined(
      live.templates.map((template) => templates.get(template.id) ?? template),
      photo.templates,
    ),
  };
}
