// One revision of a share: what the vault puts into it, and its seal and signature.
import { MiB } from '../../../base/sizes.ts';
import type { VaultShareScope } from '../../channels.ts';
import { dateOf } from '../../document.ts';
import type { Vault } from '../../records.ts';
import { vaultInScope } from '../../shares/merge.ts';
import type { VaultShareItem, VaultSharePayload } from '../../shares/records.ts';
import { sealPayload, signVault, vItemId } from './envelope.ts';
import type { VaultKeySet } from './keys.ts';

/** The version of the payload's form. */
export const VER = 1;

/** The most characters of a sealed text. The service takes little more. */
const MAX_BLOB = 1.5 * MiB;

export const TOO_LARGE = 'too_large';

/** The entries that the vault has in the scope. They may lie in a mirror of its project. */
export function vaultItemsFor(vault: Vault, scope: VaultShareScope, project = scope.project): VaultShareItem[] {
  return [...(vault.get(project) ?? [])]
    .filter(([name]) => vaultInScope(scope, { project: scope.project, name }))
    .map(([name, item]) => ({
      id: vItemId(scope.project, name),
      project: scope.project,
      name,
      data: item.data,
      updatedAt: dateOf(item),
      deleted: false,
    }));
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
