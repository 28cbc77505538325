// After a lost session, in this order: follow a scheduled replacement, renew the same account, hand the work to
// another one, or say what happened.
import type { SubscriptionSentenceType } from '../../../accounts/failures/session-sentences.ts';
import { type FailureFlags, hasActed } from '../turn.ts';
import { failWith, goOn, type Loss, recordLoss } from './loss.ts';
import { findRelay, type Relay } from './relay.ts';
import { followReplacement } from './replaced-credential.ts';
import type { Decision, FailedAttempt, Series } from './series.ts';

/** Has a budget of its own, against a service that keeps handing back the account that the agent left. */
const HANDED_BACK = 'devuelta';

/** A yes is spent from the agent's budget of renewals. */
function mayRenew(series: Series, loss: Loss, account: number | typeof HANDED_BACK, noAlternative: boolean): boolean {
  const { ports, provider, agentKey } = series;
  const { failure } = loss;
  const reason = account !== HANDED_BACK && loss.renewalReason;
  const progress = hasActed(failure);
  return ports.policy.renuevaSesion(provider, account, agentKey, noAlternative, progress, failure.actions, reason);
}

const renew = (series: Series, loss: Loss) =>
  goOn(series, loss, { next: loss.account, refund: true }, 'renovada', { sesionRenovable: true });

const relayTo = (series: Series, loss: Loss, next: number, flags?: FailureFlags) =>
  goOn(series, loss, { next }, 'relevo', { ...flags, ...(series.provider === 'claude' && { sesionOtra: true }) });

const giveUp = (series: Series, loss: Loss, type: SubscriptionSentenceType) =>
  failWith(series, loss, type, { authRequired: true });

function withoutKnownAccount(series: Series, loss: Loss, { candidate, fresh, usable }: Relay): Decision {
  if (!fresh) return giveUp(series, loss, 'sin-id');
  if (usable !== 1) return relayTo(series, loss, candidate);
  // The only account is the one that failed.
  if (!mayRenew(series, loss, candidate, true)) return giveUp(series, loss, 'final');
  return goOn(series, loss, { next: candidate }, 'renovada', { cuentaSinSesion: candidate, sesionRenovable: true });
}

function afterAsking(series: Series, loss: Loss, relay: Relay): Decision {
  const { ports, provider, agentKey } = series;
  const { account, repeated } = loss;
  const { candidate, fresh } = relay;

  const handedBack = ports.policy.apartadasPorSesion(provider, agentKey).has(String(account));
  if (handedBack) series.lostAgain.add(String(account));
  if (handedBack && candidate && mayRenew(series, loss, HANDED_BACK, false)) {
    return relayTo(series, loss, candidate, { sesionRenovable: true });
  }
  const hasToStay = !candidate || (handedBack && provider !== 'claude');
  if (hasToStay && !repeated && account && mayRenew(series, loss, account, !candidate)) return renew(series, loss);
  if (!candidate && !fresh) return giveUp(series, loss, 'sin-datos');
  if (!candidate) return giveUp(series, loss, repeated ? 'repetida' : 'final');
  if (!account) return withoutKnownAccount(series, loss, relay);

  series.attempted.add(String(account));
  ports.policy.apartaPorSesion(provider, account, agentKey);
  return relayTo(series, loss, candidate);
}

export async function recoverSession(series: Series, failed: FailedAttempt): Promise<Decision> {
  const loss = recordLoss(series, failed);
  const followed = await followReplacement(series, loss);
  if (followed) return followed;
  if (!loss.repeated && mayRenew(series, loss, loss.account, false)) return renew(series, loss);
  return afterAsking(series, loss, await findRelay(series, loss.account));
}
