import { textOf } from '../../base/json.ts';

/** A phrase in a longer text is something that the agent read or wrote, never the provider's verdict. */
export const SHORT_TEXT_MAX = 300;

/** The trimmed text; empty when it is longer than `max`, or no text at all. */
export function shortText(value: unknown, max = SHORT_TEXT_MAX): string {
  const text = textOf(value).trim();
  return text.length > max ? '' : text;
}
