// Whether an attempt lost its session, what is known of the loss, and the ways in which the turn can go on from it.
import { sanitizeProviderDiagnostic } from '../../../accounts/failures/diagnostic.ts';
import { quotaVerdict } from '../../../accounts/failures/quota.ts';
import { esFalloDeSesion } from '../../../accounts/failures/session.ts';
import type { SubscriptionSentenceType } from '../../../accounts/failures/session-sentences.ts';
import { houseOf } from '../../../accounts/houses.ts';
import { vidaDeCred } from '../../../accounts/main/policy/index.ts';
import { anotaDiagSesion } from '../../../accounts/main/session-log.ts';
import type { Provider } from '../../../accounts/records.ts';
import type { FailureFlags, TurnFailure } from '../turn.ts';
import { type Decision, didSomething, type FailedAttempt, type NextAttempt, type Series } from './series.ts';

export interface Loss extends FailedAttempt {
  /** The provider clearly refused this very credential. */
  rejected: boolean;
  /**
   * Why the session may be renewed. True: the credential had reached its expiry. "cred": it had never been refused
   * before.
   */
  renewalReason: boolean | 'cred';
}

const CLEAR_REJECTION =
  /authentication_error|oauth token|token (?:has )?(?:expired|been revoked)|invalid (?:bearer|api[ -]key)/i;
const EXPIRY_MARGIN_MS = 90_000;
const LOGGED_ERROR_MAX = 400;

export function isLostSession(provider: Provider, { failure, repeated }: FailedAttempt): boolean {
  const saysSo =
    repeated ||
    esFalloDeSesion(failure.providerDiagnostic, failure.providerStatus) ||
    (provider === 'codex' && failure.sesionCaida === true);
  return saysSo && !quotaVerdict(failure, { claro: true });
}

function isClearRejection(provider: Provider, failure: TurnFailure): boolean {
  if (provider === 'codex') return failure.sesionFuerte === true;
  return failure.providerStatus === 401 || CLEAR_REJECTION.test(failure.providerDiagnostic ?? '');
}

/** Logs what is known of a lost session, but not for Codex, whose driver writes its own line. */
export function logLoss({ context, provider }: Series, record: object): void {
  if (provider !== 'codex') anotaDiagSesion(context, { casa: provider, ...record });
}

/** Counts the rejection against the credential and logs the loss. */
export function recordLoss(series: Series, failed: FailedAttempt): Loss {
  const { context, ports, provider, chat } = series;
  const { failure, credential, repeated = false } = failed;
  const account = Number(credential?.account_id) || failed.account;
  const expiry = vidaDeCred(credential);
  const expired = expiry > 0 && context.services.clock.now() >= expiry - EXPIRY_MARGIN_MS;
  const rejected = !repeated && isClearRejection(provider, failure);
  const isNew = rejected && ports.policy.apuntaCredRechazada(provider, credential, chat) === 1;
  logLoss(series, {
    sesion: true,
    caducada: expired,
    credNueva: isNew,
    repetida: repeated,
    cuenta: account ? 'sí' : 'no',
    error: sanitizeProviderDiagnostic(failure.message).slice(0, LOGGED_ERROR_MAX),
  });
  return { ...failed, account, rejected, renewalReason: expired || (isNew && 'cred') };
}

export function failWith(series: Series, loss: Loss, type: SubscriptionSentenceType, flags: FailureFlags): Decision {
  const message = series.ports.wording.mensajeSesionSuscripcion(houseOf(series.provider), type);
  return { fail: Object.assign(loss.failure, flags, { message, sesionSuscripcion: true }) };
}

/**
 * Goes on with the next attempt, here only for a turn that did nothing. One that acted fails with flags by which the
 * page continues it in a new one.
 */
export function goOn(
  series: Series,
  loss: Loss,
  here: NextAttempt,
  type: SubscriptionSentenceType,
  flags: FailureFlags,
): Decision {
  if (!didSomething(loss.failure)) return here;
  return failWith(series, loss, type, { cuentaSaturada: true, cuentaSinSesion: loss.account || '?', ...flags });
}
