// A merge photo brings back what it holds, and takes nothing away.
import { cardIds } from '../../document.ts';
import type { Board, BoardDocument } from '../../records.ts';
import { sinTarjetas } from '../../without-cards.ts';
import { keyOf } from '../adoption/keys.ts';
import { mergeOrder } from '../adoption/order.ts';

const idsOf = (entries: readonly { id: string }[]) => new Set(entries.map(({ id }) => id));

/** The entries of the first in their order, and behind them what only the second has. */
function joined<E extends { id: string }>(first: readonly E[], second: readonly E[]): E[] {
  const known = idsOf(first);
  return [...first, ...second.filter(({ id }) => !known.has(id))];
}

/**
 * Merges a photo's board into the live one. The photo's cards stand in its columns and order, ahead of those that only
 * the live board has. With `live`, the board before its returning cards were taken out, those others stay where they
 * stand.
 */
function mergeBoard(home: Board, photo: Board, live?: Board): Board {
  const cols = joined(photo.cols, home.cols);
  const [own, others, standing] = [photo, home, live].map((board) => new Map(Object.entries(board?.cardOrder ?? {})));
  function listOf(col: string): string[] {
    const [back, now] = [own?.get(col) ?? [], standing?.get(col) ?? []];
    const list = [...back, ...(others?.get(col) ?? [])];
    const members = new Set(list);
    // Only the photo changes the order of `now`, so nothing clashes.
    const judge = { rules: 'ours' as const, clashed: false };
    return live ? mergeOrder(judge, keyOf.order(col), [now, back, now], (id) => members.has(id)) : list;
  }
  return {
    ...home,
    ...photo,
    cols,
    cardOrder: Object.fromEntries(cols.map(({ id }) => [id, listOf(id)])),
    cards: { ...home.cards, ...photo.cards },
  };
}

/**
 * The live document with what the photo holds. Both are normalized, and the photo holds no deleted card. Neither is
 * changed.
 */
export function mergePhoto(live: BoardDocument, photo: BoardDocument, isStep: boolean): BoardDocument {
  const returning = new Set(cardIds(photo));
  const byId = new Map(photo.boards.map((board) => [board.id, board]));
  const homes = sinTarjetas(live, (id) => returning.has(id)).boards.map((home, at) => {
    const back = byId.get(home.id);
    return back ? mergeBoard(home, back, isStep ? live.boards[at] : undefined) : home;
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
