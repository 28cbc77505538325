// Where a leased credential may be used, and its key.
import type { Provider, ProviderCredential } from '../../../../accounts/records.ts';
import { attempt } from '../../../../base/answer.ts';
import { COMPAT, isCompatProvider, MINIMAX_BASE, QWEN_DESTINO, USABLE_KEY } from './houses.ts';

/** The bridges' current addresses; empty while one does not listen. */
export interface BridgeAddresses {
  minimax(): string;
  qwen(): string;
}

const KEY_NAMES = [
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_API_KEY',
  'KIMI_API_KEY',
  'ZAI_API_KEY',
  'GLM_API_KEY',
  'OPENAI_API_KEY',
];

/** Fails with this code. What does not fit its house will not fit it at the next try either. */
export function fail(code: string, needsUser = true): never {
  throw Object.assign(new Error(code), { needsUser });
}

const withoutSlash = (text: string) => text.replace(/\/+$/, '');

/** The house's address. Throws for any that its key must not go to. */
export function urlDeLaCasa(provider: string, raw: string | undefined): URL {
  if (!isCompatProvider(provider)) fail('casa_compat_desconocida');
  const url = attempt(() => new URL(raw ?? '')) ?? fail('casa_compat_sin_direccion');
  const isPlain = url.protocol === 'https:' && !url.username && !url.password && !url.port;
  return isPlain && COMPAT[provider].hosts.includes(url.hostname) ? url : fail('casa_compat_direccion_inesperada');
}

export function baseAnthropic(
  provider: Provider,
  { cli_env, api_base }: ProviderCredential,
  bridges: BridgeAddresses,
): string {
  const given = cli_env.ANTHROPIC_BASE_URL;
  if (provider === 'minimax') {
    const named = [given, api_base].filter((address): address is string => !!address);
    if (named.length === 0) fail('casa_compat_sin_direccion');
    if (named.some((address) => withoutSlash(address) !== MINIMAX_BASE)) fail('casa_compat_direccion_inesperada');
    return bridges.minimax() || fail('minimax_puente_no_listo', false);
  }
  if (provider === 'qwen') {
    const { origin, pathname } = urlDeLaCasa(provider, api_base);
    if (withoutSlash(origin + pathname) !== QWEN_DESTINO) fail('casa_compat_direccion_inesperada');
    return bridges.qwen() || fail('qwen_puente_no_listo', false);
  }
  const { hostname, pathname } = urlDeLaCasa(provider, given || api_base);
  const path = withoutSlash(pathname);
  if (!given && provider === 'glm') return `https://${hostname}/api/anthropic`;
  return `https://${hostname}${path.replace(/\/v1$/, '')}`;
}

export function tokenCompat({ access_token, cli_env }: ProviderCredential): string {
  const candidates = [access_token, ...KEY_NAMES.map((name) => cli_env[name])];
  return candidates.find((key) => typeof key === 'string' && USABLE_KEY.test(key)) ?? fail('casa_compat_sin_clave');
}
