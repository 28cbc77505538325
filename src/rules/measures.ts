// What can be measured of a rule: how many words an answer may have, and a term that it may not use. A rule says much more,
// also of titles, e-mails and commits: whatever is in doubt is left to the agent, who reads every rule.
// A rule may be a pasted document, so no pattern here may take more than linear time.
import { literally, phrase, WORD_END, WORD_START, wholeWords } from '../base/prose.ts';
import { plain } from '../plans/objective/letters.ts';
import { madeOf, sentencesOf } from './plain-words.ts';

/** The words before a number that is itself too much. */
const BELOW = ['under', 'below', 'less than', 'fewer than', 'shorter than', 'menos de', 'inferior a'];
const AT_MOST =
  'within|up to|no longer than|not exceed(?:ing)?|max(?:imum|imo)?|no more than|at most|no mas de|hasta|≤|<=';
/** Keeps out "no less than 50 words", which is a minimum. */
export const NEGATED = '(?<!\\b(?:no|not|never|nunca|jamas)\\s)';
const MAX_WORDS = phrase(`(${NEGATED}(?:${BELOW.join('|')})|${AT_MOST})\\s*(\\d{1,4})\\s*(?:words|palabras)`);

export const ANSWERS =
  'answer|answers|reply|replies|respond|response|responses|responde|responda|respondeme|respondame|responder|contesta|' +
  'conteste|contestame|contesteme|contestar|respuesta|respuestas|contestaciones';
export const NAMES_ANSWERS = wholeWords(ANSWERS);

export const HOW_TO_ANSWER =
  'amable breve brevemente breves brief briefly clara claras claro clear clearly concisa concisas concise concisely ' +
  'conciso contestes corta cortas corto direct directo each english escribe escribeme espanol friendly get grano habla ' +
  'hablame have i ingles keep kept long make manten me mi mis muy my only per plain point quiero respondas se sean ser ' +
  'short should simple solo spanish speak stay strict sus talk tener tengan them tienen tono use usa uses ve very want ' +
  'write';

/** A sentence of these words alone speaks of answers and of how they have to be. */
const isAboutAnswers = madeOf(
  ...ANSWERS.split('|'),
  HOW_TO_ANSWER,
  'but castellano emojis limit limite maximum or palabras sin total word words',
);

const EXCEPTION = wholeWords('unless|except|salvo|excepto|a menos que|a no ser que');
/** What lifts the limit for a turn anyway, when the user asks for it. */
const FOR_MORE = phrase(
  `${WORD_START}(?:longer|more|extensive|length|detail|otherwise|larg[oa]|mas|extens[oa]|detall|contrario|` +
    'lo (?:pid|dig)|i (?:ask|say)(?: for it| so)?\\s*$)',
);

/** The most words that an answer may have by this rule. Nothing for a rule that sets no maximum, or one for other texts. */
export function wordLimitOf(rule: string): number | undefined {
  let isOfAnswers = true;
  for (const sentence of sentencesOf(plain(rule))) {
    const [limit = '', keyword = '', number] = MAX_WORDS.exec(sentence) ?? [];
    const [said = '', exception] = sentence.replace(limit, ' ').split(EXCEPTION);
    const isAlone = isAboutAnswers(said) && (isOfAnswers || NAMES_ANSWERS.test(said));
    if (limit && isAlone && (exception === undefined || FOR_MORE.test(exception))) {
      return Math.max(Number(number) - (BELOW.includes(keyword) ? 1 : 0), 0);
    }
    isOfAnswers &&= isAboutAnswers(sentence);
  }
  return undefined;
}

/**
 * Finds the term that a rule bans, right behind the verb. `never use "any"` may speak of code, and `no uses "npm"` of a
 * tool: a word of answers is what is not to be said.
 */
const BANNED = phrase(
  `${WORD_START}(?:never|don['’]?t|do not|nunca|no)\\s+(?:(?:say|mention|digas|menciones)|` +
    '(use|usar|uses|write|escribas))\\s+' +
    '((?:the|la|el)\\s+(?:word|term|phrase|palabra|término|expresión|frase)\\s+)?["\'`]([^"\'`]{2,40})["\'`]',
);

/** A sentence with one of these bans its term only now and then. */
export const NOW_AND_THEN = wholeWords(
  'if|unless|except|when|while|without|before|until|only|si|salvo|excepto|cuando|mientras|sin|antes|hasta|solo|sólo|' +
    'a menos|a no ser',
);
/** Bans the term in one place alone, such as the code or the titles. */
const SOMEWHERE = phrase(
  `^[\\s,]*(?:in|on|for|with|to|as|en|para|con|a|al|como)\\s(?!.{0,30}${WORD_START}(?:${ANSWERS}|chat|me|mí)${WORD_END})`,
);

/** The text in lower case, and the apostrophe in "don't" as a sign that quotes nothing. */
const comparable = (text: string) => text.toLowerCase().replace(/(?<=\p{L})'(?=\p{L})/gu, '’');

/** The term that answers may not use by this rule. */
export function bannedTermOf(rule: string): string | undefined {
  for (const sentence of sentencesOf(comparable(rule))) {
    const [ban, isUsed, isWord, term] = BANNED.exec(sentence) ?? [];
    if (!ban) continue;
    const around = sentence.split(ban);
    const isSaid = !isUsed || isWord || around.some((part) => NAMES_ANSWERS.test(part));
    const isAlways =
      !around.some((part) => NOW_AND_THEN.test(part) || SOMEWHERE.test(part)) && !around[0]?.includes(':');
    if (isSaid && isAlways) return term;
  }
  return undefined;
}

const IN_WORD = '(?<=[\\p{L}\\p{M}\\p{N}_])(?=[\\p{L}\\p{M}\\p{N}_])';

/** Code, and the words of others. */
const QUOTED = /`[^`\n]+`|"[^"\n]+"|“[^“”\n]+”|«[^«»\n]+»/g;

/** Whether the text uses the term as a word of its own. One in a quotation, an address or the name of a file is none. */
export function usesTerm(text: string, term: string): boolean {
  const said = comparable(text).replace(QUOTED, ' ');
  return phrase(`(?<![/@#]|\\w[.-])(?!${IN_WORD})${literally(term)}(?!${IN_WORD})(?![/@]|[.-]\\w)`).test(said);
}
