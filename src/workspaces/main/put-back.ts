// A backup that was put in the place of the data root looks like the root itself. What it holds as unfinished may have been
// finished since. So the uses of a root are counted, in it and in the profile: one that has counted fewer was put back.
import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { HOUR } from '../../base/durations.ts';
import { randomHex } from '../../base/ids.ts';
import { numberOf, recordOf, textOf } from '../../base/json.ts';
import { readJsonBounded } from '../../base/main/read.ts';
import { PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import { KiB, MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { type Notebook, readNote, writeNote } from './notes.ts';
import { rootIsThere } from './presence.ts';
import { dataRoot, zuvPaths } from './root.ts';

function usesOf({ services: { fs }, profile }: Notebook) {
  const file = join(profile, 'zuv-root-uses.json');
  const all = recordOf(readJsonBounded(fs, file, MiB));
  const known = recordOf(all[dataRoot.rootId]);
  // Each installation counts for itself: another computer may have an older state of the files.
  const name = textOf(known.name) || randomHex(4);
  const counter = join(zuvPaths(dataRoot.zuvRootPath ?? '').data, `uses-${name}`);
  return { file, all, name, counter, here: numberOf(known.count), there: Number(readNote(fs, counter, KiB)) || 0 };
}

/** Whether the data root is in an older state than this installation has left it in. */
export function wasPutBack(context: Notebook): boolean {
  const { here, there } = usesOf(context);
  return there < here;
}

function countUse(context: MainContext): void {
  const { fs } = context.services;
  if (!dataRoot.rootId || !rootIsThere(context)) return;
  const { file, all, name, counter, here, there } = usesOf(context);
  const count = Math.max(here, there) + 1;
  // In this order: cut short between the two, nothing looks put back.
  if (!writeNote(fs, counter, String(count))) return;
  attempt(() => writeFileWhole(fs, file, JSON.stringify({ ...all, [dataRoot.rootId]: { name, count } }), PRIVATE));
}

/** Counts a use now and then, so that hardly any backup is made without one after it, and at the end of the work. */
export function countUses(context: MainContext): void {
  void context.pageLoaded.then(() => countUse(context));
  context.services.clock.every(HOUR, () => countUse(context));
  context.shell.lifecycle.willQuit(() => countUse(context));
}
