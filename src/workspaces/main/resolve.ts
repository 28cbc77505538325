import { join, resolve } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { PRIVATE_FOLDER } from '../../base/main/write.ts';
import { APP_NAME } from '../../base/product.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { copyProfileStores } from './legacy.ts';
import { type MoveNote, noteRootMoved, OLD_PATH_CAP, readRootMoved, removeNote } from './moves.ts';
import { readNote, writeNote } from './notes.ts';
import { dataRoot, placeRoot, type RootPorts, zuvPaths } from './root.ts';
import { findMovedRoot, ID_CAP, lastRootId, localMarkerFile, rememberRootId, rootIdFile } from './root-id.ts';

/** Roots that the environment names, already checked by the run modes. */
export interface RootPreset {
  selfTestRoot?: string;
  localDevRoot?: string;
}

export const POINTER_CAP = 8 * MiB;
const WEB_ROOT_MISSING = 'Web data root is missing; restore the configured directory before starting the worker.';

const ROOT_PICKER = {
  title: `Choose a folder for ${APP_NAME} — all projects, skills, the vault and history will live inside it (back it up by copying this one folder)`,
  buttonLabel: 'Use this folder',
};

export const zuvRootPointer = (context: MainContext) => join(context.profile, 'zuv-root');

/** The folder that the profile points at, when it exists. */
export function getZuvRoot(context: MainContext): string | null {
  const { fs } = context.services;
  const root = readNote(fs, zuvRootPointer(context), POINTER_CAP);
  return root && fs.existsSync(root) ? root : null;
}

/** Whether the application's own files can be written in a folder that exists. Creates their folder. */
export function canHoldData({ services: { fs } }: MainContext, folder: string): boolean {
  const { data } = zuvPaths(folder);
  attempt(() => fs.mkdirSync(data));
  const writable = attempt(() => {
    fs.accessSync(data, fs.constants.W_OK);
    return fs.statSync(data).isDirectory();
  });
  return writable === true;
}

function makeDataFolders(context: MainContext, root: string): void {
  attempt(() => context.services.fs.mkdirSync(zuvPaths(root).skills, { recursive: true }));
}

/**
 * Adopts a folder as the root of every later start. Failures are passed over: `getZuvRoot` tells whether it took.
 * The pointer is written after the copies, so an adoption cut short is simply made again.
 */
export function assignZuvRoot(
  context: MainContext,
  ports: Pick<RootPorts, 'ensureGlobalSkills'>,
  folder: string,
): string {
  makeDataFolders(context, folder);
  copyProfileStores(context, folder);
  ports.ensureGlobalSkills(folder);
  // The last id belongs to the pointer: with another folder's id, a search would take that folder for the moved root.
  if (writeNote(context.services.fs, zuvRootPointer(context), folder)) rememberRootId(context, folder);
  return folder;
}

function adoptLocalDevRoot(context: MainContext, ports: RootPorts, folder: string): string {
  const { fs, clock } = context.services;
  assignZuvRoot(context, ports, folder);
  writeNote(fs, localMarkerFile(folder), String(clock.now()));
  attempt(() => fs.chmodSync(folder, PRIVATE_FOLDER));
  return folder;
}

async function promptZuvRoot(context: MainContext, ports: RootPorts, { localDevRoot }: RootPreset): Promise<string> {
  if (context.modes.ZUV_LOCAL) {
    return localDevRoot ? adoptLocalDevRoot(context, ports, localDevRoot) : ports.chooseLocalRoot();
  }
  if (context.modes.ZUV_WEB_MODE) throw new Error(WEB_ROOT_MISSING);
  const { documents } = context.services.folders;
  const picked = await context.shell.dialogs.pickFolder({ ...ROOT_PICKER, defaultPath: documents });
  return assignZuvRoot(context, ports, picked || join(documents, APP_NAME));
}

function followMovedRoot(context: MainContext): { root: string; oldRoot: string } | undefined {
  const { fs } = context.services;
  const oldRoot = readNote(fs, zuvRootPointer(context), OLD_PATH_CAP);
  const root = oldRoot && findMovedRoot(context.services, oldRoot, lastRootId(context));
  if (!root) return undefined;
  // The notes go first: once the pointer is rewritten, nothing else remembers the old root.
  noteRootMoved(context, oldRoot);
  writeNote(fs, zuvRootPointer(context), root);
  return { root, oldRoot };
}

/** Fills `dataRoot` from the pointer, else the moved root, else the first-run choice. Web mode rejects, never asks. */
export async function resolveDataRoot(context: MainContext, ports: RootPorts, preset: RootPreset): Promise<string> {
  const known = preset.selfTestRoot ? resolve(preset.selfTestRoot) : getZuvRoot(context);
  const move = known ? undefined : followMovedRoot(context);
  const root = known ?? move?.root ?? (await promptZuvRoot(context, ports, preset));
  rememberRootId(context, root);

  function pendingOrigin(note: MoveNote): string {
    const origin = readRootMoved(context, note) || move?.oldRoot || '';
    if (origin !== root) return origin;
    // The root is back where the stored paths point. Left there, the note would make a later change of root a move.
    removeNote(context, note);
    return '';
  }

  dataRoot.zuvRootMovedFrom = pendingOrigin('ui');
  dataRoot.zuvRootMovedConv = pendingOrigin('conv');
  placeRoot(root);
  dataRoot.rootId = readNote(context.services.fs, rootIdFile(root), ID_CAP);
  makeDataFolders(context, root);
  return root;
}
