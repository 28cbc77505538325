// What a failure's text tells of it. Kinds overlap: the order in which they are asked for is the cascade's.
import { providerOf } from '../../../accounts/catalog/catalog.ts';
import { isLimitErr } from '../../../accounts/failures/limits.ts';
import { isOfNetwork } from '../../../accounts/failures/refusals.ts';
import type { ModelId } from '../../../accounts/records.ts';
import { FOLDER_GONE } from '../../folder-gone.ts';
import type { FailedTurn } from '../../records.ts';

export const isConnErr = (text: string) =>
  /unable to connect|failedtoopensocket|connection ?refused|econnrefused|enotfound|econnreset|etimedout|network is (?:down|unreachable)|getaddrinfo|fetch failed|socket hang up|api error.*connect/i.test(
    text,
  );

/** A limit of the account, which lifts with time. */
export const isTokenLimit = (text: string) =>
  isLimitErr({ result: text }) ||
  /weekly limit|limit reached|reached your .*limit|out of (?:extra )?usage|usage_limit/i.test(text);

/** A limit of this model alone. */
export const isModelLimit = (text: string) => /\bswitch models?\b|\/usage-credits|\/model\b/i.test(text);

export const isBadModelErr = (text: string) =>
  /issue with the selected model|may not exist or you may not have access/i.test(text);

/** No account of the user may use the model. */
export const MODELO_NO_SERVIDO =
  /\bmodelo?\b.{0,40}is not (?:supported|available)|\b(?:model_not_found|unsupported_model)\b/i;

const CLAUDE_TOO_OLD =
  /does not support this model|or newer is required|\[claude-code:unrecognized_model]|isn't described by this version's model catalog|issue with the selected model/i;
const UNKNOWN_TO_CODEX = /unknown|unsupported|not found|not supported|does not exist|may not exist|newer version/i;
/** Words of a provider that knows the model, and refuses what it was given along. */
const OF_A_SETTING = /unsupported value/i;

/** The installed program of the model's house is too old for it. */
export function esMotorViejo(text: string, model: ModelId = ''): boolean {
  const house = providerOf(model);
  if (house === 'claude') return CLAUDE_TOO_OLD.test(text);
  if (house !== 'openai' || MODELO_NO_SERVIDO.test(text) || OF_A_SETTING.test(text)) return false;
  return text.includes(model) && UNKNOWN_TO_CODEX.test(text);
}

/**
 * Words that ask for what only the user can give. The application's own sentence in place of a command names the "menú
 * Cuentas".
 */
const ASKS_USER =
  /credit balance|out of credits|organi[sz]ation has been disabled|usage polic(?:y|ies)|upgrade to plus|(?:log|sign) ?in again|menú cuentas/i;

/** The agent's program is not there, or cannot run. */
export const isStartErr = (text: string) => /\bspawn .*\bE(?:NOENT|ACCES)\b/.test(text);

/** The provider takes no such request: it or its answer is too large, or it holds a file that cannot be read. */
export const isRefusedRequest = (text: string) =>
  /(?<!took )\btoo (?:large|long)\b|context (?:length|window)|output token maximum|\bAPI Error: 4(?!08|09|25|29)\d\d\b/i.test(
    text,
  );

/** An installation of Grok failed, and would fail the same way again. */
export const FALLO_INSTALACION_GROK =
  /installed Grok binary failed (?:safety )?validation|Grok installer authenticity check failed|did not create a safe Grok binary|downloaded Grok binary is not signed by/i;

const PASSING_REFUSAL = /\b(?:408|409|425|429)\b/;
const OF_ACCOUNTS_SERVICE =
  /la API de suscripciones (?:respondió|tardó|no contestó|envió)|no se pudo hablar con la API de suscripciones/i;

/** What the accounts service answered, and would answer again; undefined for the words of anybody else. */
function isRefusedByService(text: string): boolean | undefined {
  if (!OF_ACCOUNTS_SERVICE.test(text)) return undefined;
  // Whatever stands behind the first status is quoted.
  const status = /HTTP (\d{3})\b/.exec(text)?.[1] ?? '';
  return status.startsWith('4') && !PASSING_REFUSAL.test(status);
}

const LASTING =
  /not logged in|unauthor|forbidden|invalid api key|invalid request|bad request|no hay sesi[oó]n|too large|context length/i;
const OF_A_SERVICE =
  /api error|overloaded|service unavailable|bad gateway|gateway timeout|internal server error|upstream|temporarily unavailable|try again later/i;

/** The provider's service fails, not the task, and will work again. */
export function isProviderApiErr(text: string): boolean {
  const isRefused = isRefusedByService(text);
  if (isRefused !== undefined) return !isRefused;
  if (isTokenLimit(text) || isConnErr(text) || LASTING.test(text) || ASKS_USER.test(text)) return false;
  if (/\b4\d\d\b/.test(text) && !PASSING_REFUSAL.test(text)) return false;
  return /\b5\d\d\b/.test(text) || OF_A_SERVICE.test(text);
}

const NUNCA_SE_REINTENTA =
  /\bunauthor|forbidden|permission denied|api key|credential|sign(?:ed)?\s+out|session\s+invalid|expired|not logged in|reconnect chatgpt|resource[ _-]?exhausted|quota\s+(?:exceeded|exhausted)|insufficient/i;

/** Trying again changes nothing, or nothing before a limit lifts. */
const soundsLasting = (text: string) =>
  (NUNCA_SE_REINTENTA.test(text) && !isOfNetwork(text)) ||
  ASKS_USER.test(text) ||
  isTokenLimit(text) ||
  MODELO_NO_SERVIDO.test(text) ||
  isBadModelErr(text) ||
  FALLO_INSTALACION_GROK.test(text) ||
  isRefusedByService(text) === true;

/** The user must read it: without what it asks for, any new try fails too. */
const asksUser = ({ error, authRequired, needsUser }: FailedTurn) => authRequired || needsUser || error === FOLDER_GONE;

/**
 * Something outside the task ended it, so the task goes on. The rule asks for a known reason to stop, never for one to
 * go on: a failure of a new kind is a cut.
 */
export function esCorteExterno(answer: FailedTurn): boolean {
  const { error, externalKill } = answer;
  return (externalKill === true || error !== '') && !asksUser(answer) && !soundsLasting(error);
}

/** Tells a refusal of this one message, which none behind it would meet. */
const OF_ONE_MESSAGE = /usage polic(?:y|ies)/i;

/**
 * Whether the failure holds the chat's queue back. Until the user has mended something, its next message would fail in
 * the same way. A limit lifts by itself, and an agent that had begun to work may have failed at its own task.
 */
export function holdsQueue(answer: FailedTurn): boolean {
  const { error, safeToReplay, authRequired, lasting } = answer;
  // What was refused is this message, also when it asks the user for something.
  if (lasting) return authRequired === true;
  if (asksUser(answer) || isStartErr(error)) return true;
  return safeToReplay !== false && soundsLasting(error) && !isTokenLimit(error) && !OF_ONE_MESSAGE.test(error);
}
