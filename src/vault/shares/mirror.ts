// What becomes of a mirror when its share ends here, or when its owner's true project is known.
import { dateOf } from '../document.ts';
import { KEPT_PROJECT } from '../kept.ts';
import type { Vault } from '../records.ts';
import { bury } from './changes.ts';
import { nameHere } from './general.ts';
import { vaultInScope } from './merge.ts';
import { firstFree, NO_LABEL, pinnedProject, projectHere, vaultLocalProject } from './places.ts';
import type { VaultShareRecord, VaultShares } from './records.ts';

/** A free name that is neither a project of the user's own nor one that somebody else would read. */
function freeProject(vault: Vault, shares: VaultShares, label: string): string {
  const taken = new Set([KEPT_PROJECT, ...vault.keys(), ...[...shares.values()].map(projectHere)]);
  return firstFree(label, (name) => taken.has(name));
}

/** Gives a share a mirror of its own. Ids may begin alike, and one person would then get what another one shares. */
export function withOwnMirror(shares: VaultShares, record: VaultShareRecord): VaultShareRecord {
  const taken = new Set([...shares.values()].map(vaultLocalProject));
  const label = firstFree(record.label || NO_LABEL, (name) => taken.has(vaultLocalProject({ ...record, label: name })));
  return { ...record, label };
}

/** Takes down a mirror. What this user wrote there himself stays, in a project of its own. */
export function takeDown(vault: Vault, shares: VaultShares, record: VaultShareRecord): void {
  const mirror = vaultLocalProject(record);
  const entries = [...(vault.get(mirror) ?? [])];
  vault.delete(mirror);
  // He may have shared the mirror in his turn.
  for (const [name, item] of entries) bury(shares, mirror, name, dateOf(item) + 1);
  const own = entries.filter(([, { received }]) => !received);
  if (own.length > 0) vault.set(freeProject(vault, shares, record.label || NO_LABEL), new Map(own));
}

/**
 * Moves a share from its mirror into the owner's project: his second computer may have kept it there, before it knew
 * that. Only what is shared moves, as the other person may have put more into the mirror. Answers whether there was
 * one. `onLoss` is called before an entry of the project loses its value.
 */
export function bringHome(
  vault: Vault,
  shares: VaultShares,
  record: VaultShareRecord,
  onLoss: (name: string) => void,
): boolean {
  const { scope, lastIds = [] } = record;
  const name = vaultLocalProject(record);
  const mirror = vault.get(name);
  const project = pinnedProject(record);
  if (!project || !scope || !mirror) return false;
  // Whoever shares it in his turn has made it a project of his own.
  if ([...shares.values()].some((other) => pinnedProject(other) === name)) return false;
  const home = new Map(vault.get(project));
  const places = new Map(lastIds.map((entry) => [entry.name, nameHere(entry)]));
  for (const [entry, item] of mirror) {
    if (!vaultInScope(scope, { project, name: entry })) continue;
    const place = places.get(entry) ?? entry;
    const there = home.get(place);
    const isNewer = !there || dateOf(item) > dateOf(there);
    if (isNewer) {
      if (there && there.data !== item.data) onLoss(place);
      home.set(place, item);
    }
    if (isNewer || there.data === item.data) mirror.delete(entry);
  }
  if (home.size > 0) vault.set(project, home);
  takeDown(vault, shares, record);
  return true;
}
