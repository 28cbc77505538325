import { PROVIDER_CREDENTIAL_ENV } from '../../accounts/main/credential-env.ts';
import type { ProviderCredential } from '../../accounts/records.ts';
import type { Environment } from '../../base/main/services.ts';

/** A shorter value is a switch, and would be found inside ordinary words. */
const SECRET_MIN = 8;

/** What a child was given to sign in with, longest first. It may print any of it, in a shape no pattern knows. */
export function secretsOf(env: Environment, lease: ProviderCredential | null): string[] {
  const names = [...PROVIDER_CREDENTIAL_ENV, ...Object.keys(lease?.cli_env ?? {})];
  return [lease?.access_token, ...names.map((name) => env[name])]
    .filter((value): value is string => typeof value === 'string' && value.length >= SECRET_MIN)
    .sort((a, b) => b.length - a.length);
}

export function withoutSecrets(text: string, secrets: string[]): string {
  return secrets.reduce((shown, secret) => shown.replaceAll(secret, '[redacted]'), text);
}
