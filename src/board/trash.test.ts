/*
 * Judges deleted cards by a fixed time. Each date must get matching answers from the list of
 * expired ids and from both expiry times.
 */
import { expect, test } from 'vitest';
import { DAY, HOUR } from '../base/durations.ts';
import { lapidasVencidas, proximoVencimiento, proximoVencimientoFuturo } from './trash.ts';

const NOW = Date.UTC(2026, 0, 1);

// A date up to 7 days ahead still counts, with 7 + 2 = 9 days left; one millisecond more and it
// has expired.
test.each([
  ['exactly two days old', NOW - 48 * HOUR, 0],
  ['a millisecond younger', NOW - 48 * HOUR + 1, 1],
  ['a week ahead', NOW + 7 * DAY, 9 * DAY],
  ['more than a week ahead', NOW + 7 * DAY + 1, 0],
  ['a text', String(NOW), 0],
  ['null', null, 0],
])('a tombstone that is %s', (_, deletedAt, left) => {
  const board = { tombstones: { k1: deletedAt } };
  expect(lapidasVencidas(board, NOW)).toEqual(left ? [] : ['k1']);
  expect(proximoVencimiento(board, NOW)).toBe(left);
  expect(proximoVencimientoFuturo(board, NOW)).toBe(left || undefined);
});

test('an expired tombstone hides no later expiry, among however many', () => {
  const many = Array.from({ length: 200_000 }, (_, at) => [`k${at}`, NOW - at]);
  const board = { tombstones: { z: 0, ...Object.fromEntries(many), a: 0 } };
  expect(lapidasVencidas(board, NOW)).toEqual(['a', 'z']);
  expect(proximoVencimiento(board, NOW)).toBe(0);
  // The oldest of the recent ones was deleted 199,999 ms ago, so it goes first.
  expect(proximoVencimientoFuturo(board, NOW)).toBe(48 * HOUR - 199_999);
  expect(proximoVencimiento({ boards: [] }, NOW)).toBeUndefined();
}, 60_000);
