import { expect, test } from 'vitest';
import { type CliFailureRecord, isLimitErr, isLimitNoticeText } from './limits.ts';

test.each<[CliFailureRecord | null, boolean]>([
  [{ api_error_status: 429 }, true],
  [{ api_error_status: 500, status: 429 }, true],
  [{ result: 'rate_limit_error' }, true],
  [{ result: '', error: 'RateLimit' }, true],
  [{ result: 'Session limit reached' }, true],
  [{ result: "Sorry.\nYou've hit your Opus limit" }, true],
  [{ result: 'hit your head\non the limit' }, false],
  [{ result: 'it broke', error: 'usage limit' }, false],
  [{ result: 'quota exceeded' }, false],
  [{ result: { toString: 1 } }, false],
  [{ result: 'hit your '.repeat(200_000) }, false],
  [null, false],
])('a failure is a limit (%#)', (record, expected) => {
  expect(isLimitErr(record)).toBe(expected);
});

test.each([
  ['Claude usage limit reached. Your limit will reset at 3pm', true],
  ['5-hour limit reached ∙ resets 3pm', true],
  ['` Weekly limit reached', true],
  ["You've hit your session limit · resets 3pm", true],
  ['Limit reached · resets tomorrow', true],
  ["You've reached the end. No limit applies", false],
  ["You've hit a limitation", false],
  ['Limit reached. It resets tomorrow', false],
  ['The API answers "usage limit reached" when it is spent', false],
  [`Usage limit reached${' and so on'.repeat(30)}`, false],
  ['', false],
])('an answer is a limit notice (%#)', (answer, expected) => {
  expect(isLimitNoticeText(answer)).toBe(expected);
});
