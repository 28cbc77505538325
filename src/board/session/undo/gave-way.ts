// Work that gave way to another writer, and what the user has deleted, as photos. Undoing them brings back that alone,
// however much has been written since.
import type { BoardDocument } from '../../records.ts';
import { sinTarjetas } from '../../without-cards.ts';
import { addedIn, type Comparable, changedIn, comparable, reorderedIn } from '../adoption/changes.ts';
import { keyOf, TEMPLATES } from '../adoption/keys.ts';
import { mergeBoards, type Sides } from '../adoption/merge.ts';
import { asDeletion, asGaveWay } from './photos.ts';

/** What `other` has and `standing` has not, or has in another version. Null when there is nothing. */
export const photoOfLoss = (standing: BoardDocument, other: BoardDocument) =>
  photoOf([changedIn, addedIn, reorderedIn], standing, other);

/** What both have, in the version of `other`. Null when there is no difference. */
export const photoOfVersions = (standing: BoardDocument, other: BoardDocument) =>
  photoOf([changedIn, reorderedIn], standing, other);

type Differences = (was: Comparable, now: Comparable) => string[];

function photoOf(between: Differences[], standing: BoardDocument, other: BoardDocument): string | null {
  const [was, now] = [comparable(standing), comparable(other)];
  const keys = between.flatMap((differences) => differences(was, now));
  if (keys.length === 0) return null;
  const lost = new Set(keys);
  const reordered = other.boards.flatMap(({ id, cardOrder }) =>
    Object.entries(cardOrder).flatMap(([col, list]) => (lost.has(keyOf.order(keyOf.column(id, col))) ? list : [])),
  );
  const needed = new Set(reordered);
  const { tombstones: _trash, purgadas: _purged, ...rest } = other;
  const photo = sinTarjetas(rest, (id) => !lost.has(keyOf.card(id)) && !needed.has(id));
  const isNeeded = (id: string) => lost.has(keyOf.template(id)) || lost.has(keyOf.order(TEMPLATES));
  return asGaveWay(keys)(JSON.stringify({ ...photo, templates: photo.templates.filter(({ id }) => isNeeded(id)) }));
}

/**
 * What a deletion has taken out of the board. Of the other cards it only tells where they stood, so that deleting on a
 * large board leaves room for earlier steps. Null when nothing is gone.
 */
export function photoOfDeletion(before: BoardDocument, after: BoardDocument): string | null {
  const keys = addedIn(comparable(after), comparable(before));
  if (keys.length === 0) return null;
  const gone = new Set(keys);
  const { tombstones: _trash, purgadas: _purged, ...rest } = before;
  const boards = before.boards.map((board) => {
    const cards = Object.entries(board.cards).map(([id, card]) => [id, gone.has(keyOf.card(id)) ? card : { id }]);
    return { ...board, cards: Object.fromEntries(cards) };
  });
  return asDeletion(keys)(JSON.stringify({ ...rest, boards, templates: [] }));
}

/** The live board with what the photo names. `staying`: the keys of what agents have done since. */
export function withLost(
  live: BoardDocument,
  photo: BoardDocument,
  lost: ReadonlySet<string>,
  staying: ReadonlySet<string>,
  purged: Sides['purged'],
): BoardDocument {
  const known = new Map([...lost].flatMap((key) => (staying.has(key) ? [] : [[key, 'theirs' as const]])));
  const judge = { rules: 'theirs' as const, clashed: false, known };
  const isLost = ([id]: [string, unknown]) => lost.has(keyOf.card(id));
  const lostAlone = {
    ...photo,
    boards: photo.boards.map((board) => ({
      ...board,
      cards: Object.fromEntries(Object.entries(board.cards).filter(isLost)),
    })),
  };
  const { boards, templates } = mergeBoards(judge, { was: lostAlone, ours: live, theirs: lostAlone, purged });
  return { ...live, boards, templates };
}
