/*
 * Checks the list, the tick and the passes together on a clock that the tests move by hand. Loops
 * are created or loaded through openLoops(), loopTick() stands in for the passing of time in the
 * page, and the requests and saves that result are looked up in asked, aborted and saves. For pure
 * questions of timing, scheduled() replaces the passes with a stub that notes each start. Expected
 * objects are often compared whole, so a leftover field makes a test fail.
 */
import { expect, test, vi } from 'vitest';
import { openLoops, storedLoop } from '../../../test/loops.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import type { LoopWish } from '../parts.ts';
import type { Loop, LoopSettings } from '../records.ts';
import { soundLoop } from './sound.ts';
import { waitOf } from './tick.ts';

test.each<[LoopWish, Partial<Loop>]>([
  [{}, { name: 'Loop', task: '', mode: 'every', type: 'stateless', intervalMin: 30, skills: [], folder: null }],
  [{ intervalMin: 0 }, { intervalMin: 30 }],
  [{ intervalMin: Number.NaN }, { intervalMin: 30 }],
  [{ intervalMin: -5 }, { intervalMin: 1 }],
  [{ mode: 'INF' as 'inf' }, { mode: 'every' }],
  [
    { mode: 'inf', folder: '/data/uno' },
    { mode: 'inf', folder: '/data/uno' },
  ],
])('a loop made of %j', async (wish, made) => {
  const { list, clock, LOOPS, saves } = await openLoops();
  const loop = list.createLoop(wish);
  const now = clock.now();
  expect(loop).toMatchObject({ enabled: true, createdAt: now, lastRunAt: now, lastResult: '', lastError: '', ...made });
  expect(loop.id).toMatch(/^lp[a-z0-9]{12}$/);
  await clock.advance(0);
  expect([LOOPS, saves.at(-1)?.loops]).toEqual([[loop], [loop]]);
});

test('a record with missing or wrong fields becomes a loop that can be shown and run', () => {
  const odd = { id: 'x', task: 7, skills: 'a', intervalMin: 'often', runs: [null, {}], agentPlan: { workers: 99 } };
  // The null run is dropped and the empty one filled up, 99 workers become 4, and the interval of
  // -1 becomes 1 in the waiting edit too. Without an enabled field the loop is off. _running goes,
  // while the unknown ofTomorrow is kept.
  expect(soundLoop({ ...odd, _pendingEdit: { intervalMin: -1 }, _running: true, ofTomorrow: 1 })).toEqual({
    ...storedLoop({ id: 'x', name: 'Loop', task: '', enabled: false }),
    runs: [{ at: 0, ms: 0, state: 'interrumpida', note: '' }],
    agentPlan: { workers: 4, reviewers: 1, why: '' },
    _pendingEdit: { intervalMin: 1, _prevType: 'stateless' },
    ofTomorrow: 1,
  });
  // Compared as text, so that the order of the fields counts as well, and a null or _fails that
  // got lost would show.
  const sound = storedLoop({ model: null, agentPlan: null, _fails: 2 });
  expect(JSON.stringify(soundLoop(sound))).toBe(JSON.stringify(sound));
});

// Failures leave the interval of an every loop alone. An inf loop starts again at once, but after
// failures it waits twice as long each time: the fifth would give 16 minutes and is held at 15.
test.each<[Partial<Loop>, minutes: number]>([
  [{ mode: 'every', intervalMin: 45, _fails: 3 }, 45],
  [{ mode: 'inf' }, 0],
  ...[1, 2, 4, 8, 15, 15].map((minutes, at): [Partial<Loop>, number] => [{ mode: 'inf', _fails: at + 1 }, minutes]),
])('%j waits %i minutes', (loop, minutes) => {
  expect(waitOf(storedLoop(loop))).toBe(minutes * MINUTE);
});

/** Runs are only noted, and go on until the test ends them. */
async function scheduled(loop: Partial<Loop>) {
  const isBusy = { now: false };
  const chats = { titleOf: () => undefined, messages: async () => [], isAgentWorking: () => isBusy.now };
  const opened = await openLoops({ ports: { chats } });
  const made = opened.list.createLoop({ name: 'Docs', task: 'x' });
  Object.assign(made, loop);
  const runs: number[] = [];
  // Sets _running and never clears it, so a started loop cannot start again unless the test resets
  // it. That is why a further hour adds no run.
  Object.assign(opened.passes, {
    async runLoop(started: Loop) {
      started._running = true;
      runs.push(opened.clock.now());
    },
  });
  const ticks = async (ms: number) => {
    for (let passed = 0; passed < ms; passed += 15_000) {
      await opened.clock.advance(15_000);
      opened.loopTick();
    }
    return runs.length;
  };
  return { ...opened, loop: made, isBusy, ticks };
}

test('a loop starts a full interval after it was switched on, and once', async () => {
  const { loop, list, ticks } = await scheduled({ enabled: false, lastRunAt: 0 });
  expect(await ticks(HOUR)).toBe(0);
  list.switchLoop(loop, true);
  // ticks() returns the runs so far, not those of its own stretch. After 29 minutes there is none,
  // the 30th brings the first, and the hour after it adds nothing.
  expect([await ticks(29 * MINUTE), await ticks(MINUTE), await ticks(HOUR)]).toEqual([0, 1, 1]);
});

test('a clock that is set back costs one interval at most', async () => {
  const { clock, ticks } = await scheduled({});
  // lastRunAt now lies 48 hours ahead. Waiting for the clock to catch up would take two days, yet
  // the loop must start within 31 minutes.
  clock.setNow(clock.now() - 48 * HOUR);
  expect([await ticks(29 * MINUTE), await ticks(2 * MINUTE)]).toEqual([0, 1]);
});

test('a loop waits while the agent of its conversation works', async () => {
  const { loop, list, isBusy, ticks } = await scheduled({ ctxConv: 'c1', mode: 'inf' });
  // An inf loop has no interval to wait for, so the busy agent alone holds it back. Meanwhile it
  // is paused but stays enabled.
  isBusy.now = true;
  expect([await ticks(HOUR), loop._paused, loop.enabled]).toEqual([0, true, true]);
  list.switchLoop(loop, false);
  expect([await ticks(MINUTE), loop._paused]).toEqual([0, false]);
  list.switchLoop(loop, true);
  isBusy.now = false;
  expect(await ticks(15_000)).toBe(1);
});

test.each<[what: string, edit: Partial<LoopSettings>, isPlanKept: boolean]>([
  ['the interval', { intervalMin: 5 }, true],
  ['the type', { type: 'learning' }, false],
])('an edit of %s waits for the end of the pass, also over a restart', async (_what, edit, isPlanKept) => {
  const agentPlan = { workers: 2, reviewers: 1, why: '' };
  const opened = await openLoops();
  const loop = opened.list.createLoop({ name: 'Docs', task: 'x' });
  Object.assign(loop, { agentPlan, _running: true });
  expect(opened.list.editLoop(loop, edit)).toBe('waits');
  opened.list.applyPendingLoopEdit(loop);
  expect(loop).toMatchObject({ intervalMin: 30, type: 'stateless', agentPlan });
  await opened.clock.advance(0);

  const repaint = vi.fn();
  const { LOOPS, loopTick } = await openLoops({ stored: opened.saves.at(-1)?.loops, ports: { repaint } });
  // Opening the page may have repainted already. Cleared, the mock shows that the tick itself
  // repaints after it has applied the edit.
  repaint.mockClear();
  loopTick();
  expect(repaint).toHaveBeenCalled();
  expect(LOOPS).toMatchObject([{ ...edit, _pendingEdit: null, agentPlan: isPlanKept ? agentPlan : null }]);
});

test('deleted loops come back to their places, without what only the page knew', async () => {
  const { list, memories, clock, LOOPS, saves } = await openLoops({
    stored: ['a', 'b', 'c'].map((id) => storedLoop({ id, enabled: false, _fails: 1 })),
  });
  const memory = { findings: [{ at: 1, text: 'Algo' }] };
  for (const id of ['a', 'b']) memories.change(id, memory);
  const [a, , c] = LOOPS as [Loop, Loop, Loop];
  // Both fields belong to the page and must be missing after the restore. _running also makes the
  // edit below wait, so the deletion has to apply it to the kept copy.
  Object.assign(a, { _running: true, reqId: 'r1' });
  list.editLoop(a, { task: 'later' });
  const restore = list.deleteLoops([a, c]);
  expect([LOOPS.map(({ id }) => id), list.isAlive(a), a._killed]).toEqual([['b'], false, true]);
  expect([memories.of('a'), memories.of('b')]).toEqual([{}, memory]);
  restore();
  restore();
  const back = ['a', 'b', 'c'].map((id) => storedLoop({ id, enabled: false, _fails: 1 }));
  Object.assign(back[0] as Loop, { task: 'later' });
  expect([LOOPS, memories.of('a')]).toEqual([back, memory]);
  await clock.advance(0);
  expect(saves.at(-1)?.loops).toEqual(back);
});

test('a loop rests while its folder has no workspace, and ends no pass when the folder is only renamed', async () => {
  const folders = ['/data/uno', '/data/dos'];
  const stored = [storedLoop({ folder: '/data/dos' })];
  const { LOOPS, passes, loopTick, clock, asked, aborted, toasts } = await openLoops({ folders, stored });
  const [loop] = LOOPS as [Loop];
  const tick = () => {
    loopTick();
    return clock.advance(0);
  };
  await tick();
  folders[1] = '/data/renamed';
  await tick();
  // An empty list of workspaces means that they are not loaded yet, so the pass goes on. Once uno
  // alone is back, the folder of the loop has no workspace, and the same pass is aborted.
  const all = folders.splice(0);
  await tick();
  expect([loop.folder, loop._running, asked.length, aborted]).toEqual(['/data/renamed', true, 1, []]);

  folders.push('/data/uno');
  await tick();
  expect(aborted).toContain(asked[0]?.request.reqId);
  await asked[0]?.answer('');
  await tick();
  // A start by the user is refused with a notice, the one toast counted below. No second request
  // is made, and the loop stays enabled.
  await passes.runLoop(loop, true);
  expect([loop, asked.length, toasts.length]).toMatchObject([{ enabled: true, _running: false, lastError: '' }, 1, 1]);

  folders.splice(0, 1, ...all);
  await tick();
  expect([loop._running, asked.length]).toEqual([true, 2]);
});

test('what the agent of a deleted loop still does is known when the loop comes back, and goes when it does not', async () => {
  const agentPlan = { workers: 1, reviewers: 1, why: '' };
  const { list, passes, memories, LOOPS, asked, loopTick } = await openLoops({ stored: [storedLoop({ agentPlan })] });
  const [loop] = LOOPS as [Loop];
  void passes.runLoop(loop, true);
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  const restore = list.deleteLoops([loop]);
  // The answer arrives after the deletion, so the pass writes to the memory under the id of a loop
  // that is gone. The next tick puts that aside, and restore() hands it back.
  await asked[0]?.answer('Enviado.', { actions: ['send mail'] });
  loopTick();
  expect(memories.of(loop.id)).toEqual({});
  restore();
  expect(memories.of(loop.id).pass).toMatchObject({ done: ['send mail'] });
});
