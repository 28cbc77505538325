// Whether a message orders work from both Claude and ChatGPT. It is asked on every turn, of a text of any length.
import { providerForModel } from '../../accounts/providers.ts';
import type { ModelId } from '../../accounts/records.ts';
import * as words from './words.ts';

/** The houses whose turn may become one of two models. The others always work alone. */
const MAY_FORK = ['claude', 'codex', 'grok'];

export const isOnClaude = (model: ModelId | undefined): boolean => !model || model.startsWith('claude');

/** Looks at each stretch between two of `ends` that holds `key`, once, and at no other. */
function someStretch(text: string, ends: string, key: RegExp, holds: (stretch: string) => boolean): boolean {
  const search = new RegExp(key, 'g');
  for (let found = search.exec(text); found; found = search.exec(text)) {
    let start = found.index;
    let end = search.lastIndex;
    while (start > 0 && !ends.includes(text.charAt(start - 1))) start--;
    while (end < text.length && !ends.includes(text.charAt(end))) end++;
    if (holds(text.slice(start, end))) return true;
    search.lastIndex = end;
  }
  return false;
}

function speaksOfSeveral(sentence: string): boolean {
  return words.SEVERAL_MODELS.some(([first, second]) => {
    const found = first.exec(sentence);
    return !!found && second.test(sentence.slice(found.index + found[0].length));
  });
}

function mentionsMulti(text: string): boolean {
  if (!words.ORDER_VERB.test(text)) return false;
  return words.COUNCIL.test(text) || someStretch(text, words.SENTENCE_ENDS, words.MODEL_NOUN, speaksOfSeveral);
}

function ordersForeign(text: string, onClaude: boolean): boolean {
  const [other, own] = onClaude ? [words.GPT_NAME, words.CLAUDE_NAME] : [words.CLAUDE_NAME, words.OPENAI_MENTION];
  return other.test(text) && !own.test(text) && words.STRONG_VERB.test(text);
}

function namesBothOrdered(text: string): boolean {
  return someStretch(text, words.SENTENCE_ENDS, words.GPT_TOKEN, (sentence) => {
    if (!words.SENTENCE_VERB.test(sentence)) return false;
    const plain = sentence.replace(words.SKILL_NAMES, ' ');
    return words.CLAUDE_TOKEN.test(plain) && words.GPT_TOKEN.test(plain);
  });
}

/**
 * Whether a clause refuses ChatGPT. A negation reaches to the end of its clause, unless it fell on Claude and a new
 * order has begun since.
 */
function negatesGpt(clause: string): boolean {
  let negation: 'none' | 'open' | 'onClaude' = 'none';
  for (const [, negates, namesClaude, orders] of clause.matchAll(words.CLAUSE_WORDS)) {
    if (negates) negation = 'open';
    else if (negation === 'none') continue;
    else if (namesClaude) negation = 'onClaude';
    else if (!orders) return true;
    else if (negation === 'onClaude') negation = 'none';
  }
  return false;
}

function excludesForeign(text: string): boolean {
  return words.GPT_REJECTED.test(text) || someStretch(text, words.CLAUSE_ENDS, words.GPT_TOKEN, negatesGpt);
}

export function wantsBoth(message: string, model: ModelId | undefined): boolean {
  if (!MAY_FORK.includes(providerForModel(model))) return false;
  const text = message.toLowerCase();
  const ordered =
    namesBothOrdered(text) ||
    ((mentionsMulti(text) || ordersForeign(text, isOnClaude(model))) && !words.NEGATED_ORDER.test(text));
  return ordered && !excludesForeign(text);
}

/** Whether the two models are to debate. Otherwise they only answer side by side. */
export const wantsDebate = (message: string): boolean => words.DEBATE.test(message);
