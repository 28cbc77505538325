// What an agent may do to the rules.
import type { Clock } from '../base/clock.ts';
import { type Fields, textOf } from '../base/json.ts';
import { canonicalProductText } from '../ui/product-text.ts';
import { nnNormalize } from './list.ts';
import type { Rule } from './records.ts';

const TEXT_MAX = 800;

export interface RuleEdit {
  name: string;
  /** What the list of a reply's actions says of it. */
  done: string;
  /** Changes the list in place; false when there was nothing to change. */
  apply(rules: Rule[], payload: Fields, clock: Clock): boolean;
}

const ruleText = (text: unknown) => textOf(text).trim().slice(0, TEXT_MAX);

/** A text as agents read it, who can only repeat what they have read. */
const readText = (text: string) => canonicalProductText(text).trim();

const hasText = (rule: Rule, text: unknown) => typeof text === 'string' && readText(rule.text) === readText(text);

const isNamed =
  ({ id, text }: Fields) =>
  (rule: Rule) =>
    rule.id === id || hasText(rule, text);

function add(rules: Rule[], { text, title, desc }: Fields, clock: Clock): boolean {
  const written = ruleText(text);
  if (!written) return false;
  rules.push(nnNormalize({ title, desc, text: written, enabled: true }, clock));
  return true;
}

function remove(rules: Rule[], payload: Fields): boolean {
  const kept = rules.filter((rule) => !isNamed(payload)(rule));
  return rules.splice(0, rules.length, ...kept).length > kept.length;
}

function toggle(rules: Rule[], payload: Fields): boolean {
  const rule = rules.find(isNamed(payload));
  if (!rule) return false;
  rule.enabled = typeof payload.enabled === 'boolean' ? payload.enabled : !rule.enabled;
  return true;
}

function edit(rules: Rule[], { id, match, text, title, desc }: Fields): boolean {
  const named = rules.find((rule) => rule.id === id) ?? rules.find((rule) => hasText(rule, match));
  const rule = named ?? rules.find((other) => hasText(other, text));
  if (!rule) return false;
  // A text that only tells which rule is meant may be longer than one that an agent may write.
  const changes = Object.entries({ text: named && (ruleText(text) || undefined), title, desc });
  const given = changes.filter(([, value]) => typeof value === 'string');
  Object.assign(rule, Object.fromEntries(given));
  return given.length > 0;
}

/** The edits, in the order in which those of a reply are carried out. */
export const RULE_EDITS: readonly RuleEdit[] = [
  { name: 'rule_add', done: 'added a non-negotiable rule', apply: add },
  { name: 'rule_delete', done: 'deleted a non-negotiable rule', apply: remove },
  { name: 'rule_toggle', done: 'toggled a non-negotiable rule', apply: toggle },
  { name: 'rule_edit', done: 'edited a non-negotiable rule', apply: edit },
];
