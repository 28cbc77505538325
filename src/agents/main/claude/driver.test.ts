import { existsSync, readdirSync, readFileSync, realpathSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { testContext } from '../../../../test/context.ts';
import { isRunning } from '../../../../test/processes.ts';
import type { Scenario, Step } from '../../../../test/standins/index.ts';
import { createWording } from '../../../accounts/failures/wording.ts';
import { cliPaths, loadCliPaths } from '../../../accounts/main/cli-paths.ts';
import {
  createTurnScope,
  guardaCredencial,
  inTurnScope,
  subscriptionsFolder,
} from '../../../accounts/main/turn-scope.ts';
import type { Provider, ProviderCredential } from '../../../accounts/records.ts';
import type { Cancel, Clock } from '../../../base/clock.ts';
import { MINUTE } from '../../../base/durations.ts';
import { randomHex } from '../../../base/ids.ts';
import type { RunFailure, RunProgress } from '../../records.ts';
import { raiseBarrier } from '../barriers.ts';
import type { ClaudeResumeEntry } from '../continuation/index.ts';
import { NOTA_REANUDA } from '../continuation/notes.ts';
import { createProcesses } from '../processes/index.ts';
import { killRunsOf, markStopped, procRegistry, registerRun, removeRun } from '../running-turns.ts';
import { createSlots } from '../slots/index.ts';
import type { RenewerOptions } from './compat-houses.ts';
import { type ClaudePorts, type ClaudeRun, createClaudeDriver } from './index.ts';

const MODEL = 'claude-opus-5-5';
const KIMI = { provider: 'kimi', id: 'k3', name: 'Kimi K3', maker: 'Moonshot AI', effort: true } as const;
const PATIENT = { timeout: 20_000 };

const say = (text: string): Step => ({ do: 'say', text });
const event = (fields: Record<string, unknown>): Step => ({ do: 'event', event: fields });
const consult = (line: string): Step => ({ do: 'shell', command: `printf '${line}' >> "$ZUV_CONSULTAS_FILE"` });
const hang: Step = { do: 'hang' };
const testRun: Step = { do: 'run', command: 'npm test' };
/** Its call tells a test that everything before it has been read. */
const lastCall: Step = { do: 'tool', name: 'Last' };

const credential = (provider: Provider, account_id: string, key: string) =>
  ({
    provider,
    account_id,
    access_token: key,
    cli_env: { CLAUDE_CODE_OAUTH_TOKEN: key },
  }) as never as ProviderCredential;

const cleanUps: Cancel[] = [];
afterEach(() => {
  for (const cleanUp of cleanUps.splice(0)) cleanUp();
});

/** The real processes and slots around the stand-in; the timers that are waiting show as their delays. */
async function start() {
  const clock = manualClock();
  const timers = new Set<{ ms: number }>();
  const listed =
    (kind: 'after' | 'every'): Clock['after'] =>
    (ms, run) => {
      const timer = { ms };
      timers.add(timer);
      const cancel = clock[kind](ms, () => {
        if (kind === 'after') timers.delete(timer);
        run();
      });
      return () => {
        timers.delete(timer);
        cancel();
      };
    };
  const context = testContext({ services: { clock: { ...clock, after: listed('after'), every: listed('every') } } });
  const { world } = context;
  const setPriority = vi.spyOn(context.services.machine, 'setPriority');
  await loadCliPaths(context);
  const processes = createProcesses(context, { entornoFinalCompat: (env) => env });
  cleanUps.push(processes.killAllRuns);
  const latency = { marca: vi.fn() };
  const slots = createSlots(context, {
    pressure: { presionMemoria: () => 1, onPressureDrop: () => () => {} },
    latency,
    aseguraCredencialFresca: async () => {},
    arranca() {},
  });
  const entries = new Map<string | undefined, ClaudeResumeEntry>();
  const renewers: RenewerOptions[] = [];
  const tic = vi.fn();
  const release = vi.fn();
  const ports = {
    processes,
    slots,
    latency,
    choice: { esperaEleccionClaude: async () => {} },
    continuation: { resumeEntry: (reqId) => entries.get(reqId), apuntaSesionTurno: vi.fn() },
    signIn: { codexEnv: () => ({ ...cliPaths.CLAUDE_ENV, CODEX_HOME: '/own-codex' }) },
    effort: { esfuerzoDe: (house) => (house === 'compat' ? 'low' : 'high') },
    usage: { noteRateLimit: vi.fn() },
    wording: createWording({ accountsPage: 'redezod.invalid/modelos', sessionReset: () => null, now: clock.now }),
    leases: { acquireSubscriptionProviderLock: async () => release, subscriptionsCredential: vi.fn() },
    compat: {
      casaCompat: (model) => (model === 'kimi:k3' ? KIMI : null),
      listoPuente: vi.fn(async () => {}),
      baseAnthropic: () => 'https://kimi.invalid',
      tokenCompat: ({ access_token }) => access_token,
      entornoCompat: ({ PATH, HOME }, house, base) => ({
        ...{ PATH, HOME },
        ANTHROPIC_BASE_URL: base,
        ZUV_CASA_COMPAT: house.provider,
      }),
      ajustesCompat: vi.fn((file: string) => file),
      renovadorCompat(options) {
        let closed = false;
        renewers.push(options);
        async function cierra() {
          closed = true;
          options.borra();
        }
        return { tic, cierra, cerrado: () => closed };
      },
      conCandado: async (adquiere, fn) => {
        const unlock = await adquiere();
        return fn().finally(unlock);
      },
    },
    museNombre: (model) => `Muse ${model}`,
    esperaActualizacion: vi.fn(async () => {}),
    turnSetting: vi.fn(({ langOv }: ClaudeRun) => ({ folder: world.folder, system: `System ${langOv}` })),
  } satisfies ClaudePorts;
  const driver = createClaudeDriver(context, ports);

  function run(scenario: Scenario, changes: Partial<ClaudeRun> = {}) {
    const reqId = changes.reqId ?? randomHex(6);
    const progress: RunProgress[] = [];
    const result = driver.claudePrompt({
      prompt: `Hello ${reqId} ${world.claude.marker(scenario)}`,
      model: MODEL,
      reqId,
      onProgress: (news) => progress.push(news),
      ...changes,
    });
    const failure = result.then(
      () => undefined as never,
      (thrown: RunFailure) => thrown,
    );
    const sees = (summary: string) => expect.poll(() => progress.some((news) => news.summary === summary), PATIENT);
    return { reqId, result, failure, progress, reachesLastCall: () => sees('Using Last').toBe(true) };
  }

  const delays = () => [...timers].map(({ ms }) => ms);
  const lastRun = () => world.claude.runs('turn').at(-1) as ReturnType<typeof world.claude.runs>[number];

  async function expectNothingLeft() {
    await expect.poll(() => processes.liveProcs.size, PATIENT).toBe(0);
    const consults = join(subscriptionsFolder(context.profile), 'consultas');
    await expect.poll(() => (existsSync(consults) ? readdirSync(consults) : []), PATIENT).toEqual([]);
    expect(slots.counts()).toEqual({ live: 0, reserved: 0, waiting: 0 });
    expect([...procRegistry.keys()]).toEqual([]);
    expect(delays()).toEqual([]);
  }

  return {
    ...{ context, world, clock, slots, ports, driver, entries, renewers, tic, release, setPriority },
    ...{ run, delays, lastRun, expectNothingLeft },
    hangs: () => expect.poll(() => lastRun()?.waitingAt, PATIENT).toBe('hang'),
    awaitsTimer: (ms: number) => expect.poll(delays, PATIENT).toContain(ms),
    scopeOf: (cred: ProviderCredential) => ({ ...createTurnScope(context.profile, cred.provider, 'turn'), cred }),
    /** A session that the stand-in can resume. */
    session: async () => ({ sid: (await run('reply').result).sesion as string, cuenta: 0, at: clock.now() }),
  };
}

describe('an answer', () => {
  it('comes at the close, with what the run did, and leaves nothing behind', async () => {
    const t = await start();
    const scope = t.scopeOf(credential('claude', '7', 'leased-token'));
    const steps: Step[] = [
      { do: 'read', path: 'notes.md' },
      testRun,
      testRun,
      { do: 'read', path: 'notes.md' },
      { do: 'tool', name: 'Skill', input: { name: ' pdf ' } },
      { do: 'read', path: '/home/a/.claude/skills/charts/SKILL.md' },
      { do: 'run', command: "echo codex; sshpass -p 'two words' ssh host" },
      { do: 'quota', session: 1, weekly: 1, resetsAt: 5000 },
      say('  All green.\n'),
    ];
    const { result, progress, reqId } = inTurnScope(scope, () => t.run(steps, { langOv: 'es' }));
    const later = ['Using a skill', 'Reading SKILL.md', 'Consulting ChatGPT'];
    const record = await result;
    const child = t.lastRun();
    expect(record).toEqual({
      ...{ text: 'All green.', tokens: 120, inputTokens: 100, ctxFinal: 1120, cuentaClaude: 7, codexRan: false },
      actions: ['Reading notes.md', 'Running: npm test', ...later],
      skills: ['pdf', 'charts'],
      sesion: child.session,
      cerrado: expect.any(Promise),
    });
    expect(await record.cerrado).toBe(true);
    expect(progress.map((news) => news.summary)).toEqual([
      ...['Reading notes.md', 'Running: npm test', 'Reading notes.md'],
      ...later,
    ]);
    expect(child).toMatchObject({
      cwd: realpathSync(t.world.folder),
      stdin: expect.stringContaining(`Hello ${reqId}`),
      env: { CLAUDE_CODE_OAUTH_TOKEN: 'leased-token', CODEX_HOME: '/own-codex' },
    });
    expect(child.args.slice(-2)).toEqual(['--append-system-prompt', 'System es']);
    expect(t.ports.continuation.apuntaSesionTurno.mock.calls).toEqual([[reqId, child.session]]);
    expect(t.ports.usage.noteRateLimit).toHaveBeenCalledWith(expect.objectContaining({ resetsAt: 5 }));
    expect(t.ports.latency.marca.mock.calls.filter(([, phase]) => phase === 'T6_primera_salida')).toHaveLength(1);
    await t.expectNothingLeft();
  });

  it('does not wait for a CLI that stays: the slot is free, and TERM and KILL follow', async () => {
    const t = await start();
    const late: Step[] = [{ do: 'gate', name: 'late' }, lastCall, consult('gpt\\t\\n'), hang];
    const { result, progress } = t.run([{ do: 'ignoreTerm' }, say('Done.'), { do: 'finish' }, ...late]);
    await t.awaitsTimer(150);
    await t.clock.advance(150);
    const record = await result;
    expect(t.slots.liveCount()).toBe(0);
    t.world.claude.open('late');
    await t.hangs();
    await t.clock.advance(3000);
    await expect.poll(() => t.lastRun().ignoredTerms, PATIENT).toBe(1);
    await t.clock.advance(7000);
    expect(await record.cerrado).toBe(false);
    expect(record).toMatchObject({ text: 'Done.', actions: [] });
    expect(progress).toEqual([]);
    await t.expectNothingLeft();
  });

  const wrongTypes = [
    event({ type: 'assistant', session_id: 7, message: null }),
    event({ type: 'assistant', message: { content: 'text', usage: 3 } }),
    event({ type: 'assistant', message: { content: [{ type: 'tool_use', name: {}, input: null }], usage: [] } }),
    { do: 'tool', name: 'Task', input: { command: { toString: 1 }, file_path: 3, name: [], model: 4 } },
    event({ type: 'rate_limit_event', rate_limit_info: 'soon' }),
    event({ type: 'result', result: { toString: 1 }, usage: { input_tokens: 'many', output_tokens: null } }),
    { do: 'exit', code: 0 },
  ] satisfies Step[];

  it.each<[string, Scenario, object]>([
    ['nonsense', 'nonsense', { text: 'Done.' }],
    ['half a character', 'splitCharacter', { text: '🙂 Añadido.' }],
    ['fields of the wrong type', wrongTypes, { text: '', tokens: 0, inputTokens: null }],
    ['no result', 'empty', { text: '', tokens: 0, inputTokens: null }],
    [
      'a result without its line feed',
      [
        { do: 'stdout', text: '{"type":"result","result":"Last."}' },
        { do: 'exit', code: 3 },
      ],
      { text: 'Last.' },
    ],
    ['200 MB of events', 'flood', { text: 'Done.' }],
    ['200 MB in one line', [{ do: 'flood', megabytes: 200, as: 'line' }, say('Done.')], { text: 'Done.' }],
    ['200 MB of log', [{ do: 'flood', megabytes: 200, as: 'stderr' }, say('Done.')], { text: 'Done.' }],
    ['a real call of codex', [{ do: 'run', command: 'cd a && codex exec -' }], { codexRan: true }],
  ])('survives %s', { timeout: 60_000 }, async (_name, scenario, expected) => {
    const t = await start();
    const onProgress = () => {
      throw new Error('The window is gone.');
    };
    expect(await t.run(scenario, { onProgress }).result).toMatchObject(expected);
    await t.expectNothingLeft();
  });

  it('may be tens of megabytes; one that is too long is a failure, not an empty success', async () => {
    const t = await start();
    const answerOf = (megabytes: number): Step[] => [
      { do: 'stdout', text: '{"type":"result","result":"' },
      { do: 'repeat', times: megabytes * 10, steps: [{ do: 'stdout', text: 'x'.repeat(100_000) }] },
      { do: 'stdout', text: '"}\n' },
      { do: 'exit', code: 0 },
    ];
    expect((await t.run(answerOf(30)).result).text?.length).toBe(30e6);
    expect((await t.run(answerOf(70)).failure).message).toMatch(/too large/);
    await t.expectNothingLeft();
  }, 60_000);

  it('lists the models of sub-agents and of consults, also of the last moment', async () => {
    const t = await start();
    const { result, progress, reachesLastCall } = t.run(
      [
        { do: 'tool', name: 'Task', input: { model: 'claude-opus-5-5' } },
        consult('opus\\t\\ngpt\\tgpt-5.5\\nmeta\\tw'),
        lastCall,
        { do: 'gate', name: 'on' },
        consult('onder\\n'),
      ],
      { shownName: 'Sonnet 4.5' },
    );
    await reachesLastCall();
    await t.clock.advance(2000);
    t.world.claude.open('on');
    await result;
    expect(progress.flatMap((news) => news.models?.join() ?? [])).toEqual([
      'Sonnet 4.5,Opus 5.5',
      'Sonnet 4.5,Opus 5.5,GPT-5.5',
      'Sonnet 4.5,Opus 5.5,GPT-5.5,Muse wonder',
    ]);
    await t.expectNothingLeft();
  });

  it('lowers the priority only beside another CLI, and leaves a later run of the same id registered', async () => {
    const t = await start();
    const first = t.run([lastCall, { do: 'gate', name: 'end' }]);
    await first.reachesLastCall();
    await t.run('reply').result;
    expect(t.setPriority.mock.calls).toEqual([[t.lastRun().pid, 5]]);
    const later = { kill() {} };
    registerRun(first.reqId, later);
    t.world.claude.open('end');
    await first.result;
    expect(procRegistry.get(first.reqId)).toBe(later);
    removeRun(first.reqId);
  });
});

describe('a failure', () => {
  const acted = { actions: ['Running: npm test'], hadAction: true, safeToReplay: false };
  const harmless = { actions: [], hadAction: false, safeToReplay: true };
  const killed: Step = { do: 'kill', signal: 'SIGKILL' };
  const cutOff = /^El sistema cortó el proceso del agente \(SIGKILL\)/;

  it.each<[string, Scenario, RegExp, object, Partial<ClaudeRun>?]>([
    ['a limit', 'limitAfterAction', /^You've hit your token limit/, { ...acted, providerStatus: 429 }],
    ['a lost session', 'lostSession', /^No hay sesión con Claude/, { ...harmless, providerStatus: 401 }],
    [
      'a limit notice as the answer',
      'limitAsAnswer',
      /^5-hour limit reached/,
      { providerDiagnostic: '5-hour limit reached ∙ resets 3pm', providerStatus: 0 },
    ],
    ['a crash', 'crash', /^Error: something broke$/, harmless],
    ['a cut stream', 'cut', /^Claude exited with code 1 without returning a diagnostic\. The unf/, acted],
    ['a kill', 'killed', cutOff, { ...acted, externalKill: true }],
    ['a kill before any action', [killed], cutOff, { hadAction: false, safeToReplay: false }],
    ['a kill of a read-only pass', [killed], cutOff, harmless, { noTools: 'read' }],
    ['a signal with a reason', [{ do: 'stderr', text: 'fatal error\n' }, killed], /^fatal error$/, harmless],
    [
      'a crash after 200 MB of log',
      [
        { do: 'flood', megabytes: 200, as: 'stderr' },
        { do: 'stderr', text: 'Error: at last' },
        { do: 'exit', code: 1 },
      ],
      /^.{1,500}Error: at last$/s,
      harmless,
    ],
  ])('is raised for %s', { timeout: 60_000 }, async (_name, scenario, message, fields, changes) => {
    const t = await start();
    const failure = await t.run(scenario, changes).failure;
    expect(failure.message).toMatch(message);
    expect({ ...failure }).toMatchObject({
      ...{ claudeSesion: t.lastRun().session, claudeSkills: [], claudeCodexRan: false, claudeImplicados: ['Claude'] },
      ...fields,
    });
    await t.expectNothingLeft();
  });

  it.each<Step>([
    { do: 'failToStart', text: 'Error: leased-token is bad' },
    { do: 'apiError', message: 'leased-token is bad' },
  ])('never repeats the credential: $do', async (step) => {
    const t = await start();
    const failure = await inTurnScope(
      t.scopeOf(credential('claude', '7', 'leased-token')),
      () => t.run([step]).failure,
    );
    expect(failure.message).toContain('[redacted] is bad');
    expect(JSON.stringify({ ...failure })).not.toContain('leased-token');
  });

  it('to start gives the slot back', async () => {
    const t = await start();
    t.ports.turnSetting.mockReturnValueOnce({ folder: t.world.folder, system: 'A \0 cannot be passed.' });
    expect(await t.run('reply').failure).toMatchObject({ code: 'ERR_INVALID_ARG_VALUE' });
    rmSync(t.world.claude.path);
    expect(await t.run('reply').failure).toMatchObject({ code: 'ENOENT', safeToReplay: true });
    await t.expectNothingLeft();
  });

  it('is raised for a dead CLI whose pipes stay open, and never for a quiet live one', async () => {
    const t = await start();
    const { failure, reqId, reachesLastCall } = t.run([
      ...[{ do: 'grandchild' }, lastCall, { do: 'gate', name: 'die' }, { do: 'exit', code: 0 }],
    ] as Step[]);
    await reachesLastCall();
    await t.clock.advance(125 * MINUTE);
    expect(procRegistry.has(reqId)).toBe(true);
    t.world.claude.open('die');
    await expect.poll(t.slots.liveCount, PATIENT).toBe(0);
    await t.clock.advance(21 * MINUTE);
    expect((await failure).message).toBe('Telvano se ha quedado parado (un rato sin actividad) — inténtalo otra vez.');
    await expect.poll(() => t.lastRun().grandchildren.some(isRunning), PATIENT).toBe(false);
    await t.expectNothingLeft();
  });
});

describe('a stop', () => {
  it('answers at once, also when the CLI ignores TERM', async () => {
    const t = await start();
    const stubborn: Step[] = [{ do: 'ignoreTerm' }, { do: 'grandchild', ignoreTerm: true }];
    const { result, reqId, reachesLastCall } = t.run([...stubborn, testRun, lastCall, hang]);
    await reachesLastCall();
    killRunsOf(reqId);
    const actions = ['Running: npm test', 'Using Last'];
    expect(await result).toEqual({ text: '', tokens: 0, aborted: true, actions, codexRan: false });
    await t.clock.advance(2000);
    await expect.poll(() => t.lastRun().grandchildren.some(isRunning), PATIENT).toBe(false);
    await t.expectNothingLeft();
  });

  it('from inside a progress report silences the rest of that chunk', async () => {
    const t = await start();
    const call = (name: string) => ({ type: 'tool_use', name });
    const line = `${JSON.stringify({ type: 'assistant', message: { content: [call('One'), call('Two')] } })}\n`;
    const onProgress = vi.fn(() => killRunsOf('inside'));
    const { result } = t.run([{ do: 'stdout', text: line + line }, hang], { reqId: 'inside', onProgress });
    expect(await result).toMatchObject({ aborted: true, actions: ['Using One'] });
    expect(onProgress).toHaveBeenCalledTimes(1);
  });

  it('ends the wait for an update without a launch', async () => {
    const t = await start();
    t.ports.esperaActualizacion.mockReturnValue(new Promise(() => {}));
    const { result, reqId } = t.run('reply');
    markStopped(manualClock(), reqId);
    const nothing = { text: '', tokens: 0, inputTokens: 0, actions: [], skills: [], codexRan: false };
    expect(await result).toEqual({ ...nothing, aborted: true });
    expect(t.world.claude.runs()).toEqual([]);
    await t.expectNothingLeft();
  });
});

describe('a resumed session', () => {
  const filler = event({ type: 'result', result: 'No response requested.' });

  it('is decided by its last result', async () => {
    const t = await start();
    const cruce = await t.session();
    const refusal = event({ type: 'result', is_error: true, result: 'Interrupted.' });
    const { result, reachesLastCall } = t.run([refusal, lastCall, { do: 'gate', name: 'on' }, say('Real.')], { cruce });
    await reachesLastCall();
    await t.clock.advance(1000);
    t.world.claude.open('on');
    expect(await result).toMatchObject({ text: 'Real.', sesion: cruce.sid });
    expect(t.lastRun().args.slice(-2)).toEqual(['--resume', cruce.sid]);
  });

  it('does not pass off its filler as the answer of work that was cut', async () => {
    const t = await start();
    const { failure } = t.run([filler, testRun, { do: 'kill', signal: 'SIGKILL' }], { cruce: await t.session() });
    expect(await failure).toMatchObject({ externalKill: true, safeToReplay: false });
  });

  it('keeps its answer when a process left behind holds the pipes', async () => {
    const t = await start();
    const { result } = t.run([{ do: 'grandchild' }, say('Served.')], { cruce: await t.session() });
    await t.awaitsTimer(150);
    await t.clock.advance(150);
    expect(await result).toMatchObject({ text: 'Served.' });
    await t.expectNothingLeft();
    for (const pid of t.lastRun().grandchildren) process.kill(pid);
  });

  it.each([
    ['another account', { cuenta: 3 }],
    ['55 minutes', { at: manualClock().now() - 55 * MINUTE }],
  ])('is refused before the launch after %s', async (_name, change) => {
    const t = await start();
    const failure = await t.run('reply', { cruce: { sid: 'abc', cuenta: 0, at: t.clock.now(), ...change } }).failure;
    expect(failure.message).toBe('cruce anulado: otra cuenta o caducada');
    expect({ ...failure }).toEqual({ cruceAnulado: true, hadAction: false, actions: [], safeToReplay: true });
    expect(t.world.claude.runs()).toEqual([]);
    await t.expectNothingLeft();
  });

  it('after a cut gets only the note, starts from the work before, and is never safe to replay', async () => {
    const t = await start();
    const { sid } = await t.session();
    t.entries.set('cut', { sid, acciones: [], skills: ['pdf'], codexRan: true, implicados: ['Claude', 'GPT'] });
    t.world.claude.script('crash');
    const { failure, progress } = t.run('reply', { reqId: 'cut', cruce: { sid: 'other', cuenta: 9, at: 0 } });
    expect(await failure).toMatchObject({
      ...{ hadAction: true, safeToReplay: false },
      ...{ claudeSesion: sid, claudeSkills: ['pdf'], claudeCodexRan: true, claudeImplicados: ['Claude', 'GPT'] },
    });
    expect(t.lastRun().stdin).toBe(NOTA_REANUDA);
    expect(progress).toEqual([{ tokens: 0, models: ['Claude', 'GPT'] }]);
  });
});

describe('a compatible house', () => {
  const kimi = { model: 'kimi:k3', cruce: { sid: 'never', cuenta: 9, at: 0 } };
  const lease = () => credential('kimi', '4', 'first-kimi-key');

  it('reads its key from a private file that lives as long as its own child', async () => {
    const t = await start();
    const scope = t.scopeOf(lease());
    const dies: Step[] = [lastCall, { do: 'gate', name: 'end' }, { do: 'apiError', message: 'Bad second-kimi-key' }];
    const first = inTurnScope(scope, () => t.run(dies, kimi));
    await first.reachesLastCall();
    const { args, env } = t.lastRun();
    const file = join(scope.dir, `compat.${process.pid}.1.token`);
    expect(args.slice(0, 7)).toEqual(['-p', '--model', 'k3', '--settings', file, '--setting-sources', 'user']);
    expect(JSON.stringify([args, env])).not.toMatch(/kimi-key|CODEX_HOME|--resume/);
    expect([statSync(scope.dir).mode & 0o777, statSync(file).mode & 0o777]).toEqual([0o700, 0o600]);

    await inTurnScope(scope, () => t.run('reply', kimi).result);
    expect(readdirSync(scope.dir)).toHaveLength(1);
    expect(readFileSync(file, 'utf8')).toBe('first-kimi-key');
    t.tic.mockClear().mockRejectedValue(new Error('No renewal.'));
    await t.clock.advance(2 * MINUTE);
    expect(t.tic).toHaveBeenCalledTimes(2);

    t.renewers[0]?.escribe('second-kimi-key');
    expect(readFileSync(file, 'utf8')).toBe('second-kimi-key');
    t.world.claude.open('end');
    expect((await first.failure).message).toBe('Bad [redacted]');
    expect(readdirSync(scope.dir)).toEqual([]);
    await t.expectNothingLeft();
  });

  it("renews only the turn's present account, in the turn's scope", async () => {
    const t = await start();
    const held = lease();
    const scope = t.scopeOf(held);
    const { reqId, reachesLastCall } = inTurnScope(scope, () => t.run([lastCall, hang], kimi));
    await reachesLastCall();
    const { pide } = t.renewers[0] as RenewerOptions;
    const leaseCall = t.ports.leases.subscriptionsCredential;
    function serviceGives(account: string) {
      const fresh = credential('kimi', account, 'fresh-kimi-key');
      leaseCall.mockImplementationOnce(async () => {
        guardaCredencial('kimi', fresh);
        return fresh;
      });
      return fresh;
    }

    expect(await pide('5')).toBeNull();
    const foreign = serviceGives('5');
    expect([await pide('4'), scope.cred]).toEqual([foreign, held]);
    const renewed = serviceGives('4');
    expect([await pide('4'), scope.cred]).toEqual([renewed, renewed]);
    killRunsOf(reqId);
    await expect.poll(() => readdirSync(scope.dir), PATIENT).toEqual([]);
    expect(await pide('4')).toBeNull();
    expect(leaseCall.mock.calls).toEqual(Array(2).fill(['kimi', true, '4']));
    expect(t.release).toHaveBeenCalledTimes(4);
  });

  it('launches nothing, and leaves no key, when the setup fails', async () => {
    const t = await start();
    const scope = t.scopeOf(lease());
    const messageIn = async (within: typeof scope) =>
      (await inTurnScope(within, () => t.run('reply', kimi).failure)).message;
    expect(await messageIn(t.scopeOf(credential('claude', '7', 'leased-token')))).toBe(
      'Kimi K3 funciona con las cuentas de Redezod: no hay credencial para este turno.',
    );
    t.ports.compat.listoPuente.mockRejectedValueOnce(new Error('no bridge'));
    expect(await messageIn(scope)).toBe('no bridge');
    t.ports.compat.ajustesCompat.mockImplementationOnce(() => {
      throw new Error('casa_compat_ruta_invalida');
    });
    expect(await messageIn(scope)).toBe('casa_compat_ruta_invalida');
    t.ports.compat.ajustesCompat.mockReturnValueOnce('\0');
    expect(await messageIn(scope)).toMatch(/null bytes/);
    expect(readdirSync(scope.dir)).toEqual([]);
    expect(t.world.claude.runs()).toEqual([]);
    await t.expectNothingLeft();
  });
});

describe('the one-shot call', () => {
  it('waits out an update, then asks without any tool', async () => {
    const t = await start();
    const barrier = raiseBarrier('claude');
    const answer = t.driver.runClaudeSubtask('How long?', MODEL);
    await t.clock.advance(0);
    expect(t.slots.liveCount()).toBe(0);
    barrier.release();
    expect(await answer).toEqual({ ok: true, text: 'Done.' });
    expect(t.lastRun()).toMatchObject({ cwd: realpathSync(t.world.home), stdin: 'How long?' });
    expect(t.lastRun().args.join(' ')).toBe(
      `-p --model ${MODEL} --effort high --dangerously-skip-permissions --tools  --disallowedTools mcp__mac`,
    );
    await t.expectNothingLeft();
  });

  it.each([
    [500, 1500],
    [60_000, 20_000],
    [undefined, 20_000],
  ])('with a limit of %s waits %s ms, and ends a CLI that ignores TERM', async (given, waited) => {
    const t = await start();
    t.world.claude.script('stubborn');
    const answer = t.driver.runClaudeSubtask('Well?', MODEL, given);
    await t.hangs();
    expect(t.slots.liveCount()).toBe(1);
    expect(t.delays()).toContain(waited);
    await t.clock.advance(waited + 2000);
    expect(await answer).toEqual({ ok: false, text: '' });
    await t.expectNothingLeft();
  });

  it('answers no for a refusal, a model of another house and a missing CLI', async () => {
    const t = await start();
    t.world.claude.script('limit');
    expect(await t.driver.runClaudeSubtask('Well?', MODEL)).toEqual({ ok: false });
    expect(await t.driver.runClaudeSubtask('Well?', 'gpt-5.5')).toEqual({ ok: false });
    expect(t.world.claude.runs()).toHaveLength(1);
    rmSync(t.world.claude.path);
    expect(await t.driver.runClaudeSubtask('Well?', MODEL)).toEqual({ ok: false });
    await t.expectNothingLeft();
  });
});
