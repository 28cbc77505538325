// Several installations may use one data root, but only one of them answers the phone: the one that switched the bridge
// on last. Else each message would be carried out once on every computer.
import { join } from 'node:path';
import { randomHex } from '../../base/ids.ts';
import { KiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { readNote, writeNote } from '../../workspaces/main/notes.ts';
import type { Configuration } from '../configuration.ts';

export type Installation = ReturnType<typeof createInstallation>;

export function createInstallation({ services: { fs }, profile }: MainContext) {
  const file = join(profile, 'telegram-installation');
  const known = () => readNote(fs, file, KiB);
  const isOn = ({ enabled, apiKey }: Configuration) => enabled === true && Boolean(apiKey);
  // A file that names none may have come with a stranger's data root, and his phone would command this computer.
  const isOurs = ({ installation }: Configuration) => Boolean(installation) && installation === known();

  return {
    /**
     * This installation's name, made at the first need. Empty when it cannot be kept, and then nothing may be named by
     * it.
     */
    id(): string {
      const id = known() || randomHex(16);
      return writeNote(fs, file, id) ? id : '';
    },
    isOnHere: (configuration: Configuration) => isOn(configuration) && isOurs(configuration),
    isOnElsewhere: (configuration: Configuration) => isOn(configuration) && !isOurs(configuration),
  };
}
