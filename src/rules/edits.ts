// What an agent may do to the rules.
import type { Clock } from '../base/clock.ts';
import { type Fields, textOf } from '../base/json.ts';
import { canonicalProductText } from '../ui/product-text.ts';
import { nnNormalize } from './list.ts';
import type { Rule } from './records.ts';

const TEXT_MAX = 800;

/** Why a rule stays as it is. */
interface Refusal {
  /** For the agent. */
  refusal: string;
  /** For the user. */
  told: string;
}

export interface RuleEdit {
  name: string;
  /** What the list of a reply's actions says of it. */
  done: string;
  /** Changes the list in place; otherwise answers why it did not. */
  apply(rules: Rule[], payload: Fields, clock: Clock): Refusal | undefined;
}

const UNCHANGED = 'no rule was changed';
const NOTHING: Refusal = { refusal: UNCHANGED, told: 'no sé cuál es, o qué debe decir. Dímelo con sus palabras.' };

/** Why this text is refused, if it is. Half a rule may say the opposite of the whole. */
const tooLong = ({ length }: string): Refusal | undefined =>
  length > TEXT_MAX
    ? {
        refusal:
          `too long, ${UNCHANGED}: ${length} characters, and agents may write ${TEXT_MAX}. Leave out nothing: make two ` +
          'rules of it, or have the user change it: a rule that he opens in Prompts may have any length',
        told: `es demasiado larga para mí (${length} letras, y llego a ${TEXT_MAX}). Escríbela tú en Prompts.`,
      }
    : undefined;

const ruleText = (text: unknown) => textOf(text).trim();

/** A text as agents read it, who can only repeat what they have read. */
const readText = (text: string) => canonicalProductText(text).trim();

const hasText = (rule: Rule, text: unknown) => typeof text === 'string' && readText(rule.text) === readText(text);

const isNamed =
  ({ id, text }: Fields) =>
  (rule: Rule) =>
    rule.id === id || hasText(rule, text);

function add(rules: Rule[], { text, title, desc }: Fields, clock: Clock): Refusal | undefined {
  const written = ruleText(text);
  const refusal = written ? tooLong(written) : NOTHING;
  if (!refusal) rules.push(nnNormalize({ title, desc, text: written, enabled: true }, clock));
  return refusal;
}

function remove(rules: Rule[], payload: Fields): Refusal | undefined {
  const kept = rules.filter((rule) => !isNamed(payload)(rule));
  return rules.splice(0, rules.length, ...kept).length > kept.length ? undefined : NOTHING;
}

function toggle(rules: Rule[], payload: Fields): Refusal | undefined {
  const rule = rules.find(isNamed(payload));
  if (!rule) return NOTHING;
  rule.enabled = typeof payload.enabled === 'boolean' ? payload.enabled : !rule.enabled;
  return undefined;
}

function edit(rules: Rule[], { id, match, text, title, desc }: Fields): Refusal | undefined {
  const named = rules.find((rule) => rule.id === id) ?? rules.find((rule) => hasText(rule, match));
  const rule = named ?? rules.find((other) => hasText(other, text));
  if (!rule) return NOTHING;
  // A text that only tells which rule is meant, or repeats what stands there, may be longer than one that an agent writes.
  const written = named && !hasText(named, text) ? ruleText(text) : '';
  const given = Object.entries({ text: written || undefined, title, desc }).filter(
    ([, value]) => typeof value === 'string',
  );
  const refusal = given.length > 0 ? tooLong(written) : NOTHING;
  if (!refusal) Object.assign(rule, Object.fromEntries(given));
  return refusal;
}

/** The edits, in the order in which those of a reply are carried out. */
export const RULE_EDITS: readonly RuleEdit[] = [
  { name: 'rule_add', done: 'added a non-negotiable rule', apply: add },
  { name: 'rule_delete', done: 'deleted a non-negotiable rule', apply: remove },
  { name: 'rule_toggle', done: 'toggled a non-negotiable rule', apply: toggle },
  { name: 'rule_edit', done: 'edited a non-negotiable rule', apply: edit },
];
