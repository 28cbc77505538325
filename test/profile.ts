import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { dataRoot, placeRoot, zuvPaths } from '../src/workspaces/main/root.ts';
import type { World } from './world.ts';

/** Makes the world's next start skip the first-run question. */
export function pointAtRoot({ profile, root }: World): void {
  for (const folder of [profile, root]) mkdirSync(folder, { recursive: true });
  writeFileSync(join(profile, 'zuv-root'), root);
}

/** Makes the world's root the data root of this process, with no move pending. It counts as there, whatever it holds. */
export function useRoot({ world }: { world: World }): void {
  mkdirSync(zuvPaths(world.root).data, { recursive: true });
  placeRoot(world.root);
  Object.assign(dataRoot, {
    rootId: '',
    zuvRootMovedFrom: '',
    zuvRootMovedConv: '',
    isSilent: false,
    deletedAtStart: [],
    wasPutBack: false,
  });
}

/** The entries of the error log, with their traces and without their times. */
function logEntries({ profile }: World): string[] {
  const file = join(profile, 'main-errors.log');
  const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
  return text.split(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z /m).slice(1);
}

/** The lines of `main-errors.log`, without their times. */
export const errorLog = (world: World): string[] => logEntries(world).map((entry) => entry.split('\n')[0] ?? '');

/** What our own code did wrong, in the main process or in its page. */
export const loggedFaults = (world: World): string[] =>
  logEntries(world).filter((entry) => /^(?:page fault|fault|unhandledRejection (?:Type|Reference)Error:) /.test(entry));
