// Two writers' boards become one. No argument is changed, and what the result does not edit, it shares with them.
import { isPurged, isTombstoned } from '../../document.ts';
import { kbIsAll } from '../../live/general.ts';
import type { Board, BoardDocument } from '../../records.ts';
import { mergeCard, type PlacedCard } from './card.ts';
import { choose, type Judge, sameJson, type Versions } from './judge.ts';
import { keyOf, TEMPLATES } from './keys.ts';
import { mergeOrder } from './order.ts';

export interface Sides {
  /** The document on which both last agreed. */
  was: BoardDocument;
  ours: BoardDocument;
  theirs: BoardDocument;
  /** Cards that this page knows to be purged. */
  purged: { has(id: string): boolean };
}

type Cards = Map<string, PlacedCard>;
type Entry = { id: string };

/**
 * Finds each card through the column lists. A card that no list names is left out, and an id that
 * is listed twice keeps its first place: with x in a list of board A and again in one of board B,
 * x belongs to A.
 */
export function placedCards({ boards }: BoardDocument): Cards {
  const placed: Cards = new Map();
  for (const { id: board, cards, cardOrder } of boards) {
    for (const [col, list] of Object.entries(cardOrder)) {
      for (const id of list) {
        // Ids are data, so one such as `constructor` must not find what an object inherits.
        const card = Object.hasOwn(cards, id) ? cards[id] : undefined;
        if (card && !placed.has(id)) placed.set(id, { board, col, card });
      }
    }
  }
  return placed;
}

const idsOf = (entries: readonly Entry[]) => entries.map(({ id }) => id);
const byId = <E extends Entry>(entries: readonly E[]) => new Map(entries.map((entry) => [entry.id, entry]));

/** The cards of both boards. A deletion is recorded, so a card that one side merely lacks stays. */
function mergeCards(judge: Judge, { was, ours, theirs, purged }: Sides): Cards {
  const [before, our, their] = [placedCards(was), placedCards(ours), placedCards(theirs)];
  // A card that a side still lists does not count as buried there, whatever record that side
  // holds. The page's own knowledge of purged cards speaks for our side alone.
  const buriedHere = (id: string) => !our.has(id) && (isTombstoned(ours, id) || isPurged(ours, id) || purged.has(id));
  const buriedThere = (id: string) => !their.has(id) && (isTombstoned(theirs, id) || isPurged(theirs, id));
  const merged: Cards = new Map();
  for (const id of new Set([...their.keys(), ...our.keys()])) {
    // One burial is enough, so a deletion wins over an edit that the other side has made to the
    // card.
    if (buriedHere(id) || buriedThere(id)) continue;
    const [here, there] = [our.get(id), their.get(id)];
    const card = here && there ? mergeCard(judge, [before.get(id), here, there]) : (here ?? there);
    if (card) merged.set(id, card);
  }
  return merged;
}

interface Rules {
  /** The keys of an entry and of the order of all. */
  key(id: string): string;
  order: string;
  isNeeded?(id: string): boolean;
  isSame?(one: unknown, other: unknown): boolean;
}

/**
 * Merges boards, columns or templates. They leave no record when they are deleted: one that a side lacks was removed
 * there if both had it before. It stays when it is needed, or when the other side has changed it since.
 */
function mergeEntries<E extends Entry>(
  judge: Judge,
  [was, our, their]: readonly [was: readonly E[], our: readonly E[], their: readonly E[]],
  { key, order, isNeeded = () => false, isSame = sameJson }: Rules,
): E[] {
  const [before, here, there] = [byId(was), byId(our), byId(their)];
  // Judges an entry that one side lacks; `left` is the other side's version. A verdict in
  // `judge.known` comes first: if we have the entry and the verdict is 'theirs', the removal wins.
  // Without one, a column that `was` has and they lack goes if ours still equals the old one, and
  // stays if we have renamed it. An entry that `was` lacks is new and stays.
  function isRemoved(id: string, left: E): boolean {
    const known = judge.known?.get(key(id));
    if (known) return known === (here.has(id) ? 'theirs' : 'ours');
    const old = before.get(id);
    return old !== undefined && isSame(old, left);
  }

  const kept = new Map<string, E>();
  for (const id of new Set([...there.keys(), ...here.keys()])) {
    const [mine, other] = [here.get(id), there.get(id)];
    const left = mine ?? other;
    if (mine && other) kept.set(id, choose<E>(judge, key(id), [before.get(id), mine, other], isSame));
    else if (left && (isNeeded(id) || !isRemoved(id, left))) kept.set(id, left);
  }
  const ids = mergeOrder(judge, order, [idsOf(was), idsOf(our), idsOf(their)], (id) => kept.has(id));
  return ids.flatMap((id) => kept.get(id) ?? []);
}

/**
 * Leaves out the three parts that mergeBoard joins piece by piece, so that a new card or column
 * does not count as a change to the board itself.
 */
export function boardFields(board: unknown): object {
  const { cols: _cols, cardOrder: _order, cards: _cards, ...fields } = board as Board;
  return fields;
}

const sameFields = (one: unknown, other: unknown) =>
  one !== undefined && other !== undefined && sameJson(boardFields(one), boardFields(other));

/** The keys of the disk's record come first, so that a board without our changes keeps the disk's very text. */
const keysOf = (their: object = {}, our: object = {}) => [...new Set([...Object.keys(their), ...Object.keys(our)])];

const listsOf = (board?: Board) => new Map(Object.entries(board?.cardOrder ?? {}));

/**
 * `chosen` gives the name and the other plain fields; columns, lists and cards are built anew.
 * `cards` holds the merged cards of all boards, so one that has moved to another board drops out
 * of this one.
 */
function mergeBoard(judge: Judge, chosen: Board, versions: Partial<Versions<Board>>, cards: Cards): Board {
  const [was, our, their] = versions;
  const isHere = (id: string, col?: string) => {
    const place = cards.get(id);
    return place?.board === chosen.id && (col === undefined || place.col === col);
  };
  // A column that one side removed stays while a merged card stands in it, or the list of that
  // card would go with the column.
  const columnsInUse = new Set([...cards.values()].filter(({ board }) => board === chosen.id).map(({ col }) => col));
  const sides = [was?.cols ?? [], our?.cols ?? [], their?.cols ?? []] as const;
  const cols = mergeEntries(judge, sides, {
    key: (id) => keyOf.column(chosen.id, id),
    order: keyOf.order(chosen.id),
    isNeeded: (id) => columnsInUse.has(id),
  });
  const colIds = new Set(idsOf(cols));

  const [before, here, there] = [listsOf(was), listsOf(our), listsOf(their)];
  // A side's list can name a card that the merge has put elsewhere. If we moved x from `a` to `b`
  // and that place won, their list of `a` still has x, and isHere drops it.
  function listOf(col: string): string[] {
    const lists = [before.get(col), here.get(col) ?? [], there.get(col) ?? []] as const;
    return mergeOrder(judge, keyOf.order(keyOf.column(chosen.id, col)), lists, (id) => isHere(id, col));
  }
  const order = keysOf(their?.cardOrder, our?.cardOrder).filter((col) => colIds.has(col));

  return {
    ...chosen,
    cols,
    cardOrder: Object.fromEntries(order.map((col) => [col, listOf(col)])),
    cards: Object.fromEntries(
      keysOf(their?.cards, our?.cards).flatMap((id) => {
        const placed = isHere(id) ? cards.get(id) : undefined;
        return placed ? [[id, inColumn(placed)]] : [];
      }),
    ),
  };
}

/**
 * Copies the card when its `column` disagrees with the list that it stands in, since the object
 * may belong to one of the arguments.
 */
const inColumn = ({ card, col }: PlacedCard) => (card.column === col || !card.column ? card : { ...card, column: col });

/** The tombstones of both boards. Each stays until its card is purged, on whichever side that was. */
function mergeTombstones({ ours, theirs }: Sides, cards: Cards): Pick<BoardDocument, 'tombstones'> {
  // A side with the purge record and no tombstone is done with the card, so a tombstone left on
  // the other side is dropped.
  const released = (side: BoardDocument, id: string) => !isTombstoned(side, id) && isPurged(side, id);
  const all = { ...ours.tombstones, ...theirs.tombstones };
  const kept = keysOf(theirs.tombstones, ours.tombstones).filter(
    (id) => !cards.has(id) && !released(ours, id) && !released(theirs, id),
  );
  // If they have tombstones and none is kept, an empty record must be returned: mergeBoards starts
  // from their fields, and their old record would show through.
  if (kept.length === 0 && !theirs.tombstones) return {};
  return { tombstones: Object.fromEntries(kept.map((id) => [id, all[id] ?? 0])) };
}

function mergePurged({ ours, theirs }: Sides): Pick<BoardDocument, 'purgadas'> {
  if (!ours.purgadas) return {};
  const all = { ...ours.purgadas, ...theirs.purgadas };
  return {
    purgadas: Object.fromEntries(keysOf(theirs.purgadas, ours.purgadas).map((id) => [id, all[id] ?? 0])),
  };
}

/**
 * Cards are merged first, because the places where they stand decide which boards and columns have
 * to stay.
 */
export function mergeBoards(judge: Judge, sides: Sides): BoardDocument {
  const { was, ours, theirs } = sides;
  const cards = mergeCards(judge, sides);
  const inUse = new Set([...cards.values()].map(({ board }) => board));
  const [before, here, there] = [byId(was.boards), byId(ours.boards), byId(theirs.boards)];
  const boards = mergeEntries(judge, [was.boards, ours.boards, theirs.boards], {
    key: keyOf.board,
    order: keyOf.order(),
    isNeeded: (id) => inUse.has(id),
    isSame: sameFields,
  }).map((board) => mergeBoard(judge, board, [before.get(board.id), here.get(board.id), there.get(board.id)], cards));
  const templates = mergeEntries(judge, [was.templates, ours.templates, theirs.templates], {
    key: keyOf.template,
    order: keyOf.order(TEMPLATES),
  });
  // The page goes on showing its own board. If the merge has removed that one, it shows what they
  // show.
  const isShown = kbIsAll(ours) || boards.some(({ id }) => id === ours.activeId);
  const activeId = isShown ? ours.activeId : theirs.activeId;
  // Fields without a merge of their own come from `theirs`, so it must be spread before the merged
  // parts.
  return { ...theirs, boards, templates, activeId, ...mergeTombstones(sides, cards), ...mergePurged(sides) };
}
