import { isRecord, textOf } from '../../base/json.ts';
import { sha256OfText } from '../../base/sha256.ts';
import { KiB } from '../../base/sizes.ts';
import type { Along, OwnerContext } from '../records.ts';

export const PROMPT_MAX = 32 * KiB;
export const RULES_MAX = 40;
export const RULE_LENGTH_MAX = 2000;

/** What of the user's own words is to go along. The prompt is null when it could not be read. */
export interface OwnWords {
  prompt: string | null;
  rules: string[];
}

export function ownerCtxOf(prompt: string, rules: readonly string[]): OwnerContext {
  const said = rules.map((rule) => rule.trim()).filter(Boolean);
  return {
    prompt: prompt.slice(0, PROMPT_MAX),
    rules: said.slice(0, RULES_MAX).map((rule) => rule.slice(0, RULE_LENGTH_MAX).trim()),
  };
}

/** What the service holds as the owner's; null for nothing. */
export function readOwnerContext(value: unknown): OwnerContext | null {
  if (!isRecord(value)) return null;
  return ownerCtxOf(textOf(value.prompt), Array.isArray(value.rules) ? value.rules.map(textOf) : []);
}

export const NOTHING: OwnerContext = { prompt: '', rules: [] };
export const NOTHING_ALONG: Along = { prompt: false, rules: false };

export const alongIn = (ctx: OwnerContext | null): Along => ({
  prompt: Boolean(ctx?.prompt.trim()),
  rules: Boolean(ctx?.rules.length),
});

/** The names of the owner's words, as he reads them. */
export const wordsAlong = ({ prompt, rules }: Along): string[] => [
  ...(prompt ? ['las instrucciones del espacio de trabajo'] : []),
  ...(rules ? ['tus reglas'] : []),
];

/** What goes along with a new share; null for nothing. */
export function contextOf({ prompt, rules }: OwnWords): OwnerContext | null {
  const ctx = { prompt: prompt ?? '', rules };
  const has = alongIn(ctx);
  return has.prompt || has.rules ? ctx : null;
}

export const bothAllow = (one: Along, other: Along): Along => ({
  prompt: one.prompt && other.prompt,
  rules: one.rules && other.rules,
});

/** The context without what is not to go along. An absent one would leave the others what they have. */
export const onlyAlong = ({ prompt, rules }: OwnerContext, along: Along): OwnerContext => ({
  prompt: along.prompt ? prompt : '',
  rules: along.rules ? rules : [],
});

/**
 * The hash of prompt and rules. Each chat of a workspace notes what went out with it, and the text itself would fill
 * page storage.
 */
export const hashOf = (words: OwnWords) => sha256OfText(JSON.stringify(words));
