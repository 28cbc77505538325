// What follows a move of the data root. Two notes in the profile keep the old one until the stored paths were
// rewritten: "ui" for the page and the board and layout documents, "conv" for the conversation file.
import { join } from 'node:path';
import { attempt, attemptAsync, codeOf } from '../../base/answer.ts';
import { readFileBounded } from '../../base/main/read.ts';
import { leadsInto } from '../../base/main/real-path.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import { isBelow } from '../../base/paths.ts';
import { createRebase } from '../../base/rebase.ts';
import { KiB, MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { workspaceFolders } from './folders.ts';
import { notePlace } from './known/decisions.ts';
import { type Notebook, readNote, writeNote } from './notes.ts';
import { dataRoot, type RootPorts, zuvPaths } from './root.ts';

export const OLD_PATH_CAP = 64 * KiB;

const LOOPS_CAP = 16 * MiB;

const NO_RIGHTS = ['EACCES', 'EPERM', 'EROFS'];

const NOTE_NAMES = { ui: 'zuv-root-moved', conv: 'zuv-root-moved-convs' };

export const MOVE_NOTES = ['ui', 'conv'] as const;

export type MoveNote = (typeof MOVE_NOTES)[number];

export const movedNotePath = (context: Notebook, note: MoveNote) => join(context.profile, NOTE_NAMES[note]);

export function readRootMoved(context: Notebook, note: MoveNote): string {
  return readNote(context.services.fs, movedNotePath(context, note), OLD_PATH_CAP);
}

/** Notes where the root was before it moved. The first place stays noted, because the stored data points there. */
export function noteRootMoved(context: Notebook, oldRoot: string): void {
  for (const note of MOVE_NOTES) {
    if (!readRootMoved(context, note)) writeNote(context.services.fs, movedNotePath(context, note), oldRoot);
  }
}

export function removeNote(context: MainContext, note: MoveNote): void {
  attempt(() => context.services.fs.unlinkSync(movedNotePath(context, note)));
}

/** The raw text of the conversation file with its paths under the current root. */
export function rebaseText(text: string): string {
  return createRebase(dataRoot.zuvRootMovedConv, dataRoot.zuvRootPath ?? '')?.(text) ?? text;
}

/** Ends the move of the chats, once their file is absent, held no old path, or was written rebased. */
export function clearConvMove(context: MainContext): void {
  dataRoot.zuvRootMovedConv = '';
  removeNote(context, 'conv');
}

/**
 * Whether a file in the data root could not be rewritten because it belongs to somebody else: another try would end
 * alike. While the root itself takes nothing, no file of it is judged so, and the next start tries again.
 */
function isSomebodyElses(fs: FileSystem, root: string, failure: unknown): boolean {
  const takesFiles = attempt(() => {
    fs.accessSync(zuvPaths(root).data, fs.constants.W_OK);
    return true;
  });
  return takesFiles === true && NO_RIGHTS.includes(codeOf(failure) ?? '');
}

/**
 * Rewrites the paths in the tasks and the gates of loops. A workspace outside the data root keeps its own: another root may
 * have it, too. False when one could not be rewritten, and must be tried again.
 */
export function rebaseLoops(context: MainContext, from: string, root: string): boolean {
  const { fs } = context.services;
  const rebase = createRebase(from, root);
  const folders = workspaceFolders(context, root).map((folder) => rebase?.(folder) ?? folder);
  const inside = folders.filter((folder) => isBelow(folder, root));
  const written = Array.from(new Set([root, ...inside]), (folder) => {
    const file = join(zuvPaths(folder).data, 'loops.json');
    try {
      const read = readFileBounded(fs, file, LOOPS_CAP);
      if (!read.ok && read.reason === 'error') throw read.err;
      const rebased = read.ok && rebase?.(read.text);
      if (rebased && rebased !== read.text && leadsInto(fs, file, root)) writeFileWhole(fs, file, rebased, PRIVATE);
      return true;
    } catch (failure) {
      return isSomebodyElses(fs, root, failure);
    }
  });
  return written.every(Boolean);
}

/** Brings the stores in the data root under its new place. False when one of them must be tried again. */
export async function rebaseStores(
  context: MainContext,
  ports: Pick<RootPorts, 'rebasa'>,
  from: string,
  { isCopy = false } = {},
): Promise<boolean> {
  const root = dataRoot.zuvRootPath ?? '';
  const rebased = await attemptAsync(() => (isCopy ? ports.rebasa(from, root, true) : ports.rebasa(from, root)));
  return rebaseLoops(context, from, root) && rebased?.ok === true;
}

/** Ends the page's part of a move, once it has rebased its storage and the documents on disk have followed. */
export async function finishUiMove(context: MainContext, ports: RootPorts): Promise<boolean> {
  const { zuvRootPath, zuvRootMovedFrom } = dataRoot;
  if (zuvRootPath && zuvRootMovedFrom && !(await rebaseStores(context, ports, zuvRootMovedFrom))) return false;
  attempt(() => notePlace(context));
  removeNote(context, 'ui');
  return true;
}

/** Has the chats rebased: the conversation file of an export copy still holds the paths of the exported root. */
export function rebaseChatsFrom(context: MainContext, from: string): void {
  dataRoot.zuvRootMovedConv = from;
  writeNote(context.services.fs, movedNotePath(context, 'conv'), from);
}

/** Has the stores of an export copy follow, once the page has its state: they still hold the exported root's paths. */
export async function followRestoredCopy(
  context: MainContext,
  ports: Pick<RootPorts, 'rebasa'>,
  from: string,
): Promise<void> {
  const { zuvRootPath } = dataRoot;
  if (!from || !zuvRootPath || from === zuvRootPath) return;
  rebaseChatsFrom(context, from);
  // The page restores only once. When the documents cannot follow now, the note makes the next start a move.
  noteRootMoved(context, from);
  const isDone = await rebaseStores(context, ports, from);
  if (isDone && readRootMoved(context, 'ui') === from) removeNote(context, 'ui');
}
