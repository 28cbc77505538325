import { expect, test } from 'vitest';
import { createWording } from '../../../accounts/failures/wording.ts';
import { DAY, HOUR, MINUTE } from '../../../base/durations.ts';
import { parseResetMs, usageResetAt } from './reset-time.ts';

/** A Monday. */
const at = (day: number, hour: number, minute = 0) => new Date(2026, 0, 4 + day, hour, minute).getTime();
const [MONDAY, TUESDAY] = [1, 2];
const NOW = at(MONDAY, 10);

const { tokenLimitMsg, allSpentMsg } = createWording({ accountsPage: '', sessionReset: () => null, now: () => NOW });

test.each<[string, number | null]>([
  ['resets in 3 h 37 min (14:30)', 13_020_000],
  ['Your limit RESET  IN 2hours', 2 * HOUR],
  ['resets in 3 hrs 20 min', 3 * HOUR],
  ['resets in 0 min', 0],
  ['resets in 2 days', 2 * DAY],
  ['reinicia en 29 min', 29 * MINUTE],
  ['se restablece en 1 día 2 h', 26 * HOUR],
  ['vuelve en 3 días', 3 * DAY],
  ['resets soon. reinicia en 5 m', 5 * MINUTE],
  ['resets at 14:30', null],
  [tokenLimitMsg(NOW + 26 * HOUR), 26 * HOUR],
  [allSpentMsg('openai', NOW + 61 * MINUTE), 61 * MINUTE],
  [tokenLimitMsg(), null],
])('%s', (text, ms) => {
  expect(parseResetMs(text)).toBe(ms);
});

test.each<[text: string, now: number, time: number]>([
  ['resets in 3 h 37 min (09:00)', NOW, at(MONDAY, 13, 37)],
  ['reinicia mar, 00:00', NOW, at(TUESDAY, 0)],
  ['reinicia mar, 00:00', at(TUESDAY, 0, 30), 0],
  ['reinicia mar, 00:00', at(TUESDAY, 10), at(TUESDAY + 7, 0)],
  ['Se restablece el miércoles 9:05', NOW, at(3, 9, 5)],
  ['resets Sunday, 23:59', NOW, at(7, 23, 59)],
  ['(09:50)', at(MONDAY, 10, 30), 0],
  ['(09:50)', at(MONDAY, 12), at(TUESDAY, 9, 50)],
  ['(10:01)', NOW, at(MONDAY, 10, 1)],
  ['25:10', NOW, 0],
  ['lun 10:75', NOW, 0],
  ["You've hit your usage limit. Try again at 2:05 PM.", NOW, at(MONDAY, 14, 5)],
  ['Try again at Jan 30th, 2026 2:05 PM.', NOW, 0],
  ['Weekly limit reached', NOW, 0],
])('%s, read at %d', (text, now, time) => {
  expect(usageResetAt(text, now)).toBe(time);
});
