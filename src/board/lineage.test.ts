/*
 * Builds a chain of saves, each by a new writer whose only card replaces the one before, and
 * checks that the lineage stays small and still tells old from new. Each save descends from the
 * last and takes over all that it had seen.
 */
import { expect, test } from 'vitest';
import { descend, type Known, meet, nameWriter, seenIn } from './lineage.ts';

/**
 * More than the 1000 writers that a lineage names singly: at the end turns 1 to 100 share one
 * entry.
 */
const SAVES = 1100;

const NOBODY: Known = { gen: 0, value: null, seen: {} };

/** The board as a program saves it that was started for this one save: it has one card, and the earlier ones are deleted. */
function savedAfter(before: Known, id: string): Known {
  const board = { id: 'b', cols: [], cards: { [id]: { id } }, cardOrder: { waiting: [id] } };
  const value = { boards: [board], templates: [] } as never;
  const nameSave = (seen: Known['seen']) => [nameWriter(seen, id), 1] as const;
  const linaje = descend(before, value, nameSave, { seen: before.seen, versions: [before] });
  const after = { gen: before.gen + 1, value, linaje };
  return { ...after, seen: seenIn(after) };
}

test('after years the lineage is small, and who knows the last save knows them all', () => {
  const versions = [NOBODY];
  for (let save = 1; save <= SAVES; save++) versions.push(savedAfter(versions.at(-1) ?? NOBODY, `k${save}`));
  const [first, before, last] = [versions[1], versions.at(-2), versions.at(-1)] as [Known, Known, Known];
  expect(JSON.stringify(last.linaje).length).toBeLessThan(20_000);
  expect(meet(before, last)).toMatchObject({ isApart: false, isOlder: false });
  expect(meet(last, before)).toMatchObject({ isApart: true, isOlder: true });
  // The first writer is no longer named in the last save, so only the shared entry shows that it
  // is known.
  expect(meet(last, first)).toMatchObject({ isApart: true, isOlder: true });
});
