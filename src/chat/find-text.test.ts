/*
 * Checks that a query is matched literally, in any letter case, and counted without overlaps.
 */
import { expect, test } from 'vitest';
import { countMatches, patternOf } from './find-text.ts';

// In "aaaaa", "aa" counts twice, since each search goes on behind the last match.
test.each([
  ['árbol', 'Árbol, árbol y arbol', 2],
  ['a.', 'a. ab', 1],
  ['[x](y)\\-/{1}^$|*+?', 'x [x](y)\\-/{1}^$|*+? y', 1],
  [' a', 'a a', 1],
  ['aa', 'aaaaa', 2],
  ['b', 'İİ b', 1],
  ['\ud83d', '😀', 0],
])('%j in %j', (query, text, count) => {
  expect(countMatches(text, patternOf(query))).toBe(count);
});
