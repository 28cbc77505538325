// What a provider said, made fit to be shown or logged.
import { attempt } from '../../base/answer.ts';
import { recordOf } from '../../base/json.ts';
import { APP_NAME } from '../../base/product.ts';
import { MiB } from '../../base/sizes.ts';

const DIAGNOSTIC_MAX = 500;
/** The most that is read of a failure. Replacing millions of matches in one text ends the process. */
export const FAILURE_TEXT_MAX = MiB;

// biome-ignore lint/suspicious/noControlCharactersInRegex: the escape character is what it looks for
export const TERMINAL_ESCAPE = /\x1b\[[0-?]*[ -/]*[@-~]/g;
const BEARER = /\bbearer [\w.~+/=-]+/gi;
const NAMED_SECRET = /(api[_ -]?key|(?:access|refresh)[_ -]?token|client[_ -]?secret) ?[:=] ?[^\s;,]+/gi;
const LONG_WORD = /[\w-]{40}[\w-]*/g;
const LOCAL_PATH = /\/(?:Users|private|tmp|var\/folders)\/[^\s;,]*/g;
const SHORT_LAST_WORD = /(?<![\w-])[\w-]{1,39}$/;

function headOf(value: unknown): string {
  // Parsed JSON can hold a `toString` of its own, which makes the conversion throw.
  const text = attempt(() => String(value ?? '')) ?? '';
  // A token that was cut would be too short to be known for one.
  return text.length > FAILURE_TEXT_MAX ? text.slice(0, FAILURE_TEXT_MAX).replace(SHORT_LAST_WORD, '') : text;
}

/** One line of at most 500 characters, without tokens, named secrets or the user's paths. */
export function sanitizeProviderDiagnostic(value: unknown): string {
  return headOf(value)
    .replace(TERMINAL_ESCAPE, '')
    .replace(/\s{2,}|[^\S ]/g, ' ')
    .trim()
    .replace(BEARER, 'Bearer [redacted]')
    .replace(NAMED_SECRET, '$1=[redacted]')
    .replace(LONG_WORD, '[redacted]')
    .replace(LOCAL_PATH, '[local path]')
    .slice(0, DIAGNOSTIC_MAX);
}

export function providerFailureMessage(failure: unknown, label = 'AI provider'): string {
  const { message, error, result } = recordOf(failure);
  const reason = sanitizeProviderDiagnostic(message || error || result || '');
  if (reason) return `${label}: ${reason}`;
  return `${label} stopped without returning a reason. Please retry; ${APP_NAME} will preserve the unfinished task.`;
}
