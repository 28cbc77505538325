/*
 * Writes a note through the explorer and records either the answer's `anterior` or the sentence
 * for the failure.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sentenceOf } from '../../src/relay/main/files/explorer/failures.ts';
import { createExplorer } from '../../src/relay/main/files/explorer/index.ts';
import type { CrashAct } from '../crash.ts';

/** Leaves what the user is told in the world's file "told". */
export const saveNote: CrashAct = ({ services: { fs, spawnSync }, world: { root, folder } }, arm) => {
  const filesOp = createExplorer({ fs, spawnSync, now: Date.now });
  const ask = (op: string, more = {}) => filesOp({ root, op, p: 'Web/nota.txt', ...more }, () => {});
  // Uses the plain `node:fs` and not the `fs` of the services, so this write is neither counted
  // nor made to fail.
  const tell = (what: unknown) => writeFileSync(join(folder, 'told'), String(what));
  const { ver } = ask('read');
  arm();
  try {
    tell(ask('write', { ver, b64: Buffer.from('del usuario').toString('base64') }).anterior);
    return true;
  } catch (failure) {
    tell(sentenceOf(failure));
    return false;
  }
};
