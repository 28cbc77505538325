// Whether a provider would refuse the same again. Its program's codes decide, and words only where it gives no code.
// Whatever is not known here goes on being tried.
import { textOf } from '../../base/json.ts';
import { type CliFailureRecord, failureStatusOf, failureTextOf, isLimitErr, isLimitNoticeText } from './limits.ts';
import { quotaVerdict } from './quota.ts';
import { quotedJson } from './quoted-json.ts';
import { esFalloDeSesion } from './session.ts';

/** How the refused run had begun, and how far it came. */
export interface RefusedRun {
  /** It went on in a session, which may hold what the provider refuses. A new one may do without. */
  resumed: boolean;
  /** The work itself may have filled the conversation, and a new one has room again. */
  acted: boolean;
}

const TOO_LARGE = 413;
/**
 * The statuses that would come again. All others pass, or have a way on of their own, as a lost session (401) and a
 * model that is not there (404) do.
 */
const REFUSALS = [400, 402, 403, 410, TOO_LARGE, 422, 451];

const isRefusal = (status: number): boolean => REFUSALS.includes(status);

const FULL = /\bcontext(?:_length| (?:length|window))\b|\btoo long\b/i;

/** Whether the model has no room for all that it was sent. */
export const saysFull = (said: string): boolean => FULL.test(said);

const ASKS_FOR_CREDITS = /\busage credits required\b/i;
/** The provider points to an earlier message, which only the program itself can have spoiled. */
const SPOILT_HISTORY = /\bmessages\.\d+\./;

/** Whether credits are asked for. That comes as a limit, and with the same code as one that lifts. */
export function needsCredits(record: CliFailureRecord): boolean {
  const said = failureTextOf(record);
  const isAsked = record.api_error === 'long_context_credits_required' || ASKS_FOR_CREDITS.test(said);
  return isAsked && !isLimitNoticeText(said);
}

/** Whether a refusal of the Claude CLI would come again. */
export function isLastingRefusal(record: CliFailureRecord, { resumed, acted }: RefusedRun): boolean {
  const { stop_reason, terminal_reason, api_error, notice } = record;
  const [said, status] = [failureTextOf(record), failureStatusOf(record)];
  if (stop_reason === 'refusal' || needsCredits(record)) return true;
  const isFull = terminal_reason === 'blocking_limit' || notice === 'max_output_tokens' || status === TOO_LARGE;
  if (isFull || (isRefusal(status) && FULL.test(said))) return !resumed && !acted;
  if (terminal_reason === 'image_error') return !resumed;
  if (api_error === 'tool_history_mismatch' || SPOILT_HISTORY.test(said) || esFalloDeSesion(said, status)) return false;
  return isRefusal(status) && !quotaVerdict({ providerDiagnostic: said }, { claro: true });
}

/** What the Codex CLI says in place of the codes that it leaves out. */
const CODEX_REFUSES =
  /\b(?:flagged|invalid (?:image|prompt)|out of credits|quota exceeded|upgrade to plus|reason: content_filter)\b/i;
const CODEX_STATUS = /\bstatus:? (\d{3})\b/;
const REFUSING_CODES = /\b(?:invalid_request_error|unsupported_value|invalid_image|invalid_prompt|cyber_policy)\b/;
const OF_MODEL = /\bmodel\b.{0,60}\b(?:is not supported|does not exist|requires a newer)\b|\bmodel_not_found\b/i;

/** Whether a place is refused, not a message: on another network, or once a tunnel stands again, it goes through. */
export const isOfNetwork = (said: string): boolean => /\bblocked by cloudflare\b/i.test(said);

/** A network that wants its own sign-in first, as in a hotel, answers in the provider's place. */
const UNREACHED = ['connection_failed', 'tls_untrusted_ca', 'tls_cert_invalid'];

/** Whether the Claude CLI has not reached its provider. */
export const isClaudeOffline = ({ api_error }: CliFailureRecord): boolean => UNREACHED.includes(textOf(api_error));

/** Whether the Codex CLI has not. It has no code for that, either. */
export const isCodexOffline = (failure: string): boolean =>
  /\b(?:error sending request|discovery failed)\b/i.test(failure);

/** Whether a refusal of the Codex CLI would come again, by what it said. */
export function isLastingCodexRefusal(failure: string, { resumed, acted }: RefusedRun): boolean {
  if (FULL.test(failure)) return !resumed && !acted;
  if (OF_MODEL.test(failure) || isOfNetwork(failure)) return false;
  if (CODEX_REFUSES.test(failure)) return true;
  if (isLimitErr({ result: failure })) return false;
  return isRefusal(Number(CODEX_STATUS.exec(failure)?.[1])) || REFUSING_CODES.test(quotedJson(failure)?.codes ?? '');
}
