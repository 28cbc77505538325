import { textOf } from '../../base/json.ts';

/** The longest text that may be a verdict: a phrase in a longer one is something that the agent read or wrote. */
const SHORT_TEXT_MAX = 300;

/** The trimmed text; empty when it is a long one, or no text at all. */
export function shortText(value: unknown): string {
  const text = textOf(value).trim();
  return text.length > SHORT_TEXT_MAX ? '' : text;
}
