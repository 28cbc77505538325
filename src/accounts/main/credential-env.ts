// What a held credential puts into a child's environment, and what is taken out.
import type { Environment } from '../../base/main/services.ts';
import type { Provider } from '../records.ts';
import { keyVariablesOf, scrubProviderCredentialEnv, withoutOtherSignIns } from './provider-variables.ts';
import { credencialDeProveedor, subscriptionProviderIsActive } from './turn-scope.ts';

export { PROVIDER_CREDENTIAL_ENV } from './provider-variables.ts';

/** Keys with which Claude's program does without the user's own sign-in. */
const CLAUDE_KEYS = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN'];
const CLAUDE_MODEL = /^(?:ANTHROPIC|CLAUDE_CODE)_(?:[A-Z]+_)*MODEL$/;
const VALUE_MAX = 16_384;

interface Mode {
  ZUV_LOCAL: boolean;
}

function mayBeLeased(provider: Provider, name: string): boolean {
  const isForClaude = name === 'ANTHROPIC_BASE_URL' || CLAUDE_MODEL.test(name);
  return keyVariablesOf(provider).includes(name) || (provider === 'claude' && isForClaude);
}

/** Whether a variable can hold the value. The system refuses a NUL, with an error that quotes the value. */
const isFit = (value: unknown) => typeof value === 'string' && value.length <= VALUE_MAX && !value.includes('\0');

/**
 * What a lease puts into a child's environment: the keys of its house, and for Claude an address and the names of
 * models. Nobody can list all the variables that make some program of an agent's run a command, load a file or use a
 * proxy, so a lease brings no other.
 */
export function subscriptionEnvForProvider(provider: Provider, { ZUV_LOCAL }: Mode): Record<string, string> {
  const given = Object.entries(credencialDeProveedor(provider)?.cli_env ?? {});
  const env = Object.fromEntries(given.filter(([name, value]) => mayBeLeased(provider, name) && isFit(value)));
  // An address without a key would be sent the user's own. The program takes a blank one for none.
  if (!CLAUDE_KEYS.some((name) => env[name]?.trim())) delete env.ANTHROPIC_BASE_URL;
  if (ZUV_LOCAL && provider === 'claude') env.CLAUDE_CODE_SUBAGENT_PROMPT_CACHE_TTL = '1h';
  return env;
}

/**
 * The environment of a command. On a lease, a house's program sees no key or address but the leased ones. Without a
 * lease it sees no other house's sign-in; API keys stay, because an agent's commands may need them for the user's
 * project. Any other command gets `base` itself.
 */
export function subscriptionSpawnEnv(provider: Provider | '', base: Environment, mode: Mode): Environment {
  if (!provider) return base;
  if (!subscriptionProviderIsActive(provider)) return withoutOtherSignIns(base, provider);
  return { ...scrubProviderCredentialEnv(base), ...subscriptionEnvForProvider(provider, mode) };
}
