// What a reply promises for later, when nothing can wake its agent again.
import { phrase, WORD_END } from '../../base/prose.ts';

const LATER = phrase(
  [
    `let the (?:monitor|watcher|task)${WORD_END}|monitor (?:will )?(?:notify|ping|wake)|will notify me`,
    'i.?ll (?:stop polling|wait for|check back|report back|continue (?:once|when)|resume (?:once|when))',
    'te avisar[eé]|avisar[eé] cuando',
    'cuando (?:termine|acabe|est[eé] listo)[^.]{0,40}(?:retomo|contin[uú]o|aviso|vuelvo)',
  ].join('|'),
);
/** How much of a reply's end is searched for such a promise. */
const END_LENGTH = 300;

/** Whether the reply ends by promising to go on or to report later. */
export const promisesLater = (text: string) => LATER.test(text.slice(-END_LENGTH));
