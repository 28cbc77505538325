// The Claude driver with real processes and slots, a hand-driven clock, and fakes for all that accounts give it.
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import { createWording } from '../src/accounts/failures/wording.ts';
import { cliPaths, loadCliPaths } from '../src/accounts/main/cli-paths.ts';
import { createTurnScope, subscriptionsFolder } from '../src/accounts/main/turn-scope.ts';
import type { Provider, ProviderCredential } from '../src/accounts/records.ts';
import { createBackground } from '../src/agents/main/background/index.ts';
import type { RenewerOptions } from '../src/agents/main/claude/compat-houses.ts';
import { type ClaudePorts, type ClaudeRun, createClaudeDriver, type Version } from '../src/agents/main/claude/index.ts';
import type { ClaudeResumeEntry } from '../src/agents/main/continuation/index.ts';
import { createProcesses } from '../src/agents/main/processes/index.ts';
import { procRegistry } from '../src/agents/main/running-turns.ts';
import { createSlots } from '../src/agents/main/slots/index.ts';
import type { RunFailure, RunProgress } from '../src/agents/records.ts';
import type { Clock } from '../src/base/clock.ts';
import { randomHex } from '../src/base/ids.ts';
import { manualClock } from './clock.ts';
import { testContext } from './context.ts';
import type { Scenario, Step } from './standins/index.ts';

export const MODEL = 'claude-opus-5-5';
const KIMI = { provider: 'kimi', id: 'k3', name: 'Kimi K3', maker: 'Moonshot AI', effort: true } as const;

export const say = (text: string): Step => ({ do: 'say', text });
export const event = (fields: Record<string, unknown>): Step => ({ do: 'event', event: fields });
export const consult = (line: string): Step => ({ do: 'shell', command: `printf '${line}' >> "$ZUV_CONSULTAS_FILE"` });
export const hang: Step = { do: 'hang' };
export const testRun: Step = { do: 'run', command: 'npm test' };
/** Its call tells a test that everything before it has been read. */
export const lastCall: Step = { do: 'tool', name: 'Last' };

export const credential = (provider: Provider, account_id: string, key: string) =>
  ({
    provider,
    account_id,
    access_token: key,
    cli_env: { CLAUDE_CODE_OAUTH_TOKEN: key },
  }) as never as ProviderCredential;

/** The timers that are waiting show as their `delays`. */
export async function startClaudeDriver(
  options: Pick<NonNullable<Parameters<typeof testContext>[0]>, 'modes' | 'world'> = {},
) {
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
  const timing = { clock: { ...clock, after: listed('after'), every: listed('every') } };
  const context = testContext({ ...options, services: timing });
  const { world } = context;
  const setPriority = vi.spyOn(context.services.machine, 'setPriority');
  await loadCliPaths(context);
  const processes = createProcesses(context, { entornoFinalCompat: (env) => env });
  onTestFinished(processes.killAllRuns);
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
    choice: { esperaEleccionClaude: async () => {}, versionDeClaude: async (): Promise<Version> => [2, 1, 358] },
    continuation: { resumeEntry: (reqId) => entries.get(reqId), apuntaSesionTurno: vi.fn() },
    signIn: {
      claudePayer: async () => {},
      claudeRunEnv: () => ({ env: { ...cliPaths.CLAUDE_ENV, CODEX_HOME: '/own-codex' }, projectKey: '' }),
      followClaude: vi.fn<ClaudePorts['signIn']['followClaude']>(),
    },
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
    background: context.modes.ZUV_LOCAL ? createBackground(context, processes) : undefined,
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
    const sees = (summary: string) => expect.poll(() => progress.some((news) => news.summary === summary));
    return { reqId, result, failure, progress, reachesLastCall: () => sees('Using Last').toBe(true) };
  }

  const delays = () => [...timers].map(({ ms }) => ms);
  const lastRun = () => world.claude.runs('turn').at(-1) as ReturnType<typeof world.claude.runs>[number];

  async function expectNothingLeft() {
    await expect.poll(() => processes.liveProcs.size).toBe(0);
    const consults = join(subscriptionsFolder(context.profile), 'consultas');
    await expect.poll(() => (existsSync(consults) ? readdirSync(consults) : [])).toEqual([]);
    expect(slots.counts()).toEqual({ live: 0, reserved: 0, waiting: 0 });
    expect([...procRegistry.keys()]).toEqual([]);
    expect(delays()).toEqual([]);
  }

  return {
    ...{ context, world, clock, slots, ports, driver, entries, renewers, tic, release, setPriority },
    ...{ run, delays, lastRun, expectNothingLeft },
    hangs: () => expect.poll(() => lastRun()?.waitingAt).toBe('hang'),
    awaitsTimer: (ms: number) => expect.poll(delays).toContain(ms),
    scopeOf: (cred: ProviderCredential) => ({ ...createTurnScope(context.profile, cred.provider, 'turn'), cred }),
    /** A session that the stand-in can resume. */
    session: async () => ({ sid: (await run('reply').result).sesion as string, cuenta: 0, at: clock.now() }),
  };
}
