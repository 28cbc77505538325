// A backup that was put in the place of the data root looks like the root itself. What it holds as unfinished may have
// been finished since. So the uses of a root are counted, in it and in the profile: one that has counted fewer was put
// back.
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import { MINUTE } from '../../base/durations.ts';
import { randomHex } from '../../base/ids.ts';
import { numberOf, recordOf, textOf } from '../../base/json.ts';
import { readFileBounded, readJsonBounded } from '../../base/main/read.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { replaceDurably, writeCache } from '../../base/main/write.ts';
import { KiB, MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { DATA_FILES } from './marks.ts';
import type { Notebook } from './notes.ts';
import { rootIsThere } from './presence.ts';
import { dataRoot, zuvPaths } from './root.ts';

/** How long a quit waits for the count, where the drive of the root does not answer. */
const LONGEST_AT_QUIT = 5000;

/** What the root has counted. Not a number where nobody can tell, as in a file that a power cut has emptied. */
function countIn(fs: FileSystem, counter: string): number {
  const read = readFileBounded(fs, counter, KiB);
  if (read.ok) return Number.parseInt(read.text, 10);
  return read.reason === 'enoent' ? 0 : Number.NaN;
}

const usesFile = ({ profile }: Notebook) => join(profile, 'zuv-root-uses.json');

/**
 * Forgets the uses of a lost root whose place an empty folder takes. Until that has counted one of its own, it would look
 * put back.
 */
export function forgetUses(context: Notebook, rootId: string): void {
  const { fs } = context.services;
  const file = usesFile(context);
  writeCache(fs, file, { ...recordOf(readJsonBounded(fs, file, MiB)), [rootId]: undefined });
}

function usesOf(context: Notebook) {
  const { fs } = context.services;
  const file = usesFile(context);
  const all = recordOf(readJsonBounded(fs, file, MiB));
  const known = recordOf(all[dataRoot.rootId]);
  // Each installation counts for itself: another computer may have an older state of the files.
  const name = textOf(known.name) || randomHex(4);
  const counter = join(zuvPaths(dataRoot.zuvRootPath ?? '').data, `uses-${name}`);
  return { file, all, name, counter, here: numberOf(known.count), there: countIn(fs, counter) };
}

/**
 * Whether the data root is in an older state than this installation has left it in. An empty folder that has taken the
 * place of a lost one is not: what is unfinished there comes from this installation.
 */
export function wasPutBack(context: Notebook): boolean {
  const { here, there } = usesOf(context);
  const { data } = zuvPaths(dataRoot.zuvRootPath ?? '');
  return there < here && DATA_FILES.some((name) => context.services.fs.existsSync(join(data, name)));
}

async function countUse(context: MainContext): Promise<void> {
  const { services } = context;
  const { file, all, name, counter, here, there } = usesOf(context);
  const count = Math.max(here, there || 0) + 1;
  // In this order, and flushed: after a power cut, or when its drive was pulled, the root must not look put back.
  const isCounted = await attemptAsync(() => replaceDurably(services, counter, [String(count)]));
  if (isCounted) writeCache(services.fs, file, { ...all, [dataRoot.rootId]: { name, count } });
}

/** Counts a use at the beginning and the end of the work, and now and then: the drive of the root may die. */
export function countUses(context: MainContext): void {
  const { clock, fs } = context.services;
  let counted = '';
  let counting = Promise.resolve();

  /** A backup is not older than the root while nothing has changed, so that a resting disk is left alone. */
  function count(): Promise<void> {
    if (!dataRoot.rootId || !rootIsThere(context)) return counting;
    const { data } = zuvPaths(dataRoot.zuvRootPath ?? '');
    const state = DATA_FILES.map((name) => attempt(() => fs.statSync(join(data, name)).mtimeMs)).join();
    if (state !== counted) counting = counting.then(() => countUse(context));
    counted = state;
    return counting;
  }

  void context.pageLoaded.then(count);
  clock.every(10 * MINUTE, () => void count());
  // Waiting for ever, the application would hold the place of every later launch.
  context.shell.lifecycle.willQuit(() => within(clock, LONGEST_AT_QUIT, count(), undefined));
}
