// Meta's models run on Meta's own CLI, in private homes.
import type { Accounts } from '../../../../accounts/main/index.ts';
import type { CredentialInstaller } from '../../../../accounts/main/ports.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { MuseNames } from '../../../model-names.ts';
import type { MacServer } from '../../codex/records.ts';
import type { Processes } from '../../processes/index.ts';

export { createMuseDriver } from './driver.ts';

export interface MusePorts {
  processes: Pick<Processes, 'spawn' | 'killTree'>;
  /** The owner's Mac tools; nothing on any other computer. */
  macServer(): MacServer | null | undefined;
  /** Made after this house, which installs its leases. */
  accounts(): Accounts;
}

export interface Muse {
  installer: CredentialInstaller;
  museNombre: MuseNames;
  /** Never waits: a check of the program runs in the background. */
  metaInstalled(): boolean;
  ensureMeta(): Promise<void>;
  /** Why the last installation failed; empty after a success. */
  installFailure(): string;
  /** The channel `meta:models`. */
  register(): void;
}

export function createMuse({ registry }: MainContext, _ports: MusePorts): Muse {
  const notYet = () => {
    throw new Error('Muse Code no quedó instalado');
  };
  return {
    installer: { install: notYet, clear() {} },
    museNombre: (model) => model,
    metaInstalled: () => false,
    ensureMeta: async () => notYet(),
    installFailure: () => '',
    register: () => registry.handle('meta:models', () => []),
  };
}
