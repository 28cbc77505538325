// Whom or what an agent means by a name.
import { beginningOf } from '../../base/prose.ts';
import { plain } from '../../plans/objective/letters.ts';

const SHOWN_MAX = 80;
/** How much of the choices a refusal names. */
const CHOICES_MAX = 400;
/** Of a longer name agents are told this much, from its beginning. */
export const TOLD_MAX = 200;

/** A name as the user and the agents read it. */
export const called = (name: string) => `“${beginningOf(name, SHOWN_MAX)}”`;

/** Whether these are the same name but for case and accents. */
export const isCalled = (name: string, wished: string) => plain(name.trim()) === plain(wished.trim());

/** How things of one kind are told apart. */
export interface Kind<One> {
  /** What a refusal calls one, and several. */
  words: [one: string, several: string];
  nameOf(one: One): string;
  /** What tells one from another of the same name, such as its folder, and what a refusal calls that. */
  mark: string;
  /** Absent for marks that the agent has before it. */
  markOf?(one: One): string;
  /** Whether the text is this one's mark. Asked for a text that is nobody's name. */
  hasMark(one: One, wished: string): boolean;
}

export type Meant<One> = { one: One } | { refusal: string };

const listOf = (names: readonly string[]) => beginningOf(names.map(called).join(', '), CHOICES_MAX);

/**
 * The one with this name, or else with this mark. A name that differs by case or accents alone is a match, but gives way
 * to one that is written so. Which of several is meant is never guessed.
 */
export function meant<One>(all: readonly One[], wished: string, kind: Kind<One>): Meant<One> {
  const { words, nameOf, mark, markOf, hasMark } = kind;
  const isName = wished.trim() !== '';
  const ways: ((one: One) => boolean)[] = [
    (one) => nameOf(one) === wished,
    (one) => isName && isCalled(nameOf(one), wished),
    (one) => wished.length >= TOLD_MAX && nameOf(one).startsWith(wished),
    (one) => isName && hasMark(one, wished),
  ];
  const found = ways.map((fits) => all.filter(fits)).find(({ length }) => length > 0) ?? [];
  const [one, ...others] = found;
  if (one === undefined) {
    const names = listOf([...new Set(all.map(nameOf))]);
    return { refusal: `there is no ${words[0]} ${called(wished)}${names && `, only ${names}`}` };
  }
  if (others.length === 0) return { one };
  const marks = markOf ? `, ${listOf(found.map(markOf))}` : '';
  return { refusal: `several ${words[1]} are called ${called(wished)}: name one by its ${mark}${marks}` };
}
