// The one skills folder, and the way by which Claude Code reaches it from any working folder.
import { dirname, resolve } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { existingRealPath, statusOf } from '../../base/main/status.ts';
import { PRIVATE_FOLDER } from '../../base/main/write.ts';
import { isAtOrBelow } from '../../base/paths.ts';
import { createQueue, type InTurn } from '../../base/queue.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, isOwn, zuvPaths } from '../../workspaces/main/index.ts';
import { carryLinks, ensureSymlink } from '../../workspaces/main/links/symlink.ts';
import { claudeSkills, isFoundFrom, isWithinReach, prepareSkillsFolder } from './folders.ts';
import { importSkills, type SkillImport } from './import.ts';
import { migraSkillsAGlobal } from './migrate.ts';
import { copyTogether, sweepDeleted, sweepDrafts } from './transfer.ts';

const UNUSABLE = '[skills] ~/.claude/skills is not usable (left as it is); using the app folder';

/** Chooses the skills folder of the local platform: the user's own library, where it stands. */
function chooseLibrary(fs: FileSystem, library: string, own: string): string {
  try {
    const status = statusOf(fs, library);
    if (!status) {
      const made = attempt(() => fs.mkdirSync(library, { recursive: true, mode: PRIVATE_FOLDER }));
      return made ? library : own;
    }
    const real = status.isSymbolicLink() ? fs.realpathSync(library) : library;
    if (fs.statSync(real).isDirectory()) return real;
  } catch {
    // Whatever the reason, the line below tells it.
  }
  console.error(UNUSABLE);
  return own;
}

const isSkillsFolder = (path: string) => path === zuvPaths(dirname(dirname(path))).skills;

/**
 * Copies in what the skills folder lacks of the library that is about to give way to a link. The user may have linked
 * that one too, from where the settings of several programs are kept. Rejects when the library cannot give way.
 */
async function takeInLibrary(context: MainContext, library: string, global: string): Promise<void> {
  const { fs } = context.services;
  const source = existingRealPath(fs, library);
  if (!source || !fs.statSync(source).isDirectory() || isAtOrBelow(fs.realpathSync(global), source)) return;
  // Another data root's skills stay its own.
  if (isSkillsFolder(source)) return;
  fs.accessSync(dirname(library), fs.constants.W_OK);
  const lacking = carryLinks(fs, source, global).filter(({ from }) => {
    const status = fs.lstatSync(from);
    return status.isFile() || status.isDirectory();
  });
  if (lacking.length > 0) await copyTogether(context, lacking, global);
}

/** Whether the library is a link of the user's own. It is kept to tell where that was, also while its drive is away. */
function isOwnLink(fs: FileSystem, library: string): boolean {
  if (!statusOf(fs, library)?.isSymbolicLink()) return false;
  return !isSkillsFolder(resolve(dirname(library), fs.readlinkSync(library)));
}

/** Moves a folder's skills in, once Claude Code finds them there: until then it would lose those that leave. */
async function collect(context: MainContext, folder: string, global: string): Promise<void> {
  if (isFoundFrom(context, folder, global)) await migraSkillsAGlobal(context, folder, global);
}

/** Clears what a kill has left in and beside the skills folder. */
async function sweep({ services }: MainContext, global: string): Promise<void> {
  await attemptAsync(() => sweepDeleted(services.fs, global));
  await attemptAsync(() => sweepDrafts(services, global));
}

async function linkLibrary(context: MainContext, root: string, global: string): Promise<void> {
  const { services } = context;
  const library = claudeSkills(services.folders.home);
  await sweep(context, global);
  // Through the link, a stranger's skills would reach every agent, also those outside the application. And the user's own
  // would pass for what a copied data root has brought.
  if (!context.known.isKnown(root)) return;
  // Copied before, because the link is made without waiting.
  await takeInLibrary(context, library, global);
  if (!isWithinReach(context, global)) return;
  ensureSymlink(context, library, global, isOwnLink(services.fs, library));
  await collect(context, root, global);
}

const queues = new WeakMap<MainContext, InTurn>();

/** Does one piece of work at a time that brings skills in: two at once would take each other's for collisions. */
export function inTurn<T>(context: MainContext, work: () => Promise<T>): Promise<T> {
  const queue = queues.get(context) ?? createQueue();
  queues.set(context, queue);
  return queue(work);
}

/**
 * Sets up the skills folder of a data root. On the local platform it is chosen before the first wait, so that whoever
 * comes next finds it. Never rejects.
 */
export async function ensureGlobalSkills(context: MainContext, root: string): Promise<void> {
  const { services, modes } = context;
  const own = zuvPaths(root).skills;
  const isReady = prepareSkillsFolder(context, own);
  if (modes.ZUV_LOCAL) {
    const chosen = chooseLibrary(services.fs, claudeSkills(services.folders.home), own);
    dataRoot.zuvSkillsDir = chosen;
    await inTurn(context, () => sweep(context, chosen));
  } else if (isReady) await attemptAsync(() => inTurn(context, () => linkLibrary(context, root, own)));
}

/** Moves a workspace's own skills into the skills folder, but those that git tracks. Never rejects. */
export async function ensureWorkspaceSkills(context: MainContext, folder: string): Promise<void> {
  const { fs } = context.services;
  if (!folder) return;
  if (context.known.isKnown(folder)) await inTurn(context, () => collect(context, folder, dataRoot.zuvSkillsDir));
  // An empty folder, for those who watch it. The workspace itself may have gone meanwhile, and is not made anew.
  const { data, skills } = zuvPaths(folder);
  for (const path of [data, skills]) attempt(() => isOwn(context, folder, path) && fs.mkdirSync(path));
}

/** Copies a project's skills into a skills folder, which need not be everybody's. Never rejects. */
export function importaSkillsAGlobal(context: MainContext, project: string, global: string): Promise<SkillImport> {
  return inTurn(context, () => importSkills(context, project, global));
}
