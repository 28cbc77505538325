import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  createSecrets,
  createShareFiles,
  createVault,
  type SecretsPorts,
  type ShareFiles,
} from '../src/vault/main/index.ts';
import type { testContext } from './context.ts';
import type { World } from './world.ts';

export const vaultFileOf = ({ root }: World): string => join(root, '.zuv', 'vault.enc');

/** The vault as a start sets it up, before the sweep. */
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
