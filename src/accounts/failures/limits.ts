// Whether a CLI reports a usage or rate limit.
import { numberOf, textOf } from '../../base/json.ts';
import { shortText } from './short-text.ts';

/** The fields of a `result` event that reports an error, as the CLI sent them. */
export interface CliFailureRecord {
  result?: unknown;
  error?: unknown;
  api_error_status?: unknown;
  status?: unknown;
  /** The Claude CLI's codes. The last one stands where the conversation tells of the failure. */
  api_error?: unknown;
  stop_reason?: unknown;
  terminal_reason?: unknown;
  notice?: unknown;
}

/** The record's `result`, else its `error`; empty when neither holds a text. */
export function failureTextOf({ result, error }: CliFailureRecord): string {
  return textOf(result) || textOf(error);
}

/** The record's `api_error_status`, else its `status`, else 0. */
export function failureStatusOf({ api_error_status, status }: CliFailureRecord): number {
  return numberOf(api_error_status) || numberOf(status);
}

const NAMES_A_LIMIT = /rate.?limit|(?:session|usage|token) limit/i;
/** The look-ahead holds on to a line's first "hit your", so that a line full of them is read only once. */
const HIT_YOUR_LIMIT = /^(?=(.*?hit your))\1.*limit/im;
const LIMIT_NOTICE =
  /^['"`]?\s*(?:claude\s+)?(?:(?:usage|weekly|\d ?-? ?hour) limit reached|you'?ve\s+(?:hit|reached)\b[^.]*\blimit\b|limit reached\b[^.]*\breset)/i;

export function isLimitErr(record: CliFailureRecord | null | undefined): boolean {
  if (!record) return false;
  if ([record.api_error_status, record.status].map(numberOf).includes(429)) return true;
  const text = failureTextOf(record);
  return NAMES_A_LIMIT.test(text) || HIT_YOUR_LIMIT.test(text);
}

/** Whether a normal answer is really a limit notice. A real answer about limits does not begin like one. */
export const isLimitNoticeText = (answer: unknown): boolean => LIMIT_NOTICE.test(shortText(answer));
