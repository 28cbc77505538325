/*
 * Checks when the page hears of changes in the watched folders. The file system and its events are
 * real, while the waits of the code run on a clock that the tests advance. `setUp` wraps
 * `fs.watch` to count what the system reports, and `eventsAfter` turns one step on disk into the
 * number of events sent to the page. Some tests call the listener themselves, to control exactly
 * when a change is noted.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { put } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { waits } from '../waits.ts';
import { register } from './index.ts';

function setUp() {
  const notices = vi.fn();
  const watch = vi.fn((folder: string, options: object, listener: () => void) => {
    const told = () => {
      // Counted first, so that a notice is seen even when the listener then ignores it.
      notices();
      listener();
    };
    return fs.watch(folder, options, told);
  });
  const context = testContext({ services: { fs: { ...fs, watch: watch as unknown as typeof fs.watch } } });
  useRoot(context);
  register(context);
  const global = dataRoot.zuvSkillsDir;
  const app = join(context.world.root, 'app');
  put(app, { '.zuv/skills/a': '' });
  put(global, { 'pdf/a': 'x' });

  /** How many events reach the page after a step that the system has noticed. */
  async function eventsAfter(step: () => void): Promise<number> {
    context.window.send.mockClear();
    notices.mockClear();
    step();
    await expect.poll(() => notices.mock.calls.length).toBeGreaterThan(0);
    // Real time, for notices of the same step that are still on their way. Only then may the quiet
    // time pass, or a late one would start a second event.
    await new Promise((resolve) => setTimeout(resolve, 50));
    await context.clock.advance(waits.dashQuiet);
    return context.window.send.mock.calls.filter(([channel]) => channel === 'dash:changed').length;
  }
  return { ...context, global, app, notices, watch, eventsAfter };
}

test('many changes are one event, and the next call replaces the folders', async () => {
  const { invoke, eventsAfter, global, app, notices } = setUp();
  // Values that are not text, or are empty, are filtered out, and a missing folder is merely left
  // without a watch.
  expect(await invoke('watch:dash', [app, undefined, '', join(app, 'missing')])).toEqual({ ok: true });
  expect(await eventsAfter(() => put(global, { 'git/a': '', 'b/a': '', 'c/a': '' }))).toBe(1);
  expect(await eventsAfter(() => put(app, { '.zuv/skills/b': '' }))).toBe(1);
  await invoke('watch:dash', []);
  notices.mockClear();
  put(app, { '.zuv/skills/c': '' });
  expect(await eventsAfter(() => put(global, { 'd/a': '' }))).toBe(1);
  // The one notice is for `d`. The write to `app` would have added its own if that folder were
  // still watched, and `d/a` lies too deep, since the watches are not recursive.
  expect(notices).toHaveBeenCalledTimes(1);
});

test('a folder that was replaced, or away for a while, is watched on', async () => {
  const { invoke, eventsAfter, clock, global, watch } = setUp();
  await invoke('watch:dash', []);
  const data = join(global, '..');
  expect(await eventsAfter(() => fs.renameSync(data, `${data} old`))).toBe(1);
  // Forgets the first watches, so that the list below holds only those made after the folders came
  // back.
  watch.mockClear();
  fs.cpSync(`${data} old`, data, { recursive: true });
  const watchedAnew = async () => {
    await clock.advance(waits.dashLook);
    return watch.mock.calls.map(([folder]) => folder).sort();
  };
  // The look reads the real disk and may end after the clock has been advanced, so it is repeated
  // until both are watched.
  await expect.poll(watchedAnew).toEqual([data, global]);
  expect(await eventsAfter(() => put(global, { 'new/a': '' }))).toBe(1);
});

test('changes that never pause are told of all the same', async () => {
  const { invoke, clock, window, watch } = setUp();
  await invoke('watch:dash', []);
  // Fifty changes 100 ms apart never leave a quiet time. Once `dashLate` has passed, `noteChange`
  // stops putting off the pending event, which can then go out.
  for (let change = 0; change < 50; change++) {
    watch.mock.calls[0]?.[2]();
    await clock.advance(100);
  }
  const told = window.send.mock.calls.filter(([channel]) => channel === 'dash:changed').length;
  expect([told > 1, told < 10]).toEqual([true, true]);
});

test('a change right before the folders are watched anew is told of', async () => {
  const { invoke, clock, window, watch } = setUp();
  await invoke('watch:dash', []);
  // Has to come before the second call: a listener of a watch that has ended ignores changes, but
  // an event that is already pending is not cancelled.
  watch.mock.calls[0]?.[2]();
  await invoke('watch:dash', []);
  await clock.advance(waits.dashQuiet);
  expect(window.send.mock.calls).toEqual([['dash:changed']]);
});
