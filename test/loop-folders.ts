// A data root with two workspaces, and their files of loops.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { dataRoot } from '../src/workspaces/main/root.ts';
import { put } from './files.ts';
import { useRoot } from './profile.ts';
import { createWorld } from './world.ts';

const FILE = '.zuv/loops.json';

/** The data root's folder, or that of a workspace. */
const folderOf = (scope: string | null) => scope ?? dataRoot.zuvRootPath ?? '';

export function openLoopFolders() {
  const world = createWorld();
  useRoot({ world });
  const [uno, dos] = [join(world.root, 'uno'), join(world.root, 'dos')];
  for (const folder of [uno, dos]) mkdirSync(folder);
  return { world, uno, dos };
}

export const fileOf = (scope: string | null) => join(folderOf(scope), FILE);

export const putLoops = (scope: string | null, text: string) => put(folderOf(scope), { [FILE]: text });
