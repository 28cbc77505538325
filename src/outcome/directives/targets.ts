// Whom or what an agent means by a name.
import { beginningOf } from '../../base/prose.ts';
import { plain } from '../../plans/objective/letters.ts';

const SHOWN_MAX = 80;
/** How much of the choices a refusal names. */
const CHOICES_MAX = 400;

interface Titled {
  title: string;
}

/** A name as the user and the agents read it. */
export const called = (name: string) => `“${beginningOf(name, SHOWN_MAX)}”`;

const keyOf = (name: string) => name.trim().toLowerCase();

/** How things of one kind are told apart. */
export interface Kind<One> {
  /** What a refusal calls one, and several. */
  words: [one: string, several: string];
  nameOf(one: One): string;
  /** What tells one from another of the same name, such as its folder, and what a refusal calls that. */
  mark: string;
  markOf(one: One): string;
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
  const key = plain(wished.trim());
  const ways: ((one: One) => boolean)[] = [
    (one) => nameOf(one) === wished,
    (one) => key !== '' && plain(nameOf(one).trim()) === key,
    (one) => key !== '' && hasMark(one, wished),
  ];
  const found = ways.map((fits) => all.filter(fits)).find(({ length }) => length > 0) ?? [];
  const [one, ...others] = found;
  if (one === undefined) {
    const names = listOf([...new Set(all.map(nameOf))]);
    return { refusal: `there is no ${words[0]} ${called(wished)}${names && `, only ${names}`}` };
  }
  if (others.length === 0) return { one };
  return {
    refusal: `several ${words[1]} are called ${called(wished)}: name one by its ${mark}, ${listOf(found.map(markOf))}`,
  };
}

/** The one with exactly this title, else the first whose title holds it. */
export function titled<One extends Titled>(all: readonly One[], name: string): One | undefined {
  const key = keyOf(name);
  return (
    all.find(({ title }) => title.toLowerCase() === key) ?? all.find(({ title }) => title.toLowerCase().includes(key))
  );
}

/**
 * Finds an agent by its title, or by its place among those that the caller has been told of: `neighbours`, as on the
 * screen.
 */
export function agentCalled<One extends Titled>(
  agents: readonly One[],
  name: string,
  neighbours: readonly One[] = agents,
): One | undefined {
  const key = keyOf(name);
  if (['left', 'first'].includes(key)) return neighbours[0];
  if (['right', 'last'].includes(key)) return neighbours.at(-1);
  return /^\d+$/.test(key) ? neighbours[Number(key) - 1] : titled(agents, name);
}
