// One revision of a share: what the vault puts into it, and its seal and signature.
import { MiB } from '../../../base/sizes.ts';
import type { VaultShareScope } from '../../channels.ts';
import { dateOf } from '../../document.ts';
import type { Vault, VaultItem } from '../../records.ts';
import { nameHere } from '../../shares/general.ts';
import { vaultInScope } from '../../shares/merge.ts';
import { projectHere } from '../../shares/places.ts';
import type { VaultShareItem, VaultSharePayload, VaultShareRecord } from '../../shares/records.ts';
import { sealPayload, signVault, vItemId } from './envelope.ts';
import type { VaultKeySet } from './keys.ts';

/** The version of the payload's form. */
export const VER = 1;

/** The most characters of a sealed text. The service takes little more. */
const MAX_BLOB = 1.5 * MiB;

export const TOO_LARGE = 'too_large';

const itemOf = (project: string, name: string, item: VaultItem): VaultShareItem => ({
  id: vItemId(project, name),
  project,
  name,
  data: item.data,
  updatedAt: dateOf(item),
  deleted: false,
});

/** The entries that the vault has in the scope. They may lie in a mirror of its project. */
export function vaultItemsFor(vault: Vault, scope: VaultShareScope, project = scope.project): VaultShareItem[] {
  return [...(vault.get(project) ?? [])]
    .filter(([name]) => vaultInScope(scope, { project: scope.project, name }))
    .map(([name, item]) => itemOf(scope.project, name, item));
}

/** The entries that the vault has of a share which takes up no others. */
export function knownItemsOf(vault: Vault, record: VaultShareRecord): VaultShareItem[] {
  const entries = vault.get(projectHere(record));
  return (record.lastIds ?? []).flatMap((entry) => {
    const item = entries?.get(nameHere(entry));
    return item ? itemOf(entry.project, entry.name, item) : [];
  });
}

/** Seals and signs a revision. Throws "too_large", or "no_sign". */
export function sealRevision(keys: VaultKeySet, dek: Buffer, payload: VaultSharePayload, ver: number, rev: number) {
  const { shareId } = payload;
  const blob = sealPayload(dek, payload, shareId, ver, rev);
  if (blob.length > MAX_BLOB) throw new Error(TOO_LARGE);
  const sig = signVault(keys, shareId, ver, rev, blob);
  if (!sig) throw new Error('no_sign');
  return { blob, sig };
}
