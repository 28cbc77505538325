// Runs one request on the Codex CLI. The CLI is started again only after a repair of its launcher: the agent had not
// begun.
import { brokenLauncherMsg } from '../../../accounts/failures/codex-wording.ts';
import { subscriptionProviderIsActive } from '../../../accounts/main/turn-scope.ts';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { RunResult } from '../../records.ts';
import { preparing } from '../slots/told-waits.ts';
import { beginCall, type CodexCall } from './call.ts';
import { outcomeOf } from './child.ts';
import { reportFailure } from './failure.ts';
import type { CodexDriverPorts } from './ports.ts';
import type { CodexOutcome, CodexRun } from './records.ts';

export type { CodexDriverPorts, CodexLauncher } from './ports.ts';
export type { CodexOutcome, CodexRun, MacServer } from './records.ts';

export interface CodexDriver {
  /** Runs a request. A failure is a result with `error`. Rejects only when the credential cannot be refreshed. */
  codexExec(run: CodexRun): Promise<RunResult>;
}

/**
 * Looks only at stop, error and failure text, so a run that exits with 0 and says nothing still
 * counts, though `success` does not call it clean.
 */
const wasServed = ({ aborted, error, errorBlob }: CodexOutcome) => !aborted && !error && !errorBlob;

export function createCodexDriver(context: MainContext, ports: CodexDriverPorts): CodexDriver {
  // Allows one repair and one more start. If the second start also dies in the launcher, the
  // outcome is the finished sentence and no third start follows.
  async function runAfterRepair(call: CodexCall, { onProgress }: CodexRun): Promise<CodexOutcome> {
    const tellWait = (waits: string) => attempt(() => onProgress?.({ tokens: 0, waits }));
    tellWait(preparing('codex'));
    // A repair that throws becomes `{ ok: false }`. Without that fallback it would give nothing,
    // which the check below takes for a stop.
    const repair = await call.unlessStopped(
      async () => (await attemptAsync(() => ports.launcher.asegura())) ?? { ok: false },
    );
    // Takes the notice back before the result is looked at, so it also goes after a stop or a
    // failed repair.
    tellWait('');
    if (!repair) return outcomeOf({ aborted: true });
    const rerun = repair.ok ? await call.runOnce() : undefined;
    return rerun && !ports.launcher.lanzadorRoto(rerun) ? rerun : outcomeOf({ error: brokenLauncherMsg(repair) });
  }

  async function lastOutcome(call: CodexCall, run: CodexRun): Promise<CodexOutcome> {
    const first = await call.runOnce();
    // A stopped run is not tested for a broken launcher, so a stop cannot set off a repair.
    return !first.aborted && ports.launcher.lanzadorRoto(first) ? runAfterRepair(call, run) : first;
  }

  function success({ usage, code, sawCompleted, notDone, ...run }: CodexOutcome): RunResult {
    const { text, inputTokens, actions, threadId, hadAction, claudeRan } = run;
    // Exit 0 alone is not enough: a CLI that exits with 0 in silence gives an empty text and
    // `clean: false`. Only a clean run clears the noted limit.
    const clean = code === 0 && sawCompleted && text !== '';
    if (clean) ports.codexUsage.clearCodexLimit();
    const did = { actions, ...(notDone?.length && { notDone }), hadAction, claudeRan };
    return { text, tokens: usage ?? 0, inputTokens, ...did, threadId, clean };
  }

  return {
    async codexExec(run) {
      // Read before the call begins. `reportFailure` compares it with the generation at the end,
      // so an old failure does not sign out a newer sign-in.
      const authGen = ports.signIn.codexAuthGen();
      const call = beginCall(context, ports, run);
      const ending = lastOutcome(call, run).finally(call.end);
      // A rejection becomes `false` here, so the promise handed over does not reject; the caller
      // still gets the rejection from the `await` below.
      if (!subscriptionProviderIsActive('codex')) ports.signIn.followCodex(ending.then(wasServed, () => false));
      const outcome = await ending;
      // The order counts: a stop wins over an error, and an error over the failure text.
      const { aborted, error, hadAction, actions, externalKill = false, safeToReplay = false } = outcome;
      if (aborted) return { text: '', tokens: 0, aborted, hadAction, actions, safeToReplay: !hadAction };
      if (error) return { text: '', tokens: 0, error, hadAction, externalKill, actions, safeToReplay };
      if (outcome.errorBlob) {
        return reportFailure(context, ports, outcome, { authGen, resumed: !!run.resumeThread, conceal: call.conceal });
      }
      return success({ ...outcome, text: call.concealTokens(outcome.text) });
    },
  };
}
