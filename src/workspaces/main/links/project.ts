// Links the place where Claude keeps a project's transcripts and memory to the project's own folder.
import { basename, dirname, join } from 'node:path';
import { attempt, attemptAsync, codeOf } from '../../../base/answer.ts';
import { copyTreeAsync } from '../../../base/main/copy.ts';
import { flushFolder, flushFolderAsync } from '../../../base/main/flush.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { existingRealPath, statusOf } from '../../../base/main/status.ts';
import { removeTreeAsync } from '../../../base/main/tree.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { folderIsThere } from '../presence.ts';
import { dataRoot } from '../root.ts';
import { oldProjectTree } from './cleanup.ts';
import { isLeftToCommits, keepOutOfCommits } from './commits.ts';
import { encodeProj, projectNames, projectsFolder } from './names.ts';
import { isOwn, mayHoldMemory, memoryOf } from './own.ts';
import { carryLinks, mustStay, putLink } from './symlink.ts';

/**
 * Copies an entry, so that the target's name holds a whole, flushed copy or nothing. Transcripts run to gigabytes, so
 * this one waits.
 */
async function copyWhole(
  services: Services,
  source: string,
  target: string,
  draft = `${target}.partial`,
): Promise<void> {
  const { fs } = services;
  await removeTreeAsync(fs, draft);
  try {
    await copyTreeAsync(services, source, draft);
    if (statusOf(fs, target)) throw new Error(`${target} appeared during the copy`);
    // A socket or a FIFO has no copy.
    if (statusOf(fs, draft)) fs.renameSync(draft, target);
  } catch (failure) {
    await attemptAsync(() => removeTreeAsync(fs, draft));
    throw failure;
  }
  await flushFolderAsync(services, dirname(target));
}

/**
 * Copies a whole folder into the workspace. Its draft lies there too, and has rules for git from the start: an agent
 * may commit before the copy is complete.
 */
async function copyFolder(services: Services, source: string, target: string): Promise<void> {
  const { fs } = services;
  const shelter = `${target}.partial`;
  await removeTreeAsync(fs, shelter);
  try {
    fs.mkdirSync(shelter);
    keepOutOfCommits(fs, shelter);
    await copyWhole(services, source, target, join(shelter, basename(target)));
  } finally {
    await attemptAsync(() => removeTreeAsync(fs, shelter));
  }
}

async function copyLacking(services: Services, source: string, target: string): Promise<void> {
  for (const { from, to } of carryLinks(services.fs, source, target)) await copyWhole(services, from, to);
}

/** Whether the copy holds all of the source. False when an agent wrote to that during the copy. */
async function isCopied(fs: FileSystem, source: string, copy: string): Promise<boolean> {
  const [original, copied] = await Promise.all([fs.promises.lstat(source), fs.promises.lstat(copy)]);
  if (!original.isDirectory()) return original.size === copied.size && original.mtimeMs <= copied.ctimeMs;
  for (const name of await fs.promises.readdir(source)) {
    if (!(await isCopied(fs, join(source, name), join(copy, name)))) return false;
  }
  return true;
}

/** Moves a folder by renaming it, at once and with the files that an agent is writing. False across devices. */
function tryRename(services: Services, source: string, target: string): boolean {
  try {
    services.fs.renameSync(source, target);
  } catch (failure) {
    if (codeOf(failure) === 'EXDEV') return false;
    throw failure;
  }
  flushFolder(services, dirname(target));
  return true;
}

async function replaceFolder(services: Services, place: string, target: string): Promise<void> {
  const { fs } = services;
  // An empty one, as a link makes it, would only turn the rename into a copy.
  attempt(() => fs.rmdirSync(target));
  const merging = statusOf(fs, target) !== undefined;
  keepOutOfCommits(fs, merging ? target : place);
  if (!merging && tryRename(services, place, target)) return void putLink(services, place, target);
  await (merging ? copyLacking(services, place, target) : copyFolder(services, place, target));
  requireFolder(fs, target);
  const aside = putLink(services, place, target, true);
  if (aside && !merging && (await isCopied(fs, aside, target))) await removeTreeAsync(fs, aside);
}

async function replaceLink(services: Services, root: string, place: string, target: string): Promise<void> {
  const { fs } = services;
  const source = fs.realpathSync(place);
  const holdsTarget = isAtOrBelow(fs.realpathSync(dirname(target)), source);
  if (fs.statSync(source).isDirectory() && !holdsTarget) {
    if (!statusOf(fs, target)) await copyFolder(services, source, target);
    // Any other folder stays where it is, but the old tree is about to go.
    else if (isAtOrBelow(source, oldProjectTree(fs, root))) await copyLacking(services, source, target);
  }
  requireFolder(fs, target);
  putLink(services, place, target);
}

/**
 * Makes sure that a folder is there, and passed over by git. It never makes the folders above it: the workspace may
 * have been purged or renamed meanwhile.
 */
function requireFolder(fs: FileSystem, folder: string): void {
  if (!statusOf(fs, folder)) fs.mkdirSync(folder);
  if (!fs.statSync(folder).isDirectory()) throw new Error(`${folder} is not a folder`);
  keepOutOfCommits(fs, folder);
}

/**
 * Whether a link leads nowhere because its folder was renamed. "my app" and "my-app" share a project's name, so such a
 * folder can find its own link.
 */
function isLeftBehind(fs: FileSystem, link: string): boolean {
  return !existingRealPath(fs, link) && encodeProj(dirname(fs.readlinkSync(link))) === basename(link);
}

async function linkPlace(services: Services, root: string, place: string, target: string): Promise<void> {
  const { fs } = services;
  if (mustStay(fs, place, target)) return keepOutOfCommits(fs, target);

  const status = statusOf(fs, place);
  if (status?.isDirectory()) return replaceFolder(services, place, target);
  if (status?.isSymbolicLink() && existingRealPath(fs, place)) return replaceLink(services, root, place, target);
  requireFolder(fs, target);
  if (status && !(status.isSymbolicLink() && isLeftBehind(fs, place))) return;
  fs.mkdirSync(dirname(place), { recursive: true });
  putLink(services, place, target);
}

/**
 * Removes a link under a name of older versions, by which the CLI never came. What lies in the old tree, which is about
 * to go, is brought over first.
 */
async function dropFormerLink(services: Services, root: string, link: string, target: string): Promise<void> {
  const { fs } = services;
  const source = statusOf(fs, link)?.isSymbolicLink() && existingRealPath(fs, link);
  if (!source) return;
  if (isAtOrBelow(source, oldProjectTree(fs, root))) await copyLacking(services, source, target);
  else if (source !== existingRealPath(fs, target)) return;
  fs.unlinkSync(link);
}

/** Removes our link: Claude then keeps memory and transcripts in the user's home, as without this application. */
function leaveAtHome(fs: FileSystem, place: string, target: string): void {
  if (statusOf(fs, place)?.isSymbolicLink() && mustStay(fs, place, target)) fs.unlinkSync(place);
}

/**
 * Links the project of a working folder. Rejects at the first failure, with every transcript still in the place, in the
 * target or set aside.
 */
export async function linkProject(context: MainContext, root: string, cwd: string, manager: boolean): Promise<void> {
  const { services } = context;
  const { fs, folders } = services;
  const realCwd = existingRealPath(fs, cwd);
  if (!realCwd) return;
  const target = memoryOf(manager ? root : realCwd, manager);
  // The CLI does not see by which links its working folder was reached.
  const name = encodeProj(realCwd);
  const entry = (of: string) => join(projectsFolder(folders.home), of);
  const isRemembered = mustStay(fs, entry(name), target) && fs.existsSync(join(target, 'memory'));
  const isShared = !isRemembered && isLeftToCommits(fs, target);
  if (isShared || !(await mayHoldMemory(context, cwd, target, entry(name)))) {
    return leaveAtHome(fs, entry(name), target);
  }
  if (manager && !statusOf(fs, dirname(target))) fs.mkdirSync(dirname(target));
  await linkPlace(services, root, entry(name), target);
  for (const former of projectNames(cwd)) {
    if (former !== name) await dropFormerLink(services, root, entry(former), target);
  }
}

/**
 * Makes the folder anew to which a project's link leads. `git clean -fdx` takes it away, and Claude would then keep
 * neither memory nor transcripts. It looks at a few files only, for it runs before each start of `claude`. Never throws.
 */
export function renewMemory(context: MainContext, cwd: string): void {
  if (!folderIsThere(context, cwd)) return;
  const { fs, folders } = context.services;
  attempt(() => {
    const realCwd = fs.realpathSync(cwd);
    const isRoot = cwd === dataRoot.zuvRootPath;
    const target = memoryOf(isRoot ? cwd : realCwd, isRoot);
    const isLinked = fs.readlinkSync(join(projectsFolder(folders.home), encodeProj(realCwd))) === target;
    if (isLinked && isOwn(context, cwd, target)) requireFolder(fs, target);
  });
}
