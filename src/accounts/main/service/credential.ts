// A credential's normal form, its life, and the page's view of it.
import { MINUTE } from '../../../base/durations.ts';
import { isRecord, numberOf, recordOf, textOf } from '../../../base/json.ts';
import type { NormalizedCredential, ProviderCredential, SafeCredentialView } from '../../records.ts';

/** The least that is taken for a time in seconds since the epoch; from a thousand times this on, for milliseconds. */
const EARLIEST_SECOND = 1_000_000_000;
const SHORTEST_LIFE = MINUTE;
const UNKNOWN_LIFE = 5 * MINUTE;
const FRESH_MARGIN = MINUTE;

/** The service sends an account's id as a number or as text. */
export const idText = (id: unknown): string => (typeof id === 'number' ? String(id) : textOf(id));

/** A credential's normal form: a copy, whose other fields pass as they came. Throws "credential_unavailable". */
export function normalizeCredential(answer: unknown): NormalizedCredential {
  if (!isRecord(answer)) throw new Error('credential_unavailable');
  const account = recordOf(answer.account);
  return {
    ...answer,
    account_id: idText(answer.account_id ?? account.id),
    email: textOf(answer.email) || textOf(account.email),
    cli_env: { ...[answer.env, answer.cli_env].find(isRecord) },
  } as NormalizedCredential;
}

function expiryOf(expiresAt: number, life: number, now: number): number {
  if (expiresAt > EARLIEST_SECOND * 1000) return expiresAt;
  if (expiresAt > EARLIEST_SECOND) return expiresAt * 1000;
  return now + Math.max(SHORTEST_LIFE, life || UNKNOWN_LIFE);
}

export function withLife(credential: NormalizedCredential, now: number): ProviderCredential {
  const life = numberOf(credential.expires_in) * 1000;
  return {
    ...credential,
    _zuvExpiresAt: expiryOf(numberOf(credential.expires_at), life, now),
    _zuvCaducaLocal: life > 0 ? now + life : undefined,
  };
}

export const isFresh = ({ _zuvExpiresAt }: ProviderCredential, now: number): boolean =>
  _zuvExpiresAt - now > FRESH_MARGIN;

export function safeCredentialView(credential: NormalizedCredential): SafeCredentialView {
  const { provider, account_id, email, expires_at, expires_in, access_token, cli_env, cli_file } = credential;
  return {
    provider,
    accountId: account_id,
    email,
    expiresAt: numberOf(expires_at),
    expiresIn: numberOf(expires_in),
    available: Boolean(access_token || Object.keys(cli_env).length > 0 || cli_file?.path),
  };
}
