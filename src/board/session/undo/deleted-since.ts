// What the user has deleted since an older copy of his board was saved. The copy has come back as a restored backup or a late
// file: one step of Undo puts the deleted things back where they stood there, and changes nothing else.
import { cardIds, isPurged, isTombstoned } from '../../document.ts';
import { kbColTitle } from '../../live/columns.ts';
import { allCards } from '../../live/general.ts';
import type { BoardDocument, KanbanCard } from '../../records.ts';
import { addedIn, comparable } from '../adoption/changes.ts';
import { keyOf } from '../adoption/keys.ts';
import { placedCards } from '../adoption/merge.ts';
import { asGaveWay } from './photos.ts';
import { returningId, withReturned } from './returned.ts';

/** Something that was deleted: a card by the id that it will have, anything else by its key. */
interface Thing {
  id: string;
  name: string;
}

interface Deleted {
  /** The step, as a merge photo. */
  photo: string;
  /** What it brings back. */
  things: Thing[];
}

/** Tells whether a card of the copy is there again: an undo has put it back as a new one. */
function backAlready(live: BoardDocument, copy: BoardDocument): (card: KanbanCard) => boolean {
  const known = new Set(cardIds(copy));
  const markOf = ({ createdAt, title }: KanbanCard) => `${createdAt} ${title}`;
  const back = new Set(allCards(live).flatMap((card) => (known.has(card.id) || !card.createdAt ? [] : markOf(card))));
  return (card) => back.has(markOf(card));
}

/** The boards, columns and templates among `keys`. The columns of a deleted board go without saying. */
function namedAmong({ boards, templates }: BoardDocument, keys: readonly string[]): Thing[] {
  const isDeleted = ({ id }: Thing) => keys.includes(id);
  const [gone, staying] = [true, false].map((is) => boards.filter(({ id }) => keys.includes(keyOf.board(id)) === is));
  return [
    ...(gone ?? []).map(({ id, name }) => ({ id: keyOf.board(id), name })),
    ...(staying ?? []).flatMap(({ id, cols }) =>
      cols.map((column) => ({ id: keyOf.column(id, column.id), name: kbColTitle(column) })).filter(isDeleted),
    ),
    ...templates.map(({ id, title }) => ({ id: keyOf.template(id), name: title })).filter(isDeleted),
  ];
}

/** Both boards are normalized, and the live one has what it merely lacked. Null when nothing of the copy was deleted. */
export function deletedSince(
  live: BoardDocument,
  copy: BoardDocument,
  purged: { has(id: string): boolean },
): Deleted | null {
  const alive = new Set(cardIds(live));
  const isBack = backAlready(live, copy);
  const isUsedUp = (id: string) => isTombstoned(live, id) || isPurged(live, id) || purged.has(id);
  const cards = [...placedCards(copy).values()].flatMap(({ card }) => {
    const id = returningId(card.id, isUsedUp);
    return alive.has(card.id) || alive.has(id) || isBack(card) ? [] : { id, former: card.id, name: card.title };
  });
  const others = addedIn(comparable(live), comparable(copy)).filter((key) => !key.startsWith(keyOf.card('')));
  if (cards.length + others.length === 0) return null;

  const newIds = new Map(cards.map(({ former, id }) => [former, id]));
  // Of the other cards it only tells where they stood.
  const boards = copy.boards.map((board) => {
    const held = Object.entries(board.cards).map(([id, card]) => [id, newIds.has(id) ? card : { id }]);
    return { ...board, cards: Object.fromEntries(held) };
  });
  const { tombstones: _trash, purgadas: _purged, ...rest } = copy;
  const templates = copy.templates.filter(({ id }) => others.includes(keyOf.template(id)));
  const { document, gaveWay } = withReturned(
    {
      document: { ...rest, boards, templates },
      isMerge: true,
      isStep: false,
      isDeletion: false,
      changedSince: new Set(),
      gaveWay: new Set([...cards.map(({ former }) => keyOf.card(former)), ...others]),
    },
    newIds,
  );
  return { photo: asGaveWay([...gaveWay])(JSON.stringify(document)), things: [...cards, ...namedAmong(copy, others)] };
}
