import { type Answer, messageOf } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { VaultSurfaceEntry, VaultUnavailable } from '../channels.ts';
import { asText, deleteEntry, setEntry } from '../document.ts';
import type { Vault } from '../records.ts';
import { indexOf, lockOf, snapshotOf, surfaceOf } from '../views.ts';
import type { VaultPorts } from './ports.ts';
import type { Secrets } from './secrets.ts';
import { createVaultStore, type VaultStore } from './store.ts';

export { registerAdministratorCommands } from './administrator/index.ts';
export { CRYPTO_MARKER } from './files.ts';
export type { CommandPorts, SecretsPorts, VaultPorts } from './ports.ts';
export { createSecrets, type Secrets } from './secrets.ts';

export interface CredentialVault extends VaultStore {
  /** Every value in the clear, for an agent's prompt and nothing else. Never throws. */
  vaultSnapshot(): string;
  /** The names alone. Never throws. */
  vaultIndex(): string;
  vaultSurface(): VaultSurfaceEntry[];
  register(): void;
}

export function createVault({ services, registry }: MainContext, secrets: Secrets, ports: VaultPorts): CredentialVault {
  const store = createVaultStore(services.fs, secrets, ports);
  const vaultSurface = () => surfaceOf(store.loadVault());

  function surfaceAnswer(): VaultSurfaceEntry[] | VaultUnavailable {
    try {
      return vaultSurface();
    } catch (failure) {
      return { ok: false, error: 'vault_unavailable', locked: lockOf(failure)?.forUser };
    }
  }

  /** `apply` says whether there is anything to save. */
  function change(apply: (vault: Vault) => boolean): Answer {
    try {
      const vault = store.loadVault();
      if (apply(vault)) store.saveVault(vault);
      return { ok: true };
    } catch (failure) {
      return { ok: false, error: messageOf(failure) };
    }
  }

  return {
    ...store,
    vaultSnapshot: () => snapshotOf(store.loadVault),
    vaultIndex: () => indexOf(store.loadVault),
    vaultSurface,
    register() {
      registry.handle('vault:surface', surfaceAnswer);
      registry.handle('vault:set', (request) =>
        change((vault) => {
          setEntry(vault, request, { data: asText(request.data), updatedAt: services.clock.now() });
          return true;
        }),
      );
      registry.handle('vault:delete', (request) => change((vault) => deleteEntry(vault, request)));
    },
  };
}
