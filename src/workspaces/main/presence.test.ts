/*
 * Drives `watchRoot` with a test clock over real folders, and reads back what the page was told.
 * Renaming the root away plays a pulled drive; a `stat` promise left pending plays one that does
 * not answer. The state under test lives in the shared `dataRoot`, which `watched` sets up before
 * the watch begins.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { put } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { waits } from '../waits.ts';
import { registerFolders } from './folders.ts';
import { rootIsThere, watchRoot } from './presence.ts';
import { dataRoot } from './root.ts';

/** The real disk, whose first touch answers as the test says. */
function watched(stat: (path: string) => Promise<unknown> = async (path) => fs.statSync(path)) {
  // Records the opens, so that a test can show that a silent drive is left alone.
  const openSync = vi.fn(fs.openSync);
  // Only the asynchronous `stat` is replaced, the one call with which `look` probes the root. The
  // synchronous calls still reach the real disk.
  const disk = { ...fs, openSync, promises: { ...fs.promises, stat } } as unknown as typeof fs;
  const context = testContext({ services: { fs: disk } });
  useRoot(context);
  const { root } = context.world;
  put(root, { '.zuv/root-id': 'own' });
  // Without a known id, `rootIsThere` answers true whatever the disk holds.
  dataRoot.rootId = 'own';
  watchRoot(context);
  return {
    ...context,
    root,
    openSync,
    drive: `${root} elsewhere`,
    /** What the page is told in that time. */
    async told(ms = waits.rootLook): Promise<boolean[]> {
      // Drops earlier messages, so that each call answers for its own span alone.
      context.window.send.mockClear();
      await context.clock.advance(ms);
      return context.window.send.mock.calls.map(([, state]) => (state as { there: boolean }).there);
    },
  };
}

test('a drive that is pulled is told of for as long as it is away, also when another takes its place', async () => {
  const { told, root, drive } = watched();
  expect(await told()).toEqual([]);
  fs.renameSync(root, drive);
  expect(await told()).toEqual([false]);
  // The empty mount point: it has no id and holds no work.
  fs.mkdirSync(root);
  expect(await told()).toEqual([false]);
  // A foreign id decides at once, although this root holds work.
  put(root, { '.zuv/root-id': 'theirs', '.zuv/conversations.json': '[]' });
  expect(await told()).toEqual([false]);
  fs.rmSync(root, { recursive: true });
  fs.renameSync(drive, root);
  // The return is told once. After that `wasThere` is true again, and the next look sends nothing.
  expect([await told(), await told()]).toEqual([[true], []]);
});

test('a root that lost its id alone is there; one whose data folder is gone is not', () => {
  const context = watched();
  put(context.root, { '.zuv/conversations.json': '[]', project: '' });
  fs.rmSync(join(context.root, '.zuv/root-id'));
  expect(rootIsThere(context)).toBe(true);
  fs.rmSync(join(context.root, '.zuv'), { recursive: true });
  expect(rootIsThere(context)).toBe(false);
});

test('a network drive that does not answer counts as away, and nobody touches it until it does', async () => {
  const answers: (() => void)[] = [];
  // Each look adds one resolver, so the length of `answers` counts the looks.
  const context = watched(() => new Promise<void>((resolve) => void answers.push(resolve)));
  expect(await context.told(waits.rootLook + waits.rootSilence)).toEqual([false]);
  context.openSync.mockClear();
  // The tick repeats the message but starts no second look, because `askedAt` is still set.
  expect([rootIsThere(context), await context.told()]).toEqual([false, [false]]);
  registerFolders(context);
  const folder = join(context.root, 'project');
  fs.mkdirSync(folder);
  expect(await context.invoke('ws:resolve', folder)).toEqual({ ok: false, folder });
  const link = join(context.root, 'link');
  fs.symlinkSync(folder, link);
  // Out of reach, the link comes back unresolved; once the drive answers, the same call follows
  // it.
  expect(await context.invoke('ws:real-paths', [link])).toEqual([link]);
  expect([answers.length, context.openSync.mock.calls]).toEqual([1, []]);
  // Ends the pending look, which clears `isSilent` and tells the page itself, so 1 ms is enough
  // and no further tick is needed.
  answers[0]?.();
  expect(await context.told(1)).toEqual([true]);
  expect(await context.invoke('ws:resolve', folder)).toEqual({ ok: true, folder });
  expect(await context.invoke('ws:real-paths', [link])).toEqual([fs.realpathSync(folder)]);
});
