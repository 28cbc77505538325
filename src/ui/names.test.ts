/*
 * Checks that names beyond the room give way to a count, with two lines at least.
 */
import { expect, test } from 'vitest';
import { linesFor } from './names.ts';

test.each([
  [[], 3, []],
  [['a', 'b', 'c'], 3, ['a', 'b', 'c']],
  [['a', 'b', 'c', 'd'], 3, ['a', 'b', 'y 2 más']],
  [['a', 'b', 'c'], 0, ['a', 'y 2 más']],
])('the names %j on %i lines', (names, room, lines) => {
  expect(linesFor(names, room)).toEqual(lines);
});
