// Names come from outside: from folders, from other programs, from agents and other users. In an agent's context none
// of them may pass for the words around it.
import { MENTION_SIGN } from '../../agents/mentions.ts';
import { escaped } from '../../base/json.ts';
import { TOLD_MAX } from '../../outcome/directives/targets.ts';
import { canonicalProductText } from '../../ui/product-text.ts';

const ACTING = new RegExp(String.raw`[\x7f-\x9f\u2028\u2029]|(?<=@)@|${MENTION_SIGN.source}(?!@)`, 'g');

/**
 * The name as a JSON string, on one line: an agent can put it into a directive as it stands. No directive in it acts
 * when a reply quotes it, no file that it names as "@path" is opened, and the product's short name in it survives
 * `canonicalProductText`.
 */
function inert(name: string): string {
  const json = JSON.stringify(name).replace(ACTING, escaped);
  return canonicalProductText(json) === json ? json : json.replaceAll('ZUV', `${escaped('Z')}UV`);
}

/** The name in quotes. Of a very long one only the beginning, which is enough to find it by. */
export function quoted(name: string): string {
  return name.length > TOLD_MAX ? `${inert(name.slice(0, TOLD_MAX))}…` : inert(name);
}

/** The name in quotes, or without them when it is a single word. */
export function word(name: string): string {
  const json = quoted(name);
  return /^"[\p{L}\p{N}_.?-]+"$/u.test(json) ? json.slice(1, -1) : json;
}

/** The whole path, without quotes when it has neither spaces nor signs that could end the line's words. */
export function path(name: string): string {
  const json = inert(name);
  return /^"[\p{L}\p{N}_.~<>/-]+"$/u.test(json) ? json.slice(1, -1) : json;
}

export const listed = (entries: readonly string[], separator = ', ') => entries.join(separator) || '(none)';
