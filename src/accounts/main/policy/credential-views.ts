import { sha256Hex } from '../../../base/main/hash.ts';
import type { ProviderCredential } from '../../records.ts';

/** A credential, or a copy of some of its fields. */
export type CredentialCopy = Partial<ProviderCredential>;

type MaybeCredential = CredentialCopy | null | undefined;

/** The credential that an attempt really ran with, by value. It holds the token, so it is as secret as the credential. */
export interface CredentialSnapshot {
  huella: string;
  token: string;
  /** 0 when unknown, like `exp`. */
  cuenta: number;
  exp: number;
  /** Has the fingerprint and the life of the original. */
  rej: CredentialCopy;
}

/** The fingerprint, which is all that the memories keep of a credential. Empty without one. */
export function huellaCred(credential: MaybeCredential): string {
  if (!credential) return '';
  const { cli_env, headers, access_token } = credential;
  return sha256Hex(`${JSON.stringify(cli_env ?? {})}|${JSON.stringify(headers ?? {})}|${access_token ?? ''}`);
}

/** The token that the Claude CLI will use. */
export function tokenDeCred(credential: MaybeCredential): string {
  const { cli_env, env, access_token } = credential ?? {};
  return cli_env?.CLAUDE_CODE_OAUTH_TOKEN || env?.CLAUDE_CODE_OAUTH_TOKEN || access_token || '';
}

/** The expiry in milliseconds, by this computer's clock where the lease allows; 0 when unknown. */
export function vidaDeCred(credential: MaybeCredential): number {
  return credential?._zuvCaducaLocal || credential?._zuvExpiresAt || 0;
}

export function fotoCredTurno(credential: MaybeCredential, requestedAccount = 0): CredentialSnapshot | null {
  if (!credential) return null;
  const { cli_env, headers, access_token, account_id, _zuvCaducaLocal, _zuvExpiresAt } = credential;
  return {
    huella: huellaCred(credential),
    token: tokenDeCred(credential),
    cuenta: Number(account_id) || requestedAccount,
    exp: vidaDeCred(credential),
    rej: {
      ...(cli_env && { cli_env: { ...cli_env } }),
      ...(headers && { headers: { ...headers } }),
      access_token,
      account_id,
      _zuvCaducaLocal,
      _zuvExpiresAt,
    },
  };
}
