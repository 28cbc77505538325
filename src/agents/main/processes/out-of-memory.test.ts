/*
 * Checks which processes get the score 1000, at a child's start and again after `waits.oomRemark`.
 * `setUp` puts a map in place of `/proc`: `born` lays down the files of a process, `start` hands
 * over a bare emitter as the child, and `later` advances the clock. Writes of 1000 collect in
 * `marks`, in order.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { afterEach, expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';
import { createOomMark } from './out-of-memory.ts';

afterEach(() => void vi.restoreAllMocks());

/** The process folders stand in memory, so that a walk is over when the clock has advanced. */
function setUp(platform: NodeJS.Platform = 'linux') {
  const files = new Map<string, string>();
  const marks: number[] = [];
  const inside = (path: string) => path.replace('/proc/', '');
  const read = (path: string) => files.get(inside(path)) ?? expect.fail('no such file');
  // Reading first makes a write fail for an id that was never born. `parseInt` stops at the slash,
  // so `10/oom_score_adj` gives 10.
  function write(path: string, score: string) {
    read(path);
    if (score === '1000') marks.push(Number.parseInt(inside(path), 10));
  }
  const promises = {
    readFile: async (path: string) => read(path),
    writeFile: async (path: string, score: string) => write(path, score),
    readdir: async (path: string) => read(path).split(' '),
  };
  const fs = { readFileSync: read, writeFileSync: write, promises } as unknown as FileSystem;
  const { services, clock } = testContext({ services: { fs, platform } });
  const oomAgente = createOomMark(services);

  function born(pid: number, parent: number, childrenByThread: (number | string)[][] = [], startTime = 77) {
    files.set(`${pid}/oom_score_adj`, '0');
    // The name holds a false `) S 1`, so only what follows the last bracket tells the parent.
    // Seventeen zeros then bring the start time to field 22, its place on Linux.
    files.set(`${pid}/stat`, `${pid} (odd) S 1 name) S ${parent} ${'0 '.repeat(17)}${startTime} 0 0\n`);
    files.set(`${pid}/task`, [...childrenByThread.keys()].join(' '));
    for (const [thread, ids] of childrenByThread.entries())
      files.set(`${pid}/task/${thread}/children`, `${ids.join(' ')} `);
  }
  function start(pid: number | undefined) {
    const child = Object.assign(new EventEmitter(), { pid }) as ChildProcess;
    oomAgente(child);
    return child;
  }
  return { marks, born, start, later: () => clock.advance(waits.oomRemark) };
}

test('a child is marked at once, and later all that really descend from it', async () => {
  const { marks, born, start, later } = setUp();
  // Of these, `x` is no id, 99 has no files and 66 names 1 as its parent. The expected order goes
  // level by level: 12 before 13.
  born(10, 1, [
    [11, 'x', 99],
    [12, 66],
  ]);
  born(11, 10, [[13]]);
  born(12, 10);
  born(13, 11);
  born(66, 1);
  start(10);
  expect(marks).toEqual([10]);
  await later();
  expect(marks).toEqual([10, 10, 11, 12, 13]);
});

test('a huge tree is marked up to 200 processes', async () => {
  const { marks, born, start, later } = setUp();
  const many = Array.from({ length: 300 }, (_, index) => 100 + index);
  born(10, 1, [many]);
  for (const pid of many) born(pid, 10);
  start(10);
  await later();
  // 10 is marked twice but counts once, which leaves 199 places for its 300 children.
  expect(new Set(marks).size).toBe(200);
});

test('neither an id that was given out again nor a child that has ended is marked later', async () => {
  const { marks, born, start, later } = setUp();
  born(10, 1);
  born(20, 1);
  start(10);
  start(20).emit('exit');
  // The same id with start time 78 instead of 77 stands for another process.
  born(10, 1, [], 78);
  await later();
  expect(marks).toEqual([10, 20]);
});

// Nothing is born here, so every write fails. On Linux the child without an id passes silently, 10
// gives the one warning, and 11 adds none.
test.each<[NodeJS.Platform, string[][]]>([
  ['linux', [['[motor] no se pudo marcar un proceso de agente para el OOM (pid 10)']]],
  ['darwin', []],
])('marks that fail on %s are logged once at most', (platform, expected) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { start } = setUp(platform);
  for (const pid of [undefined, 10, 11]) start(pid);
  expect(warn.mock.calls).toEqual(expected);
});
