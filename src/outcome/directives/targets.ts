// Whom an agent means by a name.
import { beginningOf } from '../../base/prose.ts';

const SHOWN_MAX = 80;

interface Titled {
  title: string;
}

/** A name as the user and the agents read it. */
export const called = (name: string) => `“${beginningOf(name, SHOWN_MAX)}”`;

const keyOf = (name: string) => name.trim().toLowerCase();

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
