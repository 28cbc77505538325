// When an engine counts as failed, and how it comes back.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../test/context.ts';
import { createWorld } from '../../test/world.ts';
import { DAY, HOUR, MINUTE } from '../base/durations.ts';
import { watchEngine } from './main/link/watch.ts';

const SECOND = 1000;

/**
 * Opens a watch on a fake clock and window. The list of turns is handed over as a function, so
 * what a test pushes later is seen. Passing the world of an earlier call makes this the next
 * engine on the same profile, which is how the tests follow marks from one start to another.
 */
function open(isMac: boolean, world = createWorld()) {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const context = testContext({ world, modes: { ZUV_LOCAL: isMac, ZUV_ENGINE_RELAY: true } });
  const mainWin = () => (context.window.isDestroyed() ? undefined : context.window);
  const turns: string[] = [];
  const watch = watchEngine({ ...context, mainWin }, () => turns);
  const { exit, relaunch, quit } = context.shell.lifecycle;
  return { ...context, watch, turns, exit, relaunch, quit };
}

test('a server engine ends at the first look after a minute of silence, whatever is asked meanwhile', async () => {
  const { watch, clock, exit } = open(false);
  await clock.advance(5 * SECOND);
  // The pings go out at 5, 16, 27, 38, 49 and 60 seconds, and the loop ends at 71. The silence
  // counts from the first of them, so its minute is over at 65, and the look at 75 seconds at the
  // latest ends the engine. If a new ping started the count again, it would live on.
  for (let pings = 0; pings < 6; pings++) {
    watch.ping();
    await clock.advance(11 * SECOND);
  }
  expect(exit).not.toHaveBeenCalled();
  await clock.advance(4 * SECOND);
  expect(exit.mock.calls).toEqual([[1]]);
});

test('an answer, a sleep and a clock that jumps end nothing, and a lost page does at once', async () => {
  const { watch, clock, exit, shell, window } = open(false);
  watch.ping();
  // The wall clock jumps by an hour right after a ping, which must not count as an hour of
  // silence.
  clock.setNow(clock.now() + HOUR);
  await clock.advance(50 * SECOND);
  // Without this answer the first ping would be 100 seconds old after the next 50. The second ping
  // gets no answer at all: the resume after a sleep drops it, and the hour that follows stays
  // quiet.
  watch.pong();
  watch.ping();
  await clock.advance(50 * SECOND);
  await shell.emit('resume');
  await clock.advance(HOUR);
  expect(exit).not.toHaveBeenCalled();
  window.emit('process-gone', { reason: 'crashed', exitCode: 1 });
  expect(exit.mock.calls).toEqual([[1]]);
});

test.each([
  [false, 'silent'],
  [true, 'silent'],
  [true, 'lost'],
])('however long a quit takes, nothing cuts it short (on a Mac: %s, the page was %s)', async (isMac, trouble) => {
  const { watch, clock, exit, relaunch, shell, window } = open(isMac);
  // The quit is under way before the trouble starts. From then on neither a lost page nor an
  // unanswered ping may lead to an exit or a new start, as that would cut off work that the quit
  // still waits for.
  await shell.emit('before-quit');
  if (trouble === 'lost') window.emit('process-gone', { reason: 'crashed', exitCode: 1 });
  watch.ping();
  window.state.destroyed = true;
  await clock.advance(HOUR);
  expect([exit.mock.calls, relaunch.mock.calls]).toEqual([[], []]);
});

test('the quit of a recovery, too, has its time once the page is closed', async () => {
  const { clock, window, quit, exit } = open(true);
  window.emit('process-gone', { reason: 'crashed', exitCode: 1 });
  // The closed window shows that the quit is getting on. With the window still open, as in the
  // test of repeated starts below, exit follows within eight seconds.
  window.state.destroyed = true;
  await clock.advance(HOUR);
  expect([quit.mock.calls.length, exit.mock.calls]).toEqual([1, []]);
});

test('a process that stood still forgives its page', async () => {
  const context = testContext();
  let frozen = 0;
  // Only the monotonic clock leaps here, while the timers do not fire in between. Such a gap means
  // that the process itself stood still, so the unanswered ping says nothing about the page.
  const clock = { ...context.clock, monotonic: () => context.clock.monotonic() + frozen };
  const watch = watchEngine({ ...context, services: { ...context.services, clock } }, () => []);
  watch.ping();
  await context.clock.advance(20 * SECOND);
  frozen = HOUR;
  await context.clock.advance(HOUR);
  expect(context.shell.lifecycle.exit).not.toHaveBeenCalled();
});

test('a Mac starts itself anew, two minutes apart and three times in half an hour', async () => {
  const world = createWorld();
  const times: number[] = [];
  let now = Date.UTC(2026, 0, 1);
  // Every round is a new engine on the same profile whose page is lost at once. The first three
  // start anew at 0, 2 and 4 minutes. The fourth finds three recoveries in the half hour and waits
  // until the one at 0 is 30 minutes old; the fifth waits for the one at 2, hence 32.
  for (let start = 0; start < 5; start++) {
    const { clock, window, relaunch, quit, exit, logError } = open(true, world);
    clock.setNow(now);
    window.emit('process-gone', { reason: 'crashed', exitCode: 1 });
    while (relaunch.mock.calls.length === 0) await clock.advance(SECOND);
    times.push(Math.round((clock.now() - Date.UTC(2026, 0, 1)) / MINUTE));
    expect([quit.mock.calls.length, exit.mock.calls.length]).toEqual([1, 0]);
    // The quit does nothing in this test, so the process would stay. After eight seconds it has
    // been ended by exit, without a second relaunch.
    await clock.advance(8 * SECOND);
    expect([relaunch.mock.calls.length, exit.mock.calls]).toEqual([1, [[1]]]);
    now = clock.now();
    const waits = logError.mock.calls.filter(([line]) => /3 recoveries in 30 min: the next one waits \d+s/.test(line));
    expect(waits).toHaveLength(start >= 3 ? 1 : 0);
  }
  expect(times).toEqual([0, 2, 4, 30, 32]);
});

test('a Mac leaves a page alone that answers in the end, and never ends without a new start', async () => {
  const { watch, clock, window, relaunch, quit, profile } = open(true);
  // The record of past recoveries has an entry that is no time. The recovery further down must
  // work all the same.
  writeFileSync(join(profile, 'relay-relanzado'), JSON.stringify([clock.now(), 'x']));
  watch.ping();
  // At 80 seconds a server engine would have ended. A Mac still accepts the late answer.
  await clock.advance(80 * SECOND);
  watch.pong();
  await clock.advance(HOUR);
  expect([relaunch.mock.calls, quit.mock.calls]).toEqual([[], []]);

  // The first relaunch fails. Quitting then would leave the user without the application, so the
  // quit waits for the second try two minutes later, which succeeds.
  relaunch.mockImplementationOnce(() => {
    throw new Error('no shell');
  });
  window.emit('process-gone', { reason: 'crashed', exitCode: 1 });
  await clock.advance(119 * SECOND);
  expect(quit).not.toHaveBeenCalled();
  await clock.advance(SECOND);
  expect([relaunch.mock.calls.length, quit.mock.calls.length]).toEqual([2, 1]);
});

test('who quits the browser of a Mac quits the application, and a browser that crashed is a failure', () => {
  // Exit code 0 means that the user closed the browser, so the application quits for good. Without
  // a code it counts as a crash and a new start is asked for as well.
  for (const [exitCode, relaunches] of [
    [0, 0],
    [undefined, 1],
  ]) {
    const { window, relaunch, quit } = open(true);
    window.emit('process-gone', { reason: 'browser-gone', exitCode });
    expect([quit.mock.calls.length, relaunch.mock.calls.length]).toEqual([1, relaunches]);
  }
});

test('a quit marks the turns that it cuts, and the next engine knows of it', async () => {
  const first = open(true);
  const { watch, turns, shell, profile } = first;
  const aborted = { aborted: true, text: '' };
  turns.push('running');
  expect(watch.mark('running', aborted)).toEqual(aborted);
  await shell.emit('before-quit');
  // This turn is not in the list that the watch reads and is reported after the quit began. It is
  // marked like the running one, while an unknown id and a turn that finished keep their answers
  // as they are.
  watch.noteTurn('late');
  for (const id of ['running', 'late']) expect(watch.mark(id, aborted)).toEqual({ ...aborted, externalKill: true });
  expect([watch.mark('other', aborted), watch.mark('running', { text: 'Done' })]).toEqual([aborted, { text: 'Done' }]);
  expect(readFileSync(join(profile, 'relay-salida'), 'utf8')).toMatch(/^\d+$/);

  const next = open(true, first.world);
  // Taking the mark uses it up: the second question says no, and so does the next engine on this
  // profile. A mark that is a day old does not count either.
  expect([next.watch.takeCleanQuit(), next.watch.takeCleanQuit()]).toEqual([true, false]);
  expect(open(true, first.world).watch.takeCleanQuit()).toBe(false);
  writeFileSync(join(profile, 'relay-salida'), String(next.clock.now() - DAY));
  expect(open(true, first.world).watch.takeCleanQuit()).toBe(false);
});

test('a quit that never came to an end was none, and holds up a recovery for its minute', async () => {
  const { shell, clock, window, relaunch, profile } = open(true);
  await shell.emit('before-quit');
  await clock.advance(20 * SECOND);
  window.emit('process-gone', { reason: 'crashed', exitCode: 1 });
  // The quit began at 0 and the page was lost at 20 seconds, so this is second 59. At 60 the quit
  // counts as failed: its mark goes away and the recovery begins.
  await clock.advance(39 * SECOND);
  expect([relaunch.mock.calls.length, existsSync(join(profile, 'relay-salida'))]).toEqual([0, true]);
  await clock.advance(SECOND);
  expect([relaunch.mock.calls.length, existsSync(join(profile, 'relay-salida'))]).toEqual([1, false]);
  // The recovery's own quit leaves no mark.
  await shell.emit('before-quit');
  expect(existsSync(join(profile, 'relay-salida'))).toBe(false);
});
