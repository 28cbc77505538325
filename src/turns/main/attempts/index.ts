// The body of a turn: lease an account, run once, and after a failure carry out what is decided about it.
import { quotaRotationAllowed } from '../../../accounts/failures/quota.ts';
import { SUBSCRIPTION_ROTATION_MAX } from '../../../accounts/main/policy/index.ts';
import { NOT_CONFIGURED } from '../../../accounts/main/service/key.ts';
import { credencialDeProveedor } from '../../../accounts/main/turn-scope.ts';
import { providerForModel } from '../../../accounts/providers.ts';
import { withEarlierWork } from '../../../agents/main/continuation/index.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { failureOf, type Road, type Turn, type TurnFailure, type TurnOutcome } from '../turn.ts';
import { firstAccount, leaseCredential } from './lease.ts';
import { isLostSession } from './loss.ts';
import { recoverSession } from './lost-session.ts';
import type { AttemptsPorts } from './ports.ts';
import {
  type Attempt,
  type Decision,
  didSomething,
  dropCredential,
  type FailedAttempt,
  type NextAttempt,
  openSeries,
  type Series,
} from './series.ts';
import { leaveSpentAccount, whyNoneServes } from './spent-account.ts';
import { endIfStopped, isStopped, stoppedOutcome } from './stop.ts';

export type { AttemptsPorts } from './ports.ts';

export interface Attempts {
  /**
   * Runs a turn; call it inside the turn's credential scope. With the accounts service off it is one run. With it on, a
   * turn that did nothing is repeated on a renewed or another account; one that acted is at most resumed in its own
   * session, and otherwise fails with the flags that tell the page how to go on. A stop is an outcome, never a failure.
   */
  cuerpoDelTurno: Road;
}

/**
 * How many attempts may go uncounted. The budgets of renewals refill with time, so without this a turn of slow
 * attempts could go on for ever.
 */
const GIVEN_BACK_MAX = SUBSCRIPTION_ROTATION_MAX;

export function createAttempts(context: MainContext, ports: AttemptsPorts): Attempts {
  const serviceIsOn = () => ports.settings.activeKey() !== '';

  async function executeTurn(turn: Turn, resuming: boolean): Promise<TurnOutcome> {
    // Without the service the router may take a road that knows no session, and would do the work again.
    if (resuming && !serviceIsOn()) throw new Error(NOT_CONFIGURED);
    const outcome = await ports.runTurn(turn);
    // A resumed run that is stopped before its launch knows nothing of the work before the cut.
    return outcome.aborted ? withEarlierWork(ports.continuation, turn.reqId, outcome) : outcome;
  }

  const runWithoutLease = (turn: Turn, resuming = false) =>
    executeTurn(turn, resuming).catch((thrown) =>
      Promise.reject(withEarlierWork(ports.continuation, turn.reqId, failureOf(thrown))),
    );

  async function runLeased(series: Series, account: number): Promise<TurnOutcome | FailedAttempt> {
    const { turn, provider, model } = series;
    const attempt: Attempt = { account };
    try {
      await leaseCredential(series, attempt);
      const outcome = await executeTurn(turn, series.resuming);
      if (provider === 'codex' && !outcome.aborted) {
        ports.quota.anotaModeloCuenta(provider, outcome.model || model, attempt.account, true);
      }
      return outcome;
    } catch (thrown) {
      const credential = attempt.snapshot?.rej ?? credencialDeProveedor(provider);
      return { ...attempt, credential, failure: withEarlierWork(ports.continuation, turn.reqId, failureOf(thrown)) };
    }
  }

  async function decide(series: Series, failed: FailedAttempt): Promise<Decision> {
    try {
      endIfStopped(series);
      if (!serviceIsOn()) return { fail: failed.failure };
      return await (isLostSession(series.provider, failed) ? recoverSession : leaveSpentAccount)(series, failed);
    } catch (thrown) {
      if (isStopped(series)) return { stopped: failed.failure };
      throw thrown;
    }
  }

  /** Once no account of the turn's own house can begin it, the other one does it, if the user has asked for that, too. */
  async function runOnOther(series: Series, failed: FailedAttempt, fail: TurnFailure): Promise<TurnOutcome> {
    const turn: Turn = { ...series.turn, isOwnSpent: true };
    const isOfAccount =
      failed.deLease || quotaRotationAllowed(failed.failure) || isLostSession(series.provider, failed);
    if (!isOfAccount || didSomething(fail) || !ports.twoModels.orderFor(turn)) throw fail;
    dropCredential(series);
    return runWithoutLease(turn).catch((thrown: TurnFailure) => Promise.reject(didSomething(thrown) ? thrown : fail));
  }

  function prepareNext(series: Series, { refund, resume, summary }: NextAttempt): void {
    const { reqId, onProgress } = series.turn;
    dropCredential(series);
    if (refund && series.givenBack < GIVEN_BACK_MAX) {
      series.givenBack++;
      series.used--;
    }
    series.resuming = !!resume;
    if (resume && reqId) ports.continuation.setResumeEntry(reqId, resume);
    if (summary) onProgress({ summary, tokens: 0 });
  }

  async function cuerpoDelTurno(turn: Turn): Promise<TurnOutcome> {
    ports.latency.marca(turn.reqId, 'T3_ctx_fin');
    const provider = providerForModel(turn.model);
    if (!provider) return runWithoutLease(turn);

    const series = openSeries(context, ports, turn, provider);
    let account = firstAccount(series);
    while (serviceIsOn()) {
      const ended = await runLeased(series, account);
      if (!('failure' in ended)) return ended;
      const decision = await decide(series, ended);
      if ('stopped' in decision) return stoppedOutcome(turn, decision.stopped);
      if ('fail' in decision) return runOnOther(series, ended, decision.fail);
      prepareNext(series, decision);
      if (series.used >= series.cap) {
        throw Object.assign(ended.failure, { message: whyNoneServes(series, ended.failure) });
      }
      account = decision.next;
    }
    return runWithoutLease(turn, series.resuming);
  }

  return { cuerpoDelTurno };
}
