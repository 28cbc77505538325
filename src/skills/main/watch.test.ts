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
  const watch = ((folder: string, options: object, listener: () => void) => {
    const told = () => {
      notices();
      listener();
    };
    return fs.watch(folder, options, told);
  }) as typeof fs.watch;
  const context = testContext({ services: { fs: { ...fs, watch } } });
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
    await new Promise((resolve) => setTimeout(resolve, 50));
    await context.clock.advance(waits.dashQuiet);
    return context.window.send.mock.calls.filter(([channel]) => channel === 'dash:changed').length;
  }
  return { ...context, global, app, notices, eventsAfter };
}

test('many changes are one event, and the next call replaces the folders', async () => {
  const { invoke, eventsAfter, global, app, notices } = setUp();
  expect(await invoke('watch:dash', [app, undefined, '', join(app, 'missing')])).toEqual({ ok: true });
  expect(await eventsAfter(() => put(global, { 'git/a': '', 'b/a': '', 'c/a': '' }))).toBe(1);
  expect(await eventsAfter(() => put(app, { '.zuv/skills/b': '' }))).toBe(1);
  await invoke('watch:dash', []);
  notices.mockClear();
  put(app, { '.zuv/skills/c': '' });
  expect(await eventsAfter(() => put(global, { 'd/a': '' }))).toBe(1);
  expect(notices).toHaveBeenCalledTimes(1);
});

test('a folder that was replaced, or away for a while, is watched on', async () => {
  const { invoke, eventsAfter, clock, global } = setUp();
  await invoke('watch:dash', []);
  const data = join(global, '..');
  expect(await eventsAfter(() => fs.renameSync(data, `${data} old`))).toBe(1);
  fs.cpSync(`${data} old`, data, { recursive: true });
  await clock.advance(waits.dashLook);
  await new Promise((resolve) => setTimeout(resolve, 50));
  await clock.advance(waits.dashQuiet);
  expect(await eventsAfter(() => put(global, { 'new/a': '' }))).toBe(1);
});
