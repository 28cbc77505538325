// Whether a message of the user asks for a long answer, which lifts the word limits of the rules for that turn.
import { wholeWords } from '../../base/prose.ts';
import { sinTilde } from '../../plans/objective/letters.ts';

/** Between two words of a sentence, with at most so many characters. */
const within = (most: number) => `(?!\\w)[^.!?\\n]{0,${most}}(?<!\\w)`;

const KEEPS_RULE = wholeWords(
  `(?:no|nunca|jamas|don['’]?t|do not|never|without|sin)${within(20)}(?:saltes?|saltarte|ignores?|ignorar|olvides|` +
    'omitas|skip|forget|disregard|override|bypass|exceed|pasarte|excedas)',
);
const WANTS_MORE = wholeWords(
  [
    'at length|in (?:more )?detail|detailed|full explanation|explain fully|long answer|longer(?: answer)?|more detail',
    'extensive|elaborate|expand|no limit|without limit',
    'mas (?:largo|extenso|detalle)|expande|en detalle|detallad\\w*|sin limite|extenso|largamente',
  ].join('|'),
);
const NAMES_LENGTH = wholeWords(
  '(?:dame(?:lo)?|escribe(?:me)?|responde(?:me)?|contesta(?:me)?|resume(?:lo|me)?|hazlo|ponlo|quiero|necesito|give me|' +
    `write|answer|reply|make it|i want|in|en|de|hasta|up to|no more than|max(?:imo)?)${within(30)}` +
    '\\d{2,4}\\s*(?:palabras|words)',
);
const LIFTS_RULE = wholeWords(
  `(?:saltate|salta|ignora|olvida|omite|sin respetar|skip|ignore|forget|disregard|override|bypass)${within(40)}` +
    `(?:limite|palabras|words|regla|rule|non.?negotiable|no.?negociable)|no me limites|don['’]?t limit`,
);
/** A cut leaves nothing of a table or a list. Agents are told that the shape which the user asks for comes first. */
const WANTS_SHAPE = wholeWords(
  '(?:en|con|como|dame|haz(?:me)?|quiero|in|with|as|give me|make(?: me)?|write(?: me)?) (?:(?:una|los|an?|the) )?' +
    '(?:tabla|lista|vinetas|pasos|puntos|apartados|(?:(?:numbered|bullet) )?(?:table|list|steps|points)|bullets|headings)|' +
    'paso a paso|step by step',
);

export function userAskedForLength(asked: string): boolean {
  const text = sinTilde(asked);
  const requests = [WANTS_MORE, NAMES_LENGTH, LIFTS_RULE, WANTS_SHAPE];
  return !KEEPS_RULE.test(text) && requests.some((request) => request.test(text));
}
