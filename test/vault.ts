import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createSecrets, createVault, type SecretsPorts, type VaultPorts } from '../src/vault/main/index.ts';
import type { testContext } from './context.ts';
import type { World } from './world.ts';

export const vaultFileOf = ({ root }: World): string => join(root, '.zuv', 'vault.enc');

/** The vault as a start sets it up, before the sweep. */
export function openVault(context: ReturnType<typeof testContext>, ports: Partial<SecretsPorts & VaultPorts> = {}) {
  const file = vaultFileOf(context.world);
  mkdirSync(dirname(file), { recursive: true });
  const secrets = createSecrets(context, { vaultFile: () => file, rootIsThere: () => true, ...ports });
  const vault = createVault(context, secrets, { hasShares: () => false, ...ports });
  vault.register();
  return {
    ...context,
    file,
    secrets,
    vault,
    set: (name: string, data: unknown, project?: string) => context.invoke('vault:set', { project, name, data }),
  };
}
