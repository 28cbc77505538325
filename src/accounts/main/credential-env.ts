// What a held credential puts into a child's environment, and what is taken out.
import type { Environment } from '../../base/main/services.ts';
import type { Provider } from '../records.ts';
import { scrubProviderCredentialEnv, withoutOtherSignIns } from './provider-variables.ts';
import { credencialDeProveedor, subscriptionProviderIsActive } from './turn-scope.ts';

export { PROVIDER_CREDENTIAL_ENV } from './provider-variables.ts';

const VARIABLE_NAME = /^[A-Z][A-Z0-9_]{1,80}$/;
/** A credential may redirect neither a home, the search path, the shell, the runtime nor the dynamic loader. */
const RESERVED_NAME = /^(?:HOME|CODEX_HOME|PATH|SHELL|NODE_OPTIONS|LD_|DYLD_)/;
const VALUE_MAX = 16_384;

interface Mode {
  ZUV_LOCAL: boolean;
}

function mayReachChild([name, value]: [string, unknown]): boolean {
  // The system refuses a NUL, with an error that quotes the value.
  const isFitText = typeof value === 'string' && value.length <= VALUE_MAX && !value.includes('\0');
  return isFitText && VARIABLE_NAME.test(name) && !RESERVED_NAME.test(name);
}

export function subscriptionEnvForProvider(provider: Provider, { ZUV_LOCAL }: Mode): Record<string, string> {
  const variables = Object.entries(credencialDeProveedor(provider)?.cli_env ?? {});
  const env = Object.fromEntries(variables.filter(mayReachChild));
  if (ZUV_LOCAL && provider === 'claude') env.CLAUDE_CODE_SUBAGENT_PROMPT_CACHE_TTL = '1h';
  return env;
}

/**
 * On a lease a house's program sees no key or address but that. Without one it sees no other house's sign-in; API keys
 * stay, because an agent's commands may need them for the user's project. Any other command gets `base` itself.
 */
export function subscriptionSpawnEnv(provider: Provider | '', base: Environment, mode: Mode): Environment {
  if (!provider) return base;
  if (!subscriptionProviderIsActive(provider)) return withoutOtherSignIns(base, provider);
  return { ...scrubProviderCredentialEnv(base), ...subscriptionEnvForProvider(provider, mode) };
}
