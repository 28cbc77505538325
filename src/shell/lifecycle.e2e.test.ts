/*
 * Whole applications are started, ended in many ways and started again, and the tests compare the
 * order of their notes, their exit codes and the browser processes that remain. Processes are
 * looked up by profile, so each test sees only its own browser. Most ends are polled, because a
 * browser may disappear a little after its application.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createStage, startShell } from '../../test/shell/harness.ts';
import { browserProcesses, signalAll } from '../../test/shell/processes.ts';
import { createWorld } from '../../test/world.ts';

const SAVING = `addEventListener('shell:save', () => transport.invoke('note', ['saved']))`;
const PHASES = /quit|saved|closed|gone/;
/**
 * The page saves while its window still exists, and willQuit runs only after it has closed.
 */
const ORDERLY = ['before-quit', 'saved', 'closed', 'will-quit'];

// The last one only while it is hidden, as here: with a window the application outlives its terminal.
test.each(['SIGINT', 'SIGTERM', 'SIGQUIT', 'SIGHUP'] as const)(
  '%s to the whole group quits in order',
  async (signal) => {
    const shell = await startShell({ script: SAVING });
    await shell.main(({ shell, note }) => {
      // The hook takes 50 ms before it adds its note, so "late quit" is seen only if the process
      // waits for it.
      shell.lifecycle.willQuit(() => new Promise((done) => setTimeout(done, 50)).then(() => note('late quit')));
    });
    // A negative id addresses the whole process group, so the browser processes in it get the
    // signal too, as with Ctrl+C in a terminal.
    process.kill(-shell.pid, signal);
    expect(await shell.exitCode).toBe(0);
    expect(shell.noted(PHASES)).toEqual([...ORDERLY, 'late quit']);
    await expect.poll(() => browserProcesses(shell.profile)).toEqual([]);
    expect(readdirSync(join(shell.world.folder, 'tmp'))).toEqual([]);
  },
);

test('a script in an endless loop is stopped, and the page still saves', async () => {
  const shell = await startShell({ script: SAVING });
  await shell.main(({ shell, window, waits, handlers }) => {
    Object.assign(waits, { silence: 200, save: 400, pageEnd: 15_000 });
    handlers.quit = shell.lifecycle.quit;
    // The quit is sent before the loop starts. The evaluation may never finish, so it is not
    // awaited and its failure is ignored.
    void window
      .evaluate(`transport.send('quit', []); for (;;) transport.send('echo', ['x'.repeat(1e6)]);`)
      .catch(() => {});
  });
  expect(await shell.exitCode).toBe(0);
  expect(shell.noted(PHASES)).toEqual(ORDERLY);
});

test.each(['renderer', 'browser'] as const)('a frozen %s cannot hold a quit', async (type) => {
  const shell = await startShell();
  // A process cannot catch or ignore SIGSTOP: it still exists, but answers nothing.
  signalAll(browserProcesses(shell.profile, type), 'SIGSTOP');
  await shell.main(({ shell, waits }) => {
    Object.assign(waits, { silence: 100, pageEnd: 100, browserEnd: 100 });
    shell.lifecycle.quit();
  });
  expect(await shell.exitCode).toBe(0);
  await expect.poll(() => browserProcesses(shell.profile)).toEqual([]);
});

test.each(['exit', 'SIGKILL'])('after %s no hook runs and no browser stays', async (end) => {
  const shell = await startShell({ script: SAVING });
  expect(browserProcesses(shell.profile, 'browser')).toHaveLength(1);
  // The exit is put off, so that this call can return before the process is gone.
  if (end === 'exit') await shell.main(({ shell }) => void setImmediate(shell.lifecycle.exit, 3));
  else process.kill(shell.pid, 'SIGKILL');
  // Node reports null as the exit code of a process that a signal has killed.
  expect(await shell.exitCode).toBe(end === 'exit' ? 3 : null);
  await expect.poll(() => browserProcesses(shell.profile)).toEqual([]);
  expect(shell.noted(PHASES)).toEqual([]);
});

test('a browser that outlived its application gives way to the next start', async () => {
  const shell = await startShell();
  const stray = browserProcesses(shell.profile, 'browser');
  // The browser is stopped first, so it cannot notice that its application dies and end by itself.
  // SIGKILL works on a stopped process as well.
  signalAll([...stray, shell.pid], 'SIGSTOP');
  process.kill(shell.pid, 'SIGKILL');
  await (await shell.launch()).open();
  expect(browserProcesses(shell.profile)).not.toContain(stray[0]);
});

test('a second launch is told to the first, unless that one is quitting: then it takes its place', async () => {
  const stage = await createStage();
  const [first, second, third] = [await stage.launch(), await stage.launch(), await stage.launch()];
  const lock = (which: typeof first) => which.main(({ shell }) => shell.lifecycle.takeSingleInstanceLock());
  expect([await lock(first), await lock(second)]).toEqual([true, false]);
  await first.main(({ shell }) => {
    // The hook keeps the first process in its quit for 300 ms, during which the third asks for the
    // lock.
    shell.lifecycle.willQuit(() => new Promise((done) => setTimeout(done, 300)));
    shell.lifecycle.quit();
  });
  expect(await lock(third)).toBe(true);
  // Only the second launch was told to the first; the third took over without such a note.
  expect(stage.noted(/second/)).toHaveLength(1);
});

test.each(['quit', 'exit'] as const)('a relaunch by way of %s starts the same command, after the end', async (road) => {
  const shell = await startShell();
  const identity = () => [process.argv, process.cwd(), process.env.ZUV_PROFILE];
  const before = await shell.main(identity);
  await shell.main(async ({ shell }, end) => {
    await shell.lifecycle.takeSingleInstanceLock();
    // Folder and environment change before the relaunch, so the new process matches only if it
    // gets the values of the original start.
    process.chdir('/');
    process.env.ZUV_PROFILE = '/changed';
    shell.lifecycle.relaunch();
    setImmediate(() => shell.lifecycle[end](0));
  }, road);
  const next = await shell.arrival();
  expect(await next.main(identity)).toEqual(before);
  expect(await next.main(({ shell }) => shell.lifecycle.takeSingleInstanceLock())).toBe(true);
  await next.open();
  // One message for each of the two starts, which shows that the output of the new process still
  // arrives in the same place.
  await expect.poll(() => shell.output().match(/no display/g)).toHaveLength(2);
});

const OLD_BROWSER = `printf '{"id":1,"result":{"product":"Chrome/99.0.1.2"}}\\0' >&4; cat <&3 >/dev/null`;

test.each([
  ['is missing', undefined, /^ZUV_BROWSER names .*, which is not a program/],
  [
    'ends at once',
    'echo "[1:1:ERROR:main.cc:1] no libnss3" >&2; exit 1',
    /browser could not be started: no libnss3\.$/,
  ],
  ['is too old', OLD_BROWSER, /is version 99/],
])('a browser that %s is told in one sentence', async (_, script, sentence) => {
  const ZUV_BROWSER = join(createWorld().folder, 'browser');
  // Without a script no file is written, and ZUV_BROWSER names a path that does not exist.
  if (script) writeFileSync(ZUV_BROWSER, `#!/bin/sh\n${script}`, { mode: 0o755 });
  const stage = await createStage({ env: { ZUV_BROWSER } });
  const { main, exitCode } = await stage.launch();
  // The window cannot open, so nothing waits for it; the failure arrives as an event.
  await main(({ open }) => void open());
  await expect.poll(() => stage.valuesOf('browser-failed')).toEqual([expect.stringMatching(sentence)]);
  await main(({ shell }) => shell.lifecycle.quit());
  expect(await exitCode).toBe(0);
});
