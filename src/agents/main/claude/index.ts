// Runs agents on the Claude Code CLI: the Claude models, and those of the compatible houses.
import type { ChildProcess } from 'node:child_process';
import { quotaVerdict } from '../../../accounts/failures/quota.ts';
import { esFalloDeSesion } from '../../../accounts/failures/session.ts';
import { houseOf } from '../../../accounts/houses.ts';
import { claudeProgram, cliPaths } from '../../../accounts/main/cli-paths.ts';
import { subscriptionProviderIsActive } from '../../../accounts/main/turn-scope.ts';
import type { ModelId } from '../../../accounts/records.ts';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { textOf } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { RunFailure, RunResult } from '../../records.ts';
import { whenEnded } from '../processes/groups.ts';
import type { Version } from './choice.ts';
import { isClaudeModel } from './cli-args.ts';
import type { CompatModel } from './compat-houses.ts';
import { createCompatSetups } from './compat-setup.ts';
import { type Launch, launchClaude } from './launch.ts';
import type { ClaudePorts, ClaudeRun } from './ports.ts';
import { followRun } from './run.ts';
import { askOnce, type SubtaskOutcome } from './subtask.ts';

export { type ClaudeChoice, createClaudeChoice, type Version } from './choice.ts';
export type { CompatHouses, CompatModel } from './compat-houses.ts';
export type { ClaudePorts, ClaudeRun, ClaudeSetting } from './ports.ts';

export interface ClaudeDriver {
  /** Settles when the CLI is found, chosen and not being updated. The barrier still needs its own last look. */
  claudeReady(): Promise<unknown>;
  /** Call it in the turn's credential scope. Resolves an answer or a stop; every failure rejects, as a `RunFailure`. */
  claudePrompt(run: ClaudeRun): Promise<RunResult>;
  /** One question without tools, for 1.5 to 20 s. It counts against the cap but never queues. Never rejects. */
  runClaudeSubtask(prompt: string | undefined, model: ModelId, timeoutMs?: number): Promise<SubtaskOutcome>;
}

/** The priority of agents side by side: lower than normal, so that a swarm of them does not choke the window. */
const SWARM_PRIORITY = 5;

/** Whether the provider refused the sign-in, where the ending tells. */
const refusalIn = (ending: Promise<RunResult>): Promise<boolean | undefined> =>
  ending.then(
    ({ aborted }) => (aborted ? undefined : false),
    (failure: RunFailure) => {
      if (esFalloDeSesion(failure.providerDiagnostic, failure.providerStatus)) return true;
      // Only an account that was let in has a limit to reach.
      return quotaVerdict(failure, { claro: true }) ? false : undefined;
    },
  );

const neverLaunched = (): RunResult => ({
  text: '',
  tokens: 0,
  inputTokens: 0,
  aborted: true,
  actions: [],
  skills: [],
  codexRan: false,
});

export function createClaudeDriver(context: MainContext, ports: ClaudePorts): ClaudeDriver {
  const { services } = context;
  const preparaCompat = createCompatSetups(context, ports);

  async function claudeReady(): Promise<void> {
    await Promise.all([claudeProgram(), ports.choice.esperaEleccionClaude(), ports.esperaActualizacion('claude')]);
    // A leased account pays for itself.
    if (!subscriptionProviderIsActive('claude')) await ports.signIn.claudePayer();
  }

  function launchFor(run: ClaudeRun, house: CompatModel | null, version: Version | null): Launch {
    if (!house) return launchClaude(context, ports, run, version);
    const compat = preparaCompat(house);
    try {
      const launch = launchClaude(context, ports, run, version, compat);
      whenEnded(launch.child, compat.cierra);
      compat.vigila();
      return launch;
    } catch (failure) {
      compat.cierra();
      throw failure;
    }
  }

  function yieldToWindow({ pid }: ChildProcess): void {
    if (pid && ports.slots.liveCount() > 1) attempt(() => services.machine.setPriority(pid, SWARM_PRIORITY));
  }

  async function claudePrompt(run: ClaudeRun): Promise<RunResult> {
    const house = ports.compat.casaCompat(run.model);
    let version: Version | null = null;
    const program = claudeReady().then(async () => {
      version = await ports.choice.versionDeClaude(cliPaths.CLAUDE_BIN);
    });
    const ready = Promise.all([program, house && ports.compat.listoPuente(house)]);
    function start(occupy: (child: ChildProcess) => void): Promise<RunResult> {
      const launch = launchFor(run, house, version);
      occupy(launch.child);
      yieldToWindow(launch.child);
      const ending = followRun(services, ports, run, launch, house ? houseOf(house.provider) : 'claude');
      if (!launch.isLeased) ports.signIn.followClaude(refusalIn(ending));
      return ending;
    }
    return (await ports.slots.withSlot('claude', run, start, ready)) ?? neverLaunched();
  }

  async function runClaudeSubtask(prompt: string | undefined, model: ModelId, timeoutMs?: number) {
    if (!isClaudeModel(model)) return { ok: false as const };
    const outcome = await attemptAsync(async () => {
      await claudeReady();
      const question = { prompt: textOf(prompt), model, timeoutMs };
      return ports.slots.whenCliIsQuiet('claude', () => askOnce(context, ports, question));
    });
    return outcome ?? { ok: false as const };
  }

  return { claudeReady, claudePrompt, runClaudeSubtask };
}
