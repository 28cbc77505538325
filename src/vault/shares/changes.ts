// A change of the vault by this user or his agents, as the shares of that entry must know it.
import { dateOf } from '../document.ts';
import type { Vault } from '../records.ts';
import { keepsItsEntries, nameHere } from './general.ts';
import { vaultInScope } from './merge.ts';
import { projectHere } from './places.ts';
import type { VaultShareRecord, VaultShares } from './records.ts';

interface Sharing {
  record: VaultShareRecord;
  /** The id of the entry there. */
  id: string;
}

/** Finds where this entry is shared, or was until it was deleted. */
function sharingsOf(shares: VaultShares, project: string, name: string): Sharing[] {
  return [...shares.values()].flatMap((record) => {
    const shared = projectHere(record) === project && record.lastIds?.find((entry) => nameHere(entry) === name);
    return shared ? [{ record, id: shared.id }] : [];
  });
}

/** The time for a change: later than whatever it replaces, also where another computer's clock is ahead. */
export function timeOfChange(shares: VaultShares, vault: Vault, project: string, name: string, now: number): number {
  const entry = vault.get(project)?.get(name);
  const deaths = sharingsOf(shares, project, name).map(({ record, id }) => record.deadAt?.[id] ?? 0);
  return Math.max(now, ...[entry ? dateOf(entry) : 0, ...deaths].map((time) => time + 1));
}

/** Records a deletion with every share of the entry: only that deletes it for the others. */
export function bury(shares: VaultShares, project: string, name: string, time: number): void {
  for (const { record, id } of sharingsOf(shares, project, name)) {
    if (time > (record.deadAt?.[id] ?? 0)) record.deadAt = { ...record.deadAt, [id]: time };
  }
}

/** Finds the people who get what the user stores under that name. */
export function readersOf(shares: VaultShares, project: string, name: string): string[] {
  const isShared = (record: VaultShareRecord) => {
    const { scope, lastIds = [] } = record;
    if (record.orphan || record.leaving || record.removing || projectHere(record) !== project) return false;
    if (keepsItsEntries(record)) return lastIds.some((entry) => nameHere(entry) === name);
    return !scope || vaultInScope(scope, { project: scope.project, name });
  };
  return [...new Set([...shares.values()].flatMap((record) => (isShared(record) && record.withEmail) || []))];
}
