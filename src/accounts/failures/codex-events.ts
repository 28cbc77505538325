// The failures that the Codex CLI reports in its event stream, as text.
import { findText } from '../../base/find.ts';
import { isRecord } from '../../base/json.ts';

export const FAILURE_SEPARATOR = ' | ';

const CODE_DEPTH = 4;
/** Far beyond any real payload, and far below what overflows the stack. */
const TEXT_DEPTH = 16;

/** Joins the texts, without the empty ones and those that an earlier one already holds in any case. */
function joinNew(texts: string[]): string {
  const present = texts.filter(Boolean);
  if (present.length < 2) return present[0] ?? '';
  const kept: string[] = [];
  const known: string[] = [];
  for (const text of present) {
    const lower = text.toLowerCase();
    if (known.some((earlier) => findText(earlier, lower) >= 0)) continue;
    kept.push(text);
    known.push(lower);
  }
  return kept.join(FAILURE_SEPARATOR);
}

/** The words of a failure. Every field counts, so that a passing `message` cannot hide a limit stated in `detail`. */
export function errorText(value: unknown, depth = 0): string {
  if (typeof value === 'string') return value.trim();
  if (!isRecord(value) || depth > TEXT_DEPTH) return '';
  return joinNew([value.message, value.error, value.detail, value.details].map((inner) => errorText(inner, depth + 1)));
}

function codeText(code: unknown): string {
  if (typeof code === 'string') return code.trim();
  return Number.isFinite(code) ? String(code) : '';
}

/** The codes of a failure, each once. */
export function errorCode(value: unknown, depth = 0): string {
  if (!isRecord(value) || depth > CODE_DEPTH) return '';
  const own = [value.code, value.status, value.reason, value.error_code, value.type].map(codeText);
  const nested = [value.error, value.details, value.detail, value.message].map((inner) => errorCode(inner, depth + 1));
  return [...new Set([...own, ...nested].filter(Boolean))].join(FAILURE_SEPARATOR);
}

/** The words and codes of an `error` or `turn.failed` event; empty for any other. */
export function codexEventError(event: unknown): string {
  if (!isRecord(event) || (event.type !== 'error' && event.type !== 'turn.failed')) return '';
  const { message, error, details, detail, code, status, reason, error_code } = event;
  const hasOwnCode = (code ?? status ?? reason ?? error_code) !== undefined;
  return joinNew([
    errorText(message),
    errorText(error),
    errorText(details),
    errorText(detail),
    errorCode(error),
    errorCode(details),
    errorCode(detail),
    errorCode(message),
    hasOwnCode ? errorCode({ code, status, reason, error_code }) : '',
  ]);
}

/** The failures of one stream as one text. The CLI says most of them twice. */
export function codexStreamError(failures: string[]): string {
  const kept: string[] = [];
  let known = '';
  for (const failure of failures) {
    const lower = failure.toLowerCase();
    if (findText(known, lower) >= 0) continue;
    kept.push(failure);
    known += known ? FAILURE_SEPARATOR + lower : lower;
  }
  return kept.join(FAILURE_SEPARATOR);
}
