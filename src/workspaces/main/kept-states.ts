// What the page's storage held of data roots that are not in use now.
import { isRecord } from '../../base/json.ts';
import { readFileBufStrict, readJsonBounded } from '../../base/main/read.ts';
import { PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { STATE_CAP } from './export/opened.ts';
import { dataRoot } from './root.ts';
import { exportedStateFile, keptStateFile } from './root-id.ts';

/** Empties the state that came with an export copy. Its head stays, which tells when and where the copy was made. */
function dropExportedState({ services: { fs } }: MainContext, root: string): void {
  const file = exportedStateFile(root);
  const exported = readJsonBounded(fs, file, STATE_CAP);
  if (!isRecord(exported) || Object.keys(Object(exported.state)).length === 0) return;
  writeFileWhole(fs, file, JSON.stringify({ ...exported, state: {} }), PRIVATE);
}

export function registerKeptStates(context: MainContext): void {
  const { registry, profile, services } = context;
  const { fs } = services;
  registry.handleSync('zuv:keep-root-state', ({ of, state }) => {
    writeFileWhole(fs, keptStateFile(profile, of), JSON.stringify(state), PRIVATE);
    // A root with a state of its own is not opened for the first time any more.
    if (dataRoot.zuvRootPath && of === dataRoot.rootId) dropExportedState(context, dataRoot.zuvRootPath);
    return true;
  });
  // It stays until the root is left again: page storage reaches the disk later than its answer.
  registry.handleSync('zuv:kept-root-state', (of) => {
    const bytes = readFileBufStrict(fs, keptStateFile(profile, of), STATE_CAP);
    return bytes && JSON.parse(bytes.toString('utf8'));
  });
}
