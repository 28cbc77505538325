import { type Answer, attempt, messageOf } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { VaultAddress, VaultSurfaceEntry, VaultUnavailable } from '../channels.ts';
import { asText, deleteEntry, projectOf, setEntry } from '../document.ts';
import { bury, timeOfChange } from '../shares/changes.ts';
import { indexOf, lockOf, snapshotOf, surfaceOf } from '../views.ts';
import type { Secrets } from './secrets.ts';
import type { ShareFiles } from './shares/state.ts';
import { createVaultStore, type VaultStore } from './store.ts';

export { registerAdministratorCommands } from './administrator/index.ts';
export { CRYPTO_MARKER } from './files.ts';
export type { CommandPorts, SecretsPorts } from './ports.ts';
export { createSecrets, type Secrets } from './secrets.ts';
export { createVaultShares } from './shares/index.ts';
export { createShareKeys, type ShareKeys } from './shares/keys.ts';
export { createShareFiles, type ShareFiles } from './shares/state.ts';

export interface CredentialVault extends VaultStore {
  /** Writes an entry, and is the only way to do so. Throws when it cannot be saved. */
  setEntry(address: VaultAddress, data: unknown): void;
  /** Deletes an entry, also where it is shared, and is the only way. False when there is none; throws when it stays. */
  deleteEntry(address: VaultAddress): boolean;
  /** Every value in the clear, for an agent's prompt and nothing else. Never throws. */
  vaultSnapshot(): string;
  /** The names alone. Never throws. */
  vaultIndex(): string;
  vaultSurface(): VaultSurfaceEntry[];
  register(): void;
}

export function createVault({ services, registry }: MainContext, secrets: Secrets, files: ShareFiles): CredentialVault {
  const { clock, fs } = services;
  const store = createVaultStore(fs, secrets, files);
  const vaultSurface = () => surfaceOf(store.loadVault());

  function surfaceAnswer(): VaultSurfaceEntry[] | VaultUnavailable {
    try {
      return vaultSurface();
    } catch (failure) {
      return { ok: false, error: 'vault_unavailable', locked: lockOf(failure)?.forUser };
    }
  }

  function set(address: VaultAddress, data: unknown): void {
    const vault = store.loadVault();
    const project = projectOf(address);
    // Only the time depends on the shares, and no password is refused for them.
    const shares = attempt(() => files.vaultShares()) ?? new Map();
    const updatedAt = timeOfChange(shares, vault, project, asText(address.name), clock.now());
    setEntry(vault, address, { data: asText(data), updatedAt });
    store.saveVault(vault);
  }

  function remove(address: VaultAddress): boolean {
    const vault = store.loadVault();
    const [project, name] = [projectOf(address), asText(address.name)];
    if (!vault.get(project)?.has(name)) return false;
    const [before, shares] = [files.vaultShares(), files.vaultShares()];
    const time = timeOfChange(shares, vault, project, name, clock.now());
    deleteEntry(vault, address);
    bury(shares, project, name, time);
    files.saveVaultShares(shares);
    try {
      store.saveVault(vault);
    } catch (failure) {
      // What could not be deleted here is not deleted for the others.
      attempt(() => files.saveVaultShares(before));
      throw failure;
    }
    return true;
  }

  function answered(change: () => unknown): Answer {
    try {
      change();
      return { ok: true };
    } catch (failure) {
      return { ok: false, error: messageOf(failure) };
    }
  }

  return {
    ...store,
    setEntry: set,
    deleteEntry: remove,
    vaultSnapshot: () => snapshotOf(store.loadVault),
    vaultIndex: () => indexOf(store.loadVault),
    vaultSurface,
    register() {
      registry.handle('vault:surface', surfaceAnswer);
      registry.handle('vault:set', ({ data, ...address }) => answered(() => set(address, data)));
      registry.handle('vault:delete', (address) => answered(() => remove(address)));
    },
  };
}
