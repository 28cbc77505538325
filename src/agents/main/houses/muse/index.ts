// Meta's models run on Meta's own CLI, in private homes.
import { join } from 'node:path';
import type { Accounts } from '../../../../accounts/main/index.ts';
import type { CredentialInstaller } from '../../../../accounts/main/ports.ts';
import { baseSuscripciones } from '../../../../accounts/main/turn-scope.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { MuseNames } from '../../../model-names.ts';
import type { Processes } from '../../processes/index.ts';
import { clearMuseCredential, writeMuseCredential } from './homes.ts';
import { createMuseModels } from './models.ts';
import { createMuseProgram, type MuseProgram } from './program.ts';
import { museNombre } from './texts.ts';

export { createMuseDriver } from './driver.ts';

export interface MusePorts {
  processes: Pick<Processes, 'spawn' | 'killTree'>;
  /** Made after this house, which installs its leases. */
  accounts(): Accounts;
}

export interface Muse extends MuseProgram {
  installer: CredentialInstaller;
  museNombre: MuseNames;
  /** Where the homes of the current turn lie, or those of no turn. */
  metaRoot(): string;
  /** Registers `meta:models`. */
  register(): void;
}

/**
 * The installer and `metaRoot` both go through this function. Credentials therefore land under the
 * same root in which a run later looks for its home; a second spelling of the folder name would
 * part them.
 */
const metaRootIn = (folder: string) => join(folder, 'meta-home');

export function createMuse({ services, profile, registry }: MainContext, { processes, accounts }: MusePorts): Muse {
  const { fs } = services;
  const metaRoot = () => metaRootIn(baseSuscripciones(profile));
  // `program` and `models` need each other. The arrow function puts off reading `models` until an
  // installation has finished, when the constant below is long set; passing `models.forget`
  // directly would fail here.
  const program = createMuseProgram(services, processes, () => models.forget());
  const models = createMuseModels(services, { processes, program, accounts, metaRoot });
  return {
    ...program,
    installer: {
      // Works on the folder it is handed, not on `metaRoot()`, so a credential can be installed or
      // cleared for a turn other than the current one.
      install: ({ cli_file }, folder) => writeMuseCredential(fs, metaRootIn(folder), cli_file),
      clear: (folder) => clearMuseCredential(fs, metaRootIn(folder)),
    },
    museNombre,
    metaRoot,
    register: () => registry.handle('meta:models', models.metaModels),
  };
}
