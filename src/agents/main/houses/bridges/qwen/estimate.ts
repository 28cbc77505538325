import { type Fields, isRecord } from '../../../../../base/json.ts';

const IMAGEN_TOKENS = 1_600;
const CHARACTERS_PER_TOKEN = 3;

/** Estimates the tokens of a request. Embedded files count the same, whatever their size. */
export function estimaTokens({ system = '', messages = [], tools = [] }: Fields): number {
  let embedded = 0;
  const text = JSON.stringify([system, messages, tools], (_key, value) => {
    if (!isRecord(value) || value.type !== 'base64' || typeof value.data !== 'string') return value;
    embedded++;
    return '';
  });
  return Math.ceil(text.length / CHARACTERS_PER_TOKEN) + embedded * IMAGEN_TOKENS;
}
