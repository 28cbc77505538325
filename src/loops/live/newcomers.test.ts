import { expect, test } from 'vitest';
import { openLoops, storedLoop } from '../../../test/loops.ts';
import { memoryStorage } from '../../../test/runner.ts';
import { HOUR } from '../../base/durations.ts';
import type { LoopsSaveRequest } from '../channels.ts';
import type { Loop, StoredLoop } from '../records.ts';
import { isFamiliar } from './newcomers.ts';

const UNO = '/data/uno';
const DOS = '/data/dos';

test.each<[what: string, folder: string | null, folders: Record<string, string>, known: string[] | undefined, boolean]>(
  [
    ['the data root', null, {}, [], true],
    ['the first start', UNO, { w0: UNO }, undefined, true],
    ['a known workspace', UNO, { w0: UNO }, ['w0'], true],
    ['one that was moved', DOS, { w0: DOS }, ['w0'], true],
    ['a second one on the same folder', UNO, { w1: `${UNO}/`, w0: UNO }, ['w0'], true],
    ['a new workspace', DOS, { w0: UNO, w1: DOS }, ['w0'], false],
    ['a folder inside that of a known one', `${UNO}/sub`, { w0: UNO, w1: `${UNO}/sub` }, ['w0'], false],
    ['a new workspace that was removed at once', DOS, { w0: UNO }, ['w0'], false],
  ],
)('%s', (_what, folder, folders, known, familiar) => {
  const workspaces = Object.entries(folders).map(([id, at]) => ({ id, name: id, folder: at, panels: [] }));
  expect(isFamiliar(folder, workspaces, known && new Set(known))).toBe(familiar);
});

/** An installation that restarts on the same files. Each loop has a gate, which tells that it has started. */
function installation(...loops: Partial<Loop>[]) {
  let files: StoredLoop[] = loops.map((loop) => storedLoop({ gate: loop.id, ...loop }));
  const storage = memoryStorage();
  const folders: string[] = [];
  /** `isWhole`: no other file fails. */
  const disk = { isThere: true, isWritable: true, isWhole: true };

  async function start() {
    const opened = await openLoops({
      folders,
      storage,
      api: {
        pathExists: async () => disk.isThere,
        loopsLoad: async (asked) =>
          structuredClone(files.filter(({ folder }) => disk.isThere && (!folder || asked.includes(folder)))),
        async loopsSave({ loops, folders }: LoopsSaveRequest) {
          if (!disk.isWritable) return { ok: false, error: 'read only' };
          if (!disk.isThere) return { ok: true, away: [DOS] };
          files = [...files.filter(({ folder }) => folder && !folders.includes(folder)), ...structuredClone(loops)];
          return disk.isWhole ? { ok: true } : { ok: false, error: 'read only' };
        },
      },
    });
    return {
      ...opened,
      /** What has started since the start. */
      async started() {
        for (let look = 0; look < 3; look++) {
          opened.loopTick();
          await opened.clock.advance(HOUR);
        }
        return opened.gates.map(({ cmd }) => cmd);
      },
    };
  }
  return {
    start,
    folders,
    disk,
    files: () => files,
    add: (loop: Partial<Loop>) => files.push(storedLoop({ gate: loop.id, ...loop })),
  };
}

test('what comes with a new workspace waits for a yes, also over a restart, and is asked about once', async () => {
  const { start, folders, disk } = installation(
    { id: 'root' },
    { id: 'a', folder: UNO },
    { id: 'b', folder: DOS },
    { id: 'c', folder: DOS },
    { id: 'off', folder: DOS, enabled: false },
  );
  folders.push(UNO);
  const first = await start();
  folders.push(DOS);
  expect(await first.started()).toEqual(['root', 'a']);
  expect(first.questions.map(({ text }) => text)).toEqual([
    expect.stringMatching(/“\/data\/dos” trae 2 bucles activos/),
  ]);
  expect(first.LOOPS.map(({ enabled }) => enabled)).toEqual([true, true, true, true, false]);

  disk.isThere = false;
  const second = await start();
  disk.isThere = true;
  await second.list.load();
  expect(await second.started()).toEqual(['root', 'a']);
  await second.questions[0]?.answer(true);
  expect(await second.started()).toEqual(['root', 'a', 'b', 'c']);

  const third = await start();
  expect(await third.started()).toEqual(['root', 'a', 'b', 'c']);
  expect([second.questions.length, third.questions]).toEqual([1, []]);
});

const FAULTS = ['isWritable', 'isThere'] as const;

test.each(FAULTS)('a no switches them off for good, and is asked for again if not saved (%s)', async (fault) => {
  const { start, folders, disk, files } = installation({ id: 'a', folder: DOS });
  folders.push(UNO);
  await start();
  folders.push(DOS);
  const first = await start();
  disk[fault] = false;
  await first.questions[0]?.answer(false);
  expect([await first.started(), first.LOOPS]).toMatchObject([[], [{ enabled: false }]]);

  disk[fault] = true;
  const second = await start();
  expect(await second.started()).toEqual([]);
  await second.questions[0]?.answer(false);
  expect([await second.started(), files()]).toMatchObject([[], [{ enabled: false }]]);
  const third = await start();
  expect([await third.started(), third.questions]).toEqual([[], []]);
  third.list.switchLoop(third.LOOPS[0] as Loop, true);
  expect(await third.started()).toEqual(['a']);
});

test('a question that found no place comes again, and meanwhile the user may start single loops', async () => {
  const { start, folders } = installation(...['a', 'b', 'c'].map((id) => ({ id, folder: DOS, gate: id })));
  folders.push(UNO);
  const { list, passes, clock, asked, questions, LOOPS, started } = await start();
  folders.push(DOS);
  await started();
  await questions[0]?.answer(undefined);
  const [a, b, c] = LOOPS as [Loop, Loop, Loop];
  list.deleteLoops([c])();
  void passes.runLoop(a, true);
  list.switchLoop(b, false);
  list.switchLoop(b, true);
  list.createLoop({ name: 'made', task: 'x', gate: 'made', folder: DOS });
  await clock.advance(0);
  expect(asked).toHaveLength(1);
  expect(await started()).toEqual(['b', 'made']);
  expect(questions.map(({ text }) => /trae (\S+)/.exec(text)?.[1])).toEqual(['3', 'un']);
});

test('what is made here is not asked about, also where another file cannot be saved', async () => {
  const { start, folders, disk } = installation();
  folders.push(UNO);
  const first = await start();
  folders.push(DOS);
  disk.isWhole = false;
  first.list.createLoop({ name: 'made', task: 'x', gate: 'made', folder: DOS });
  await first.clock.advance(0);
  const second = await start();
  expect([await second.started(), second.questions]).toEqual([['made'], []]);
});

test('nothing is asked of workspaces that were there, moved, or get loops from another computer', async () => {
  const { start, folders, add } = installation({ id: 'a', folder: UNO });
  // Before the user has signed in, the list of workspaces is empty.
  const first = await start();
  folders.push(UNO, DOS);
  await first.list.load();
  expect(await first.started()).toEqual(['a']);

  add({ id: 'b', folder: DOS });
  add({ id: 'c', folder: '/data/tres' });
  folders[1] = '/data/tres';
  const second = await start();
  expect(await second.started()).toEqual(['a', 'c']);
  folders[0] = '/data/cuatro';
  add({ id: 'd', folder: '/data/cuatro' });
  await second.list.load();
  expect(await second.started()).toEqual(['a', 'c', 'd']);
  expect([...first.questions, ...second.questions]).toEqual([]);
});
