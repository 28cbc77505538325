import { isRecord, textOf } from '../../base/json.ts';
import { sha256OfText } from '../../base/sha256.ts';
import { KiB } from '../../base/sizes.ts';
import type { OwnerContext } from '../records.ts';

const PROMPT_MAX = 32 * KiB;
const RULES_MAX = 40;
const RULE_LENGTH_MAX = 2000;

export function ownerCtxOf(prompt: string, rules: readonly string[]): OwnerContext {
  const said = rules.map((rule) => rule.trim()).filter(Boolean);
  return {
    prompt: prompt.slice(0, PROMPT_MAX),
    rules: said.slice(0, RULES_MAX).map((rule) => rule.slice(0, RULE_LENGTH_MAX)),
  };
}

/** What the service holds as the owner's; null for nothing. */
export function readOwnerContext(value: unknown): OwnerContext | null {
  if (!isRecord(value)) return null;
  return ownerCtxOf(textOf(value.prompt), Array.isArray(value.rules) ? value.rules.map(textOf) : []);
}

/**
 * The hash of prompt and rules. Each chat of a workspace notes what went out with it, and the text itself would fill
 * page storage.
 */
export const hashOf = (ctx: OwnerContext) => sha256OfText(JSON.stringify(ctx));
