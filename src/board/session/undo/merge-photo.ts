// A merge photo brings back what it holds, and takes nothing away.
import { cardIds } from '../../document.ts';
import type { Board, BoardDocument } from '../../records.ts';
import { sinTarjetas } from '../../without-cards.ts';

const idsOf = (entries: readonly { id: string }[]) => new Set(entries.map(({ id }) => id));

/** Its own entries in their order, and behind them what only the other has. */
function joined<E extends { id: string }>(first: readonly E[], second: readonly E[]): E[] {
  const known = idsOf(first);
  return [...first, ...second.filter(({ id }) => !known.has(id))];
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

/** Both are normalized, and the photo holds no deleted card. Neither is changed. */
export function mergePhoto(live: BoardDocument, photo: BoardDocument): BoardDocument {
  const returning = new Set(cardIds(photo));
  const byId = new Map(photo.boards.map((board) => [board.id, board]));
  const homes = sinTarjetas(live, (id) => returning.has(id)).boards.map((home) => {
    const back = byId.get(home.id);
    return back ? mergeBoard(home, back) : home;
  });
  const templates = new Map(photo.templates.map((template) => [template.id, template]));
  return {
    ...live,
    boards: joined(homes, photo.boards),
    templates: joined(
      live.templates.map((template) => templates.get(template.id) ?? template),
      photo.templates,
    ),
  };
}
