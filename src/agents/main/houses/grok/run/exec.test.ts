import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { gone, openProcesses, STUBBORN_LEADER, STUBBORN_MEMBER } from '../../../../../../test/agent-processes.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { waits } from '../../../../waits.ts';
import { createGrokHome } from '../home.ts';
import type { ExecOptions, GrokBinary, GrokLaunch } from '../parts.ts';
import { createGrokExec } from './exec.ts';

/**
 * `home.bin` never has to exist: a run of it starts the launch's command, `/bin/sh`, so the
 * arguments in these tests are shell arguments. The home folder is created here because children
 * work in it by default.
 */
function openExec() {
  const processes = openProcesses();
  const { world, services, clock } = processes;
  const home = createGrokHome(services, { userDataDir: world.profile, runtimeDir: world.profile, baseEnv: {} });
  fs.mkdirSync(home.home, { recursive: true });
  const launch: GrokLaunch = { command: '/bin/sh', stat: fs.statSync('/bin/sh'), cleanup: vi.fn() };
  const binary = {
    _trustedLaunch: vi.fn(async (): Promise<GrokLaunch | null> => launch),
    _validateSpawnedLaunch: vi.fn(),
  };
  const exec = createGrokExec({ services, processes, macServer: () => null }, home, binary as unknown as GrokBinary);
  const heard: string[] = [];
  return {
    ...{ exec, home, clock, binary, launch, heard, liveProcs: processes.liveProcs },
    // `options` is spread last, so a test can put its own `onOutput` in place of the one that
    // fills `heard`.
    sh: (script: string, options: ExecOptions = {}) =>
      exec('/bin/sh', ['-c', script], { onOutput: (_stream, text) => void heard.push(text), ...options }),
    // Searches the joined text, since a word may arrive split over several chunks.
    until: (said: string) => vi.waitUntil(() => heard.join('').includes(said), { timeout: 20_000, interval: 5 }),
  };
}

test('a child gets its input and the private environment, and tells all that it printed', async () => {
  const { sh, home } = openExec();
  const script = 'cat; echo "$HOME $PWD $PATH"; echo oops >&2';
  // HOME and PWD are equal because no `cwd` was given.
  expect(await sh(script, { input: 'Hi\n', env: home.env({ PATH: '/bin' }) })).toMatchObject({
    ...{ stdout: `Hi\n${home.home} ${home.home} /bin\n`, stderr: 'oops\n', code: 0, signal: null },
  });
});

test('the program itself runs from a trusted link alone, which goes with it', async () => {
  const { exec, home, binary, launch, liveProcs } = openExec();
  expect(await exec(home.bin, ['-c', 'echo Hi'])).toMatchObject({ stdout: 'Hi\n' });
  expect(launch.cleanup).toHaveBeenCalled();

  // Only the next launch is refused; later calls get the usual one again.
  binary._trustedLaunch.mockResolvedValueOnce(null);
  await expect(exec(home.bin, [])).rejects.toThrow('The Grok binary failed trust validation before spawn');
  // Forgets the earlier cleanup, so that the check below can be met only by the run that fails to
  // start.
  vi.mocked(launch.cleanup).mockClear();
  await expect(exec(home.bin, [], { cwd: '/nowhere' })).rejects.toThrow('ENOENT');
  expect(launch.cleanup).toHaveBeenCalled();
  // Imitates a link that changed right after the start: the child is killed and the error has to
  // reach the caller.
  binary._validateSpawnedLaunch.mockImplementation((_launch, child) => {
    child.kill('SIGKILL');
    throw new Error('changed');
  });
  await expect(exec(home.bin, ['-c', 'sleep 600'])).rejects.toThrow('changed');
  await expect.poll(() => liveProcs.size).toBe(0);
});

test.each<[string, string, ExecOptions, string]>([
  ['prints too much', 'yes', {}, 'Grok output exceeded the safe limit'],
  ['is not understood', 'echo x; sleep 600', { onOutput: () => expect.fail('What?') }, 'What?'],
])('a child that %s is stopped', async (_, script, options, message) => {
  const { sh, liveProcs } = openExec();
  // The rejection is caught as a value, because the error also carries the output, whose kept part
  // must stay within 8 MiB.
  const failure = await sh(script, options).catch((thrown) => thrown);
  expect(failure.message).toBe(message);
  expect(failure.stdout.length).toBeLessThanOrEqual(8 * MiB);
  expect(liveProcs.size).toBe(0);
});

test('silence ends a child, and each word puts that off', async () => {
  const { sh, home, clock, until, liveProcs } = openExec();
  // The child says `two` only once the file `go` exists in its folder, so the test chooses the
  // moment of the second word.
  const running = sh('echo one; until [ -e go ]; do sleep 0.01; done; echo two; exec sleep 600', {
    idleTimeoutMs: 1_000,
  });
  // Attached before the clock moves, so the rejection already has a handler when it comes.
  const ending = expect(running).rejects.toMatchObject({ message: 'Grok timed out', stdout: 'one\ntwo\n' });
  await until('one');
  await clock.advance(999);
  fs.writeFileSync(join(home.home, 'go'), '');
  await until('two');
  // By now 1,998 ms have passed, more than the limit of 1,000, but only 999 since `two`. One more
  // millisecond ends the child.
  await clock.advance(999);
  expect(liveProcs.size).toBe(1);
  await clock.advance(1);
  await ending;
});

test('after the end of its turn a child has a minute to exit', async () => {
  const { sh, clock, until } = openExec();
  // `isOver` is true from the start, so what ends this child is the wait `staysAfterAnswer`, not
  // the idle limit passed beside it.
  const running = sh('echo end; exec sleep 600', { idleTimeoutMs: waits.grokTurnSilence, isOver: () => true });
  const ending = expect(running).rejects.toMatchObject({ stdout: 'end\n' });
  await until('end');
  await clock.advance(waits.staysAfterAnswer);
  await ending;
});

test.each([
  ['the child', STUBBORN_LEADER],
  ['what it started', STUBBORN_MEMBER],
])('nothing outlives a time-out, also when %s does not listen', async (_, script) => {
  const { sh, clock, heard, until } = openExec();
  const running = expect(sh(script, { timeoutMs: 5_000 })).rejects.toThrow('Grok timed out');
  // The script prints a process id, and the line break shows that the number is complete.
  await until('\n');
  // The time-out comes first, then the further wait `grokKill` for a process that ignores being
  // asked to stop.
  await clock.advance(5_000 + waits.grokKill);
  await running;
  await gone(Number(heard.join('')));
});
