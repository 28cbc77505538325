/*
 * Turns a chosen destination into a data root, or puts everything back. The state decides the
 * path: an existing root is just checked again, a new folder is created, an empty one is made
 * private, and the last two then get their data folder and marker. Every change adds its reversal
 * to the front of a shared list, which a failure runs through.
 */
import { attempt, codeOf } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../base/main/write.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { zuvPaths } from '../root.ts';
import { localMarkerFile } from '../root-id.ts';
import type { Destination } from './destination.ts';
import { isRealFolder, isRealRoot, vacia } from './entries.ts';
import { rechazoFinal } from './places.ts';

/** What takes back each change made so far, the last change first. */
type Undo = (() => void)[];

export function requireUnchanged(unchanged: boolean): void {
  if (!unchanged) throw new Error('la carpeta cambió mientras elegías: vuelve a elegirla');
}

export function requireAcceptable(context: MainContext, fin: string): void {
  const refusal = rechazoFinal(context, fin);
  if (refusal) throw new Error(refusal);
}

/** Creates a folder, and throws when one has appeared there meanwhile. */
function createFolder(fs: FileSystem, folder: string, undo: Undo): void {
  try {
    fs.mkdirSync(folder, PRIVATE_FOLDER);
  } catch (failure) {
    // Someone else's folder at that path is reported as a change; other failures pass through
    // unaltered.
    requireUnchanged(codeOf(failure) !== 'EEXIST');
    throw failure;
  }
  // Registered after mkdir succeeded, so that undoing cannot remove a folder that was already
  // there.
  undo.unshift(() => fs.rmdirSync(folder));
  fs.chmodSync(folder, PRIVATE_FOLDER);
}

function createData({ services: { fs, clock } }: MainContext, fin: string, undo: Undo): void {
  const { data } = zuvPaths(fin);
  createFolder(fs, data, undo);
  if (!isRealFolder(fs, data)) throw new Error('.zuv no es una carpeta');
  const marker = localMarkerFile(fin);
  // The flag wx fails on an existing marker instead of overwriting it.
  const fd = fs.openSync(marker, 'wx', PRIVATE);
  undo.unshift(() => fs.unlinkSync(marker));
  try {
    fs.writeFileSync(fd, String(clock.now()));
  } finally {
    fs.closeSync(fd);
  }
}

/** Makes the destination a data root, or throws with all its changes undone. Answers the mode that an empty folder had. */
export function prepare(context: MainContext, { fin, estado }: Destination): number | undefined {
  const { fs } = context.services;
  if (estado === 'raiz') return void requireUnchanged(isRealRoot(fs, fin));
  const undo: Undo = [];
  let formerMode: number | undefined;
  try {
    if (estado === 'nueva') {
      createFolder(fs, fin, undo);
      // Asked of the folder now that it exists; a refusal removes it again.
      requireAcceptable(context, fin);
    } else {
      requireUnchanged(isRealFolder(fs, fin) && vacia(fs, fin));
      // Keeps the permission bits and drops the file type: 0o40755 becomes 0o755.
      const mode = fs.lstatSync(fin).mode & 0o7777;
      fs.chmodSync(fin, PRIVATE_FOLDER);
      undo.unshift(() => fs.chmodSync(fin, mode));
      formerMode = mode;
    }
    createData(context, fin, undo);
  } catch (failure) {
    // One step that fails does not keep the others from running.
    for (const step of undo) attempt(step);
    throw failure;
  }
  return formerMode;
}
