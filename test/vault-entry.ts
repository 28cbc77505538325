import type { VaultSurfaceEntry } from '../src/vault/channels.ts';

/** A whole credential, as the vault's view gets it. */
export const vaultEntry = (project: string, name: string): VaultSurfaceEntry => ({
  project,
  name,
  updatedAt: 0,
  hasData: true,
  incomplete: false,
});
