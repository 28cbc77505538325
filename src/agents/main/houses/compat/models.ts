/*
 * Turns an id such as `kimi:k3` into the model that the CLI is to run, with a name to show. The
 * part before the colon picks the house, and the rest gets its name from a table or from the
 * house's way of writing.
 */
import type { ModelId } from '../../../../accounts/records.ts';
import type { CompatModel } from '../../claude/compat-houses.ts';
import { COMPAT, type CompatProvider, ID, isCompatProvider } from './houses.ts';

/**
 * Names may omit their house: `casaCompat` turns "K3" into "Kimi K3".
 */
const NOMBRES = new Map([
  ['glm:glm-4.7', 'GLM-4.7'],
  ['glm:glm-5.3-flashx', 'GLM-5.3-FlashX'],
  ['kimi:k3', 'K3'],
  ['kimi:k3-256k', 'K3 256K'],
  ['kimi:kimi-for-coding', 'K2.8 Preview'],
  ['kimi:kimi-for-coding-highspeed', 'K2.7 Code Highspeed'],
]);

const capitalAfterHyphen = (text: string, joint: string) =>
  text.replace(/-([a-z])/g, (_, letter: string) => joint + letter.toUpperCase());

function shownPart(provider: CompatProvider, id: string): string {
  const known = NOMBRES.get(`${provider}:${id}`);
  if (known) return known;
  if (provider === 'minimax') return id;
  if (provider === 'qwen' && /^qwen/i.test(id)) return `Qwen${capitalAfterHyphen(id.slice('qwen'.length), ' ')}`;
  if (provider === 'glm' && /^glm-/i.test(id)) return `GLM${capitalAfterHyphen(id.slice('glm'.length), '-')}`;
  return id
    .replace(/^glm-/i, '')
    .replaceAll('-', ' ')
    .replace(/\b\w/g, (first) => first.toUpperCase());
}

/** The model of a compatible house. Null for any other house's model, and for an id that breaks the rule. */
export function casaCompat(model: ModelId): CompatModel | null {
  // Without a colon the index is -1 and only the last character is cut: `kimix` gives `kimi`, but
  // then an empty id, which ID refuses.
  const provider = model.slice(0, model.indexOf(':'));
  const id = model.slice(provider.length + 1);
  if (!isCompatProvider(provider) || !ID.test(id)) return null;
  const { name: house, maker, effort } = COMPAT[provider];
  const shown = shownPart(provider, id);
  const name = shown.toLowerCase().startsWith(house.toLowerCase()) ? shown : `${house} ${shown}`;
  return { provider, id, name, maker, effort };
}
