// A rule counts as an order to the application only where each word beside the order is known. Any other may limit the order
// or turn it round, and then only the agent hears of the rule. So a list that lacks a word does no harm.
import { phrase, WORD_END, WORD_START } from '../base/prose.ts';
import { plain } from '../plans/objective/letters.ts';

/** Words that change nothing, politeness among them. */
const SMALL =
  'a al all always an and are at be by cada che con de debe deben debes el en es every favor for gracias in is it la ' +
  'las lo los must of please pls por porfa que reglas rules siempre thanks the to toda todas todo tu tus un una with ' +
  'y you your';

/** Tells whether a text has none but these words, and small ones. */
export function madeOf(...words: string[]): (text: string) => boolean {
  const known = new Set([SMALL, ...words].flatMap((line) => line.split(' ')));
  return (text) => (plain(text).match(/\p{L}+/gu) ?? []).every((word) => known.has(word));
}

const saysNothing = madeOf();

/** How much of a heading comes along. A pasted document may have a long one, and many lines below it. */
const HEADING_MAX = 100;

/** A sentence that takes something back of the one before: "Only if I ask", "En textos no", "Es caro: pregúntame antes". */
const TAKES_BACK = phrase(
  '^\\s*(?:but|except|only|unless|until|or|not|on request|excepto|pero|salvo|s[oó]lo|a menos que|a no ser que|hasta que|' +
    'a petici[oó]n|o|no(?=,|\\.?$)|(?:if|when) I (?:ask|say|tell)|(?:si|cuando) (?:yo )?te lo|' +
    `(?:no|never|nunca|don['’]?t)\\s(?:\\S+\\s)?(?:it|lo|hace))${WORD_END}|${WORD_START}skip it\\s|` +
    '(?:ask me|(?:ask|tell) me first|preg[uú]ntame|(?:preg[uú]nta|av[ií]sa|cons[uú]lta)me (?:antes|primero)|' +
    'permiso(?: antes| primero)?|hace falta|not needed|\\sno)[\\s.!)]*$',
);

/** An entry of a list is a rule of its own, and takes nothing back of the one before. */
const ENTRY = /^\s*[-*•]\s/;

/**
 * The sentences of a rule, each behind the heading that it stands under, unless that says as little as "Rules:", and with
 * what the next one takes back. A full stop inside a quoted term ends none.
 */
export function sentencesOf(rule: string): string[] {
  const sentences: string[] = [];
  let heading = '';
  for (const line of rule.split(/[\r\n]+/)) {
    for (const sentence of line.split(/[.;!?]\s+/)) {
      if (TAKES_BACK.test(sentence) && !ENTRY.test(sentence))
        sentences.push(`${sentences.pop() ?? heading}, ${sentence}`);
      else sentences.push(heading + sentence);
    }
    if (line.trimEnd().endsWith(':')) heading = saysNothing(line) ? '' : `${line.trimEnd().slice(-HEADING_MAX)} `;
  }
  return sentences;
}
