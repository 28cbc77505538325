// What a failed run of the Codex CLI was. These rules fail closed: only a failure that is positively known to be a
// passing one may be replayed, and never after an action.
import { FAILURE_SEPARATOR } from './codex-events.ts';
import { withoutDiagnosticRecords } from './codex-slow-statements.ts';

const LIMIT_RE =
  /\b(?:(?:usage|rate|token|context|plan|weekly|daily|monthly) limit|context (?:window|length|size)|quota|credits?|out of tokens?|too many requests|429|insufficient|billing|limit reached|exceeded|caps?|allowance|budget|ceiling|subscription|expired|(?:no|zero|0) (?:\w+ ?)?(?:tokens?|credits?|requests?|remaining)|remaining (?:tokens?|requests?)|resets? (?:at|in)|try again (?:at|in|after|on))\b|\b(?:capacit|exhaust|overload|throttl)/i;
const DETERMINISTIC_RE = /^codex exited \d+$/i;
const PERMANENT_RE =
  /\b(?:invalid|unsupported|unrecognized|unknown (?:option|parameter|argument|model)|malformed|bad request|schema|unauthorized|not (?:authorized|permitted)|(?:access|permission) denied|forbidden|authenticat(?:ion|e)|credentials?|40[0134])\b/i;
const TRANSIENT_RE =
  /\btemporar(?:y|ily) (?:transport|network|connection|server|service|failure|unavailab)|\b(?:timed out|stream disconnected|connection (?:reset|closed|refused|aborted)|network (?:error|(?:is )?unreachable)|ECONN(?:RESET|REFUSED|ABORTED)|ETIMEDOUT|EAI AGAIN|ENET(?:DOWN|UNREACH)|EPIPE|50[234])\b/i;
const SATURACION_RE = /\b(?:(?:at|over) capacity|too many requests)\b|\b(?:overload|throttl)/i;
const HILO_MUERTO_RE =
  /\b(?:no rollout (?:found|file)|rollout not found|rollout items\b[^\n]{0,80}\bnot found|thread\s+[0-9a-f-]{8,}\s+not found)\b/i;

/** The failure with its codes, such as "insufficient_quota" and "usageLimitReached", as words. */
function classifiable(failure: string): string {
  return failure.replace(/([a-z\d])(?=[A-Z])/g, '$1 ').replace(/[_.-]+/g, ' ');
}

function withoutOuterBlankLines(text: string): string {
  const end = text.trimEnd().length;
  if (end === 0) return '';
  const firstLine = text.lastIndexOf('\n', text.search(/\S/)) + 1;
  const lineBreak = text.slice(end).search(/\r?\n/);
  return text.slice(firstLine, lineBreak < 0 ? undefined : end + lineBreak);
}

/** One text for all that a run said of its failure; empty when the run counts as a success. */
export function codexFailureBlob(
  code: number | null,
  answer: string,
  streamError: string,
  stderr: string,
  completed = true,
  stderrCut = false,
): string {
  const structured = streamError.trim();
  if (code === 0) return completed && answer.trim() ? '' : structured;
  const preserved = withoutOuterBlankLines(withoutDiagnosticRecords(stderr, stderrCut));
  if (!structured) return preserved || `codex exited ${code}`;
  // Both in full: a limit that only standard error states must not hide behind a passing failure of the stream.
  const printed = preserved.trim();
  return printed && printed !== structured ? printed + FAILURE_SEPARATOR + structured : structured;
}

export function codexFailureRetryable(failure: string, hadAction?: boolean): boolean {
  const text = failure.trim();
  if (hadAction || DETERMINISTIC_RE.test(text)) return false;
  const words = classifiable(text);
  return TRANSIENT_RE.test(words) && !LIMIT_RE.test(words) && !PERMANENT_RE.test(words);
}

/** Whether the thread's rollout no longer exists, whatever else the text says. */
export const codexThreadDead = (failure: string): boolean => HILO_MUERTO_RE.test(failure);

/** Whether a fresh thread may replace a dead one. A refusal or a real limit forbids it, a busy provider does not. */
export function codexThreadGone(failure: string, hadAction?: boolean): boolean {
  if (hadAction || !codexThreadDead(failure)) return false;
  const words = classifiable(failure);
  return !PERMANENT_RE.test(words) && (!LIMIT_RE.test(words) || SATURACION_RE.test(words));
}

/** Whether one fresh run may follow this failed resume. The driver's `retryable` is needed, but never enough. */
export function codexResumeFallbackAllowed(
  result: { error?: string; hadAction?: boolean; retryable?: boolean } | null | undefined,
): boolean {
  if (typeof result?.error !== 'string' || result.hadAction) return false;
  return codexThreadGone(result.error) || (result.retryable === true && codexFailureRetryable(result.error));
}
