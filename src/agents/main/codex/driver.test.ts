import * as fs from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { isRunning } from '../../../../test/processes.ts';
import type { Scenario, Step } from '../../../../test/standins/index.ts';
import { CODEX_STUCK } from '../../../accounts/failures/codex-wording.ts';
import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';
import { cliPaths, loadCliPaths } from '../../../accounts/main/cli-paths.ts';
import { childEnvironments } from '../../../accounts/main/sign-in/child-env.ts';
import { createTurnScope, inTurnScope } from '../../../accounts/main/turn-scope.ts';
import { randomHex } from '../../../base/ids.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';
import { huellaPeticion } from '../continuation/fingerprints.ts';
import { createLatency } from '../latency.ts';
import { createProcesses } from '../processes/index.ts';
import { killRunsOf, markStopped, procRegistry, registerRun, removeRun } from '../running-turns.ts';
import { createSlots } from '../slots/index.ts';
import { type CodexDriverPorts, type CodexLauncher, type CodexRun, createCodexDriver } from './index.ts';

const OWN_TOKEN = 'own.claude.tok';
const LEASED_TOKEN = 'leased.tok.7';
const BROKEN: Step[] = [{ do: 'failToStart', text: 'Error: Missing optional dependency @openai/codex-linux-x64' }];
const STOPPED_IDLE = { text: '', tokens: 0, aborted: true, hadAction: false, actions: [], safeToReplay: true };
const TESTS: Step = { do: 'run', command: 'npm test' };

const until = (holds: () => unknown) => vi.waitUntil(holds, { timeout: 20_000, interval: 10 });
const forever = () => new Promise<never>(() => {});

async function bench(services: Partial<Services> = {}) {
  const context = testContext({ services });
  const { clock, world } = context;
  await loadCliPaths(context);
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const processes = createProcesses(context, { entornoFinalCompat: (env) => env });
  onTestFinished(processes.killAllRuns);
  const latency = createLatency(context);
  const aseguraCredencialFresca = vi.fn(async () => {});
  const pressure = { presionMemoria: () => 1 as const, onPressureDrop: () => () => {} };
  const slots = createSlots(context, { pressure, latency, aseguraCredencialFresca, arranca() {} });
  const ports = {
    processes,
    slots,
    latency,
    signIn: {
      codexRunEnv: childEnvironments(context.profile, () => OWN_TOKEN).codexRunEnv,
      codexAuthGen: vi.fn(() => 1),
      markCodexSignedOut: vi.fn(),
    },
    codexHome: { clampCodexEffort: vi.fn(() => 'high' as const) },
    codexUsage: { noteCodexLimit: vi.fn(), clearCodexLimit: vi.fn() },
    continuation: { apuntaHiloTurno: vi.fn() },
    esperaActualizacion: vi.fn(async () => {}),
    launcher: {
      lanzadorRoto: (outcome) => !outcome.threadId && outcome.stderrError.includes('Missing optional dependency'),
      asegura: vi.fn<CodexLauncher['asegura']>(async () => ({ ok: true })),
    },
    macServer: vi.fn<CodexDriverPorts['macServer']>(),
  } satisfies CodexDriverPorts;
  const { codexExec } = createCodexDriver(context, ports);
  const reqId = `r${randomHex(6)}`;
  const progress: unknown[] = [];
  const runs = () => world.codex.runs();
  const answerFiles = () => fs.readdirSync(context.services.folders.temp);

  function play(scenario: Scenario, run: Partial<CodexRun> = {}) {
    world.codex.script(scenario);
    return codexExec({ prompt: 'Hello', reqId, onProgress: ({ summary }) => progress.push(summary), ...run });
  }

  return {
    ...{ context, clock, world, ports, aseguraCredencialFresca, codexExec, reqId, progress, runs, answerFiles, play },
    playLeased(scenario: Scenario) {
      const scope = createTurnScope(context.profile, 'codex', reqId);
      const cli_env = { CODEX_ACCESS_TOKEN: LEASED_TOKEN };
      scope.cred = {
        provider: 'codex',
        access_token: LEASED_TOKEN,
        account_id: '7',
        email: '',
        cli_env,
        _zuvExpiresAt: 0,
      };
      return inTurnScope(scope, () => play(scenario));
    },
    stop() {
      markStopped(clock, reqId);
      killRunsOf(reqId);
    },
    /** Waits until that run has exited with its pipes open, and lets the silence pass. */
    async stall(run = 0) {
      await until(() => runs()[run]?.grandchildren.length && processes.liveProcs.size === 0);
      await clock.advance(waits.VIGILA_MUERTO + waits.VIGILA_TIC);
    },
    async expectNothingLeft() {
      await until(() => !runs().some((run) => [run.pid, ...run.grandchildren].some(isRunning)));
      await until(() => slots.liveCount() === 0);
      expect([slots.counts().reserved, [...procRegistry.keys()], answerFiles()]).toEqual([0, [], []]);
    },
  };
}

afterEach(() => void vi.restoreAllMocks());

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
    expect(run).toMatchObject({ stdin: 'Be brief.\n\nHello', cwd: world.home });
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
    const { threadId } = await play('reply', { model: 'gpt-5', dir: world.folder });
    expect(await play('reply', { resumeThread: threadId, readOnly: true })).toMatchObject({ threadId, clean: true });
    const common = '-c model_reasoning_effort=high --skip-git-repo-check';
    expect(runs().map(({ args }) => args.join(' ').replace(/\S+\/zuv-codex-\d+-[\da-z]+\.txt/, 'FILE'))).toEqual([
      `exec --json -c mcp_servers.zuv_mac={ command = "/bin/mac", args = ["a \\"b\\"", "c"] } --model gpt-5 ${common} --dangerously-bypass-approvals-and-sandbox -o FILE --cd ${world.folder} -`,
      `exec resume --json ${common} --sandbox read-only -o FILE ${threadId} -`,
    ]);
  });

  const errorEvent: Step = { do: 'event', event: { type: 'error', message: 'stream disconnected' } };
  const killed: Step = { do: 'kill', signal: 'SIGKILL' };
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
    ['silence', 'empty', { text: '(no response)', tokens: 0, inputTokens: null, clean: false }],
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
    [
      'a kill from outside',
      'killed',
      {
        error: expect.stringContaining('El sistema cortó el proceso del agente (SIGKILL)'),
        externalKill: true,
        actions: [ACCIONES_INCOMPLETAS],
        safeToReplay: false,
      },
    ],
  ])('ends once after %s', async (_, scenario, expected) => {
    const { play, runs, ports, expectNothingLeft } = await bench();
    const result = await play(scenario);
    expect(result).toMatchObject(expected);
    expect(ports.codexUsage.clearCodexLimit).toHaveBeenCalledTimes(result.clean ? 1 : 0);
    expect(runs()).toHaveLength(1);
    await expectNothingLeft();
  });

  it('may be replayed after a kill from outside when it was read-only', async () => {
    const { play } = await bench();
    expect(await play('killed', { readOnly: true })).toMatchObject({ externalKill: true, safeToReplay: true });
  });

  it('outlives a listener that throws and a CLI that does not read its prompt', async () => {
    const { play, codexExec } = await bench();
    const onProgress = () => expect.unreachable();
    expect(await play('tools', { onProgress })).toMatchObject({ clean: true });
    cliPaths.CODEX_BIN = '/bin/false';
    expect(await codexExec({ prompt: 'x'.repeat(4 * MiB) })).toMatchObject({ error: 'ChatGPT error: codex exited 1' });
  });

  it('leaves the entry of a later run under its id alone', async () => {
    const { play, runs, reqId, world } = await bench();
    const running = play([{ do: 'gate', name: 'go' }]);
    await until(() => runs()[0]?.waitingAt);
    const later = { kill() {} };
    registerRun(reqId, later);
    world.codex.open('go');
    await running;
    expect(procRegistry.get(reqId)).toBe(later);
    removeRun(reqId);
  });
});

describe('a flood of 200 MB', () => {
  const failures = Array.from({ length: 1000 }, (_, index) => ({
    type: 'error',
    message: `timed out, try n${index} ${'x '.repeat(500)}`,
  }));
  const failing: Step = { do: 'stdout', text: failures.map((event) => `${JSON.stringify(event)}\n`).join('') };
  const flood = (as: 'events' | 'line' | 'stderr'): Step => ({ do: 'flood', megabytes: 200, as });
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
  ])('as %s ends in its result', async (_, steps, expected) => {
    const { play, expectNothingLeft } = await bench();
    expect(await play(steps)).toMatchObject(expected);
    await expectNothingLeft();
  });
});

describe('a start that fails', () => {
  const refusingTemp = watchedFs(({ name, path }) => {
    if (name === 'open' && path.includes('zuv-codex-')) throw systemError('ENOSPC');
  });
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
    aseguraCredencialFresca.mockResolvedValueOnce().mockRejectedValue(new Error('no lease'));
    await expect(play(BROKEN)).rejects.toThrow('no lease');
    await expectNothingLeft();
  });
});

describe('the answer file', () => {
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
    expect(text).toBe('Said.');
  });

  it('gives its end when it is too long', async () => {
    const text = await answerAfter((file) => fs.writeFileSync(file, `${'x'.repeat(48 * MiB)}\nThe end.`));
    expect(text.slice(0, 20)).toBe('The end.');
  });
});

describe('a stop', () => {
  it('answers at once, hears nothing more, and ends a CLI that ignores TERM', async () => {
    const { play, runs, stop, clock, world, progress, expectNothingLeft } = await bench();
    const running = play([
      { do: 'ignoreTerm' },
      { do: 'grandchild', ignoreTerm: true },
      TESTS,
      { do: 'gate', name: 'stopped' },
      { do: 'edit', path: 'late.md' },
      { do: 'finish', text: 'Late.' },
      { do: 'hang' },
    ]);
    await until(() => runs()[0]?.waitingAt && progress.length);
    stop();
    const result = await running;
    world.codex.open('stopped');
    await until(() => runs()[0]?.waitingAt === 'hang' && runs()[0]?.ignoredTerms);
    await clock.advance(waits.killAfterTerm);
    await expectNothingLeft();
    expect(result).toEqual({ ...STOPPED_IDLE, hadAction: true, actions: ['ran npm test'], safeToReplay: false });
    expect(progress).toEqual(['Running: npm test']);
  });

  it.each<Step>([{ do: 'hang' }, { do: 'exit', code: 0 }])(
    'removes the answer file though the pipes stay open: %j',
    async (end) => {
      const { play, runs, stop, ports, answerFiles, expectNothingLeft } = await bench();
      const running = play([{ do: 'grandchild', ownGroup: true }, end]);
      await until(() => runs()[0]?.grandchildren.length && (runs()[0]?.waitingAt || !ports.processes.liveProcs.size));
      stop();
      expect(await running).toEqual(STOPPED_IDLE);
      await until(() => answerFiles().length === 0);
      for (const pid of runs()[0]?.grandchildren ?? []) process.kill(pid, 'SIGKILL');
      await expectNothingLeft();
    },
  );

  it('ends the wait for an update', async () => {
    const { play, runs, stop, ports } = await bench();
    ports.esperaActualizacion.mockImplementation(forever);
    const running = play('reply');
    stop();
    expect([await running, runs()]).toEqual([STOPPED_IDLE, []]);
  });

  it('ends the wait for a slot', async () => {
    const { codexExec, reqId, stop, ports, runs } = await bench();
    for (let count = 0; count < 3; count++) void codexExec({ prompt: 'standin:hang', reqId: `other${count}` });
    const running = codexExec({ prompt: 'Hello', reqId: `${reqId}_g` });
    await until(() => runs().length === 3 && ports.slots.counts().waiting === 1);
    stop();
    expect(await running).toEqual(STOPPED_IDLE);
    expect(ports.slots.counts()).toEqual({ live: 3, reserved: 0, waiting: 0 });
  });

  it.each(['its own', 'that of all runs'])('ends the wait for a repair: %s', async (kind) => {
    const { play, runs, stop, ports, expectNothingLeft } = await bench();
    ports.launcher.asegura.mockImplementation(forever);
    const running = play(BROKEN);
    await until(() => ports.launcher.asegura.mock.calls.length);
    if (kind === 'its own') stop();
    else ports.processes.killAllRuns();
    expect([await running, runs().length]).toEqual([STOPPED_IDLE, 1]);
    await expectNothingLeft();
  });
});

describe('a second start', () => {
  it('follows a repair and then a stall, and is the last', async () => {
    const { play, runs, world, ports, progress, stall, expectNothingLeft } = await bench();
    const running = play(BROKEN);
    world.codex.always('openPipes');
    await stall(1);
    await stall(2);
    expect(await running).toMatchObject({ error: CODEX_STUCK, externalKill: false, safeToReplay: false });
    expect([runs().length, progress]).toEqual([3, ['Continuing after a stall…']]);
    expect(ports.codexHome.clampCodexEffort).toHaveBeenCalledOnce();
    await expectNothingLeft();
  });

  it.each<[string, Step[], boolean]>([
    ['an action', [TESTS], false],
    ['a line too long to read', [{ do: 'flood', megabytes: 4, as: 'line' }], false],
    ['a resume', [], true],
  ])('never follows a stall after %s', async (_, steps, resumes) => {
    const { play, runs, stall, expectNothingLeft } = await bench();
    const { threadId } = await play('reply');
    const running = play(
      [...steps, { do: 'grandchild' }, { do: 'exit', code: 0 }],
      resumes ? { resumeThread: threadId } : {},
    );
    await stall(1);
    expect([(await running).error, runs().length]).toEqual([CODEX_STUCK, 2]);
    await expectNothingLeft();
  });

  it.each<[string, CodexLauncher['asegura'], number]>([
    ['volvió a fallar justo después de repararla. No se', async () => ({ ok: true }), 2],
    [
      'no lo ha arreglado (se vuelve a intentar sola a las 13:00). No se',
      async () => ({ ok: false, espera: Date.UTC(2026, 0, 1, 12) }),
      1,
    ],
    ['no lo ha arreglado. No se', () => Promise.reject(new Error('npm is gone')), 1],
  ])('gives way to the sentence "… %s …"', async (words, asegura, starts) => {
    const { play, runs, world, ports, expectNothingLeft } = await bench();
    ports.launcher.asegura.mockImplementation(asegura);
    world.codex.always(BROKEN);
    const error = expect.stringContaining(words);
    expect(await play(BROKEN)).toMatchObject({ error, hadAction: false, actions: [], safeToReplay: false });
    expect(runs()).toHaveLength(starts);
    await expectNothingLeft();
  });
});

describe('the account', () => {
  const logOf = (profile: string) => fs.readFileSync(join(profile, 'sesion-diag.log'), 'utf8');

  it('is signed out by a lost session, unless it signed in again meanwhile', async () => {
    const { play, ports, context } = await bench();
    ports.signIn.codexAuthGen.mockReturnValueOnce(0);
    await play('lostSession');
    expect(ports.signIn.markCodexSignedOut).not.toHaveBeenCalled();
    const error = expect.stringContaining('reconnect ChatGPT');
    expect(await play('lostSession')).toMatchObject({ error, authError: true, sesionFuerte: true, retryable: false });
    expect(ports.signIn.markCodexSignedOut).toHaveBeenCalledOnce();
    expect(() => logOf(context.profile)).toThrow('ENOENT');
  });

  it.each<[string, Scenario, boolean, boolean]>([
    ['eventos', 'lostSession', true, true],
    ['stderr', [{ do: 'failToStart', text: 'ERROR codex_core::auth: 401 Unauthorized' }], true, false],
    ['ninguno', [{ do: 'failToStart', text: 'ERROR rmcp::transport: 401 Unauthorized' }], false, false],
  ])(
    'of a lease is never signed out, and its log names the channel %s',
    async (canal, scenario, authError, sesionFuerte) => {
      const { playLeased, ports, context } = await bench();
      const error = expect.stringMatching(/^ChatGPT error: /);
      expect(await playLeased(scenario)).toMatchObject({ error, authError, sesionFuerte });
      expect(ports.signIn.markCodexSignedOut).not.toHaveBeenCalled();
      expect(JSON.parse(logOf(context.profile))).toMatchObject({ casa: 'codex', sesion: authError, canal });
    },
  );

  it('reaches the child, and neither the sentence nor the log', async () => {
    const { playLeased, runs, ports, context } = await bench();
    const { error } = await playLeased([
      { do: 'shell', command: 'echo "sent $CODEX_ACCESS_TOKEN and $CLAUDE_CODE_OAUTH_TOKEN" >&2' },
      { do: 'apiError', message: `refused ${LEASED_TOKEN} of ${OWN_TOKEN}` },
    ]);
    expect(runs()[0]?.env.CODEX_ACCESS_TOKEN).toBe(LEASED_TOKEN);
    expect(ports.continuation.apuntaHiloTurno.mock.calls[0]?.[2]).toBe('7');
    expect(error).toBe('ChatGPT error: sent [redacted] and | refused [redacted] of [redacted]');
    expect(logOf(context.profile)).not.toContain('.tok');
  });

  it('is marked by a limit', async () => {
    const { play, ports } = await bench();
    expect(await play('limit')).toMatchObject({ error: expect.stringContaining('usage limit'), retryable: false });
    expect(ports.codexUsage.noteCodexLimit.mock.calls).toEqual([[expect.stringContaining('try again at')]]);
  });
});
