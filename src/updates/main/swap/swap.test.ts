/*
 * Drives the swap of a staged 1.3.0 over an installed 1.2.3 and checks what gets written, started
 * and counted. Each test opens its own installation, whose bundle checks, failure notes and
 * process starts are replaced by functions that the test controls. The failure notes and the start
 * of the shell write into one shared `events` list, so a single comparison proves both their order
 * and that nothing happened twice. The script itself is only read back from disk, where its first
 * line carries the order.
 */
import { EventEmitter } from 'node:events';
import { readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { openInstalled } from '../../../../test/bundle.ts';
import { put } from '../../../../test/files.ts';
import { shellWord } from '../../../base/paths.ts';
import { createTail } from '../../../base/tail.ts';
import type { Failures, RunTool } from '../parts.ts';
import { createSwap } from './index.ts';

/** Version 1.3.0 waits to be installed over 1.2.3. The script that does it is written and not run. */
function openSwap() {
  const installed = openInstalled();
  const { base, ports, cur, world } = installed;
  const pending = { newApp: join(world.profile, 'update-stage/Telvano.app'), cur, version: '1.3.0' };
  // The state holds this very object and no copy, so a test that changes `pending` later changes
  // the update that the swap reads.
  base.state._pendingUpdate = pending;
  const bundles = {
    appBundlePath: () => cur,
    bundleWritable: vi.fn(() => true),
    versionOf: vi.fn(async () => '1.2.3'),
    validateBundle: vi.fn(async () => true),
  };
  const events: string[] = [];
  // `noteApplyAttempt` answers true here because `push` returns the new length, which is at least
  // 1. That stands for a mark that could be written.
  const failures = {
    noteApplyFailure: (version, reason) =>
      void events.push(`${reason?.lacksRoom ? 'no room for' : 'failed'} ${version}`),
    noteApplyAttempt: vi.fn((version) => events.push(`attempt ${version}`) > 0),
    forgetApplyAttempt: () => void events.push('forgotten'),
  } satisfies Partial<Failures>;
  // The pid can be undefined because Node leaves it so when a process could not be started; one
  // test below relies on that.
  const helper = Object.assign(new EventEmitter(), { pid: 4321 as number | undefined, unref: () => {} });
  ports.processes.spawnUntracked.mockImplementation((program) => {
    // Only the shell counts as started. Any other program gets an emitter of its own that never
    // reports an end.
    if (program === '/bin/sh') events.push('started');
    return (program === '/bin/sh' ? helper : Object.assign(new EventEmitter(), { kill() {} })) as never;
  });
  const script = join(world.folder, 'tmp/zuv-apply-update.sh');
  // Tools answer nothing by default, and that must not stop a staging: the first test gets to
  // `started` with it.
  const runTool = vi.fn<RunTool>(async () => undefined);
  return {
    ...installed,
    runTool,
    pending,
    bundles,
    failures,
    helper,
    events,
    script,
    order: () => readFileSync(script, 'utf8').split('\n')[0],
    swap: createSwap({ ...base, runTool }, bundles, failures as unknown as Failures),
  };
}

it('starts one script, which waits for this process', async () => {
  const { swap, base, events, script, order, pending, world } = openSwap();
  // A file that already lies at the script's path must be replaced, its mode included; the checks
  // of the order and of 0o700 below would fail otherwise.
  put(join(world.folder, 'tmp'), { 'zuv-apply-update.sh': 'from somebody else' });
  expect(await Promise.all([swap.stageUpdateSwap(true), swap.stageUpdateSwap(true)])).toEqual([true, true]);
  // A later request joins the swap that is already staged. The order keeps its 1 for reopening,
  // although this call passes false.
  expect(await swap.stageUpdateSwap(false)).toBe(true);
  expect(events).toEqual(['attempt 1.3.0', 'started']);
  const bundles = `${shellWord(pending.newApp)} ${shellWord(pending.cur)}`;
  expect(order()).toBe(`set -- swap ${bundles} 1 ${process.pid} 'Telvano.app' 'ZUV.app'`);
  expect(statSync(script).mode & 0o777).toBe(0o700);
  expect(base.state).toMatchObject({ _swapStaged: true, _swapHelperPid: 4321 });
});

it.each<[string, (opened: ReturnType<typeof openSwap>) => unknown, string?]>([
  ['that no longer validates', ({ bundles }) => bundles.validateBundle.mockResolvedValue(false)],
  ['of the installed version', ({ bundles }) => bundles.versionOf.mockResolvedValue('1.3.0')],
  ['whose place is closed to this user', ({ bundles }) => bundles.bundleWritable.mockReturnValue(false)],
  [
    'larger than the disk',
    ({ runTool }) => {
      // A size, a tab and a path, as du prints them. Even counted in bytes, 2 ** 50 is a whole
      // pebibyte.
      const stdout = createTail(100);
      stdout.add(`${2 ** 50}\t/somewhere\n`);
      runTool.mockResolvedValue({ code: 0, stdout, stderr: createTail(100), timedOut: false });
    },
    'no room for 1.3.0',
  ],
  ['for a name that is taken', ({ pending, cur }) => Object.assign(pending, { cur: join(dirname(cur), 'ZUV.app') })],
  ['for another application', ({ pending }) => Object.assign(pending, { cur: '/Applications/Notes.app' })],
  [
    'over a version that nobody knows',
    ({ bundles, context }) => {
      // The process now runs from outside a bundle and the installed one gives an empty version,
      // so nothing tells what would be replaced.
      context.services.executable = '/usr/bin/node';
      bundles.versionOf.mockResolvedValue('');
    },
  ],
])('refuses a staged bundle %s, and counts that once', async (_, change, event = 'failed 1.3.0') => {
  const opened = openSwap();
  change(opened);
  expect(await opened.swap.stageUpdateSwap(true)).toBe(false);
  // The whole list is compared: a refusal is counted once, and neither an attempt nor a start may
  // appear beside it.
  expect(opened.events).toEqual([event]);
});

// With a mark, the failure is counted after the start has failed and the mark is forgotten.
// Without one it is counted before the start, and must not be counted again afterwards.
it.each([
  ['once', true, ['attempt 1.3.0', 'started', 'forgotten', 'failed 1.3.0']],
  ['once, without the mark of an attempt', false, ['failed 1.3.0', 'started', 'forgotten']],
])('counts a script that does not start %s', async (_, isNoted, expected) => {
  const { swap, helper, failures, events, base } = openSwap();
  helper.pid = undefined;
  // This also replaces the function that writes the `attempt` event, which is why the second list
  // has none.
  if (!isNoted) failures.noteApplyAttempt.mockReturnValue(false);
  expect(await swap.stageUpdateSwap(true)).toBe(false);
  expect(events).toEqual(expected);
  expect(base.state._swapStaged).toBe(false);
});

it('needs no tool again for what has just been proven, unless it has changed since', async () => {
  const { swap, bundles, events, pending } = openSwap();
  // The link points to its own folder, so a walk through the bundle that followed links would find
  // no end.
  put(pending.newApp, { 'Contents/Resources/app/main.cjs': 'ours', 'Contents/itself': '-> .' });
  expect([await swap.proveUpdate(), await swap.proveUpdate()]).toEqual([true, true]);
  expect(bundles.validateBundle).toHaveBeenCalledTimes(1);
  expect(events).toEqual([]);
  // From here on a fresh validation fails. The staging can only be refused if the changed file
  // makes the earlier proof void.
  bundles.validateBundle.mockResolvedValue(false);
  put(pending.newApp, { 'Contents/Resources/app/main.cjs': 'stolen' });
  expect(await swap.stageUpdateSwap(true)).toBe(false);
  expect(events).toEqual(['failed 1.3.0']);
});

it('installs nothing by itself when somebody has begun to work since', async () => {
  const { swap, events } = openSwap();
  // The second argument is asked whether the installation may still go on. A no is not a failure,
  // so nothing is counted.
  expect(await swap.stageUpdateSwap(true, async () => false)).toBe(false);
  expect(events).toEqual([]);
});

it('installs with a quit that comes during an automatic installation, and opens nothing', async () => {
  const { swap, order } = openSwap();
  // The automatic call alone would be refused. The quit that joins it carries both through, and
  // its false decides the order: 0 for reopening.
  const stagings = [swap.stageUpdateSwap(true, async () => false), swap.stageUpdateSwap(false)];
  expect(await Promise.all(stagings)).toEqual([true, true]);
  expect(order()).toContain(` 0 ${process.pid} `);
});

it('leaves an update alone that a newer one replaces meanwhile', async () => {
  const { swap, base, events } = openSwap();
  const staging = swap.stageUpdateSwap(true);
  // Runs before the staging can finish, since that has to wait for its checks; it must look at the
  // state again after them.
  base.state._pendingUpdate = null;
  expect(await staging).toBe(false);
  expect(events).toEqual([]);
});
