// What the page's storage held of data roots that are not in use now.
import { readFileBufStrict } from '../../base/main/read.ts';
import { PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { STATE_CAP } from './export/opened.ts';
import { keptStateFile } from './root-id.ts';

export function registerKeptStates({ registry, profile, services: { fs } }: MainContext): void {
  registry.handleSync('zuv:keep-root-state', ({ of, state }) => {
    writeFileWhole(fs, keptStateFile(profile, of), JSON.stringify(state), PRIVATE);
    return true;
  });
  // It stays until the root is left again: page storage reaches the disk later than its answer.
  registry.handleSync('zuv:kept-root-state', (of) => {
    const bytes = readFileBufStrict(fs, keptStateFile(profile, of), STATE_CAP);
    return bytes && JSON.parse(bytes.toString('utf8'));
  });
}
