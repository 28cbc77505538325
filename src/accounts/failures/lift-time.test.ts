import { expect, test } from 'vitest';
import { liftTimeIn } from './lift-time.ts';

const NOW = new Date(2026, 11, 26, 14, 0).getTime();
const at = (day: number, hour: number, minute = 0, year = 2026, month = 11) =>
  new Date(year, month, day, hour, minute).getTime();

test.each([
  ["You've hit your 5-hour limit · resets 10:44pm (UTC)", at(26, 22, 44)],
  ["You've hit your limit · resets 3am (Europe/Madrid)", at(27, 3)],
  ["You've hit your weekly limit · resets Dec 29, 11:44am (UTC)", at(29, 11, 44)],
  ["You've hit your weekly limit · resets Jan 2, 12am (UTC)", at(2, 0, 0, 2027, 0)],
  ['a limit that resets 1:59pm', at(26, 13, 59)],
  ['a limit that resets Dec 26, 1:58pm', at(26, 13, 58)],
  ['a limit that resets 1:50pm', at(27, 13, 50)],
  ['Your limit will reset at 15:30.', at(26, 15, 30)],
  ['Upgrade to Pro (https://chatgpt.com/explore/pro) or try again at 2:05 PM.', at(26, 14, 5)],
  ['try again at Jan 3rd, 2027 12:05 PM.', at(3, 12, 5, 2027, 0)],
  ['Rate limit reached. Please try again in 11.054s.', 0],
  ['resets soon', 0],
  ['at 15:30 it broke', 0],
])('%s', (said, time) => {
  expect(liftTimeIn(said, NOW)).toBe(time);
});
