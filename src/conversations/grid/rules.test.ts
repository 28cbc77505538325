/*
 * Checks the layout and scroll rules with plain numbers. Panel counts go through `chooseRows` and
 * `distributeRows` to a shape, and such shapes decide which neighbour is reached and which saved
 * weights fit. The half view makes a round trip through its stored text.
 */
import { expect, test } from 'vitest';
import { halfStateText, parseHalfState } from './half.ts';
import { isUsersMove } from './scroll-cause.ts';
import { chooseRows, distributeRows, indexInNextRow, placeOf } from './shape.ts';
import { equalWeights, moveBoundary, savedWeights } from './weights.ts';

// Six panels on 400 × 600 find no workable cell. Three and four rows tie with cells 200 wide, and
// `indexOf` takes the first, so three.
test.each([
  [3, 300, 2000, [3]],
  [4, 1600, 900, [2, 2]],
  [5, 1600, 900, [3, 2]],
  [6, 1600, 900, [3, 3]],
  [7, 1600, 900, [4, 3]],
  [12, 1600, 900, [4, 4, 4]],
  [4, 4000, 900, [4]],
  [9, 1200, 700, [3, 3, 3]],
  [7, 1100, 1100, [3, 2, 2]],
  [6, 400, 600, [2, 2, 2]],
])('%i panels on %i × %i stand as %j', (n, width, height, counts) => {
  expect(distributeRows(n, chooseRows(n, { width, height }))).toEqual(counts);
});

test('the place above or below is the one at the same width', () => {
  const counts = [3, 2];
  const next = (index: number, step: number) => indexInNextRow(placeOf(index, counts), counts, step);
  // From index 2 the cell's middle is at 2.5 / 3 of the width; times two places, floored, that is
  // 1, so index 3 + 1.
  expect([next(0, 1), next(2, 1), next(4, -1), next(3, -1)]).toEqual([3, 4, 2, 0]);
  expect([next(0, -1), next(4, 1)]).toEqual([undefined, undefined]);
});

// A part counts against the sum: 0.1 of 3 shifts 0.3. A pair summing to 0.1 cannot hold two
// minimums of 0.18, so nothing moves.
test.each([
  [[1, 1, 1], 2, 0.1, [1, 1.3, 0.7]],
  [[1, 1], 1, 5, [1.82, 0.18]],
  [[1, 1, 2], 1, -5, [0.18, 1.82, 2]],
  [[0.05, 0.05, 1], 1, 0.01, [0.05, 0.05, 1]],
])('of %j, the boundary before %i moved by %f gives %j', (weights, index, part, moved) => {
  expect(moveBoundary(weights, index, part)).toEqual(moved.map((weight) => expect.closeTo(weight)));
});

const tuned = { counts: [2, 1], rowFr: [1.5, 0.5], colFrByRow: [[0.4, 1.6], [1]] };

test('saved sizes come as copies, by shape or from the single layout of older versions', () => {
  const { counts, ...weights } = tuned;
  // `grid` fits this shape too, so equal weights here would mean that `grids` was passed over.
  const byShape = savedWeights({ grid: { counts, ...equalWeights(counts) }, grids: { '2x1': tuned } }, counts);
  expect(byShape).toEqual(weights);
  expect(byShape?.colFrByRow[0]).not.toBe(tuned.colFrByRow[0]);
  expect(savedWeights({ grid: tuned }, counts)).toEqual(weights);
});

// 'ab' has the right length, two, so only the list check refuses it.
test.each<unknown>([
  null,
  'text',
  { ...tuned, rowFr: [1] },
  { ...tuned, rowFr: [1, '2'] },
  { ...tuned, rowFr: [0, 2] },
  { ...tuned, colFrByRow: 'ab' },
  { ...tuned, colFrByRow: [[1, 2], null] },
  { ...tuned, colFrByRow: [[1, -2], [1]] },
  { ...tuned, colFrByRow: [[1], [1, 2]] },
])('no part of the layout %j is used', (grid) => {
  expect(savedWeights({ grid, grids: 7 } as never, tuned.counts)).toBeUndefined();
});

// A share of 0 becomes 50, and 99 is capped at 85. A height must exceed 0.15, so "b" goes.
test.each([
  ['{broken', null],
  ['{"conv":7,"pct":30}', null],
  ['{"conv":"a","side":"up","pct":0,"fr":[2,1]}', '{"conv":"a","side":"left","pct":50,"frById":{}}'],
  [
    '{"conv":"a","side":"right","pct":"99","frById":{"b":0.15,"c":null,"__proto__":2}}',
    '{"conv":"a","side":"right","pct":85,"frById":{"__proto__":2}}',
  ],
])('the stored half view %s is kept as %s', (stored, kept) => {
  expect(halfStateText(parseHalfState(stored))).toBe(kept);
});

test.each([
  ['a step up', { top: 1490 }, false, true],
  ['content that shrank', { top: 1400, total: 1900 }, true, false],
  ['a status line that gave way to a long reply', { top: 1460, total: 2600 }, false, false],
  ['the wheel while a reply arrives', { top: 1460, total: 2600 }, true, true],
  ['a jump to the start while a reply arrives', { top: 0, total: 2600 }, false, true],
  ['a picture that loaded above the view', { top: 1700, total: 2600 }, false, false],
  ['a return to the end of a chat that grew', { top: 2100, total: 2600 }, false, true],
])('whose move is %s', (_name, change, headingUp, byUser) => {
  // The view begins at the very end: 1500 + 500 = 2000. At `top` 1460 the rise is 40, below the
  // height of 500, so `headingUp` decides.
  const atEnd = { top: 1500, total: 2000, width: 400, height: 500 };
  expect(isUsersMove(atEnd, { ...atEnd, ...change }, headingUp)).toBe(byUser);
});
