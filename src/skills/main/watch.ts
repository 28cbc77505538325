// Tells the page that something has changed in the folders of its dashboard. No watch keeps the process alive.
import type { FSWatcher } from 'node:fs';
import { dirname } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { type Cancel, within } from '../../base/clock.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, zuvPaths } from '../../workspaces/main/index.ts';
import { waits } from '../waits.ts';

interface Watched {
  /** What tells the folder from another one that has taken its place. */
  identity: string;
  watcher?: FSWatcher;
}

function targetsOf(folders: unknown): Set<string> {
  const given = Array.isArray(folders) ? folders : [];
  const named = given.filter((folder): folder is string => typeof folder === 'string' && folder !== '');
  const { zuvSkillsDir } = dataRoot;
  const own = zuvSkillsDir ? [zuvSkillsDir, dirname(zuvSkillsDir)] : [];
  return new Set([...own, ...named.map(zuvPaths).flatMap(({ skills, data }) => [skills, data])]);
}

function watchFolders(context: MainContext, targets: Set<string>): { started: Promise<unknown>; stop: Cancel } {
  const { fs, clock } = context.services;
  const watched = new Map<string, Watched>();
  let isOver = false;
  let isLooking = false;
  let cancelNews: Cancel | undefined;
  let untoldSince: number | undefined;

  function noteChange(): void {
    if (isOver) return;
    untoldSince ??= clock.monotonic();
    // Agents at work write all the time, and the page does not wait for their end.
    if (clock.monotonic() - untoldSince > waits.dashLate) return;
    cancelNews?.();
    cancelNews = clock.after(waits.dashQuiet, () => {
      untoldSince = undefined;
      void lookAtAll();
      context.sendToPage('dash:changed');
    });
  }

  /** Watches a folder anew once another one stands there, as after a sync: the old watch hears nothing more. */
  async function look(target: string): Promise<void> {
    // Never blocks, however long a drive takes to answer.
    const status = await attemptAsync(() => fs.promises.stat(target));
    const identity = status?.isDirectory() ? [status.dev, status.ino, status.birthtimeMs].join(':') : '';
    const known = watched.get(target);
    if (isOver || known?.identity === identity) return;
    known?.watcher?.close();
    const watcher = identity ? attempt(() => fs.watch(target, { persistent: false }, noteChange)) : undefined;
    watcher?.on('error', () => void watched.delete(target));
    watched.set(target, { identity, watcher });
    if (known) noteChange();
  }

  /** Looks at one folder after the other: a drive that does not answer holds one of the few threads for all files. */
  async function lookAtAll(): Promise<void> {
    if (isLooking) return;
    isLooking = true;
    for (const target of targets) await look(target);
    isLooking = false;
  }

  const stopLooking = clock.every(waits.dashLook, lookAtAll);
  return {
    started: lookAtAll(),
    /** Ends the watch. What has changed until then is still told. */
    stop() {
      isOver = true;
      stopLooking();
      for (const { watcher } of watched.values()) watcher?.close();
    },
  };
}

export function registerWatch(context: MainContext): void {
  let stop: Cancel | undefined;
  context.registry.handle('watch:dash', async (folders) => {
    stop?.();
    const watch = watchFolders(context, targetsOf(folders));
    stop = watch.stop;
    await within(context.services.clock, waits.dashStart, watch.started, undefined);
    return { ok: true as const };
  });
}
