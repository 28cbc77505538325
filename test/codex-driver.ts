// The Codex driver over real processes and slots, with the stand-in as its CLI and fakes for its other ports.
import * as fs from 'node:fs';
import { expect, onTestFinished, vi } from 'vitest';
import { loadCliPaths } from '../src/accounts/main/cli-paths.ts';
import { childEnvironments } from '../src/accounts/main/sign-in/child-env.ts';
import { createTurnScope, inTurnScope } from '../src/accounts/main/turn-scope.ts';
import {
  type CodexDriverPorts,
  type CodexLauncher,
  type CodexRun,
  createCodexDriver,
} from '../src/agents/main/codex/index.ts';
import { createLatency } from '../src/agents/main/latency.ts';
import { createProcesses } from '../src/agents/main/processes/index.ts';
import { killRunsOf, markStopped, procRegistry } from '../src/agents/main/running-turns.ts';
import { createSlots } from '../src/agents/main/slots/index.ts';
import { randomHex } from '../src/base/ids.ts';
import type { Services } from '../src/base/main/services.ts';
import { testContext } from './context.ts';
import { isRunning } from './processes.ts';
import type { Scenario, Step } from './standins/index.ts';

export const OWN_TOKEN = 'own.claude.tok';
export const LEASED_TOKEN = 'leased.tok.7';
export const BROKEN: Step[] = [
  { do: 'failToStart', text: 'Error: Missing optional dependency @openai/codex-linux-x64' },
];
export const TESTS: Step = { do: 'run', command: 'npm test' };

export const until = (holds: () => unknown) => vi.waitUntil(holds, { timeout: 20_000, interval: 10 });

export async function bench(services: Partial<Services> = {}) {
  const context = testContext({ services });
  const { clock, world } = context;
  await loadCliPaths(context);
  vi.spyOn(console, 'log').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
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
      followCodex: vi.fn<CodexDriverPorts['signIn']['followCodex']>(),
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
    /** Waits until the last run has exited while a grandchild holds its output, and lets the grace for that pass. */
    async outputIsGivenUp() {
      await until(() => runs().at(-1)?.grandchildren.length && processes.liveProcs.size === 0);
      await clock.advance(10_000);
    },
    async expectNothingLeft() {
      await until(() => !runs().some((run) => [run.pid, ...run.grandchildren].some(isRunning)));
      await until(() => slots.liveCount() === 0);
      expect([slots.counts().reserved, [...procRegistry.keys()], answerFiles()]).toEqual([0, [], []]);
    },
  };
}
