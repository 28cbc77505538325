// A deleted card that an undo puts back is a new one: the trash, other computers and the agent whose task has ended know
// nothing of it. Earlier steps hold it under its former id.
import type { Clock } from '../../../base/clock.ts';
import { type Fields, recordOf } from '../../../base/json.ts';
import { cardIds, isTombstoned } from '../../document.ts';
import { LEFT_UNFINISHED } from '../../lifecycle/reasons.ts';
import { kbId } from '../../live/general.ts';
import { WRITTEN_FIELDS } from '../../live/written.ts';
import type { BoardDocument, KanbanCard } from '../../records.ts';
import { keptCards } from '../../trash.ts';
import { keyOf } from '../adoption/keys.ts';
import type { Photo } from './photos.ts';

type NewIds = ReadonlyMap<string, string>;

/** What a card keeps, and who stopped it. The rest tells of its run, which has ended. */
const KEPT: readonly (keyof KanbanCard)[] = [
  ...WRITTEN_FIELDS,
  'createdAt',
  'updatedAt',
  'createdBy',
  'column',
  'aparcadaEn',
  'paraRevisarAqui',
  'revisarMotivo',
  'paradaPorTi',
  'doneAnswer',
];

/** The card as it comes back: nobody works on it. */
export function atRest(card: Fields, id: string): Fields {
  const kept = KEPT.filter((field) => Object.hasOwn(card, field)).map((field) => [field, card[field]]);
  const rested = { id, ...Object.fromEntries(kept), runState: card.runState === 'done' ? 'done' : 'idle' };
  // Nobody waits for the answer any more.
  return card.waitingForUser ? { ...rested, revisarMotivo: LEFT_UNFINISHED } : rested;
}

const RETURNED = 'r';

/**
 * Makes the id under which a card comes back from an older copy of the board. It is always the same one until that card is
 * deleted, too, so that none comes back twice.
 */
export function returningId(former: string, isUsedUp: (id: string) => boolean): string {
  let id = former + RETURNED;
  while (isUsedUp(id)) id += RETURNED;
  return id;
}

/** The ids of returned cards, and new ones for those that the photo brings back out of the trash. */
export function withReturning({ document, gaveWay }: Photo, live: BoardDocument, known: NewIds, clock: Clock): NewIds {
  const alive = new Set(cardIds(live));
  const inTrash = keptCards(live, clock.now());
  const newIds = new Map<string, string>();
  const taken = new Set<string>();
  for (const former of cardIds(document)) {
    const id = known.get(former) ?? former;
    if (alive.has(returningId(former, (next) => isTombstoned(live, next)))) continue;
    if (!gaveWay.has(keyOf.card(former)) || alive.has(id) || !inTrash.has(id)) continue;
    let next = kbId(live, clock);
    while (taken.has(next)) next = kbId(live, clock);
    taken.add(next);
    newIds.set(id, next);
  }
  const moved = [...known].map(([former, id]) => [former, newIds.get(id) ?? id] as const);
  return new Map([...moved, ...newIds]);
}

/** The photo with returned cards as they are now called, and at rest. */
export function withReturned(photo: Photo, newIds: NewIds): Photo {
  if (newIds.size === 0) return photo;
  const idNow = (id: string) => newIds.get(id) ?? id;
  /** Whatever is said of a card ends on its id. */
  function keyNow(key: string): string {
    const [what = '', id = ''] = key.split(/:(.*)/s);
    return newIds.has(id) ? `${what}:${idNow(id)}` : key;
  }
  const boards = photo.document.boards.map((board) => ({
    ...board,
    cards: Object.fromEntries(
      Object.entries(board.cards ?? {}).map(([id, card]) =>
        newIds.has(id) ? [idNow(id), atRest(card, idNow(id))] : [id, card],
      ),
    ),
    cardOrder: Object.fromEntries(
      Object.entries(recordOf(board.cardOrder)).map(([col, ids]) => [col, Array.isArray(ids) ? ids.map(idNow) : ids]),
    ),
  }));
  return {
    ...photo,
    document: { ...photo.document, boards },
    changedSince: new Set([...photo.changedSince].map(keyNow)),
    gaveWay: new Set([...photo.gaveWay].map(keyNow)),
  };
}
