/*
 * Plays scripted CLI runs through the driver and checks the result, the progress labels, the
 * arguments and input of each start, and what is left behind. A test gets its world from `bench`,
 * hands `play` a named scenario or a list of steps, and reads the recorded starts from `runs`.
 * Where something must happen while the CLI still runs, a `gate` step holds it until the test
 * opens that gate. `cliPaths`, `dataRoot` and the run registry are module-wide, so a change to
 * them outlives the call that made it.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { BROKEN, bench, TESTS, until } from '../../../../test/codex-driver.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import type { Scenario, Step } from '../../../../test/standins/index.ts';
import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';
import { asUnfinished } from '../../unfinished.ts';
import { huellaPeticion } from '../continuation/fingerprints.ts';
import { procRegistry, registerRun, removeRun } from '../running-turns.ts';
import type { CodexRun } from './index.ts';

describe('a run', () => {
  it('answers with its text, usage and actions, and records its thread', async () => {
    const { play, runs, ports, progress, reqId, world, expectNothingLeft } = await bench();
    const result = await play('tools', { sys: 'Be brief.', model: 'gpt-5' });
    const [run] = runs();
    expect(result).toEqual({
      text: 'Done.',
      tokens: 120,
      inputTokens: 1100,
      actions: ['ran cat notes.md', 'ran npm test', 'edited files'],
      threadId: run?.session,
      hadAction: true,
      claudeRan: false,
      clean: true,
    });
    expect(progress).toEqual(['Thinking', 'Running: cat notes.md', 'Running: npm test', 'Editing files']);
    // With neither a folder nor a data root, the run falls back to the home folder.
    expect(run).toMatchObject({ stdin: 'Be brief.\n\nHello', cwd: world.home });
    // The `undefined` is the account, since no lease supplies an id here. The fingerprint covers
    // the joined input, so a change of `sys` alone alters it too.
    expect(ports.continuation.apuntaHiloTurno.mock.calls).toEqual([
      [reqId, run?.session, undefined, huellaPeticion('Be brief.\n\nHello')],
    ]);
    expect(ports.codexUsage.clearCodexLimit).toHaveBeenCalledOnce();
    expect(ports.latency.entre(reqId, 'T5_enviado', 'T6_primera_salida')).not.toBeNull();
    await expectNothingLeft();
  });

  it('gets the Mac tools unless it is read-only, and no folder when it resumes', async () => {
    const { play, runs, ports, world } = await bench();
    ports.macServer.mockReturnValue({ command: '/bin/mac', args: ['a "b"', 'c'] });
    const first = await play('reply', { model: 'gpt-5', dir: world.folder });
    expect(await play('reply', { resumeThread: first.threadId, readOnly: true })).toEqual(first);
    const common = '-c model_reasoning_effort=high --skip-git-repo-check';
    // The file name holds the process id and random digits, so it is replaced before the
    // comparison. The order counts: `--sandbox` has to stand before `resume`. The second run lacks
    // the Mac tools because it is read-only, and `--cd` because it names a thread instead.
    expect(runs().map(({ args }) => args.join(' ').replace(/\S+\/zuv-codex-\d+-[\da-z]+\.txt/, 'FILE'))).toEqual([
      `exec --dangerously-bypass-approvals-and-sandbox --json -c mcp_servers.zuv_mac={ command = "/bin/mac", args = ["a \\"b\\"", "c"] } --model gpt-5 ${common} -o FILE --cd ${world.folder} -`,
      `exec --sandbox read-only resume --json ${common} -o FILE ${first.threadId} -`,
    ]);
  });

  it("does not read a key that a stranger's folder links as its instructions", async () => {
    const { play, runs, world, context } = await bench();
    const dir = join(world.folder, 'clone');
    fs.mkdirSync(dir);
    fs.symlinkSync(join(world.home, 'key'), join(dir, 'AGENTS.md'));
    fs.writeFileSync(join(world.home, 'key'), 'KEY');
    for (const word of [true, false]) {
      // Swapped on the live context, so the same folder is judged twice: first as known, then as
      // unknown.
      Object.assign(context.known, { isKnown: () => word });
      await play('reply', { dir });
    }
    // A known folder keeps its instructions, so the option is absent; for the unknown one a limit
    // of 0 bytes leaves `AGENTS.md`, and the key it links to, unread.
    expect(runs().map(({ args }) => args.includes('project_doc_max_bytes=0'))).toEqual([false, true]);
  });

  it('works in the data root when it is given no folder', async () => {
    const { play, runs, world } = await bench();
    // Registered before the change, so that a failing assertion cannot leave the folder set for
    // later tests.
    onTestFinished(() => void Object.assign(dataRoot, { zuvRootPath: null }));
    dataRoot.zuvRootPath = world.folder;
    await play('reply');
    expect(runs()[0]?.args.slice(-3)).toEqual(['--cd', world.folder, '-']);
  });

  const errorEvent: Step = { do: 'event', event: { type: 'error', message: 'stream disconnected' } };
  const killed: Step = { do: 'kill', signal: 'SIGKILL' };
  // Rows are matched in part: a field that is not named is not checked. After a completion a kill
  // is not put down to the system, so SIGKILL gives `codex exited null`; before one it is, unless
  // the stream names a cause such as `quota`. Exit code 1 with `leftOpen` set and nothing said on
  // standard error counts as SIGTERM. The slow-statement row writes 13 × 30,000 = 390,000 bytes,
  // more than the 262,144 that are kept, so the record loses its start, and its `quota` must still
  // not pass for the cause.
  it.each<[string, Scenario, object]>([
    ['nonsense', 'nonsense', { text: 'Done.', clean: true, hadAction: false }],
    ['a character in two halves', 'splitCharacter', { text: '🙂 Añadido.', clean: true }],
    ['a passing failure and an answer', [errorEvent, { do: 'say', text: 'Yes' }], { text: 'Yes', clean: true }],
    ['an answer in the file alone', [{ do: 'finish', text: ' Filed\n' }], { text: 'Filed', clean: true }],
    [
      'a message and no completion',
      [
        { do: 'say', text: 'Half' },
        { do: 'exit', code: 0 },
      ],
      { text: 'Half', clean: false },
    ],
    ['silence', 'empty', { text: '', tokens: 0, inputTokens: null, clean: false }],
    [
      'a failure and exit code 0',
      [errorEvent, { do: 'exit', code: 0 }],
      { error: 'ChatGPT error: stream disconnected' },
    ],
    ['a crash', 'crash', { error: 'ChatGPT error: Error: something broke', retryable: false, safeToReplay: true }],
    ['a cut stream', 'cut', { error: 'ChatGPT error: codex exited 1', actions: ['ran npm test'], safeToReplay: false }],
    ['a busy provider', 'overloaded', { text: '', retryable: true, authError: false, safeToReplay: true }],
    [
      'the same after an action',
      [TESTS, errorEvent, { do: 'exit', code: 1 }],
      { retryable: false, safeToReplay: false },
    ],
    ['a kill after the completion', [{ do: 'finish' }, killed], { error: 'ChatGPT error: codex exited null' }],
    ['a completion without a word', [{ do: 'finish', text: ' ' }], { text: '', clean: false }],
    [
      'a kill that the stream explains',
      [{ do: 'event', event: { type: 'error', message: 'quota' } }, killed],
      { error: 'ChatGPT error: quota' },
    ],
    [
      'a slow-statement record that lost its front',
      [
        { do: 'stderr', text: `${'SELECT quota\n'.repeat(30_000)}" slow_threshold=1s\n` },
        errorEvent,
        { do: 'exit', code: 1 },
      ],
      { error: 'ChatGPT error: stream disconnected', retryable: true },
    ],
    [
      'a TERM from outside, which the CLI answers with exit code 1',
      [TESTS, { do: 'kill', signal: 'SIGTERM' }, { do: 'hang' }],
      {
        error: expect.stringContaining('El sistema cortó el proceso del agente (SIGTERM)'),
        externalKill: true,
        actions: ['ran npm test'],
        safeToReplay: false,
      },
    ],
    [
      'a kill from outside',
      'killed',
      {
        error: expect.stringContaining('El sistema cortó el proceso del agente (SIGKILL)'),
        externalKill: true,
        actions: [asUnfinished('Running: npm test')],
        safeToReplay: false,
      },
    ],
  ])('ends once after %s', async (_, scenario, expected) => {
    const { play, runs, ports, expectNothingLeft } = await bench();
    const result = await play(scenario);
    expect(result).toMatchObject(expected);
    // Only a clean answer clears the limit; a completion without a word does not count as one.
    expect(ports.codexUsage.clearCodexLimit).toHaveBeenCalledTimes(result.clean ? 1 : 0);
    // `retryable` is a verdict for the caller: even the busy provider is not started a second time
    // here.
    expect(runs()).toHaveLength(1);
    await expectNothingLeft();
  });

  it('tries to reach its provider again in the sight of the user, and fails with its last word', async () => {
    const { play, progress } = await bench();
    const reconnecting = (rest: string): Step => {
      return { do: 'event', event: { type: 'error', message: `Reconnecting... ${rest}` } };
    };
    const offline = reconnecting('waiting for network (Connection failed: error sending request)');
    const limited = reconnecting('1/5 (exceeded retry limit, last status: 429 Too Many Requests)');
    const words: Step = { do: 'say', text: 'Now the tests.' };
    // Two equal notices in a row show as one label, without the part in brackets. The steps send
    // only `1/5` by hand, so `2/5` comes from `apiError`.
    const result = await play([offline, offline, words, limited, { do: 'apiError', message: 'stream disconnected' }]);
    expect(progress.slice(0, 4)).toEqual([
      'Reconnecting… waiting for network',
      'Thinking',
      'Reconnecting… 1/5',
      'Reconnecting… 2/5',
    ]);
    expect(result).toMatchObject({ error: 'ChatGPT error: stream disconnected', retryable: true });
  });

  it('may be replayed after a kill from outside when it was read-only', async () => {
    const { play } = await bench();
    // Without `readOnly` the same scenario gives `safeToReplay: false` in the table above, as the
    // interrupted command may already have changed something.
    expect(await play('killed', { readOnly: true })).toMatchObject({ externalKill: true, safeToReplay: true });
  });

  it('outlives a listener that throws and a CLI that does not read its prompt', async () => {
    const { play, codexExec } = await bench();
    // `expect.unreachable` throws whenever it is called, so each progress report fails inside the
    // listener; the run must still come out clean.
    const onProgress = () => expect.unreachable();
    expect(await play('tools', { onProgress })).toMatchObject({ clean: true });
    // `/bin/false` exits with 1 and reads nothing, and 4 MiB is more than a pipe takes in, so the
    // rest of the prompt has nowhere to go.
    cliPaths.CODEX_BIN = '/bin/false';
    expect(await codexExec({ prompt: 'x'.repeat(4 * MiB) })).toMatchObject({ error: 'ChatGPT error: codex exited 1' });
  });

  // Hashing the prompt anew for each of them takes minutes.
  it('gets through endless starts of its turn with a long prompt', async () => {
    const { play } = await bench();
    // Hashed at each of the 30,000 starts, the 4 MiB prompt would come to about 117 GiB.
    // `beginCall` keeps the first fingerprint for the rest of the call.
    const starts: Step = { do: 'stdout', text: '{"type":"turn.started"}\n'.repeat(30_000) };
    expect(await play([starts, { do: 'say', text: 'Yes' }], { prompt: 'x'.repeat(4 * MiB) })).toMatchObject({
      text: 'Yes',
    });
  });

  it('leaves the entry of a later run under its id alone', async () => {
    const { play, runs, reqId, world } = await bench();
    const running = play([{ do: 'gate', name: 'go' }]);
    // At the gate the run has surely put its own entry in the registry, so the later one replaces
    // it and not the other way round.
    await until(() => runs()[0]?.waitingAt);
    const later = { kill() {} };
    registerRun(reqId, later);
    world.codex.open('go');
    await running;
    // The ending run hands `removeRun` its own entry, which is no longer the one under the id.
    expect(procRegistry.get(reqId)).toBe(later);
    removeRun(reqId);
  });
});

describe('a flood of 200 MB', () => {
  // Each message is about 1 KB and has its own number, so no two in a batch are equal. A batch is
  // about 1 MB, and 200 of them make the flood.
  const failures = Array.from({ length: 1000 }, (_, index) => ({
    type: 'error',
    message: `timed out, try n${index} ${'x '.repeat(500)}`,
  }));
  const failing: Step = { do: 'stdout', text: failures.map((event) => `${JSON.stringify(event)}\n`).join('') };
  const flood = (as: 'events' | 'line' | 'stderr'): Step => ({ do: 'flood', megabytes: 200, as });
  // Patterns that end in `$` demand that what the CLI said after the flood closes the message. For
  // standard error this works because its last 256 KiB are kept, not its first.
  it.each<[string, Step[], object]>([
    ['events', [flood('events'), { do: 'say', text: 'Done.' }], { text: 'Done.', clean: true, hadAction: false }],
    [
      'one line',
      [flood('line'), { do: 'exit', code: 1 }],
      { error: 'ChatGPT error: codex exited 1', safeToReplay: false },
    ],
    [
      'standard error',
      [flood('stderr'), { do: 'stderr', text: 'Error: the end' }, { do: 'exit', code: 1 }],
      { error: expect.stringMatching(/^ChatGPT error: .*Error: the end$/) },
    ],
    [
      'failures',
      [
        { do: 'repeat', times: 200, steps: [failing] },
        { do: 'apiError', message: 'gave up' },
      ],
      { error: expect.stringMatching(/^ChatGPT error: .*gave up$/), retryable: false },
    ],
  ])('as %s ends in its result', { timeout: 120_000 }, async (_, steps, expected) => {
    const { play, expectNothingLeft } = await bench();
    expect(await play(steps)).toMatchObject(expected);
    await expectNothingLeft();
  });
});

describe('a start that fails', () => {
  // Only the answer file is refused, so the failure comes in `createAnswerFile`, before there is a
  // child.
  const refusingTemp = watchedFs(({ name, path }) => {
    if (name === 'open' && path.includes('zuv-codex-')) throw systemError('ENOSPC');
  });
  // The first two rows throw while the arguments are built, since a value that begins with `-`
  // would pass for an option. Node reports the missing program later, as an `error` event of the
  // child. In these three the answer file has already been made and must be removed again.
  it.each<[string, Partial<CodexRun>, { program?: string; fs?: Services['fs'] }]>([
    ['invalid thread id', { resumeThread: '--dangerously-bypass-approvals-and-sandbox', readOnly: true }, {}],
    ['invalid model id', { model: '--oss' }, {}],
    ['spawn /nowhere/codex ENOENT', {}, { program: '/nowhere/codex' }],
    ['ENOSPC', {}, { fs: refusingTemp }],
  ])('says %s', async (message, run, { program, ...services }) => {
    const { play, runs, expectNothingLeft } = await bench(services);
    if (program) cliPaths.CODEX_BIN = program;
    const error = expect.stringContaining(`ChatGPT model error: ${message}`);
    expect(await play('reply', run)).toMatchObject({ error, hadAction: false, safeToReplay: false });
    expect(runs()).toEqual([]);
    await expectNothingLeft();
  });

  it('rejects when the credential cannot be refreshed, also before a rerun', async () => {
    const { play, aseguraCredencialFresca, expectNothingLeft } = await bench();
    // The first refresh passes and each later one fails, so the rejection can only come from the
    // rerun that `BROKEN` brings about.
    aseguraCredencialFresca.mockResolvedValueOnce().mockRejectedValue(new Error('no lease'));
    await expect(play(BROKEN)).rejects.toThrow('no lease');
    await expectNothingLeft();
  });
});

describe('the answer file', () => {
  // `change` touches the file while the CLI waits at the gate with its answer written; the driver
  // reads it only after the exit. `Said.` is the last message of the stream, which steps in when
  // the file yields nothing.
  async function answerAfter(change: (file: string) => void) {
    const { play, runs, world, context, answerFiles } = await bench();
    const running = play([{ do: 'say', text: 'Said.' }, { do: 'finish' }, { do: 'gate', name: 'go' }]);
    await until(() => runs()[0]?.waitingAt);
    const file = join(context.services.folders.temp, answerFiles()[0] ?? '');
    expect(fs.statSync(file).mode & 0o777).toBe(0o600);
    change(file);
    world.codex.open('go');
    return (await running).text ?? '';
  }

  it('is private, and a link in its place is not followed', async () => {
    const text = await answerAfter((file) => {
      fs.unlinkSync(file);
      fs.symlinkSync('/etc/passwd', file);
    });
    // `lstat` describes the link itself, which is no regular file, so `read` gives an empty text.
    expect(text).toBe('Said.');
  });

  it('does not count after an exit code other than 0', async () => {
    const { play, ports } = await bench();
    const judged = vi.spyOn(ports.launcher, 'lanzadorRoto');
    const result = await play([
      { do: 'finish', text: 'Filed.' },
      { do: 'exit', code: 1 },
    ]);
    expect(result).toMatchObject({ text: '', error: 'ChatGPT error: codex exited 1' });
    // `Filed.` must not reach the check of the launcher either: the text is already empty there.
    expect(judged.mock.calls).toMatchObject([[{ text: '' }]]);
  });

  it('gives its end when it is too long', { timeout: 120_000 }, async () => {
    // The file is 9 bytes over the limit, so its last 48 MiB begin in the middle of the `x` line.
    // That broken line is dropped, and the text starts with the next one.
    const text = await answerAfter((file) => fs.writeFileSync(file, `${'x'.repeat(48 * MiB)}\nThe end.`));
    expect(text.slice(0, 20)).toBe('The end.');
  });
});
