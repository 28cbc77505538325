// Whether an answer repeats the key that it was asked with.
import { parseJson } from '../../../../../base/json.ts';

/** The end of the string literal that begins at `start`: its closing quote, or the line end that breaks it. */
function literalEnd(text: string, start: number): number {
  for (let at = start + 1; at < text.length; at++) {
    const sign = text[at];
    if (sign === '\\') at++;
    else if (sign === '"' || sign === '\n' || sign === '\r') return at;
  }
  return text.length;
}

/**
 * Whether an escape may hide the key. Letters are escaped by their number alone; without such an escape, a literal says
 * what its bytes say.
 */
export const mayHide = (key: string, text: string): boolean =>
  text.includes('\\u') || (text.includes('\\') && /["\\/]/.test(key));

/**
 * Whether the answer holds the key, also behind JSON escapes, and in a member that a parser would drop. Each character
 * is looked at once, however broken the text is.
 */
export function lleva(key: string, raw: Buffer, text: string): boolean {
  if (!key) return false;
  if (raw.includes(key)) return true;
  if (!mayHide(key, text)) return false;
  for (let start = text.indexOf('"'); start !== -1; ) {
    const end = literalEnd(text, start);
    if (text[end] === '"' && String(parseJson(text.slice(start, end + 1)) ?? '').includes(key)) return true;
    start = text.indexOf('"', end + 1);
  }
  return false;
}
