import { PROVIDER_CREDENTIAL_ENV } from '../../accounts/main/credential-env.ts';
import type { ProviderCredential } from '../../accounts/records.ts';
import type { Environment } from '../../base/main/services.ts';

/** A shorter value is a switch, and would be found inside ordinary words. */
const SECRET_MIN = 8;

function longestFirst(values: (string | undefined)[]): string[] {
  return [...new Set(values)]
    .filter((value): value is string => typeof value === 'string' && value.length >= SECRET_MIN)
    .sort((a, b) => b.length - a.length);
}

/** What a child was given to sign in with, longest first. It may print any of it, in a shape no pattern knows. */
export function secretsOf(env: Environment, lease: ProviderCredential | null): string[] {
  const names = [...PROVIDER_CREDENTIAL_ENV, ...Object.keys(lease?.cli_env ?? {})];
  return longestFirst([lease?.access_token, ...names.map((name) => env[name])]);
}

/** The few that may be taken out of an answer: other variables can hold a placeholder that the answer needs. */
export function tokensOf(env: Environment, lease: ProviderCredential | null): string[] {
  return longestFirst([lease?.access_token, env.CLAUDE_CODE_OAUTH_TOKEN]);
}

export function withoutSecrets(text: string, secrets: string[]): string {
  return secrets.reduce((shown, secret) => shown.replaceAll(secret, '[redacted]'), text);
}
