import type { ChildProcess, SpawnOptions } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { Writable } from 'node:stream';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { isRunning, procFile } from '../../../../test/processes.ts';
import { _subscriptionRuntime, createTurnScope, inTurnScope } from '../../../accounts/main/turn-scope.ts';
import type { ProviderCredential } from '../../../accounts/records.ts';
import { attempt } from '../../../base/answer.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Environment } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';
import { procRegistry, registerRun } from '../running-turns.ts';
import type { ExecOptions } from './command-output.ts';
import { createProcesses } from './index.ts';

// Each script prints the id of the process that a test must see end, once that process is ready.
const STUBBORN_MEMBER = `sh -c 'trap "" TERM; echo $$; exec sleep 600' & wait`;
const STUBBORN_LEADER = `trap "" TERM; echo $$; exec sleep 600`;
const PLAIN = 'echo $$; exec sleep 600';

const gone = (pid: number) => expect.poll(() => isRunning(pid), { timeout: 20_000 }).toBe(false);

function setUp() {
  const context = testContext();
  const kill = vi.spyOn(context.services.machine, 'kill');
  const entornoFinalCompat = vi.fn((env: Environment) => env);
  const processes = createProcesses(context, { entornoFinalCompat });
  onTestFinished(() => processes.killAllRuns());

  async function ready(child: ChildProcess) {
    const pid = Number(await once(child.stdout as NodeJS.ReadableStream, 'data'));
    onTestFinished(() => void (isRunning(pid) && attempt(() => process.kill(pid, 'SIGKILL'))));
    return pid;
  }
  async function start(script: string, options: SpawnOptions = { detached: true }) {
    const child = processes.spawn('sh', ['-c', script], options);
    const [exit, close] = [once(child, 'exit'), once(child, 'close')];
    return { child, id: child.pid as number, exit, close, pid: await ready(child) };
  }
  const signals = () => kill.mock.calls.filter(([, signal]) => signal !== 0);
  const grace = () => context.clock.advance(waits.killAfterTerm);
  return { ...context, ...processes, entornoFinalCompat, kill, signals, ready, start, grace };
}

describe('starting', () => {
  const lease = (token: string) => ({ cli_env: { CLAUDE_CODE_OAUTH_TOKEN: token } }) as unknown as ProviderCredential;

  function withPrograms() {
    const app = setUp();
    const folder = join(app.world.folder, 'claude-tools');
    put(folder, { 'My-Claude': '-> /bin/sh', other: '-> /bin/sh' });
    app.services.env.OPENAI_API_KEY = 'own';
    const keysOf = async (program: string, env?: Environment) => {
      const child = app.spawn(join(folder, program), ['-c', 'echo "$CLAUDE_CODE_OAUTH_TOKEN/$OPENAI_API_KEY"'], {
        env,
      });
      return (await outputOf(app.clock, child)).stdout.text.trim();
    };
    const turn = { ...createTurnScope(app.profile, 'claude', 'a'), cred: lease('turn') };
    return { ...app, keysOf, inTurn: <T>(work: () => T) => inTurnScope(turn, work) };
  }

  test("a provider's program gets the credential held for it and no other key", async () => {
    const { keysOf, inTurn } = withPrograms();
    expect(await keysOf('My-Claude', { OPENAI_API_KEY: 'given' })).toBe('/given');
    _subscriptionRuntime.set('claude', lease('shared'));
    onTestFinished(() => _subscriptionRuntime.clear());
    expect(await keysOf('My-Claude')).toBe('shared/');
    expect(await inTurn(() => keysOf('My-Claude', { OPENAI_API_KEY: 'given' }))).toBe('turn/');
    expect(await inTurn(() => keysOf('other'))).toBe('/own');
  });

  test("a compatible house's child gets exactly the checked environment, or does not start", async () => {
    const { keysOf, inTurn, entornoFinalCompat, liveProcs } = withPrograms();
    const sealed = () => inTurn(() => keysOf('My-Claude', { ZUV_CASA_COMPAT: 'kimi', OPENAI_API_KEY: 'given' }));
    entornoFinalCompat.mockReturnValueOnce({ ZUV_CASA_COMPAT: 'kimi' });
    expect(await sealed()).toBe('/');
    entornoFinalCompat.mockImplementationOnce(() => expect.fail('wrong endpoint'));
    const refused = sealed();
    expect(liveProcs.size).toBe(0);
    await expect(refused).rejects.toThrow('wrong endpoint');
  });

  test('a program that is not there leaves nothing behind, also when nobody listens', async () => {
    const { spawn, spawnUntracked, killTree, segadoInmediato, liveProcs, kill, grace } = setUp();
    const children = [spawn('/no/such/claude', { detached: true }), spawnUntracked('/no/such/npm', [])];
    for (const child of children) {
      child.stdin?.end('prompt');
      killTree(child);
      segadoInmediato(child);
    }
    await Promise.all(children.map((child) => new Promise((resolve) => child.on('close', resolve))));
    await grace();
    expect([liveProcs.size, kill.mock.calls]).toEqual([0, []]);
  });

  test('a long prompt for a child that never reads it raises nothing', async () => {
    const input = setUp().spawn('sh', ['-c', 'exec sleep 600 <&-']).stdin as Writable;
    input.end('x'.repeat(4 * MiB));
    await new Promise((resolve) => input.on('close', resolve));
    expect(input.errored).toBeInstanceOf(Error);
  });

  test('a tracked child stands first in line for the out-of-memory killer', async () => {
    const { pid } = await setUp().start(PLAIN);
    expect(procFile(pid, 'oom_score_adj')).toBe('1000\n');
  });
});

describe('a stop', () => {
  test('sends no KILL when TERM was enough', async () => {
    const { start, segadoInmediato, signals, grace, liveProcs } = setUp();
    const { child, id, close } = await start(PLAIN);
    segadoInmediato(child);
    segadoInmediato(child);
    await close;
    await grace();
    expect([signals(), liveProcs.size]).toEqual([[[-id, 'SIGTERM']], 0]);
  });

  test.each([
    ['a leader that ignores TERM', STUBBORN_LEADER, false],
    ['a member that ignores TERM and outlives its leader', STUBBORN_MEMBER, true],
  ])('kills %s', async (_, script, leaderExits) => {
    const { start, segadoInmediato, grace } = setUp();
    const { child, pid, exit } = await start(script);
    segadoInmediato(child);
    if (leaderExits) await exit;
    expect(isRunning(pid)).toBe(true);
    await grace();
    await gone(pid);
  });

  test('reaches what a child left in its group when it exited by itself', async () => {
    const { start, segadoInmediato } = setUp();
    const { child, pid, exit } = await start('sleep 600 & echo $!');
    await exit;
    segadoInmediato(child);
    await gone(pid);
  });

  test('closes a child whose pipes a process outside its group holds open', async () => {
    const { start, segadoInmediato, grace } = setUp();
    const { child, pid, exit, close } = await start(`setsid sh -c '${PLAIN}' & wait`);
    segadoInmediato(child);
    await exit;
    await grace();
    await close;
    expect(isRunning(pid)).toBe(true);
  });

  test("spares the group of a new process that has the leader's id", async () => {
    const { start, segadoInmediato, grace, kill, signals } = setUp();
    const { child, id, exit } = await start(STUBBORN_MEMBER);
    segadoInmediato(child);
    await exit;
    kill.mockImplementation(() => {});
    await grace();
    expect(signals()).toEqual([[-id, 'SIGTERM']]);
  });

  test('ends a child without a group of its own, and signals nothing under its id afterwards', async () => {
    const { start, segadoInmediato, killTree, grace, kill } = setUp();
    const { child, exit } = await start(PLAIN, {});
    segadoInmediato(child);
    expect(await exit).toEqual([null, 'SIGTERM']);
    kill.mockClear();
    killTree(child);
    await grace();
    expect(kill).not.toHaveBeenCalled();
  });
});

describe('ending all runs', () => {
  test('leaves only the untracked child, without waiting for any timer', async () => {
    const { start, ready, spawnUntracked, segadoInmediato, killAllRuns, liveProcs } = setUp();
    const installer = await ready(spawnUntracked('sh', ['-c', PLAIN], { detached: true }));
    const [run, stopped, unregistered, groupless] = await Promise.all([
      start(STUBBORN_MEMBER),
      start(STUBBORN_MEMBER),
      start(STUBBORN_MEMBER),
      start(STUBBORN_LEADER, {}),
    ]);
    registerRun('broken', { kill: () => expect.fail('cannot stop') });
    registerRun('run', { kill: () => segadoInmediato(run.child) });
    segadoInmediato(stopped.child);
    await stopped.exit;

    killAllRuns();
    expect([procRegistry.size, liveProcs.size]).toEqual([0, 0]);
    for (const { pid } of [run, stopped, unregistered, groupless]) await gone(pid);
    expect(isRunning(installer)).toBe(true);
  });

  test('once the quit is final, a new child dies at once', async () => {
    const { spawn, exec, refuseNewChildren } = setUp();
    refuseNewChildren();
    const children = [spawn('sleep', ['600']), exec('sleep 600', {}, () => {})];
    for (const ending of await Promise.all(children.map((child) => once(child, 'exit'))))
      expect(ending).toEqual([null, 'SIGKILL']);
  });
});

describe('a shell command', () => {
  function run(line: string, options: ExecOptions) {
    const app = setUp();
    const done = vi.fn();
    const child = app.exec(line, options, (failure, stdout, stderr) => done(failure?.message, stdout, stderr));
    return { ...app, child, done, closed: new Promise((resolve) => child.on('close', resolve)) };
  }

  test.each<[string, ExecOptions, unknown[]]>([
    [
      'cat; echo "$0 $WORD $PWD"',
      { shell: '/bin/bash', cwd: '/', env: { WORD: 'ñ' } },
      [undefined, '/bin/bash ñ /\n', ''],
    ],
    ['echo no >&2; exit 3', {}, ['Command failed: echo no >&2; exit 3', '', 'no\n']],
    ['yes', { maxBuffer: 5 }, ['Command printed too much: yes', 'y\ny\ny', '']],
    ['true', { cwd: '/no/such/folder' }, [expect.stringContaining('ENOENT'), '', '']],
  ])('%s with %j reports once', async (line, options, expected) => {
    const { closed, done, liveProcs } = run(line, options);
    await closed;
    expect([done.mock.calls, liveProcs.size]).toEqual([[expected], 0]);
  });

  test('that runs out of time reports what it printed, and its whole group ends', async () => {
    const { child, done, ready, clock, grace } = run(STUBBORN_MEMBER, { timeout: 120_000 });
    const pid = await ready(child);
    await clock.advance(120_000);
    expect(done.mock.calls).toEqual([[expect.stringContaining('timed out'), `${pid}\n`, '']]);
    await grace();
    await gone(pid);
  });
});
