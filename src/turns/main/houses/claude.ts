// A turn on the Claude CLI: in the chat's previous session where that is possible, else with the whole prompt.
import { anotaDiagSesion } from '../../../accounts/main/session-log.ts';
import { digestAhead } from '../../../agents/main/continuation/index.ts';
import { NOTA_CRUCE } from '../../../agents/main/continuation/notes.ts';
import { turnoCancelado } from '../../../agents/main/running-turns.ts';
import { mayGoOnAfter } from '../../../agents/main/slots/slot-wait.ts';
import type { RunFailure, RunResult } from '../../../agents/records.ts';
import type { Clock } from '../../../base/clock.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { serialize } from '../../transcript.ts';
import { waits } from '../../waits.ts';
import { openTaskBefore } from '../prompt/open-task.ts';
import { hasActed, stopped, type Turn, type TurnOutcome, type TurnPrompt } from '../turn.ts';
import type { HousesPorts } from './ports.ts';
import { accountOf, claudeRunOf, sharedMark } from './runs.ts';

/**
 * Tells whether Codex ran, for a skill can run it without a command that shows it. Every agent of the computer shares
 * these logs, so they are a hint, and never prove that a review was made.
 */
interface CodexLogWatch {
  /** Whether a log was written since the watch began. Looks once more, unless one was seen. */
  grew(): Promise<boolean>;
  end(): void;
}

/**
 * Watches Codex' logs. Nobody waits for the first look: it runs beside the start of the CLI, which takes far longer.
 */
function watchCodexLogs(clock: Clock, latestMtime: () => Promise<number>): CodexLogWatch {
  const before = latestMtime();
  let seen = false;

  async function grew(): Promise<boolean> {
    if (!seen && (await before) < (await latestMtime())) seen = true;
    return seen;
  }

  return { grew, end: clock.every(waits.codexLogPoll, grew) };
}

/** Whether the work may be done again. A process that the system killed may have acted before it could tell. */
function mayBeRepeated(failure: RunFailure): boolean {
  return !failure.lasting && !hasActed(failure) && (failure.safeToReplay ?? !failure.externalKill);
}

async function ask(context: MainContext, ports: HousesPorts, turn: Turn, prompt: TurnPrompt): Promise<RunResult> {
  const { continuation } = ports;
  const { convId, reqId, messages, model = '' } = turn;
  const run = claudeRunOf(turn, prompt);
  const askInFull = () => ports.claudePrompt({ ...run, prompt: prompt.convo + prompt.directive });
  if (turn.readOnly || ports.compat.casaCompat(model)) return askInFull();

  const fp = sha256Hex([turn.mode, prompt.folder, prompt.lang, prompt.instructions, ...sharedMark(turn)].join('|'));
  const cuenta = accountOf('claude');

  /** Goes on in the chat's previous session. Nothing when the whole prompt must go. */
  async function askInPreviousSession(): Promise<RunResult | undefined> {
    if (continuation.resumeEntry(reqId)) return undefined;
    const checked = continuation.cruceClaude(convId, model, messages, fp, cuenta);
    if (!(await mayGoOnAfter(reqId, checked))) return stopped({ actions: [] });
    const cruce = await checked;
    if (!cruce) return undefined;
    anotaDiagSesion(context, { casa: 'claude', cruce: cruce.delta.length });
    try {
      return await ports.claudePrompt({
        ...run,
        prompt: openTaskBefore(cruce.delta, prompt.openTask) + serialize(cruce.delta) + NOTA_CRUCE + prompt.directive,
        cruce,
      });
    } catch (failure) {
      if (!mayBeRepeated(failure as RunFailure)) throw failure;
      if (turnoCancelado(reqId)) return stopped({ actions: [] });
      anotaDiagSesion(context, { casa: 'claude', cruceACompleto: true });
      return undefined;
    }
  }

  const digested = convId && digestAhead(context.services.clock, messages);
  const result = (await askInPreviousSession()) ?? (await askInFull());
  if (result.aborted) return result;
  await digested;
  continuation.apuntaCruce(convId, result, model, messages, fp, cuenta, reqId);
  return result;
}

export async function runClaudeTurn(
  context: MainContext,
  ports: HousesPorts,
  turn: Turn,
  prompt: TurnPrompt,
): Promise<TurnOutcome> {
  const codexLogs = watchCodexLogs(context.services.clock, () => ports.continuation.latestCodexMtime(true));
  const run = await ask(context, ports, turn, prompt).finally(codexLogs.end);
  const { text = '', tokens = 0, inputTokens, aborted, actions, notDone, refusedLast, skills, codexRan } = run;
  const gptRan = codexRan || (await codexLogs.grew());
  const did = { actions, notDone, refusedLast, skills, gptRan, codexRan };
  return { text, tokens, inputTokens, aborted, ...did, vaultInjected: prompt.vaultInjected };
}
