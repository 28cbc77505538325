import { expect, test } from 'vitest';
import { findText } from './find.ts';

test('finds a long text among near misses that overlap it', () => {
  const run = 'aab'.repeat(10_000);
  const wanted = `${run}c${run}`;
  const before = `${run}c${run.slice(3)}aa${run}`;
  const text = before + wanted + wanted;
  expect(findText(text, wanted)).toBe(before.length);
  expect(findText(text, wanted, before.length + 1)).toBe(before.length + wanted.length);
  expect(findText(text, `${wanted}c`)).toBe(-1);
  expect(findText(text, `d${wanted}`)).toBe(-1);
});
