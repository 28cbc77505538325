// What a pass makes of a share: the entries here and those of the service's revision become one list.
import type { VaultShareScope } from '../channels.ts';
import { sameItems, sameScope, vaultInScope, vaultMergeItems, vaultTombstones } from './merge.ts';
import { isMirror, pinnedProject } from './places.ts';
import type { VaultShareItem, VaultSharePayload, VaultShareRecord } from './records.ts';

export interface Revision {
  ver: number;
  rev: number;
  payload: VaultSharePayload;
}

export interface Meeting {
  record: VaultShareRecord;
  /** All that the share holds now, deletions included. */
  items: VaultShareItem[];
  /** Whether the service lacks something of it. */
  publishes: boolean;
}

/** Whether a revision names another project as the shared one. Older versions name a mirror, which misleads nobody. */
const isMisnamed = (record: VaultShareRecord, scope: VaultShareScope, told: VaultShareScope) =>
  pinnedProject(record) !== undefined && !isMirror(record, told.project) && !sameScope(scope, told);

/**
 * Joins what is here with a revision. One that is older than another accepted here is never taken in: the service has
 * lost something, so what is here is published on top of it, until all have caught up.
 */
export function meet(
  record: VaultShareRecord,
  scope: VaultShareScope,
  local: readonly VaultShareItem[],
  { ver, rev, payload }: Revision,
): Meeting {
  const { maxRev = 0, lastIds = [] } = record;
  const isOld = rev < maxRev;
  const told = payload.items.filter((item) => vaultInScope(scope, item));
  const theirs = isOld ? [] : vaultMergeItems([], told);
  const known = [...lastIds.filter((entry) => vaultInScope(scope, entry)), ...theirs];
  const items = vaultMergeItems([...local, ...vaultTombstones(record, known)], theirs);
  const dead = items.filter(({ deleted }) => deleted);
  const before = new Map(lastIds.map((entry) => [entry.id, entry]));
  return {
    record: {
      ...record,
      ...(!isOld && { ver, rev, maxRev: rev }),
      lastIds: items.map(({ id, project, name }) => before.get(id) ?? { id, project, name }),
      deadAt: Object.fromEntries(dead.map(({ id, updatedAt }) => [id, updatedAt])),
    },
    items,
    publishes: !sameItems(items, theirs) || isMisnamed(record, scope, payload.scope),
  };
}
