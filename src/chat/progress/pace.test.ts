/*
 * Tells the three paces apart by their number of steps: 4, 10 or 24.
 */
import { expect, test } from 'vitest';
import { paceOf } from './pace.ts';

/**
 * 300 signs, too long to count as small by length, so only the small word can decide.
 */
const LONG = 'x '.repeat(150);

// Three fences make (4 − 1) / 2 = 1.5 blocks: too few for large, yet enough to keep a short text
// from being small.
test.each([
  ['a short text', 'x'.repeat(239), 4],
  ['a longer one', 'x'.repeat(240), 10],
  ['the longest that is not large', 'x'.repeat(1200), 10],
  ['a very long one', 'x'.repeat(1201), 24],
  ['a large word, over a small one', 'Quick: AUDIT it', 24],
  ['a word that only holds one', 'latest builds', 4],
  ['a migration', 'las migrations', 24],
  ['a small word in a longer text', `${LONG}fix a color`, 4],
  ['the same without its article', `${LONG}fix color`, 4],
  ['one block and a half', '``` ``` ```', 10],
  ['two blocks', '```a``` ```b```', 24],
])('%s', (_, task, steps) => {
  expect(paceOf(task).steps).toBe(steps);
});
