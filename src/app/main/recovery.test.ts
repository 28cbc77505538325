/*
 * Checks on a hand-moved clock and a fake window when watchHealth reloads a failing page, when it
 * ends the page's process first and when it gives up. The tests emit window events, advance the
 * clock past the waits, then compare log lines, reloads and crashes. A reload starts the next load
 * watch itself, so a window that stays silent is reloaded at 20, 40 and 60 s and given up at 80 s.
 * Several tests therefore begin by advancing 80 s.
 */
import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { fakeShell, fakeWindow } from '../../../test/fake-shell.ts';
import { watchHealth } from './recovery.ts';

const NEVER_LOADED = 'renderer recovery reload: no did-finish-load within 20 s';
const NOT_LAID_OUT = 'UI not laid out 5 s after the load, probing once more';
const SLOW = 'renderer slow to answer the UI probe (10 s), probing once more';
const HUNG = 'renderer recovery reload: loaded but the renderer did not answer the UI probe twice (10 s each)';
/**
 * Never settles, so only the time limit around the evaluation can end the wait, as with a stuck
 * renderer.
 */
const silence = () => new Promise<never>(() => {});

/**
 * The watcher starts its first load watch on creation, so time zero is the start of a load.
 * Without an interface it neither probes the page nor asks the user.
 */
function watched(hasInterface = true) {
  const clock = manualClock();
  const window = fakeWindow();
  const log: string[] = [];
  const { dialogs } = fakeShell();
  const health = watchHealth(window, { clock, dialogs, hasInterface, log: (line) => log.push(line) });
  return { clock, window, log, health, dialogs };
}

test('a page that never loads is tried three times in ten minutes, whatever the wall clock does', async () => {
  const { clock, window, log } = watched();
  await clock.advance(30_000);
  // Moves the wall clock only. The reload budget counts monotonic times and must not notice.
  clock.setNow(0);
  await clock.advance(600_000);
  const givingUp = 'renderer recovery GIVING UP (3 reloads in 10 min): no did-finish-load within 20 s';
  expect(log).toEqual([NEVER_LOADED, NEVER_LOADED, NEVER_LOADED, givingUp]);
  expect(window.reload).toHaveBeenCalledTimes(3);

  // This load fails at 650 s. The reloads of 20 and 40 s are then 630 and 610 s old and have left
  // the 600 s period; the one of 60 s still counts, so a reload is free again.
  window.emit('navigation-start');
  await clock.advance(20_000);
  expect(window.reload).toHaveBeenCalledTimes(4);
});

test.each([
  ['asks for it', 0, false, 4],
  ['leaves it', 1, false, 3],
  ['has it back already', 0, true, 3],
])('after the third reload, a user who %s', async (_name, pressed, isBack, reloads) => {
  const { clock, window, dialogs } = watched();
  dialogs.message.mockImplementationOnce(async () => {
    // A new load makes the given-up one outdated, so the button pressed afterwards has no effect.
    if (isBack) window.emit('navigation-start');
    return pressed;
  });
  await clock.advance(80_000);
  expect([dialogs.message.mock.calls.length, window.reload.mock.calls.length]).toEqual([1, reloads]);
});

test('the question also stands for a page that came back and failed again behind it', async () => {
  const { clock, window, dialogs } = watched();
  let press = (_button: number) => {};
  dialogs.message.mockImplementationOnce(
    () =>
      new Promise((answer) => {
        press = answer;
      }),
  );
  await clock.advance(80_000);
  window.emit('navigation-start');
  // The new load fails at 100 s with the budget still spent. It becomes the given-up load, but no
  // second question opens while the first is unanswered, so the press below applies to it.
  await clock.advance(20_000);
  press(0);
  await clock.advance(0);
  expect([dialogs.message.mock.calls.length, window.reload.mock.calls.length]).toEqual([1, 4]);
});

test('a new launch brings back a blank page that was given up, and leaves alone one that works again', async () => {
  const { clock, window, health } = watched();
  await clock.advance(80_000);
  // The order matters: a page found working stays marked as given up, so the second look still
  // counts. The reload after the blank answers starts a new load and ends that mark.
  for (const isThere of [true, false]) {
    window.evaluate.mockResolvedValue(isThere);
    health.lookAgain();
    await clock.advance(10_000);
    expect(window.reload).toHaveBeenCalledTimes(isThere ? 3 : 4);
  }
});

test('a new launch also brings back a page that was given up as it hung in its load', async () => {
  const { clock, window, health } = watched();
  // A silent probe normally stops while a load is under way. The given-up load is the exception:
  // two silences of 10 s end in a crash and the fourth reload.
  window.state.loading = true;
  window.evaluate.mockImplementation(silence);
  await clock.advance(80_000);
  health.lookAgain();
  await clock.advance(20_000);
  expect([window.reload.mock.calls.length, window.crash.mock.calls.length]).toEqual([4, 1]);
});

test.each<[string, (() => Promise<boolean>)[], string[], number]>([
  ['there at once', [async () => true], [], 0],
  ['there at the second look', [async () => false, async () => true], [NOT_LAID_OUT], 0],
  ['busy at the first look', [silence, async () => true], [SLOW], 0],
  ['gone in the middle', [() => Promise.reject(new Error('navigated'))], [], 0],
  [
    'never there',
    [async () => false, async () => false],
    [NOT_LAID_OUT, 'renderer recovery reload: loaded but the UI never appeared (empty window)'],
    0,
  ],
  ['stuck', [silence, silence], [SLOW, HUNG], 1],
])('an interface that is %s', async (_name, answers, lines, crashes) => {
  const { clock, window, log } = watched();
  for (const answer of answers) window.evaluate.mockImplementationOnce(answer);
  // The watcher must recognise this loss as its own doing, or a third log line would appear.
  window.crash.mockImplementation(() => window.emit('process-gone', { reason: 'killed' }));
  window.emit('load-finished');
  // The stuck case needs all of it: 5 s before the probe and two waits of 10 s. The blank page is
  // reloaded at 10 s, and its next load deadline, at 30 s, stays out of range.
  await clock.advance(25_000);
  expect(log).toEqual(lines);
  expect(window.crash).toHaveBeenCalledTimes(crashes);
  expect(window.reload).toHaveBeenCalledTimes(lines.length === 2 ? 1 : 0);
});

test('a page that hangs hours after its load comes back too, with one reload', async () => {
  const { clock, window, log, health } = watched();
  window.emit('load-finished');
  await clock.advance(3_600_000);
  window.evaluate.mockImplementation(silence);
  window.emit('unresponsive');
  // Arrives while the probe of the same load is running and must not start another, which would
  // log its lines twice.
  window.emit('unresponsive');
  await clock.advance(20_000);
  expect([log, health._rendererUnresponsive]).toEqual([[SLOW, HUNG], true]);
  window.emit('load-finished');
  expect(health._rendererUnresponsive).toBe(false);
});

test.each<[string, (window: ReturnType<typeof fakeWindow>) => void, number]>([
  ['nothing happens meanwhile', () => {}, 1],
  ['a second launch has reloaded it', (window) => window.emit('navigation-start'), 0],
  ['the window is closed', (window) => Object.assign(window.state, { destroyed: true }), 0],
])('a lost page process, when %s', async (_name, meanwhile, reloads) => {
  const { clock, window, log } = watched(false);
  window.emit('load-finished');
  await clock.advance(60_000);
  window.state.crashed = true;
  window.emit('process-gone', { reason: '', exitCode: 9 });
  meanwhile(window);
  await clock.advance(1_500);
  expect(log[0]).toBe('render-process-gone reason=unknown exitCode=9');
  expect(window.reload).toHaveBeenCalledTimes(reloads);
  expect(window.evaluate).not.toHaveBeenCalled();
});
