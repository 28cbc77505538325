import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createSecrets, createVault, type SecretsPorts, type VaultPorts } from '../src/vault/main/index.ts';
import type { testContext } from './context.ts';
import type { World } from './world.ts';

export const vaultFileOf = ({ root }: World): string => join(root, '.zuv', 'vault.enc');

/** The vault as a start sets it up, before the sweep. */
export function openVault(context: ReturnType<typeof testContext>, ports: Partial<SecretsPorts & VaultPorts> = {}) {
  const file = vaultFileOf(context.world);
  const secrets = createSecrets(context, { vaultFile: () => file, ...ports });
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

/** Every file of the world's home with its bytes, to see that nothing changed or that no secret lies in the clear. */
export function filesIn({ home }: World): Record<string, string> {
  const files = readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = files.map(({ parentPath, name }) => join(parentPath, name));
  return Object.fromEntries(paths.map((path) => [path, readFileSync(path, 'latin1')]));
}
