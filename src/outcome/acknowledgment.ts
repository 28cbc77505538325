import { type MaybeText, phrase, WORD_END, WORD_START, wholeWords } from '../base/prose.ts';
import { protocolText } from './visible.ts';

const ORDER = wholeWords('create|update|fix|implement|publish|build|haz|crea|actualiza|corrige|implementa|publica');
const FUTURE = "I['’]ll|I will|voy a|har[eé]|crear[eé]";
// Finds a promise only at the start of a word: "shared" holds "hare" and promises nothing, but "haremos" does.
const PROMISE = phrase(`${WORD_START}(?:${FUTURE})`);
const ADMISSION = phrase(
  [
    'no (?:draft|file|change|post)s? (?:was|were) (?:created|made|published)',
    'nothing (?:was|has been) (?:created|done)',
    'no (?:se ha|he) (?:creado|hecho|publicado)',
  ].join('|'),
);
const COURTESY = /^(?:Understood|Got it|Sure|Of course|Right|OK|Entendido|De acuerdo|Claro)[.!,:\s]+/i;
const LONE_PROMISE = phrase(`^(?:${FUTURE})${WORD_END}[^.!?\\n]*[.!?]?$`);

/** Whether the reply only promises the work that `task` asked for. */
export function acknowledgment(text: MaybeText, task: MaybeText): boolean {
  if (!ORDER.test(task ?? '')) return false;
  const reply = protocolText(text).trim();
  return (ADMISSION.test(reply) && PROMISE.test(reply)) || LONE_PROMISE.test(reply.replace(COURTESY, ''));
}
