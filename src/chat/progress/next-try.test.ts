/*
 * Checks the text and how long it holds side by side, since the second must tell when the first
 * changes.
 */
import { expect, test } from 'vitest';
import { DAY, HOUR, MINUTE } from '../../base/durations.ts';
import { nextTryHolds, nextTryText } from './next-try.ts';

/**
 * Made from local parts, as the texts show local time.
 */
const NOW = new Date(2026, 0, 5, 10, 30).getTime();

// One ms over a minute rounds up to 2 min, and after that single ms the text is another.
test.each([
  [-MINUTE, 'en unos segundos', MINUTE],
  [8000, 'en unos segundos', MINUTE],
  [MINUTE + 1, 'en 2 min', 1],
  [4 * MINUTE, 'en 4 min', MINUTE],
  [59.5 * MINUTE, 'en 60 min', MINUTE / 2],
  [4 * HOUR, 'a las 14:30', MINUTE],
  [DAY, 'el 6 ene, 10:30', MINUTE],
])('%d ms before the next try', (ms, text, holds) => {
  expect([nextTryText(ms, NOW), nextTryHolds(ms)]).toEqual([`reintento ${text}`, holds]);
});
