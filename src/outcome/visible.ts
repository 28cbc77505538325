// Fenced code in a reply is quoted content: nothing in it counts as protocol, and nothing changes it. Of a directive in any
// other quotation only the name is left, for every reader.

import { withoutQuotedDirectives } from '../agents/quotations.ts';
import { changeOutsideCode, stretchesOutsideCode } from '../base/fences.ts';
import { foldEmptyLines, type MaybeText } from '../base/prose.ts';
import { withoutDirectives } from './marks.ts';

export function outsideCode(text: MaybeText, transform: (stretch: string) => string): string {
  return changeOutsideCode(withoutQuotedDirectives(text ?? ''), transform);
}

/** What every reader of directives, waits and progress reports reads. */
export function protocolText(text: MaybeText): string {
  const whole = withoutQuotedDirectives(text ?? '');
  return stretchesOutsideCode(whole)
    .map(({ start, end }) => whole.slice(start, end))
    .join('\n');
}

type Replacer = (match: string, ...groups: string[]) => string;

export function replaceOutsideCode(text: MaybeText, pattern: RegExp | string, replacement: string | Replacer): string {
  // `replace` takes either kind of replacement, but its type has no form for "one or the other".
  return outsideCode(text, (stretch) => stretch.replace(pattern, replacement as string));
}

/** What the chat shows of a reply. */
export function visible(text: MaybeText): string {
  return outsideCode(text, (stretch) => foldEmptyLines(withoutDirectives(stretch))).trim();
}

/** Whether a cap of `count` words cuts a text of `words` words. */
export function cuts(count: number | null | undefined, words: number): count is number {
  return typeof count === 'number' && Number.isInteger(count) && count > 0 && count < words;
}

/** The visible text, cut to `count` words. */
export function limit(text: MaybeText, count?: number | null): string {
  const shown = visible(text);
  const words = shown.match(/\S+/g) ?? [];
  return cuts(count, words.length) ? `${words.slice(0, count).join(' ')}…` : shown;
}
