/*
 * Checks how the process reacts to failures that nobody caught, and what is left on disk about
 * them. A bare `EventEmitter` stands in for the process, so a test can emit an uncaught error
 * without ending the test run. The outcome is read from the spies on the shell's lifecycle, from
 * `logError`, or from the files in the test profile.
 */
import { EventEmitter } from 'node:events';
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { errorLog } from '../../../test/profile.ts';
import type { RunModes } from '../../bridge/main/context.ts';
import { installCrashNet, stripFatalReport } from './crash-net.ts';
import { appendToErrorLog } from './error-log.ts';

/**
 * Installs the crash net on a fresh context and spreads its lifecycle into the answer, so that a
 * test can take `relaunch` and `exit` directly.
 */
function setUp(modes: Partial<RunModes> = {}) {
  const context = testContext({ modes });
  const runtime = new EventEmitter();
  const killAllRuns = vi.fn();
  installCrashNet(context, runtime, killAllRuns);
  return { context, runtime, killAllRuns, ...context.shell.lifecycle };
}

// The last column counts relaunches. The gap is 60 000 ms, so a stamp of 61 s ago permits one and
// a stamp of 30 s ago does not. Letters parse to NaN, which counts as 0, a time long past. A
// folder in the stamp's place makes the write throw before `relaunch` is reached, yet the exit
// still follows.
test.each<[string, (file: string, now: number) => void, number]>([
  ['none', () => {}, 1],
  ['letters', (file) => writeFileSync(file, 'abc'), 1],
  ['61 s old', (file, now) => writeFileSync(file, String(now - 61_000)), 1],
  ['30 s old', (file, now) => writeFileSync(file, String(now - 30_000)), 0],
  ['not writable', (file) => mkdirSync(file), 0],
])('an uncaught error ends every run and the process; the relaunch stamp is %s', (_name, stamp, relaunches) => {
  const { context, runtime, killAllRuns, relaunch, exit } = setUp();
  stamp(join(context.profile, '.last-crash-relaunch'), context.clock.now());
  runtime.emit('uncaughtException', Object.assign(new Error('reset'), { code: 'ECONNRESET' }));
  // `exit` is a spy, so a second error can arrive. It must not relaunch again, and a failure that
  // is `undefined` must not break the handler.
  runtime.emit('uncaughtException', undefined);
  expect(relaunch).toHaveBeenCalledTimes(relaunches);
  expect(killAllRuns).toHaveBeenCalledBefore(exit);
  expect(exit).toHaveBeenCalledWith(1);
});

test('an uncaught error during a quit does not bring the application back', async () => {
  const { context, runtime, relaunch, exit } = setUp();
  // The hook that the crash net gave to `beforeQuit` runs here and withdraws the permission to
  // relaunch.
  await context.shell.emit('before-quit');
  runtime.emit('uncaughtException', new Error('late'));
  expect([relaunch.mock.calls, exit.mock.calls]).toEqual([[], [[1]]]);
});

test('after an uncaught error of a server, its supervisor starts it again', () => {
  const { runtime, relaunch, exit } = setUp({ ZUV_WEB_MODE: true });
  runtime.emit('uncaughtException', new Error('any'));
  expect([relaunch.mock.calls, exit.mock.calls]).toEqual([[], [[1]]]);
});

test("the runtime's report of a fatal error keeps no environment", () => {
  const context = testContext();
  const file = join(context.profile, 'zuv-fatal-report.json');
  writeFileSync(file, JSON.stringify({ header: { event: 'OOM' }, environmentVariables: { API_KEY: 'secret' } }));
  stripFatalReport(context);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ header: { event: 'OOM' } });
});

test('a broken pipe and a rejection are logged, and the process goes on', () => {
  const { context, runtime, exit } = setUp();
  // Without a `code`, the number decides: -32 counts as a broken pipe too.
  for (const failure of [{ code: 'EPIPE' }, { errno: -32 }]) runtime.emit('uncaughtException', failure);
  runtime.emit('uncaughtExceptionMonitor', { stack: 'trace' });
  runtime.emit('unhandledRejection', 'plain');
  // An object without a prototype has no `toString`, so `String()` throws on it and the fallback
  // text is logged.
  runtime.emit('unhandledRejection', Object.create(null));
  expect(exit).not.toHaveBeenCalled();
  expect(context.logError.mock.calls.flat()).toEqual([
    'uncaughtException trace',
    'unhandledRejection plain',
    'unhandledRejection an unprintable failure',
  ]);
});

test('a log of over 1 MiB starts anew', () => {
  const { services, profile, world } = testContext();
  const file = join(profile, 'main-errors.log');
  // These 1 572 864 bytes exceed the limit of 1 048 576, so the first append deletes the file. The
  // second finds a short file and adds to it.
  writeFileSync(file, 'x'.repeat(1.5 * 2 ** 20));
  for (const line of ['one', 'two']) appendToErrorLog(services, profile, line);
  expect(errorLog(world)).toEqual(['one', 'two']);
  // Each line takes 29 bytes: 24 for the time, a space, three letters and the line end.
  expect(statSync(file).size).toBeLessThan(100);
});
