// What the user reads while the CLI asks its provider again. It does so for three minutes before it gives up.
import { type House, houseName } from '../../../accounts/houses.ts';
import { type Fields, numberOf } from '../../../base/json.ts';

/** What the user reads once the provider has answered. */
export const THINKING = 'Thinking…';

const REASONS = new Map<unknown, string>([
  ['rate_limit', 'too many requests'],
  ['authentication_failed', 'the session is refused'],
]);

function reasonOf({ error, error_status }: Fields, house: House): string {
  if (error === 'overloaded') return `${houseName(house)} is overloaded`;
  if (error_status === 403) return 'access is refused';
  return REASONS.get(error) ?? (numberOf(error_status) ? 'the service fails' : 'no connection');
}

/** The label of a `system/api_retry` event. One without a status got no answer at all. */
export const retryLabel = (event: Fields, house: House): string =>
  `Reconnecting… ${numberOf(event.attempt)}/${numberOf(event.max_retries)}: ${reasonOf(event, house)}`;

/**
 * Whether such an event says that the key was refused, and not for the first time. From another house than Claude a 403
 * may mean a spent plan, and only the CLI's last words tell.
 */
export const isKeyRefused = ({ attempt, error, error_status }: Fields, house: House): boolean =>
  error === 'authentication_failed' && numberOf(attempt) > 1 && (house === 'claude' || error_status !== 403);
