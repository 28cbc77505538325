/*
 * Checks how raw kernel figures become a pressure level and a swap share, on Linux and on macOS.
 * The Linux table puts counter files into the test's folder and calls the reader directly. The
 * other tests go through the stored state of `createMemoryPressure`, fed by a fake `readFile` or a
 * fake `spawn`. There a look returns what is stored and may start a probe, so the tests advance
 * the clock to let the answer arrive before they look again.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import * as fs from 'node:fs';
import { PassThrough } from 'node:stream';
import { describe, expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { type Files, put } from '../../../../test/files.ts';
import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';
import { readMemory } from './linux-memory.ts';
import { createMemoryPressure } from './pressure.ts';

describe('on Linux', () => {
  // With a total of 1000 kB, `available` reads as thousandths: 99 is a share of 0.099. The
  // `Active(anon)` line does not fit the parser's pattern and must be skipped without harm.
  const host = (available: number, swap = '') => ({
    'proc/meminfo': `MemTotal:     1000 kB\nMemAvailable:  ${available} kB\nActive(anon): 5 kB\n${swap}`,
  });
  // Of 100 kB, so `free` is a percentage: 25 free means a used share of 0.75.
  const swap = (free: number) => `SwapTotal: 100 kB\nSwapFree: ${free} kB\n`;
  const stalls = (some: number, full: number) => `some avg10=${some} avg60=99.0\nfull avg10=${full} avg60=99.0\n`;
  // Holds two decoys. The path must come from the `0::` line and not from the one above it, and
  // `total_inactive_file` must not be taken for `inactive_file`.
  const group = (max: string, current: number, inactive = 0, pressure = '') => ({
    'proc/self/cgroup': '1:memory:/old\n0::/user/app/\n',
    'cgroup/user/app/memory.max': `${max}\n`,
    'cgroup/user/app/memory.current': `${current}\n`,
    'cgroup/user/app/memory.stat': `total_inactive_file 90\ninactive_file ${inactive}\n`,
    'cgroup/user/app/memory.pressure': pressure,
  });

  // The numbers are the expected level and swap share. Many rows sit right at an edge: 100 of 1000
  // kB free is not below 0.1 and stays normal, while 99 is a warning. A group using 92 of 100 has
  // 0.08 free, which is critical below 0.1; when 10 of the 92 are inactive cache, 0.18 is free, a
  // warning below 0.2.
  test.each<[string, Files, number, number]>([
    ['a tenth free', host(100), 1, 0],
    ['less than a tenth', host(99, swap(25)), 2, 0.75],
    ['nothing free', host(0, 'SwapTotal: 100 kB\n'), 4, 1],
    ['a full swap beside plenty of free memory', host(250, swap(0)), 1, 1],
    ['a full swap and little free memory', host(249, swap(10)), 2, 0.9],
    ['a swap that is not yet full, and little free memory', host(249, swap(11)), 1, 0.89],
    ['some tasks stalled', { ...host(500), 'proc/pressure/memory': stalls(10, 14.99) }, 2, 0],
    ['all tasks stalled', { ...host(500), 'proc/pressure/memory': stalls(0, 15) }, 4, 0],
    ['a control group without a limit', { ...host(500), ...group('max', 92, 0, stalls(50, 50)) }, 1, 0],
    ['a control group at 92 %', { ...host(500), ...group('100', 92) }, 4, 0],
    ['the same, partly cache', { ...host(500), ...group('100', 92, 10) }, 2, 0],
    ['a stalled control group', { ...host(500), ...group('100', 1, 0, stalls(12, 0)) }, 2, 0],
    ['a roomy control group on a full host', { ...host(10), ...group('100', 1) }, 4, 0],
    ['a control group without files', { ...host(500), 'proc/self/cgroup': '0::/gone\n' }, 1, 0],
  ])('%s', async (_, files, level, swap) => {
    const { world, services } = testContext();
    put(world.folder, files);
    expect(await readMemory(fs, services.machine.memoryCounters)).toEqual({ level, swap });
  });

  test('readers get the last level at once, ask seldom, and hear of a drop', async () => {
    let counters = host(200, swap(6))['proc/meminfo'];
    const readings = vi.fn(() => counters);
    // Every other file reads as empty, so there are no stalls and no control group, and the level
    // comes from `meminfo` alone.
    const readFile = async (path: string) => (path.endsWith('meminfo') ? readings() : '');
    const context = testContext({ services: { fs: { promises: { readFile } } as unknown as Services['fs'] } });
    const { presionMemoria, swapGastado, onPressureDrop } = createMemoryPressure(context);
    const dropped = vi.fn();
    onPressureDrop(dropped);
    // Takes the level before the probe it may start has answered, then advances by 0 so that the
    // answer lands. The level is therefore the old one, while both call counts include the new
    // reading.
    async function after(ms: number) {
      await context.clock.advance(ms);
      const atOnce = presionMemoria();
      await context.clock.advance(0);
      return [atOnce, readings.mock.calls.length, dropped.mock.calls.length];
    }

    // The first look still says normal, but its probe stores a warning: 0.2 of the memory is free,
    // less than the roomy quarter, and 0.94 of the swap is used.
    expect(await after(0)).toEqual([1, 1, 0]);
    expect(await after(waits.raisedLevelLife - 1)).toEqual([2, 1, 0]);
    expect(swapGastado()).toBe(0.94);
    counters = host(500)['proc/meminfo'];
    expect(await after(1)).toEqual([2, 2, 1]);
    expect(await after(waits.normalLevelLife - 1)).toEqual([1, 2, 1]);
    counters = host(1, swap(0))['proc/meminfo'];
    expect(await after(1)).toEqual([1, 3, 1]);
    // Without `MemAvailable` the reading is rejected and nothing is stored, not even its time. The
    // level stays 4, and the next look probes again at once.
    counters = 'MemTotal: 1000 kB\n';
    expect(await after(waits.raisedLevelLife)).toEqual([4, 4, 1]);
    expect(await after(0)).toEqual([4, 5, 1]);
  });
});

describe('on macOS', () => {
  const LEVEL = 'kern.memorystatus_vm_pressure_level';
  const SWAP = 'vm.swapusage';
  const swapUsed = (used: number) => `total = 1000.00M  used = ${used}.00M  free = 1.00M  (encrypted)\n`;

  /** A name without an answer hangs; with an error it does not start. */
  function setUp(answers: Record<string, string | Error | undefined>) {
    const kill = vi.fn();
    const spawn = vi.fn((_: string, [, name = '']: string[]) => {
      const child = Object.assign(new EventEmitter(), { stdout: new PassThrough(), kill });
      const answer = answers[name];
      child.stdout.on('end', () => child.emit('close', 0));
      // Emitted a step later, because an `error` event without a listener would throw inside
      // `spawn`.
      if (answer instanceof Error) queueMicrotask(() => child.emit('error', answer));
      else if (answer !== undefined) child.stdout.end(answer);
      return child as unknown as ChildProcess;
    });
    const context = testContext({ services: { platform: 'darwin', spawn: spawn as unknown as Services['spawn'] } });
    const pressure = createMemoryPressure(context);
    // Starts the probes in one step, then lets the whole time limit pass, so that a hanging probe
    // has been given up before the level is read.
    async function levelAfter(...probes: (() => void)[]) {
      for (const probe of probes) probe();
      await context.clock.advance(waits.memoryProbe);
      return pressure.presionMemoria();
    }
    return { ...pressure, levelAfter, spawn, kill };
  }

  // A swap share of 0.9 lifts normal to a warning and 0.899 does not. A total of 0 and unreadable
  // output both count as an unused swap.
  test.each([
    ['4\n', swapUsed(940), 4],
    ['2\n', swapUsed(0), 2],
    ['1\n', swapUsed(900), 2],
    ['1\n', 'total = 0.00M  used = 0.00M', 1],
    ['3\n', swapUsed(899), 1],
    ['\n', 'unknown oid', 1],
  ])('level %j with swap %j', async (level, swap, expected) => {
    const { levelAfter, refrescaSwap, refrescaPresion } = setUp({ [LEVEL]: level, [SWAP]: swap });
    // The swap goes first, since a level is weighed with the swap share known when it is stored.
    await levelAfter(refrescaSwap);
    expect(await levelAfter(refrescaPresion)).toBe(expected);
  });

  test('a swap that crosses its edge has the level read again', async () => {
    const answers = { [LEVEL]: '1', [SWAP]: swapUsed(0) };
    const { levelAfter, refrescaSwap, refrescaPresion } = setUp(answers);
    expect(await levelAfter(refrescaSwap, refrescaPresion)).toBe(1);
    answers[SWAP] = swapUsed(950);
    // Just the swap is asked for here. Going from 0 to 0.95, and later back to 0.1, crosses 0.9,
    // and each crossing starts a level probe.
    expect(await levelAfter(refrescaSwap)).toBe(2);
    answers[SWAP] = swapUsed(100);
    expect(await levelAfter(refrescaSwap)).toBe(1);
  });

  test('a probe that hangs or cannot start leaves the level, and the next one runs', async () => {
    const answers: Parameters<typeof setUp>[0] = { [LEVEL]: '4', [SWAP]: swapUsed(0) };
    const { levelAfter, refrescaSwap, refrescaPresion, spawn, kill } = setUp(answers);
    await levelAfter(refrescaSwap, refrescaPresion);
    answers[LEVEL] = undefined;
    expect(await levelAfter(refrescaPresion, refrescaPresion)).toBe(4);
    // Three starts: the swap, the first level and one hanging probe, because the second request
    // finds that one still running. The single kill ends it at its time limit.
    expect([spawn.mock.calls.length, kill.mock.calls]).toEqual([3, [['SIGKILL']]]);
    answers[LEVEL] = new Error('ENOMEM');
    expect(await levelAfter(refrescaPresion)).toBe(4);
    answers[LEVEL] = '2';
    expect(await levelAfter(refrescaPresion)).toBe(2);
  });
});
