// What the user reads while the CLI asks its provider again. It does so for three minutes before it gives up.
import { type Fields, numberOf } from '../../../base/json.ts';

/** Once the provider has answered. */
export const THINKING = 'Thinking…';

const REASONS = new Map<unknown, string>([
  ['overloaded', 'Claude is overloaded'],
  ['rate_limit', 'too many requests'],
  ['authentication_failed', 'the session is refused'],
]);

/** Of a `system/api_retry` event. One without a status got no answer at all. */
export function retryLabel({ attempt, max_retries, error, error_status }: Fields): string {
  const reason = REASONS.get(error) ?? (numberOf(error_status) ? 'the service fails' : 'no connection');
  return `Reconnecting… ${numberOf(attempt)}/${numberOf(max_retries)}: ${reason}`;
}
