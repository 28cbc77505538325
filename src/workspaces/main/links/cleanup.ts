import { dirname, join } from 'node:path';
import { attempt, codeOf } from '../../../base/answer.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { existingRealPath, statusOf, unlessAbsent } from '../../../base/main/status.ts';
import { removeTreeAsync } from '../../../base/main/tree.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { projectsFolder } from './names.ts';

/** Where older versions kept the project folders. */
export const oldProjectTree = (fs: FileSystem, root: string) => projectsFolder(fs.realpathSync(root));

function projectLinks({ fs, folders }: Services): string[] {
  const projects = projectsFolder(folders.home);
  const entries = unlessAbsent(() => fs.readdirSync(projects, { withFileTypes: true })) ?? [];
  return entries.filter((entry) => entry.isSymbolicLink()).map((entry) => join(projects, entry.name));
}

function destinationOf(fs: FileSystem, link: string): string | undefined {
  try {
    return existingRealPath(fs, link);
  } catch (failure) {
    if (codeOf(failure) === 'ELOOP') return undefined;
    throw failure;
  }
}

/** Removes the links of the projects folder that lead nowhere. Never throws. */
export function cleanupBrokenProjectLinks({ services }: MainContext): void {
  const { fs } = services;
  for (const link of attempt(() => projectLinks(services)) ?? []) {
    attempt(() => destinationOf(fs, link) ?? fs.unlinkSync(link));
  }
}

/**
 * Deletes the tree of older versions, unless the CLI still reaches it: as its own projects folder, or by a link not yet
 * brought over.
 */
export async function cleanupOldProjectTree(services: Services, root: string): Promise<void> {
  const { fs, folders } = services;
  const tree = oldProjectTree(fs, root);
  if (!statusOf(fs, tree) || existingRealPath(fs, dirname(tree)) !== dirname(tree)) return;
  const realTree = existingRealPath(fs, tree) ?? tree;
  const inUse = [projectsFolder(folders.home), ...projectLinks(services)].map((path) => destinationOf(fs, path));
  if (!inUse.some((path) => path && isAtOrBelow(path, realTree))) await removeTreeAsync(fs, tree);
}
