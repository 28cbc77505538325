// A failure as the user reads it: one plain sentence, whoever wrote its text.
import { sanitizeProviderDiagnostic } from '../../../accounts/failures/diagnostic.ts';
import { quotedJson } from '../../../accounts/failures/quoted-json.ts';
import { parseJson, recordOf } from '../../../base/json.ts';
import type { FailedTurn } from '../../records.ts';

const NO_DIAGNOSTIC = 'The provider stopped without returning a diagnostic. The unfinished task was preserved.';
const UNREADABLE = 'The provider returned an unreadable diagnostic. The unfinished task was preserved.';
const LIMIT = "You've hit your session limit — try again after it resets.";
const SIGNED_OUT = 'No hay sesión con el modelo. Entra desde el menú Cuentas (aquí no se usan comandos).';

const NO_PROGRAM = 'Falta el programa del agente, o no se puede abrir.';

const SHOWN_MAX = 220;

/** Finds how the system says that there is no such program. */
const IS_MISSING = /\bspawn\b.*\b(?:ENOENT|EACCES)\b/;

/** Finds what has the user run a command: there is no command line here. The last one names no way at all. */
const GIVES_A_COMMAND = /\/login\b|claude login|codex login|\brun\s+`?\/|^not logged in\.?$/i;

const HOLDS_JSON = /^\{|"is_error"|"result"|\{\s*"(?:type|error|message|detail)"/;
/** Finds the sentence in a provider's JSON, also when that was cut. */
const RESULT = /"(?:result|message)"\s*:\s*"([^"]+)/;
const NAMES_A_LIMIT = /429|(?:session|usage) limit|rate.?limit/i;
/** Finds the status before an answer that says nothing itself: "unexpected status 402 Payment Required: {…}". */
const STATUS = /^[^{]*\b[45]\d\d\b[^{:]*/;

function sentenceIn(json: string): string {
  const { result, error } = recordOf(parseJson(json.slice(json.indexOf('{'))));
  const value = result || error;
  const said = value && typeof value !== 'object' ? String(value) : quotedJson(json)?.words;
  if (said?.trim() && !said.startsWith('{')) return said;
  const quoted = RESULT.exec(json)?.[1]?.replace(/\\u[\da-f]{4}/gi, ' ');
  return quoted?.trim() || (NAMES_A_LIMIT.test(json) ? LIMIT : (STATUS.exec(json)?.[0] ?? UNREADABLE));
}

export function cleanErr(text: string | null | undefined): string {
  const said = text?.trim();
  if (!said) return NO_DIAGNOSTIC;
  if (GIVES_A_COMMAND.test(said)) return SIGNED_OUT;
  if (IS_MISSING.test(said)) return NO_PROGRAM;
  if (HOLDS_JSON.test(said)) return sanitizeProviderDiagnostic(sentenceIn(said));
  const shown = sanitizeProviderDiagnostic(said);
  return shown.length > SHOWN_MAX ? `${shown.slice(0, SHOWN_MAX)}…` : shown;
}

/**
 * The failure in one sentence. What the application itself asks of the user is never cut, for it ends with how to go
 * on. Nor is a refusal, whose words may be the user's own, from a hook.
 */
export function sentenceOf({ error, needsUser, sesionSuscripcion, lasting }: FailedTurn): string {
  const isAsked = (needsUser || sesionSuscripcion) && !GIVES_A_COMMAND.test(error);
  return isAsked || (lasting && error && !HOLDS_JSON.test(error)) ? error : cleanErr(error);
}
