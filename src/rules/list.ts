// The user's rules as they are stored. Their order is the one in which agents read them.
import type { Clock } from '../base/clock.ts';
import { timedId } from '../base/ids.ts';
import { type Fields, firstText, parseJsonList, recordsOf } from '../base/json.ts';
import { _trimWords } from '../base/prose.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { Rule } from './records.ts';

const KEY = 'nonneg';

/** What a new user starts with. */
const SEED = [
  {
    title: 'Solo español',
    desc: 'Responde siempre en español',
    text: 'Responde siempre en español, independientemente del idioma en que escriba el usuario.',
    enabled: true,
  },
  {
    title: 'Menos de 50 palabras',
    desc: 'Respuestas de menos de 50 palabras',
    text:
      'Keep every reply under 50 words, unless the user explicitly asks for a longer/extensive answer in that specific ' +
      'message.',
    enabled: false,
  },
];

/** A rule from its stored fields. Old records hold their text as `rule`. */
export function nnNormalize(stored: Fields, clock: Clock): Rule {
  const text = firstText(stored.text, stored.rule, stored.desc);
  return {
    id: firstText(stored.id) || timedId(clock, 'nn', 3),
    title: firstText(stored.title, _trimWords(text, 4)),
    desc: firstText(stored.desc, _trimWords(text, 9)),
    text,
    enabled: Boolean(stored.enabled),
  };
}

/** The user's rules, or those that a new user starts with. These are written only with the first change. */
export function storedRules(storage: KeyValueStorage, clock: Clock): Rule[] {
  const stored = parseJsonList(readStored(storage, KEY)) ?? SEED;
  return recordsOf(stored).map((rule) => nnNormalize(rule, clock));
}

/** Stores the rules. False when page storage has no room: the list then holds until the page closes. */
export const storeRules = (storage: KeyValueStorage, rules: readonly Rule[]): boolean =>
  writeStored(storage, KEY, JSON.stringify(rules));
