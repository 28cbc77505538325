/*
 * Checks how a version is read from a model id and which id wins in a list, including ids that
 * must be refused.
 */
import { expect, test } from 'vitest';
import { componentesDe, mejorOpus } from './mejor-opus.ts';

// A family that is not plain lower-case letters and digits falls back to `opus`. So 'Fable' still
// reads `claude-opus-5` as [5], and '.*' never works as a pattern.
test.each([
  ['claude-opus-4-8', undefined, [4, 8]],
  ['claude-opus-4.8', undefined, [4, 8]],
  ['claude-opus-4-5-20251101', undefined, [4, 5]],
  ['claude-opus-4-8-thinking', undefined, null],
  ['claude-3-opus-20240229', undefined, null],
  ['CLAUDE-OPUS-5', undefined, null],
  ['claude-opus-.-', undefined, null],
  ['claude-fable-5-1', 'fable', [5, 1]],
  ['claude-opus-5', 'fable', null],
  ['claude-opus-5', 'Fable', [5]],
  ['claude-fable-5', '.*', null],
])('the version of %s in the family %s', (id, family, version) => {
  expect(componentesDe(id, family)).toEqual(version);
});

// Parts compare as numbers, so 10 beats 9. 5 and 5-0 are equal, and the earlier stays. The date is
// cut off before comparing, so 4-5 with a date still beats a plain 4.
test.each([
  [['claude-opus-4-9', 'claude-opus-4-10'], 'claude-opus-4-10'],
  [['claude-opus-5', 'claude-opus-4-10'], 'claude-opus-5'],
  [['claude-opus-5', 'claude-opus-5-0'], 'claude-opus-5'],
  [['claude-opus-4-5-20251101', 'claude-opus-4-5'], 'claude-opus-4-5'],
  [['claude-opus-4-5', 'claude-opus-4-5-20251101'], 'claude-opus-4-5'],
  [['claude-opus-4-5-20251101', 'claude-opus-4-5-20260101'], 'claude-opus-4-5-20251101'],
  [['claude-opus-4-5-20251101', 'claude-opus-4'], 'claude-opus-4-5-20251101'],
  [[null, 7, {}, { id: 9 }, '', { id: 'claude-opus-4' }, 'claude-fable-9'], 'claude-opus-4'],
])('the highest Opus of %j is %s', (models, best) => {
  expect(mejorOpus(models, 'fallback')).toBe(best);
});

test('a list without an Opus gives the fallback, or null', () => {
  expect(mejorOpus(['claude-fable-5'], 'fallback')).toBe('fallback');
  expect(mejorOpus(undefined)).toBeNull();
});
