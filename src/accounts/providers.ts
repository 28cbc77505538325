import type { ModelId, Provider } from './records.ts';

/** The providers whose credentials the accounts service may lease. */
export const ALLOWED_PROVIDERS: ReadonlySet<Provider> = new Set([
  'claude',
  'codex',
  'grok',
  'kimi',
  'glm',
  'meta',
  'qwen',
  'minimax',
]);

const PREFIXED: Provider[] = ['grok', 'kimi', 'glm', 'qwen', 'minimax', 'meta'];
const RETIRED = ['opencode', 'gemini'];

export function isProvider(name: string): name is Provider {
  return ALLOWED_PROVIDERS.has(name as Provider);
}

/** The provider of that name. Throws "unsupported_provider". */
export function normalizeProvider(name: unknown): Provider {
  const provider = typeof name === 'string' ? name.trim().toLowerCase() : '';
  if (!isProvider(provider)) throw new Error('unsupported_provider');
  return provider;
}

/**
 * The provider of a model; empty for a retired house. Every unknown id is Codex's, which the page's own rule for a
 * model's house never says.
 */
export function providerForModel(model: ModelId | null | undefined): Provider | '' {
  const id = (model ?? '').toLowerCase();
  const isOf = (house: string) => id.startsWith(`${house}:`);
  if (id.startsWith('claude')) return 'claude';
  return PREFIXED.find(isOf) ?? (RETIRED.some(isOf) ? '' : 'codex');
}
