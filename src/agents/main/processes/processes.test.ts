/*
 * Runs real children through the process services and checks how they start, report and end. The
 * first group covers the environment a provider's program receives, failed starts and the
 * out-of-memory mark. The second covers shell commands, whose callback must come exactly once
 * however the command ends. Time limits and looks at held output depend on the test's own clock,
 * so those tests advance it, while the children themselves run in real time.
 */
import { once } from 'node:events';
import type { Socket } from 'node:net';
import { join } from 'node:path';
import type { Writable } from 'node:stream';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { gone, openProcesses, PLAIN, STUBBORN_MEMBER } from '../../../../test/agent-processes.ts';
import { put } from '../../../../test/files.ts';
import { procFile } from '../../../../test/processes.ts';
import { _subscriptionRuntime, createTurnScope, inTurnScope } from '../../../accounts/main/turn-scope.ts';
import type { ProviderCredential } from '../../../accounts/records.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Environment } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';
import type { ExecOptions } from './command-output.ts';

describe('starting', () => {
  // Only the token matters to these tests, so the rest of the credential is left out and the type
  // is forced.
  const lease = (token: string) => ({ cli_env: { CLAUDE_CODE_OAUTH_TOKEN: token } }) as unknown as ProviderCredential;

  function withPrograms() {
    const app = openProcesses();
    const folder = join(app.world.folder, 'claude-tools');
    // Both names lead to the same shell, so a difference in what they print comes from the
    // program's name and not from the program.
    put(folder, { 'My-Claude': '-> /bin/sh', other: '-> /bin/sh' });
    app.services.env.OPENAI_API_KEY = 'own';
    // Prints the token, a slash and the API key: `shared/` means a token and no key, `/own` a key
    // and no token. The spawn happens before the first `await`, so it still runs inside the turn
    // that `inTurn` opens.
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
    // With no credential held, the key passed by the caller stays.
    expect(await keysOf('My-Claude', { OPENAI_API_KEY: 'given' })).toBe('/given');
    // From here a credential is held, and the API key disappears even when the caller passes one.
    // The turn's own credential goes before the shared one.
    _subscriptionRuntime.set('claude', lease('shared'));
    // The map belongs to the module, so an entry left in it would reach the tests that follow.
    onTestFinished(() => _subscriptionRuntime.clear());
    expect(await keysOf('My-Claude')).toBe('shared/');
    expect(await inTurn(() => keysOf('My-Claude', { OPENAI_API_KEY: 'given' }))).toBe('turn/');
    // The name is no provider's, so the turn's token is withheld and the application's own key
    // stays.
    expect(await inTurn(() => keysOf('other'))).toBe('/own');
  });

  test("a compatible house's child gets exactly the checked environment, or does not start", async () => {
    const { keysOf, inTurn, entornoFinalCompat, liveProcs } = withPrograms();
    const sealed = () => inTurn(() => keysOf('My-Claude', { ZUV_CASA_COMPAT: 'kimi', OPENAI_API_KEY: 'given' }));
    // The returned environment replaces everything: neither the turn's token nor the given key is
    // in it, so the shell prints a bare slash.
    entornoFinalCompat.mockReturnValueOnce({ ZUV_CASA_COMPAT: 'kimi' });
    expect(await sealed()).toBe('/');
    entornoFinalCompat.mockImplementationOnce(() => expect.fail('wrong endpoint'));
    const refused = sealed();
    // Looked at before anything is awaited: the check throws during the spawn, so no child may
    // have been recorded even for a moment.
    expect(liveProcs.size).toBe(0);
    await expect(refused).rejects.toThrow('wrong endpoint');
  });

  test('a program that is not there leaves nothing behind, also when nobody listens', async () => {
    const { spawn, spawnUntracked, killTree, segadoInmediato, liveProcs, kill, grace } = openProcesses();
    // Node reports a missing program by an `error` event, which throws when nobody listens. The
    // test listens for `close` alone, so the spawning code must take the error itself.
    const children = [spawn('/no/such/claude', { detached: true }), spawnUntracked('/no/such/npm', [])];
    for (const child of children) {
      // None of these calls may throw for a child that never got a process id.
      child.stdin?.end('prompt');
      killTree(child);
      segadoInmediato(child);
    }
    await Promise.all(children.map((child) => new Promise((resolve) => child.on('close', resolve))));
    await grace();
    // No signal may have been sent, not even after the grace period.
    expect([liveProcs.size, kill.mock.calls]).toEqual([0, []]);
  });

  test('a long prompt for a child that never reads it raises nothing', async () => {
    // `exec` replaces the shell and `<&-` closes its input, so no process is left that could read
    // the pipe.
    const input = openProcesses().spawn('sh', ['-c', 'exec sleep 600 <&-']).stdin as Writable;
    // Far more than a pipe holds, so the write cannot finish by resting in the buffer.
    input.end('x'.repeat(4 * MiB));
    await new Promise((resolve) => input.on('close', resolve));
    // Proves that the write did fail, and so that the error was caught and not merely absent.
    expect(input.errored).toBeInstanceOf(Error);
  });

  test('a tracked child stands first in line for the out-of-memory killer', async () => {
    const { pid } = await openProcesses().start(PLAIN);
    // The kernel adds the line break when the file is read.
    expect(procFile(pid, 'oom_score_adj')).toBe('1000\n');
  });
});

describe('a shell command', () => {
  // `done` receives the failure's message, or undefined for success. The `close` listener is
  // attached at once, since a short command could end before the test asks for it.
  function run(line: string, options: ExecOptions) {
    const app = openProcesses();
    const done = vi.fn();
    const child = app.exec(line, options, (failure, stdout, stderr) => done(failure?.message, stdout, stderr));
    return { ...app, child, done, closed: new Promise((resolve) => child.on('close', resolve)) };
  }

  // In the first row `cat` returns only if its input is at an end. In the third the limit of 5
  // leaves exactly `y\ny\ny` of an endless output. In the last the missing folder must reach the
  // callback and not be thrown.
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
    // One expected entry in the list of calls means one report, neither missing nor doubled.
    expect([done.mock.calls, liveProcs.size]).toEqual([[expected], 0]);
  });

  test('reports while a server that it left in the background goes on, until the quit', async () => {
    const server = 'while sleep 0.01; do echo "request $((n += 1))"; done';
    // The shell prints the server's id and exits, while the server keeps the output open. `close`
    // therefore does not come, and the report cannot wait for it.
    const { child, done, ready, clock, endAllRuns } = run(`(${server}) & echo $!`, {});
    const pid = await ready(child);
    await once(child, 'exit');
    // Each try moves the clock on by one look at the held output, until the report is there.
    await expect
      .poll(async () => {
        await clock.advance(waits.heldOutputLook);
        return done.mock.calls;
      })
      .toEqual([[undefined, expect.stringMatching(`^${pid}\n`), '']]);
    // The output must still be read after the report, or the server would block on a full pipe or
    // die of a closed one.
    const { bytesRead } = child.stdout as Socket;
    await expect.poll(() => (child.stdout as Socket).bytesRead).toBeGreaterThan(bytesRead);
    void endAllRuns();
    await gone(pid);
  });

  test('that runs out of time reports what it printed, and its whole group ends', async () => {
    const { child, done, ready, clock, grace } = run(STUBBORN_MEMBER, { timeout: 120_000 });
    const pid = await ready(child);
    await clock.advance(120_000);
    // Checked before the grace period: the report comes with the timeout and does not wait for the
    // group to end.
    expect(done.mock.calls).toEqual([[expect.stringContaining('timed out'), `${pid}\n`, '']]);
    await grace();
    await gone(pid);
  });
});
