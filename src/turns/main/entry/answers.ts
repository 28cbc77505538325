// What the page learns of a turn's end. Only the fields named here leave the main process.
import { sanitizeProviderDiagnostic } from '../../../accounts/failures/diagnostic.ts';
import { isServiceDown, isThrottling, isTransportError } from '../../../accounts/failures/quota.ts';
import { esFalloDeSesion } from '../../../accounts/failures/session.ts';
import { BUSY } from '../../../accounts/failures/wording.ts';
import { messageOf } from '../../../base/answer.ts';
import { textOf } from '../../../base/json.ts';
import { mayHaveActed } from '../../../outcome/terminal.ts';
import type { FailedTurn, RanTurn } from '../../records.ts';
import { cierraOrdenes, sinFirmaContexto } from '../../reply-text.ts';
import type { TurnFailure, TurnOutcome } from '../turn.ts';

export interface Circumstances extends Pick<RanTurn, 'trabajadoMs' | 'folder'> {
  /** The reason of the request's stop, while one is known. */
  stopReason: string | undefined;
}

export function ranAnswer(outcome: TurnOutcome, { trabajadoMs, folder, stopReason }: Circumstances): RanTurn {
  const { tokens, model, aborted = false, actions = [], notDone, refusedLast, skills = [] } = outcome;
  const { gptRan, nnViolation = false } = outcome;
  return {
    ok: true,
    trabajadoMs,
    text: sinFirmaContexto(cierraOrdenes(textOf(outcome.text))),
    tokens,
    aborted,
    abortReason: (aborted && stopReason) || null,
    actions,
    skills,
    nnViolation,
    folder,
    ...(notDone?.length && { notDone }),
    ...(refusedLast && { refusedLast }),
    ...(model && { model }),
    ...(gptRan !== undefined && { gptRan }),
    ...(mayHaveActed(outcome) && { safeToReplay: false }),
  };
}

function replayVerdict(failure: TurnFailure): boolean | undefined {
  // A read-only pass lists what it read, and is safe to repeat all the same.
  if (failure.externalKill && failure.safeToReplay) return true;
  return mayHaveActed(failure) ? false : failure.safeToReplay;
}

/** Whether nobody was reached, neither a provider nor the accounts service. */
const isOffline = (failure: TurnFailure): boolean =>
  failure.offline === true || (isTransportError(failure) && !isServiceDown(failure));

/** The words that the page takes for a spent plan, whose renewal it would wait for. */
const NAMES_A_RATE_LIMIT = /rate.?limit/i;

function sentenceOf(failure: TurnFailure): string {
  const message = messageOf(failure);
  return NAMES_A_RATE_LIMIT.test(message) && isThrottling(failure) ? BUSY : sanitizeProviderDiagnostic(message);
}

export function failedAnswer(failure: TurnFailure): FailedTurn {
  const { providerDiagnostic, providerStatus, retryable, lasting, actions } = failure;
  const sesionRenovable = failure.sesionRenovable === true;
  const sesionSuscripcion = failure.sesionSuscripcion === true;
  const signedOut = failure.authRequired || sesionSuscripcion || esFalloDeSesion(providerDiagnostic, providerStatus);
  const safeToReplay = replayVerdict(failure);
  return {
    ok: false,
    error: sentenceOf(failure),
    authRequired: signedOut && !sesionRenovable,
    cuentaSaturada: failure.cuentaSaturada === true,
    cuentaSinSesion: String(failure.cuentaSinSesion || ''),
    sesionRenovable,
    sesionOtra: failure.sesionOtra === true,
    rotada: failure.rotada === true,
    sesionSuscripcion,
    needsUser: failure.needsUser === true,
    externalKill: failure.externalKill === true,
    ...(lasting && { lasting }),
    ...(isOffline(failure) && { offline: true }),
    ...(retryable !== undefined && { retryable }),
    ...(safeToReplay !== undefined && { safeToReplay }),
    ...(actions?.length ? { actions } : {}),
  };
}
