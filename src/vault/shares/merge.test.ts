/*
 * Checks which of two items with one id survives a merge, passing each pair in both orders because
 * two installations must reach the same list.
 */
import { expect, test } from 'vitest';
import { vaultMergeItems } from './merge.ts';

const item = (data: string, updatedAt: number, deleted = false) => ({
  id: 'i',
  project: 'acme',
  name: 'db',
  data,
  updatedAt,
  deleted,
});

// At equal times `1||db` is compared with `0|b|db`, so the deletion wins.
test.each([
  ['the later change', item('a', 2), item('b', 1)],
  ['a deletion at the same time', item('', 1, true), item('b', 1)],
  ['the larger value at the same time', item('b', 1), item('a', 1)],
  ['a later entry over a deletion', item('a', 2), item('', 1, true)],
])('%s wins on both sides', (_, winner, loser) => {
  expect(vaultMergeItems([winner], [loser])).toEqual([winner]);
  expect(vaultMergeItems([loser], [winner])).toEqual([winner]);
});
