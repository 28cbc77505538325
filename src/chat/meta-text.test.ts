/*
 * Pins the small print where its units change, and its silence on missing or wrongly typed values.
 */
import { expect, test } from 'vitest';
import { fmtWorked, metaText, skillsText } from './meta-text.ts';

// 59,400 ms round to 59 seconds, but 59,500 round to 60 and so read as a minute.
test.each([
  [undefined, ''],
  [-5, ''],
  [400, '0s'],
  [59_400, '59s'],
  [59_500, '1m'],
  [3_600_000, '1h 0m'],
  [86_399_000, '23h 59m'],
  [90_000_000, '1d 1h'],
])('%s ms of work read %j', (ms, text) => expect(fmtWorked(ms)).toBe(text));

// Thousands are the largest unit, hence 1234.6k.
test.each([
  ['4m', 1500, '4m | 1.5k tokens'],
  ['', 999, '999 tokens'],
  ['', 1000, '1k tokens'],
  ['', 12_345, '12.3k tokens'],
  ['', 1_234_567, '1234.6k tokens'],
  ['4m', 0, '4m'],
  [undefined, undefined, ''],
  [{} as never, [] as never, ''],
])('%j and %j tokens make %j', (worked, tokens, text) => expect(metaText(worked, tokens)).toBe(text));

test('skills are named once each, in the order first seen', () => {
  expect(skillsText([' pdf', 'pdf', '', 'docx'])).toBe('Skills: pdf, docx');
  expect([undefined, [' '], 'pdf' as never].map(skillsText)).toEqual(['', '', '']);
});
