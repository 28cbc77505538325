// What a held credential puts into a child's environment, and what it takes out.
import type { Environment } from '../../base/main/services.ts';
import type { Provider } from '../records.ts';
import { credencialDeProveedor, subscriptionProviderIsActive } from './turn-scope.ts';

export const PROVIDER_CREDENTIAL_ENV: ReadonlySet<string> = new Set([
  'ANTHROPIC_API_KEY',
  'CLAUDE_API_KEY',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'OPENAI_API_KEY',
  'OPENAI_ACCESS_TOKEN',
  'CODEX_API_KEY',
  'CODEX_ACCESS_TOKEN',
  'XAI_API_KEY',
  'XAI_TOKEN',
  'GROK_API_KEY',
  'GROK_TOKEN',
  'GEMINI_API_KEY',
  'GOOGLE_API_KEY',
  'GOOGLE_APPLICATION_CREDENTIALS',
]);

const VARIABLE_NAME = /^[A-Z][A-Z0-9_]{1,80}$/;
/** A credential may redirect neither a home, the search path, the shell, the runtime nor the dynamic loader. */
const RESERVED_NAME = /^(?:HOME|CODEX_HOME|PATH|SHELL|NODE_OPTIONS|LD_|DYLD_)/;
const VALUE_MAX = 16_384;

interface Mode {
  ZUV_LOCAL: boolean;
}

export function scrubProviderCredentialEnv(env: Environment): Environment {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !PROVIDER_CREDENTIAL_ENV.has(name)));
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

/** A child that runs on a lease inherits no other credential. Without a lease it gets `base` itself. */
export function subscriptionSpawnEnv(provider: Provider | '', base: Environment, mode: Mode): Environment {
  if (!provider || !subscriptionProviderIsActive(provider)) return base;
  return { ...scrubProviderCredentialEnv(base), ...subscriptionEnvForProvider(provider, mode) };
}
