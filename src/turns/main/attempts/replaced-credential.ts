// A Claude credential that the service merely replaced on schedule: the turn goes on, and the user sees nothing.
import type { RotationRequest, RotationVerdict } from '../../../accounts/main/policy/index.ts';
import { MINUTE } from '../../../base/durations.ts';
import { goOn, type Loss, logLoss } from './loss.ts';
import { type Decision, didSomething, dropCredential, type NextAttempt, type Series } from './series.ts';
import { endIfStopped, isStopped, unlessStopped, waitFor } from './stop.ts';

/**
 * Used in place of the real verdict once the turn is stopped, since the check may then still be
 * pending and must not be awaited.
 */
const STOPPED: RotationVerdict = { rotada: false, motivo: 'parado', nuevaVida: null, parado: true };

/**
 * Leases nothing by itself: it returns a function that the policy calls with the account when it
 * needs a new credential to compare.
 */
function leaseAgain(series: Series): RotationRequest {
  const { ports, provider, model } = series;
  return (account) =>
    ports.leases.withProviderLock(provider, async () => {
      // Comes first inside the lock, as the turn may have been stopped while it waited there. Its
      // result is not used, so it can only act by throwing, and then the credential files stay
      // untouched.
      endIfStopped(series);
      dropCredential(series);
      const credential = await ports.leases.prepareSubscriptionCredential(model, account, false);
      if (!credential) return null;
      const { account_id, cli_env, env, access_token, _zuvCaducaLocal, _zuvExpiresAt } = credential;
      // Copies both environments, so that a later change to the leased object does not alter what
      // the policy was given.
      return { account_id, cli_env: { ...cli_env }, env: { ...env }, access_token, _zuvCaducaLocal, _zuvExpiresAt };
    });
}

async function resumeEntryOf(series: Series, { failure }: Loss): Promise<NextAttempt['resume']> {
  const { ports, turn, model } = series;
  // The driver finds its entry by the request's id. Without one it would start the work over.
  const sid = turn.reqId && (await unlessStopped(series, () => ports.continuation.reanudaT1Posible(failure, model)));
  if (!sid) return undefined;
  const { actions = [], claudeSkills = [], claudeCodexRan = false, claudeImplicados = [] } = failure;
  return { sid, acciones: actions, skills: claudeSkills, codexRan: claudeCodexRan, implicados: claudeImplicados };
}

/** Undefined when the session is really lost. */
export async function followReplacement(series: Series, loss: Loss): Promise<Decision | undefined> {
  const { ports, provider, chat } = series;
  const { failure, snapshot, rejected } = loss;
  if (!rejected || !snapshot) return undefined;

  const stopped = () => isStopped(series);
  const check = ports.policy.reconoceRotacion(provider, snapshot, chat, leaseAgain(series), stopped);
  await waitFor(series, check);
  // Asks about a stop again before awaiting, because waitFor can return on a stop with the check
  // unfinished.
  const { rotada, motivo, nuevaVida, parado } = stopped() ? STOPPED : await check;
  logLoss(series, { rotada, motivo, nuevaVida: nuevaVida === null ? null : Math.round(nuevaVida / MINUTE) });
  if (parado) return { stopped: { actions: failure.actions, safeToReplay: false } };
  if (!rotada) return undefined;

  const again: NextAttempt = { next: snapshot.cuenta, refund: true };
  // Only an attempt that may have acted needs its session back; one that did nothing can start
  // over. If no entry is found for work already done, goOn below gets the case.
  const resume = didSomething(failure) && (await resumeEntryOf(series, loss));
  if (resume) {
    logLoss(series, { reanuda: true });
    return { ...again, resume };
  }
  const type = motivo === 'sin-prueba' ? 'rotada-sin-prueba' : 'rotada';
  return goOn(series, loss, again, type, { sesionRenovable: true, rotada: true });
}
