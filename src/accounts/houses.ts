import type { Provider } from './records.ts';

/** A provider as sentences name it: Codex is "openai" here. */
export type House = Exclude<Provider, 'codex'> | 'openai';

const HOUSE_NAMES = new Map<string, string>([
  ['openai', 'ChatGPT'],
  ['grok', 'Grok'],
  ['kimi', 'Kimi'],
  ['glm', 'GLM'],
  ['qwen', 'Qwen'],
  ['meta', 'Meta'],
  ['minimax', 'MiniMax'],
]);

/** The houses whose own sign-in the session sentences name. Where a text names several, the first one wins. */
export const CASAS_SESION = ['claude', 'openai', 'grok'] as const satisfies readonly House[];

/** The house's name. Any id that is not known shows as Claude. */
export const houseName = (house: string): string => HOUSE_NAMES.get(house) ?? 'Claude';

export const houseOf = (provider: Provider): House => (provider === 'codex' ? 'openai' : provider);
