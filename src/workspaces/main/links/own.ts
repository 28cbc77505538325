// A project that somebody downloaded may bring links under the names of the folders in which the application works.
// Followed, they would have it write among the user's keys, or take another project's things for this one's.
import { dirname, join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import { leadsInto, realPathOf } from '../../../base/main/real-path.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { dataRoot, zuvPaths } from '../root.ts';
import { claudeFolder } from './names.ts';
import { mustStay } from './symlink.ts';

type Judge = Pick<MainContext, 'services' | 'known'>;

/**
 * Whether a path of a workspace, be it there already or not, really lies in it, or where the user has linked its
 * `.zuv`, as to another drive. In the data root, which the user has chosen himself, that holds for all stores.
 */
export function isOwn({ services: { fs }, known }: Judge, folder: string, path: string): boolean {
  if (!known.mayWorkIn(folder)) return false;
  if (leadsInto(fs, path, folder)) return true;
  if (folder !== dataRoot.zuvRootPath && !known.isKnown(folder)) return false;
  return isAtOrBelow(realPathOf(fs, path), realPathOf(fs, zuvPaths(folder).data));
}

/** Where Claude's memory and transcripts of a folder belong. The data root's own `.zuv` holds the stores. */
export const memoryOf = (folder: string, isRoot = folder === dataRoot.zuvRootPath) =>
  isRoot ? join(zuvPaths(folder).data, 'agent') : zuvPaths(folder).data;

/**
 * Where links would take Claude's memory and transcripts instead. Claude looks for some under names that anyone can
 * guess, so a link may lie in wait there.
 */
export async function placesOutside(fs: FileSystem, folder: string, memory = memoryOf(folder)): Promise<string[]> {
  // Out there may be everything.
  if (!leadsInto(fs, memory, folder)) return [realPathOf(fs, memory)];
  const entries = await attemptAsync(() => fs.promises.readdir(memory, { withFileTypes: true, recursive: true }));
  const links = (entries ?? []).filter((entry) => entry.isSymbolicLink());
  const paths = links.map((link) => join(link.parentPath, link.name));
  return [...new Set(paths.filter((path) => !leadsInto(fs, path, folder)).map((path) => realPathOf(fs, path)))];
}

/** What agents read by themselves and send to their providers, from their folder up to the top of its repository. */
export const INSTRUCTIONS = ['CLAUDE.md', 'CLAUDE.local.md', 'AGENTS.md', 'AGENTS.override.md'];

function upToRepository({ fs, folders: { home } }: Services, folder: string): string[] {
  const folders = [folder];
  for (let at = folder; !fs.existsSync(join(at, '.git')); folders.push(at)) {
    at = dirname(at);
    if (at === home || at === dirname(at)) return [folder];
  }
  return folders;
}

/** The files elsewhere that links would pass off as a project's instructions. */
export function instructionsOutside(services: Services, folder: string): string[] {
  const { fs } = services;
  const folders = upToRepository(services, folder);
  const files = folders.flatMap((one) =>
    [one, claudeFolder(one)].flatMap((at) => INSTRUCTIONS.map((name) => join(at, name))),
  );
  const outside = files.filter((file) => fs.existsSync(file) && !leadsInto(fs, file, folders.at(-1) ?? folder));
  return [...new Set(outside.map((file) => realPathOf(fs, file)))];
}

/** Whether an agent may take up a project's instructions: a key among them would go to its provider. */
export const mayReadInstructions = ({ services, known }: Judge, folder: string): boolean =>
  known.isKnown(folder) || instructionsOutside(services, folder).length === 0;

/**
 * Whether memory and transcripts may be kept in the workspace: only on its user's word behind a link that leads out, or when
 * `place`, where Claude looks for them, does not lead there yet and a stranger's memory would pass for the user's.
 */
export async function mayHoldMemory(context: Judge, folder: string, memory: string, place: string): Promise<boolean> {
  const { fs } = context.services;
  if (context.known.isKnown(folder)) return isOwn(context, folder, memory);
  if (fs.existsSync(join(memory, 'memory')) && !mustStay(fs, place, memory)) return false;
  return (await placesOutside(fs, folder, memory)).length === 0;
}
