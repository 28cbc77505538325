// A turn on Codex: in the thread that a restart cut, else in the chat's saved thread, else in a fresh one. Only a
// resume that provably started nothing is followed by a fresh run, and only a clean run saves its thread.
import { codexResumeFallbackAllowed, codexThreadDead } from '../../../accounts/failures/codex-errors.ts';
import { anotaDiagSesion } from '../../../accounts/main/session-log.ts';
import { subscriptionProviderIsActive } from '../../../accounts/main/turn-scope.ts';
import { type CleanCodexRun, type CodexThreadEntry, digestAhead } from '../../../agents/main/continuation/index.ts';
import { NOTA_REINICIO } from '../../../agents/main/continuation/notes.ts';
import { mayGoOnAfter } from '../../../agents/main/slots/slot-wait.ts';
import type { RunEffects, RunResult } from '../../../agents/records.ts';
import { pause } from '../../../base/clock.ts';
import { isRecord } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { serialize } from '../../transcript.ts';
import { waits } from '../../waits.ts';
import { openTaskBefore } from '../prompt/open-task.ts';
import { traceResume } from '../resume-trace.ts';
import { hasActed, stopped, type Turn, type TurnOutcome, type TurnPrompt, turnFailure } from '../turn.ts';
import type { HousesPorts } from './ports.ts';
import { accountOf, codexRunOf, sharedMark } from './runs.ts';
import { noteDigests, unseenMessages, unseenNotes } from './saved-thread.ts';

type InChain = (turn: Turn, run: () => Promise<TurnOutcome>) => Promise<TurnOutcome>;

/** Runs the Codex turns of one chat one after another, so that two never drive one thread. */
export function createCodexChains(): InChain {
  const codexTurnLocks = new Map<string, Promise<unknown>>();

  return ({ convId, reqId }, run) => {
    if (!convId) return run();
    const earlier = codexTurnLocks.get(convId);
    const outcome = earlier
      ? mayGoOnAfter(reqId, earlier).then((mayGoOn) => (mayGoOn ? run() : stopped({ safeToReplay: true })))
      : run();
    // A turn that is stopped while it waits ends before the earlier ones do.
    const end = Promise.allSettled([earlier, outcome]).then(() => {
      if (codexTurnLocks.get(convId) === end) codexTurnLocks.delete(convId);
    });
    codexTurnLocks.set(convId, end);
    return outcome;
  };
}

/**
 * What is known of a turn that a restart cut: nobody can tell what it had done, so it never counts as one that did
 * nothing.
 */
const CUT_BEFORE: RunEffects = { hadAction: true, safeToReplay: false };

/** The outcome of a run. Throws the failure of one that has failed. */
function outcomeOf(run: RunResult): TurnOutcome {
  if (!run.error) return { text: '', tokens: 0, ...run, gptRan: true };
  throw turnFailure(run.error, {
    sesionCaida: run.authError === true,
    sesionFuerte: run.sesionFuerte === true,
    retryable: run.retryable,
    actions: run.actions,
    lasting: run.lasting,
    offline: run.offline,
    hadAction: run.hadAction === true,
    safeToReplay: run.externalKill ? run.safeToReplay === true : !hasActed(run),
    ...(run.externalKill && { externalKill: true }),
  });
}

/**
 * Takes the failure of a resume for a lasting one, unless the driver says otherwise. That of a fresh run stays
 * undecided.
 */
const asResumed = (run: RunResult): RunResult => (run.error ? { ...run, retryable: run.retryable === true } : run);

export async function runCodexTurn(
  context: MainContext,
  ports: HousesPorts,
  turn: Turn,
  prompt: TurnPrompt,
): Promise<TurnOutcome> {
  const { continuation } = ports;
  const { convId, reqId, messages } = turn;
  const call = codexRunOf(turn, prompt);
  const sys = ports.setting.systemString(turn.mode, prompt.lang, prompt.instructions);
  const setting = [call.model ?? ports.models.codexConfigModelId(), prompt.folder, sys, ...sharedMark(turn)].join('|');
  // A leased account binds its thread by itself, which therefore outlives a restart.
  const signIn = subscriptionProviderIsActive('codex') ? 'suscripcion' : ports.signIn.codexAuthGen();
  const owner = { fp: sha256Hex(`${setting}|${signIn}`), cuenta: accountOf('codex') };
  const dh = noteDigests(prompt);
  const digested = convId ? digestAhead(context.services.clock, messages) : Promise.resolve();
  const log = (record: object) => anotaDiagSesion(context, { casa: 'codex', ...record });

  async function arm(run: RunResult, threadId: RunResult['threadId'], notes: Pick<CleanCodexRun, 'dh' | 'sinceFull'>) {
    if (!run.clean || !threadId) return;
    await digested;
    continuation.codexThreads.arm(convId, { ...owner, ...notes, threadId, messages, text: run.text ?? '', reqId });
  }

  /** Goes on in a thread. It holds the system string already. */
  const resume = (resumeThread: string, text: string) =>
    ports.codexExec({ ...call, prompt: text, sys: '', resumeThread }).then(asResumed);

  async function inFreshThread(): Promise<RunResult> {
    const run = await ports.codexExec({ ...call, prompt: prompt.convo + prompt.directive, sys });
    if (run.error) return run;
    traceResume(context, { ev: 'seed-arm', convId, hasThread: !!run.threadId, clean: !!run.clean, reqId });
    await arm(run, run.threadId, { dh });
    return run;
  }

  async function inCutThread(threadId: string): Promise<RunResult> {
    log({ reanudaReinicio: true });
    let run = await resume(threadId, NOTA_REINICIO);
    if (codexResumeFallbackAllowed(run)) {
      const mayGoOn = await mayGoOnAfter(reqId, pause(context.services.clock, waits.restartRetry));
      run = mayGoOn ? await resume(threadId, NOTA_REINICIO) : stopped({ actions: [] });
    }
    if (codexResumeFallbackAllowed(run)) {
      log({ reinicioACompleto: true });
      return inFreshThread();
    }
    await arm(run, run.threadId || threadId, {});
    return run;
  }

  async function inSavedThread(entry: CodexThreadEntry | undefined): Promise<RunResult> {
    if (entry && !(await mayGoOnAfter(reqId, digested))) {
      return stopped({ actions: [], hadAction: false, safeToReplay: true });
    }
    const unseen = unseenMessages(context, turn, entry, owner);
    if (!convId || !entry || !unseen) return inFreshThread();
    const { notes, sinceFull } = unseenNotes(entry, prompt, dh);
    const run = await resume(entry.threadId, openTaskBefore(unseen, prompt.openTask) + serialize(unseen) + notes);
    if (run.error && codexThreadDead(run.error)) {
      continuation.codexThreads.delete(convId);
      traceResume(context, { ev: 'hilo-muerto', convId, reqId });
    }
    if (codexResumeFallbackAllowed(run)) return inFreshThread();
    await arm(run, run.threadId || entry.threadId, { dh, sinceFull });
    return run;
  }

  const restartFp = sha256Hex(setting);
  continuation.noteCodexTurn(reqId, restartFp);
  const cut = await continuation.hiloTrasReinicioCodex(reqId, turn.ctxTail, owner.cuenta, restartFp);
  if (cut.motivo) log({ reinicioSinReanudar: cut.motivo });
  const entry = convId ? continuation.codexThreads.take(convId) : undefined;
  if (!cut.threadId) return outcomeOf(await inSavedThread(entry));

  try {
    return { ...outcomeOf(await inCutThread(cut.threadId)), ...CUT_BEFORE };
  } catch (failure) {
    throw isRecord(failure) ? Object.assign(failure, CUT_BEFORE) : failure;
  }
}
