import type { Stats } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import { isRecord, parseJson, parseJsonList, recordOf, recordsOf, textOf } from '../../base/json.ts';
import { readFileBounded } from '../../base/main/read.ts';
import { statusOf, unlessAbsent } from '../../base/main/status.ts';
import { crearDocumento } from '../../base/main/two-copy.ts';
import { PRIVATE_FOLDER, writeFileWhole } from '../../base/main/write.ts';
import { createRebase } from '../../base/rebase.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { FolderQuestion, FolderState, PickedFolder } from '../channels.ts';
import type { LayoutDocument } from '../records.ts';
import { waits } from '../waits.ts';
import { vacia } from './first-run/entries.ts';
import { isWithinReach, rootIsThere } from './presence.ts';
import { createJournals } from './purge/journals.ts';
import { dataRoot, zuvPaths } from './root.ts';

/**
 * What tells a folder from any other. A deleted folder's inode number goes to the very next folder made; the time of
 * birth tells the two apart.
 */
interface Identity {
  ino: number;
  /** Absent in entries that were stored as a bare number. */
  birth?: number;
}

const MEMORY_CAP = 8 * MiB;
const LAYOUT_CAP = 2 * MiB;
const PICKER = { title: 'Elige una carpeta', buttonLabel: 'Usar esta carpeta' };

const insideOnly = (folder: string) => ({
  folder,
  reason: `Los espacios de trabajo van dentro de ${folder}. Si tu proyecto está en otro sitio, mueve primero su carpeta ahí.`,
});

function identityFrom(stored: unknown): Identity | undefined {
  if (typeof stored === 'number') return { ino: stored };
  if (!isRecord(stored) || typeof stored.ino !== 'number') return undefined;
  return { ino: stored.ino, birth: typeof stored.birth === 'number' ? stored.birth : undefined };
}

function isSameFolder(known: Identity | undefined, { ino, birthtimeMs }: Stats): boolean {
  return known?.ino === ino && (known.birth === undefined || known.birth === birthtimeMs);
}

/**
 * Whether the folder is surely the one that was known. A file system that keeps no time of birth gives 0, and then
 * nothing tells a renamed folder from a new one.
 */
const provesSameFolder = (known: Identity | undefined, status: Stats) =>
  known?.birth !== 0 && isSameFolder(known, status);

/**
 * Makes a folder under the first free name. One that a start cut short has left is empty, and serves. That of a workspace
 * whose deletion is not finished is not free: a folder that stands there again keeps its chats, and passes for the work of
 * a program that the user has to look for.
 */
function makeOwnFolder(context: MainContext): PickedFolder | null {
  const { fs } = context.services;
  const { zuvRootPath } = dataRoot;
  if (!zuvRootPath || !rootIsThere(context)) return null;
  const deleted = attempt(() => createJournals(context).records());
  for (let number = 1; ; number++) {
    const name = `Workspace ${number}`;
    const path = join(zuvRootPath, name);
    if (deleted?.has(path)) continue;
    if (!statusOf(fs, path)) fs.mkdirSync(path, PRIVATE_FOLDER);
    if (statusOf(fs, path)?.isDirectory() && vacia(fs, path)) return { path, name };
  }
}

const isLayout = (value: unknown): value is LayoutDocument => isRecord(value) && isRecord(value.keys);

/** The folders of all workspaces, as the layout in the data root names them. */
export function workspaceFolders({ services }: Pick<MainContext, 'services'>, root: string): string[] {
  const file = join(zuvPaths(root).data, 'ui-keys.json');
  const read = crearDocumento(services, file, LAYOUT_CAP, isLayout, services.clock.now).estado();
  const list = read.ok ? parseJsonList(textOf(read.value?.keys.workspaces)) : undefined;
  return recordsOf(list).flatMap(({ folder }) => textOf(folder) || []);
}

export function registerFolders(context: MainContext): void {
  const { services, profile, registry, shell } = context;
  const { clock, fs } = services;
  const file = join(profile, 'folder-inodes.json');
  let folderInodes: Map<string, Identity> | undefined;
  /**
   * The folder that the user has picked last: his word that what stands there is the folder of that path, wherever it
   * came from. It counts for the next question only: the page asks about a pick that it took, and about its old folder
   * after one that it refused.
   */
  let picked: string | undefined;

  function loadFolderInodes(): Map<string, Identity> {
    const read = readFileBounded(fs, file, MEMORY_CAP);
    const text = read.ok ? read.text : '';
    // A folder may have been renamed together with the data root.
    const rebased = createRebase(dataRoot.zuvRootMovedFrom, dataRoot.zuvRootPath ?? '')?.(text) ?? text;
    const memory = new Map<string, Identity>();
    for (const [path, value] of Object.entries(recordOf(parseJson(rebased)))) {
      const identity = identityFrom(value);
      if (identity) memory.set(path, identity);
    }
    // The next start does not know of the move any more.
    if (rebased !== text) save(memory);
    return memory;
  }

  function save(memory: Map<string, Identity>): void {
    attempt(() => writeFileWhole(fs, file, JSON.stringify(Object.fromEntries(memory))));
  }

  function recordInode(memory: Map<string, Identity>, folder: string, { ino, birthtimeMs }: Stats): void {
    memory.set(folder, { ino, birth: birthtimeMs });
    save(memory);
  }

  function followRename(memory: Map<string, Identity>, folder: string): string | undefined {
    const known = memory.get(folder);
    for (const name of known ? fs.readdirSync(dirname(folder)) : []) {
      const path = join(dirname(folder), name);
      const status = isWithinReach(context, path) ? attempt(() => fs.statSync(path)) : undefined;
      if (!status?.isDirectory() || !provesSameFolder(known, status)) continue;
      // A path that was seen before is some other workspace's.
      const seen = memory.get(path);
      if (seen?.birth !== undefined || isSameFolder(seen, status)) continue;
      memory.delete(folder);
      recordInode(memory, path, status);
      return path;
    }
    return undefined;
  }

  /** Whether the folder was seen under another path, which it has left since. */
  function cameFromElsewhere(memory: Map<string, Identity>, status: Stats): boolean {
    return [...memory].some(
      ([path, known]) =>
        known.birth && isSameFolder(known, status) && attempt(() => fs.statSync(path))?.ino !== status.ino,
    );
  }

  /** What a look at a folder adds to the memory. "another": it took the place of the one that was known there. */
  function newsOf(memory: Map<string, Identity>, folder: string, status: Stats): 'fresh' | 'another' | undefined {
    const known = memory.get(folder);
    if (known && !isSameFolder(known, status)) return cameFromElsewhere(memory, status) ? 'another' : 'fresh';
    return known?.birth === undefined ? 'fresh' : undefined;
  }

  function resolveFolder(folder: string): FolderState {
    const isPicked = folder === picked;
    picked = undefined;
    if (!folder) return { ok: true, folder };
    if (!isWithinReach(context, folder)) return { ok: false, folder };
    if (!context.known.mayWorkIn(folder)) {
      // There is nothing to let in where the folder is another computer's.
      return fs.existsSync(folder) ? { ok: false, folder, isUnasked: true } : { ok: false, folder };
    }
    folderInodes ??= loadFolderInodes();
    const status = unlessAbsent(() => fs.statSync(folder));
    if (!status?.isDirectory()) {
      const renamed = followRename(folderInodes, folder);
      return renamed ? { ok: true, folder: renamed, renamed: true } : { ok: false, folder };
    }
    const news = newsOf(folderInodes, folder, status);
    if (news === 'another' && !isPicked) return { ok: false, folder };
    // The page asks whenever the window gains focus: only news is worth a flush.
    if (news) recordInode(folderInodes, folder, status);
    return { ok: true, folder };
  }

  /**
   * Notes which folders the workspaces have, also those that are not opened: one that is renamed while the application is
   * closed is found again by that alone.
   */
  async function noteFolders(): Promise<void> {
    const { zuvRootPath } = dataRoot;
    const found: [folder: string, status: Stats][] = [];
    for (const folder of zuvRootPath ? workspaceFolders(context, zuvRootPath) : []) {
      if (!isWithinReach(context, folder)) continue;
      // Off the main loop: one outside the data root may lie on a drive that does not answer.
      const look = attemptAsync(() => fs.promises.stat(folder));
      const status = await within(clock, waits.newcomerLook, look, null);
      // Few looks can hang before nothing else in the application can read a file.
      if (status === null) break;
      if (status?.isDirectory() && context.known.mayWorkIn(folder)) found.push([folder, status]);
    }
    if (found.length === 0) return;
    folderInodes ??= loadFolderInodes();
    const memory = folderInodes;
    const fresh = found.filter(([folder, status]) => newsOf(memory, folder, status) === 'fresh');
    for (const [folder, { ino, birthtimeMs }] of fresh) memory.set(folder, { ino, birth: birthtimeMs });
    if (fresh.length > 0) save(memory);
  }

  void context.pageLoaded.then(() => attemptAsync(noteFolders));
  registry.handle('ws:resolve', (folder) => attempt(() => resolveFolder(folder)) ?? { ok: false, folder });
  const realPath = (path: string) =>
    isWithinReach(context, path) ? attempt(() => fs.realpathSync.native(path)) : undefined;
  registry.handle('ws:real-paths', (paths) => paths.map((path) => realPath(path) ?? path));
  registry.handleSync('ws:own-folder', () => attempt(() => makeOwnFolder(context)) ?? null);
  registry.handle('ws:pick-folder', async (defaultPath, question) => {
    const { forWorkspace, ...asked }: Partial<FolderQuestion> = question ?? {};
    const root = forWorkspace && dataRoot.zuvRootPath;
    const path = await shell.dialogs.pickFolder({
      ...PICKER,
      ...asked,
      ...(root && { within: insideOnly(root) }),
      defaultPath: defaultPath || undefined,
    });
    if (!path) return null;
    picked = path;
    context.known.notePicked(path);
    return { path, name: basename(path) };
  });
}
