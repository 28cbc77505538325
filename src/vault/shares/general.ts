// What is stored without a project lies in "general", private things, too. So a share of it keeps the entries that it
// has: what is stored there later is not shared, also under the name of an entry that is, or was.
import { DEFAULT_PROJECT } from '../document.ts';
import type { Vault } from '../records.ts';
import { firstFree, pinnedProject } from './places.ts';
import type { KnownEntry, VaultShareItem, VaultShareRecord, VaultShares } from './records.ts';

/** Whether it is a share of "general", or of an entry there, by its owner. */
export const keepsItsEntries = (record: VaultShareRecord): boolean => pinnedProject(record) === DEFAULT_PROJECT;

/** The name of a shared entry in this vault. */
export const nameHere = ({ name, here }: KnownEntry): string => here ?? name;

/** The name here of an entry that is shared alone. */
export function entryHere({ lastIds }: VaultShareRecord, name: string): string {
  const entry = lastIds?.find((one) => one.name === name);
  return entry ? nameHere(entry) : name;
}

/** The names here of the entries that a share holds. */
export const livingNames = ({ lastIds = [], deadAt = {} }: VaultShareRecord): string[] =>
  lastIds.filter(({ id }) => !deadAt[id]).map(nameHere);

/** Tells which names neither an entry of "general" nor a share of it has. */
function takenNames(vault: Vault, shares: VaultShares): Set<string> {
  const known = [...shares.values()].filter(keepsItsEntries).flatMap(({ lastIds = [] }) => lastIds);
  return new Set([
    ...(vault.get(DEFAULT_PROJECT)?.keys() ?? []),
    ...known.flatMap((entry) => [entry.name, nameHere(entry)]),
  ]);
}

/**
 * Before a new entry is stored in "general": shares that know its name lose that, or only those in which the entry of
 * that name was deleted. Answers whether any did.
 */
export function giveWay(vault: Vault, shares: VaultShares, name: string, onlyDeleted = false): boolean {
  const taken = takenNames(vault, shares);
  let gaveWay = false;
  for (const record of shares.values()) {
    if (!keepsItsEntries(record)) continue;
    const { deadAt = {} } = record;
    record.lastIds = record.lastIds?.map((entry) => {
      if (nameHere(entry) !== name || (onlyDeleted && !deadAt[entry.id])) return entry;
      gaveWay = true;
      return { ...entry, here: firstFree(name, (other) => taken.has(other)) };
    });
  }
  return gaveWay;
}

/**
 * Finds a place in "general" for all that its share holds. What was not there before gets a name of its own where
 * another entry has that, unless both are the same: they hold the same value, and the user has not stored it on his own
 * beside a share that he `knows`.
 */
export function withPlaces(
  record: VaultShareRecord,
  vault: Vault,
  shares: VaultShares,
  items: readonly VaultShareItem[],
  knows: boolean,
): VaultShareRecord {
  const { lastIds = [] } = record;
  const home = vault.get(DEFAULT_PROJECT);
  const taken = takenNames(vault, shares);
  for (const { name } of [...lastIds, ...items]) taken.add(name);
  const others = [...shares.values()].filter(keepsItsEntries).flatMap((other) => other.lastIds ?? []);
  const known = new Map<string, KnownEntry>((knows ? lastIds : []).map((entry) => [entry.id, entry]));
  const values = new Map(items.map(({ id, data, deleted }) => [id, deleted ? undefined : data]));
  for (const { id, project, name } of [...lastIds, ...items]) {
    if (known.has(id)) continue;
    const isSame = (place: string) => {
      const there = home?.get(place);
      return there !== undefined && there.data === values.get(id) && (!knows || there.received === true);
    };
    // Shared with somebody else, too, it may lie under another name.
    const places = [name, ...others.filter((entry) => entry.id === id).map(nameHere)];
    const place = places.find(isSame) ?? (home?.has(name) ? firstFree(name, (other) => taken.has(other)) : name);
    taken.add(place);
    known.set(id, { id, project, name, ...(place !== name && { here: place }) });
  }
  return { ...record, lastIds: [...known.values()] };
}
