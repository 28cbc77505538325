/*
 * Checks message labels against a fixed present, 10 January 2026 at 09:05.
 */
import { expect, test } from 'vitest';
import { fmtMsgTs } from './message-time.ts';

const at = (local: string) => new Date(local).getTime();

// One second decides: 09:05:01 on the day before is less than a day ago, 09:05:00 is not and gets
// its date.
test.each([
  [at('2026-01-09T09:05:01'), '09:05'],
  [at('2026-01-09T09:05:00'), '9 ene, 09:05'],
  [at('2025-12-30T00:07:00'), '30 dic 2025, 00:07'],
  [at('2027-03-01T18:30:00'), '18:30'],
  [Number.NaN, ''],
  [1e20, ''],
  [JSON.parse('{"valueOf":1,"toString":1}'), ''],
])('the label of %j is %j', (ts, label) => {
  expect(fmtMsgTs(ts, at('2026-01-10T09:05:00'))).toBe(label);
});
