import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  type CredentialVault,
  createSecrets,
  createShareFiles,
  createVault,
  type SecretsPorts,
  type ShareFiles,
} from '../src/vault/main/index.ts';
import { vaultIndex, vaultOrWhy } from '../src/vault/views.ts';
import type { testContext } from './context.ts';
import type { World } from './world.ts';

export const vaultFileOf = ({ root }: World): string => join(root, '.zuv', 'vault.enc');

/** What agents read of the vault: the names, or with `vaultSnapshot` every value. */
export function listingOf({ loadVault }: Pick<CredentialVault, 'loadVault'>, write = vaultIndex): string {
  const vault = vaultOrWhy(loadVault);
  return typeof vault === 'string' ? vault : write(vault);
}

/** The vault as a start sets it up, before the old stores are converted. */
export function openVault(context: ReturnType<typeof testContext>, ports: Partial<SecretsPorts & ShareFiles> = {}) {
  const file = vaultFileOf(context.world);
  mkdirSync(dirname(file), { recursive: true });
  const secrets = createSecrets(context, { vaultFile: () => file, rootIsThere: () => true, ...ports });
  const files = { ...createShareFiles(context.services, secrets), ...ports };
  const vault = createVault(context, secrets, files);
  vault.register();
  return {
    ...context,
    file,
    secrets,
    files,
    vault,
    set: (name: string, data: unknown, project?: string) => context.invoke('vault:set', { project, name, data }),
  };
}
