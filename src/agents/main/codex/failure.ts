// A run that the CLI itself reported as failed: what that means for the session and the account, and its result.
import { codexFailureRetryable } from '../../../accounts/failures/codex-errors.ts';
import { codexErrMsg, sanitizedEnd } from '../../../accounts/failures/codex-wording.ts';
import { sanitizeProviderDiagnostic } from '../../../accounts/failures/diagnostic.ts';
import { isLimitErr } from '../../../accounts/failures/limits.ts';
import { isCodexOffline, isLastingCodexRefusal } from '../../../accounts/failures/refusals.ts';
import { esSesionCaidaCodex, isCodexAuthError } from '../../../accounts/failures/session.ts';
import { anotaDiagSesion } from '../../../accounts/main/session-log.ts';
import { subscriptionProviderIsActive } from '../../../accounts/main/turn-scope.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { RunResult } from '../../records.ts';
import type { CodexDriverPorts } from './ports.ts';
import type { CodexOutcome } from './records.ts';

const LOGGED_EVENTS = 3;
const LOGGED_EVENT_LENGTH = 240;
const LOGGED_STDERR_LENGTH = 300;

interface FailedCall {
  /** The generation of the sign-in with which the call began. */
  authGen: number;
  /** It went on in an earlier thread. */
  resumed: boolean;
  conceal(text: string): string;
}

export function reportFailure(
  context: MainContext,
  { signIn, codexUsage }: Pick<CodexDriverPorts, 'signIn' | 'codexUsage'>,
  { errorBlob, eventosError, errorsLost, stderrError, hadAction, actions }: CodexOutcome,
  { authGen, resumed, conceal }: FailedCall,
): RunResult {
  const leased = subscriptionProviderIsActive('codex');
  const lostByEvents = esSesionCaidaCodex(eventosError);
  const authError = lostByEvents || esSesionCaidaCodex(stderrError, true);

  if (leased) {
    const lostBy = lostByEvents ? 'eventos' : 'stderr';
    anotaDiagSesion(context, {
      casa: 'codex',
      sesion: authError,
      canal: authError ? lostBy : 'ninguno',
      eventos: eventosError
        .slice(-LOGGED_EVENTS)
        .map((event) => sanitizeProviderDiagnostic(conceal(event)).slice(0, LOGGED_EVENT_LENGTH)),
      stderr: sanitizedEnd(conceal(stderrError), LOGGED_STDERR_LENGTH),
    });
  } else if (authError && isCodexAuthError(errorBlob) && signIn.codexAuthGen() === authGen) {
    signIn.markCodexSignedOut();
  }
  // The last event says why the turn ended. Standard error also quotes what tools printed.
  const reason = eventosError.at(-1) ?? errorBlob;
  const lasting = !authError && isLastingCodexRefusal(reason, { resumed, acted: hadAction });
  if (isLimitErr({ result: errorBlob })) codexUsage.noteCodexLimit(errorBlob);

  return {
    text: '',
    tokens: 0,
    error: codexErrMsg(conceal(errorBlob), leased),
    authError,
    sesionFuerte: lostByEvents || esSesionCaidaCodex(stderrError, true, true),
    // One of the lost events may have named a limit.
    retryable: !errorsLost && !lasting && codexFailureRetryable(errorBlob, hadAction),
    ...(lasting && { lasting }),
    ...(isCodexOffline(reason) && { offline: true }),
    hadAction,
    actions,
    safeToReplay: !hadAction && actions.length === 0,
  };
}
