// Makes a chosen folder the data root. Other programs may change the disk while a dialog is open, so every decision is
// checked again here. A commit that fails leaves the profile as it was: it never becomes the next start's choice.
import { basename, dirname } from 'node:path';
import { attempt, codeOf, messageOf } from '../../../base/answer.ts';
import { readFileBufStrict } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { writeFileWhole } from '../../../base/main/write.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { type AdoptionPorts, assignZuvRoot, getZuvRoot, zuvRootPointer } from '../adopt.ts';
import { decisionsFile } from '../known/index.ts';
import { followLostRoot, type LostRoot } from '../lost.ts';
import { MOVE_NOTES, movedNotePath } from '../moves.ts';
import { POINTER_CAP } from '../notes.ts';
import { zuvPaths } from '../root.ts';
import { knownFolderPath, knownRootPath, lastRootIdPath } from '../root-id.ts';
import type { Destination } from './destination.ts';
import { idDe, identityOf, isRealFolder, leeId } from './entries.ts';
import { prepare, requireAcceptable, requireUnchanged } from './prepare.ts';

export interface Choice extends Destination {
  /** The root id that the folder must hold. */
  requiredId?: string;
  /** The recorded root that is not there: this folder may be that one at another path, or takes its place. */
  lost?: LostRoot;
}

interface SavedFile {
  file: string;
  /** What the file held; null when there was none. */
  bytes: Buffer | null;
}

const withCode = (file: string, failure: unknown) => `${basename(file)} (${codeOf(failure) ?? 'error'})`;

function save(fs: FileSystem, file: string): SavedFile {
  try {
    return { file, bytes: readFileBufStrict(fs, file, POINTER_CAP) };
  } catch (failure) {
    throw new Error(`no se puede leer ${withCode(file, failure)}: no se cambia nada`);
  }
}

/**
 * Puts a saved file back, and names it when that failed. One that never changed is not written: the disk may be full.
 */
function restore(fs: FileSystem, { file, bytes }: SavedFile): string[] {
  try {
    if (!bytes) fs.rmSync(file, { force: true });
    else if (!attempt(() => save(fs, file).bytes?.equals(bytes))) writeFileWhole(fs, file, bytes);
    return [];
  } catch (failure) {
    return [withCode(file, failure)];
  }
}

function requireSameFolder(fs: FileSystem, { fin, estado, id, padre, requiredId }: Choice): void {
  if (estado === 'nueva') requireUnchanged(isRealFolder(fs, dirname(fin)) && identityOf(fs, dirname(fin)) === padre);
  if (id) requireUnchanged(identityOf(fs, fin) === id);
  if (requiredId) requireUnchanged(idDe(fs, fin) === requiredId);
}

/** Throws unless the chosen folder is the data root now: `assignZuvRoot` passes over its own failures. */
function requireAdopted(context: MainContext, { fin, requiredId }: Choice, identity: string | undefined): void {
  const { fs } = context.services;
  const pointed = getZuvRoot(context);
  const rootId = idDe(fs, fin);
  const pointsAtIt = pointed && [pointed, fin].every((folder) => identityOf(fs, folder) === identity);
  if (!pointsAtIt || !isRealFolder(fs, zuvPaths(fin).data) || !rootId) {
    throw new Error('no se pudo guardar la carpeta elegida');
  }
  if (leeId(fs, lastRootIdPath(context.profile)) !== rootId) {
    throw new Error('no se pudo guardar la marca de la carpeta elegida');
  }
  requireUnchanged(!requiredId || rootId === requiredId);
}

/** Adopts the chosen folder and answers its path, or throws with a sentence for the user. */
export function confirma(context: MainContext, ports: AdoptionPorts, choice: Choice): string {
  const { fs } = context.services;
  const { fin, estado, lost } = choice;
  requireAcceptable(context, fin);
  const { profile } = context;
  const notes = [lastRootIdPath(profile), knownRootPath(profile), knownFolderPath(profile), decisionsFile(profile)];
  const moves = MOVE_NOTES.map((note) => movedNotePath(context, note));
  const saved = [zuvRootPointer(context), ...notes, ...moves].map((file) => save(fs, file));
  requireSameFolder(fs, choice);
  const formerMode = prepare(context, choice);
  // Nothing is undone through a path that may now name another folder.
  const identity = identityOf(fs, fin);
  requireUnchanged(identity !== undefined && identity === (choice.id ?? identity));

  try {
    const isNew = estado !== 'raiz';
    if (lost) followLostRoot(context, lost, fin, isNew);
    assignZuvRoot(context, ports, fin, isNew);
    requireAdopted(context, choice, identity);
    return fin;
  } catch (failure) {
    const unrestored = saved.flatMap((file) => restore(fs, file));
    if (formerMode !== undefined) attempt(() => fs.chmodSync(fin, formerMode));
    if (unrestored.length === 0) throw failure;
    throw new Error(`${messageOf(failure)} (y no se pudo restaurar: ${unrestored.join(', ')})`);
  }
}
