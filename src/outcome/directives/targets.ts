// Whom or what an agent means by a name.
import { beginningOf } from '../../base/prose.ts';
import { plain } from '../../plans/objective/letters.ts';
import type { Refusal } from './refusals.ts';

const SHOWN_MAX = 80;
/** How many choices a refusal names, and at what length. There may be thousands. */
const CHOICES_MAX = 50;
const CHOICES_LENGTH = 400;
/** Of a longer name agents are told this much, from its beginning. */
export const TOLD_MAX = 200;

/** A name as the user and the agents read it. */
export const called = (name: string) => `“${beginningOf(name, SHOWN_MAX)}”`;

/** A name without case, accents and the kind of blanks. */
const plainName = (name: string) => plain(name.trim().replace(/\s+/g, ' '));

export const isCalled = (name: string, wished: string) => plainName(name) === plainName(wished);

/** How things of one kind are told apart. */
export interface Kind<One> {
  /** What a refusal calls one, and several. */
  words: [one: string, several: string];
  /** The same for the user. */
  inSpanish: [none: string, several: string];
  nameOf(one: One): string;
  /** What tells one from another of the same name, such as its folder, and what a refusal calls that. */
  mark: string;
  /** Absent for marks that the agent has before it. */
  markOf?(one: One): string;
  /** Whether the text is this one's mark. Asked for a text that is nobody's name. */
  hasMark(one: One, wished: string): boolean;
}

export type Meant<One> = { one: One } | Refusal;

function listOf<One>(all: readonly One[], nameOf: (one: One) => string): string {
  return beginningOf(
    all
      .slice(0, CHOICES_MAX)
      .map((one) => called(nameOf(one)))
      .join(', '),
    CHOICES_LENGTH,
  );
}

/**
 * The one with this name, or else with this mark. A name that differs by case or accents alone is a match, but gives way
 * to one that is written so. Which of several is meant is never guessed.
 */
export function meant<One>(all: readonly One[], wished: string, kind: Kind<One>): Meant<One> {
  const { words, inSpanish, nameOf, mark, markOf, hasMark } = kind;
  const name = plainName(wished);
  // Agents may copy the sign that there is more along.
  const beginning = plainName(wished.replace(/…\s*$/, ''));
  const ways: ((one: One) => boolean)[] = [
    (one) => nameOf(one) === wished,
    (one) => name !== '' && plainName(nameOf(one)) === name,
    (one) => nameOf(one).length > TOLD_MAX && plainName(nameOf(one).slice(0, TOLD_MAX)) === beginning,
    (one) => name !== '' && hasMark(one, wished),
  ];
  const found = ways.reduce<One[]>((before, fits) => (before.length > 0 ? before : all.filter(fits)), []);
  const [one, ...others] = found;
  if (one === undefined) {
    const names = listOf([...new Set(all.map(nameOf))], (one) => one);
    return {
      refusal: `there is no ${words[0]} ${called(wished)}${names && `, only ${names}`}`,
      told: `no hay ${inSpanish[0]} ${called(wished)}. Dime su nombre tal como está.`,
    };
  }
  if (others.length === 0) return { one };
  const marks = markOf ? `, ${listOf(found, markOf)}` : '';
  return {
    refusal: `several ${words[1]} are called ${called(wished)}: name one by its ${mark}${marks}`,
    told: `hay varios ${inSpanish[1]} ${called(wished)}. Dime cuál de ellos.`,
  };
}
