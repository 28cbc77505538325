// The last value that an agent or another person takes from the vault stays for a while in a project of its own.
import { DAY } from '../base/durations.ts';
import { MiB } from '../base/sizes.ts';
import { KEPT_PROJECT } from './kept.ts';
import type { Vault, VaultItem } from './records.ts';
import { firstFree } from './shares/places.ts';

const KEPT_FOR = 30 * DAY;
/** The most values of one entry: an agent may renew a key every hour. */
const MOST_OF_ONE = 10;
/** The most bytes that others have written. They could fill the vault, and displace only each other's. */
const MOST_OF_OTHERS = MiB;

/** Drops what is too old or too much. What the user has put there himself stays. Answers whether anything went. */
export function sweepKept(vault: Vault, now: number): boolean {
  const kept = vault.get(KEPT_PROJECT);
  if (!kept) return false;
  const before = kept.size;
  const counts = new Map<string, number>();
  let room = MOST_OF_OTHERS;
  for (const [name, { data, received, keptAt, keptOf, lostWith }] of [...kept].reverse()) {
    if (keptAt === undefined) continue;
    const source = JSON.stringify([received, keptOf]);
    const count = (counts.get(source) ?? 0) + 1;
    counts.set(source, count);
    if (received) room -= name.length + data.length;
    const isOver = lostWith === undefined && now - keptAt > KEPT_FOR;
    if (isOver || count > MOST_OF_ONE || (received && room < 0)) kept.delete(name);
  }
  if (kept.size === 0) vault.delete(KEPT_PROJECT);
  return kept.size < before;
}

const sourceOf = (project: string, name: string) => `${project} / ${name}`;

/**
 * Keeps the value that an entry is about to lose, and answers the name under which it lies then. `lostWith` is the
 * person with whom the entry is shared, when the loss came from there.
 */
export function keepValue(
  vault: Vault,
  project: string,
  name: string,
  now: number,
  lostWith?: string,
): string | undefined {
  const item = vault.get(project)?.get(name);
  if (!item?.data.trim() || project === KEPT_PROJECT) return undefined;
  const keptOf = sourceOf(project, name);
  const kept = new Map(vault.get(KEPT_PROJECT));
  const day = new Date(now).toISOString().slice(0, 10);
  const [place, before] = [...kept].find(([, other]) => other.keptOf === keptOf && other.data === item.data) ?? [
    firstFree(`${keptOf} (${day})`, (taken) => kept.has(taken)),
  ];
  // To the end, where the newest lie.
  kept.delete(place);
  // What was the user's own stays so, also when another person has written the same again.
  const own = before?.received ? item : (before ?? item);
  kept.set(place, { ...own, keptOf, keptAt: now, lostWith: lostWith ?? before?.lostWith });
  vault.set(KEPT_PROJECT, kept);
  sweepKept(vault, now);
  return vault.get(KEPT_PROJECT)?.has(place) ? place : undefined;
}

/** Drops the values of an entry, or of all in a project, that another person had shared and has taken back. */
export function dropReceived(vault: Vault, project: string, name?: string): void {
  const kept = vault.get(KEPT_PROJECT) ?? new Map<string, VaultItem>();
  for (const [place, { received, keptOf = '' }] of kept) {
    const isOfIt = name === undefined ? keptOf.startsWith(sourceOf(project, '')) : keptOf === sourceOf(project, name);
    if (received && isOfIt) kept.delete(place);
  }
  if (kept.size === 0) vault.delete(KEPT_PROJECT);
}

/** The user has read that these were lost, and how long they stay from now on. Answers whether anything has changed. */
export function forgetLosses(vault: Vault, names: readonly string[], now: number): boolean {
  const untold = names
    .flatMap((name) => vault.get(KEPT_PROJECT)?.get(name) ?? [])
    .filter(({ lostWith }) => lostWith !== undefined);
  for (const item of untold) {
    delete item.lostWith;
    item.keptAt = now;
  }
  return untold.length > 0;
}
