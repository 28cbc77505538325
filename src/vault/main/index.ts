import { type Answer, attempt, messageOf } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { VaultAddress, VaultChange, VaultSurfaceEntry, VaultUnavailable } from '../channels.ts';
import { asText, DEFAULT_PROJECT, deleteEntry, projectOf, setEntry } from '../document.ts';
import { forgetLosses, keepValue, sweepKept } from '../keeping.ts';
import type { Vault } from '../records.ts';
import { bury, readersOf, timeOfChange } from '../shares/changes.ts';
import { giveWay } from '../shares/general.ts';
import { VSHARE_PREFIX } from '../shares/places.ts';
import { lockOf, surfaceOf } from '../views.ts';
import { waits } from '../waits.ts';
import { registerAdministratorCommands } from './administrator/index.ts';
import type { CommandPorts } from './ports.ts';
import type { Secrets } from './secrets.ts';
import type { createVaultShares } from './shares/index.ts';
import type { ShareFiles } from './shares/state.ts';
import { createVaultStore, type VaultStore } from './store.ts';

export { CRYPTO_MARKER } from './files.ts';
export type { SecretsPorts } from './ports.ts';
export { createSecrets, type Secrets } from './secrets.ts';
export { createVaultShares } from './shares/index.ts';
export { createShareKeys, type ShareKeys } from './shares/keys.ts';
export { createShareFiles, type ShareFiles } from './shares/state.ts';

export interface CredentialVault extends VaultStore {
  /** Writes an entry, and is the only way to do so. Throws when it cannot be saved. */
  setEntry(address: VaultAddress, data: unknown): VaultChange;
  /**
   * Deletes an entry, also where it is shared, and is the only way. Undefined when there is none; throws when it stays.
   */
  deleteEntry(address: VaultAddress): VaultChange | undefined;
  vaultSurface(): VaultSurfaceEntry[];
  register(): void;
}

export function createVault(
  { services, registry, pageLoaded }: MainContext,
  secrets: Secrets,
  files: ShareFiles,
): CredentialVault {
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

  function set(address: VaultAddress, data: unknown): VaultChange {
    const vault = store.loadVault();
    const [project, name, value] = [projectOf(address), asText(address.name), asText(data)];
    // Only the time and the place depend on the shares, and no password is refused for them.
    const shares = attempt(() => files.vaultShares()) ?? new Map();
    const before = vault.get(project)?.get(name);
    if (!before && project === DEFAULT_PROJECT && giveWay(vault, shares, name)) files.saveVaultShares(shares);
    const now = clock.now();
    const updatedAt = timeOfChange(shares, vault, project, name, now);
    const hasReplaced = before !== undefined && before.data.trim() !== '' && before.data !== value;
    const keptAs = hasReplaced ? keepValue(vault, project, name, now) : undefined;
    // What another person shares remains his, also when an agent stores it again as it is.
    const isTheirs = before?.data === value && project.startsWith(VSHARE_PREFIX);
    setEntry(vault, address, { ...(isTheirs && before), data: value, updatedAt });
    store.saveVault(vault);
    const sharedWith = readersOf(shares, project, name);
    return { ...(hasReplaced && { hasReplaced, keptAs }), ...(sharedWith.length > 0 && { sharedWith }) };
  }

  function remove(address: VaultAddress): VaultChange | undefined {
    const vault = store.loadVault();
    const [project, name] = [projectOf(address), asText(address.name)];
    if (!vault.get(project)?.has(name)) return undefined;
    const [before, shares] = [files.vaultShares(), files.vaultShares()];
    const now = clock.now();
    const time = timeOfChange(shares, vault, project, name, now);
    const keptAs = keepValue(vault, project, name, now);
    const sharedWith = readersOf(shares, project, name);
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
    return { keptAs, ...(sharedWith.length > 0 && { sharedWith }) };
  }

  /** Changes the kept values, if there is anything to change. */
  function changeKept(change: (vault: Vault) => boolean): void {
    attempt(() => {
      const vault = store.loadVault();
      if (change(vault)) store.saveVault(vault);
    });
  }

  const sweep = () => changeKept((vault) => sweepKept(vault, clock.now()));

  function answered(change: () => VaultChange | undefined): Answer<VaultChange> {
    try {
      return { ok: true, ...change() };
    } catch (failure) {
      return { ok: false, error: messageOf(failure) };
    }
  }

  return {
    ...store,
    setEntry: set,
    deleteEntry: remove,
    vaultSurface,
    register() {
      registry.handle('vault:surface', surfaceAnswer);
      registry.handle('vault:set', ({ data, ...address }) => answered(() => set(address, data)));
      registry.handle('vault:delete', (address) => answered(() => remove(address)));
      registry.handle('vault:losses-read', (names) => changeKept((vault) => forgetLosses(vault, names, clock.now())));
      void pageLoaded.then(() => {
        clock.after(waits.firstKeptSweep, sweep);
        clock.every(waits.keptSweep, sweep);
      });
    },
  };
}

interface VaultStores {
  vault: CredentialVault;
  vaultShares: ReturnType<typeof createVaultShares>;
}

export function register(context: MainContext & { stores: VaultStores }, ports: CommandPorts): void {
  const { vault, vaultShares } = context.stores;
  vault.register();
  vaultShares.register();
  registerAdministratorCommands(context, vault, ports);
}
