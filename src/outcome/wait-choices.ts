// The answer to "I cannot continue until you choose between this and that".

import { phrase, WORD_END, WORD_START, wholeWords } from '../base/prose.ts';

export const UNTIL_CHOICE = /(?:until you choose|hasta que elijas)([^.!?]*)/i;

const FREE_CHOICE_MAX = 200;
const CONTINUE_WORDS = ['continue', 'done', 'sigue', 'hecho', 'listo', 'go ahead', 'adelante'];
const FILLER = wholeWords('between|among|one of|either|options?|entre|opci[oó]n(?:es)?', 'g');
export const ANNOUNCEMENT = /^(?:the answer is|la respuesta es)\s+/i;
const AT_WORD_START = phrase(WORD_START, 'y');
const AT_WORD_END = phrase(WORD_END, 'y');

function unquoted(text: string): string {
  return text.replace(/^[\s"'“”]+|(?<![\s"'“”])[\s"'“”]+$/g, '');
}

function choicesOf(reason: string): string[] {
  return (UNTIL_CHOICE.exec(reason)?.[1] ?? '')
    .replace(FILLER, '')
    .split(/\s(?:or|and|o|y)\s|[,/|;]/i)
    .map((choice) => unquoted(choice).toLowerCase())
    .filter(Boolean);
}

function chosenIn(answer: string): string {
  return answer
    .replace(ANNOUNCEMENT, '')
    .replace(/^(?:use|choose|select|elige|usa)\s+/i, '')
    .replace(/^(?:option|opci[oó]n)\s+/i, '')
    .replace(/(?<![.!?])[.!?]+$/, '')
    .trim()
    .toLowerCase();
}

function withoutArticle(text: string): string {
  return text.replace(/^(?:the|el|la)\s+/, '');
}

function saysSomething(chosen: string): boolean {
  return chosen !== '' && !CONTINUE_WORDS.includes(chosen);
}

function holdsAt(edge: RegExp, text: string, index: number): boolean {
  edge.lastIndex = index;
  return edge.test(text);
}

function hasWords(choice: string, words: string): boolean {
  for (let at = choice.indexOf(words); at >= 0; at = choice.indexOf(words, at + 1)) {
    if (holdsAt(AT_WORD_START, choice, at) && holdsAt(AT_WORD_END, choice, at + words.length)) return true;
  }
  return false;
}

export function answersChoice(answer: string, reason: string): boolean {
  const choices = choicesOf(reason).map((choice) => unquoted(withoutArticle(choice)));
  const chosen = chosenIn(answer);
  if (choices.length < 2) {
    return ANNOUNCEMENT.test(answer) && saysSomething(chosen) && chosen.length <= FREE_CHOICE_MAX;
  }
  const name = withoutArticle(chosen);
  if (!saysSomething(name)) return false;
  if (choices.includes(name)) return true;
  return choices.filter((choice) => choice.startsWith(name) || hasWords(choice, name)).length === 1;
}
