import { expect, it } from 'vitest';
import { nextSlice } from './slice.ts';

/** The lengths are those of "User: " and the content. */
it.each<[string, number[], number, number[]]>([
  ['waits for 24,000 characters', [23_999, 41_000], 0, []],
  ['takes 24,000', [24_000, 41_000], 0, [24_000]],
  ['leaves the message that crosses into the tail', [30_000, 25_000, 20_000], 0, [30_000]],
  ['stops before 80,000', [1000, 30_000, 40_000, 20_000, 41_000], 1, [30_000, 40_000]],
  ['takes a huge message alone', [150_000, 100, 41_000], 0, [150_000]],
  ['never stops at a small beginning', [100, 150_000, 100, 41_000], 0, [100, 150_000]],
  ['never stops just short of 24,000', [23_999, 60_000, 41_000], 0, [23_999, 60_000]],
  ['has nothing once the summary reaches into the tail', [50_000, 41_000, 100], 2, []],
])('the next slice %s', (_name, lengths, summarizedCount, expected) => {
  const messages = lengths.map((length) => ({ role: 'user', content: 'x'.repeat(length - 6) }));
  expect(nextSlice(messages, summarizedCount).map(({ content }) => String(content).length + 6)).toEqual(expected);
});
