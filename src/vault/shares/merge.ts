// Two installations' entries of one share become the same list on both sides, whichever of them merges first.
import type { VaultShareScope } from '../channels.ts';
import { dateOf, NO_DATE } from '../document.ts';
import type { Vault } from '../records.ts';
import type { SharedEntryId, VaultShareItem, VaultShareRecord } from './records.ts';

export const vaultInScope = (scope: VaultShareScope, { project, name }: Omit<SharedEntryId, 'id'>): boolean =>
  project === scope.project && (scope.kind === 'project' || name === scope.name);

const entryIn = (scope: VaultShareScope) => (scope.kind === 'entry' ? scope.name : undefined);

export const sameScope = (one: VaultShareScope, other: VaultShareScope): boolean =>
  one.project === other.project && entryIn(one) === entryIn(other);

const contentOf = ({ deleted, data, name }: VaultShareItem) => `${deleted ? 1 : 0}|${data}|${name}`;

/** Whether an item is the newer one. At the same time a deletion beats an entry, and the larger value the smaller. */
const supersedes = (item: VaultShareItem, other: VaultShareItem) =>
  item.updatedAt === other.updatedAt ? contentOf(item) > contentOf(other) : item.updatedAt > other.updatedAt;

/** Joins two lists to one item for each id. */
export function vaultMergeItems(local: readonly VaultShareItem[], remote: readonly VaultShareItem[]): VaultShareItem[] {
  const merged = new Map<string, VaultShareItem>();
  for (const item of [...remote, ...local]) {
    const kept = merged.get(item.id);
    if (!kept || supersedes(item, kept)) merged.set(item.id, item);
  }
  return [...merged.values()];
}

/** The deletions that the record knows of, of these entries. What is merely missing was not deleted. */
export function vaultTombstones(
  { deadAt = {} }: VaultShareRecord,
  entries: readonly SharedEntryId[],
): VaultShareItem[] {
  return entries.flatMap(({ id, project, name }) => {
    const updatedAt = deadAt[id];
    return updatedAt ? [{ id, project, name, data: '', updatedAt, deleted: true }] : [];
  });
}

/** Whether two lists hold the same, in whatever order. Each has one item for each id. */
export function sameItems(some: readonly VaultShareItem[], others: readonly VaultShareItem[]): boolean {
  const byId = new Map(others.map((item) => [item.id, item]));
  const isThere = (item: VaultShareItem) => {
    const other = byId.get(item.id);
    return other?.updatedAt === item.updatedAt && contentOf(other) === contentOf(item);
  };
  return some.length === others.length && some.every(isThere);
}

/**
 * Brings the vault to these items, which were merged with what lies there. Answers whether it has changed. `onLoss` is
 * called before an entry loses its value.
 */
export function vaultApplyItems(
  vault: Vault,
  project: string,
  items: readonly VaultShareItem[],
  onLoss: (name: string) => void = () => {},
): boolean {
  const entries = new Map(vault.get(project));
  let changed = false;
  for (const { name, data, updatedAt, deleted } of items) {
    const entry = entries.get(name);
    if (deleted ? !entry : entry?.data === data && dateOf(entry) === updatedAt) continue;
    if (entry && (deleted || entry.data !== data)) onLoss(name);
    if (deleted) entries.delete(name);
    else {
      // What this user has written himself stays his when somebody stores it again.
      const isOwn = entry?.data === data && !entry.received;
      entries.set(name, { data, ...(updatedAt !== NO_DATE && { updatedAt }), ...(!isOwn && { received: true }) });
    }
    changed = true;
  }
  if (entries.size > 0) vault.set(project, entries);
  else vault.delete(project);
  return changed;
}
