// Which snapshots of one record belong to a purge. Any record may carry some: a message, a queue's entry, a draft.
import { type Fields, isRecord, parseJson, recordOf } from '../../base/json.ts';
import { cardIdOf, cascara, esCascara } from './husk.ts';

export interface Purge {
  ids: ReadonlySet<string>;
  /** The cards that keep a snapshot shared by their task. Without it, every card that is not purged does. */
  vivas?: ReadonlySet<string>;
  /** Turns a snapshot object itself into the husk, for the page, whose embeds hold that very object. */
  inPlace?: boolean;
}

function isPurgedTask(owned: unknown, { ids, vivas }: Purge): boolean {
  if (!Array.isArray(owned)) return false;
  const cards = owned.flatMap((id) => cardIdOf(id) ?? []);
  const isLiveSibling = (id: string) => !ids.has(id) && (vivas?.has(id) ?? true);
  return cards.some((id) => ids.has(id)) && !cards.some(isLiveSibling);
}

/** A snapshot is of the card that it names; else of the carrier's card; else of the carrier's whole task. */
function belongsToPurge(carrier: Fields, ownId: string | undefined, purge: Purge): boolean {
  const id = ownId ?? (carrier.kbCard ? String(carrier.kbCard) : undefined);
  return id === undefined ? isPurgedTask(carrier._ownedCardIds, purge) : purge.ids.has(id);
}

function huskOf(snapshot: object, { inPlace }: Purge): object {
  const husk = cascara(snapshot);
  if (!inPlace || !isRecord(snapshot)) return husk;
  for (const name of Object.keys(snapshot)) delete snapshot[name];
  return Object.assign(snapshot, husk);
}

function emptySingle(carrier: Fields, purge: Purge): number {
  const snapshot = carrier.kbCardSnap;
  if (typeof snapshot === 'string') {
    const claimed = cardIdOf(recordOf(parseJson(snapshot)).id);
    if (!belongsToPurge(carrier, claimed, purge)) return 0;
    return Number(Reflect.set(carrier, 'kbCardSnap', cascara({ id: carrier.kbCard || claimed })));
  }
  if (typeof snapshot !== 'object' || snapshot === null) return 0;
  if (!belongsToPurge(carrier, cardIdOf(recordOf(snapshot).id), purge) || esCascara(snapshot)) return 0;
  return Number(Reflect.set(carrier, 'kbCardSnap', huskOf(snapshot, purge)));
}

function emptySeveral(snapshots: unknown, purge: Purge): number {
  if (!isRecord(snapshots)) return 0;
  let changes = 0;
  for (const [id, snapshot] of Object.entries(snapshots)) {
    if (!purge.ids.has(id) || !snapshot || esCascara(snapshot)) continue;
    snapshots[id] = typeof snapshot === 'object' ? huskOf(snapshot, purge) : cascara({ id });
    changes++;
  }
  return changes;
}

/** Turns a record's snapshots of purged cards into husks, and answers how many. */
export function trata(carrier: Fields, purge: Purge): number {
  return emptySingle(carrier, purge) + emptySeveral(carrier.kbCardSnaps, purge);
}
