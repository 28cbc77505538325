/*
 * Checks what a user may read of a Grok failure and which lines count as a version. The tables
 * feed whole failures or single messages through grokFailureMessage, with 'none' as the fallback
 * that marks a withheld text.
 */
import { expect, test } from 'vitest';
import { MiB } from '../../../../base/sizes.ts';
import { grokFailureMessage, isGrokVersionLine } from './wording.ts';

// The rows follow the order of search: a blank message gives way to the error inside, and a bare
// string has no fields to search.
test.each<[unknown, string]>([
  [new Error('quota exceeded'), 'quota exceeded'],
  [{ message: ' ', error: { message: 'no credits' } }, 'no credits'],
  [{ error: 'bad\x1b[1;31m\n\n gateway\x1b[0m ' }, 'bad gateway'],
  [{ result: { error: { message: 'deep' } } }, 'deep'],
  [{ result: { error: 'deeper' } }, 'deeper'],
  ['a text is no failure', 'none'],
  [undefined, 'none'],
])('finds the reason in %j', (failure, shown) => {
  expect(grokFailureMessage(failure, 'none')).toBe(shown);
});

// In the row about the cut, 98 words of 5 characters make 490, so only 10 of the 60 letters fit.
// That is too short for the mask of 40, and the broken word must go altogether.
test.each<[string, string]>([
  ['sent Bearer a.b~c+d/e=f-g, twice', 'sent Bearer [redacted], twice'],
  ['{"Authorization":"Bearer abc","x":1}', '{"Authorization":"[redacted]","x":1}'],
  ['authorization: Basic dXNlcjpw', 'authorization: [redacted]'],
  ['xai_api_key=abc; Refresh Token: def', 'xai_api_key=[redacted]; Refresh Token: [redacted]'],
  ['open https://accounts.x.ai/device?user_code=AB12-CD34 now', 'open [redacted] now'],
  ['enter AB12-CD34 there', 'enter [redacted] there'],
  ['cannot read /Users/ana/x.txt; see /usr/share', 'cannot read [redacted]; see /usr/share'],
  [`refused ${'k'.repeat(40)}`, 'refused [redacted]'],
  // The cut at 500 characters goes through a key.
  [`${'word '.repeat(98)}${'k'.repeat(60)}`, 'word '.repeat(98).trim()],
  ['k'.repeat(60), 'none'],
  ['wrong PASSWORD for ana', 'none'],
  ['The prompt is too long for this model', 'The prompt is too long for this model'],
  ['prompt exceeds the maximum', 'prompt exceeds the maximum'],
  ['Prompt file is missing', 'Prompt file is missing'],
  ['failed on prompt: my diary', 'none'],
])('shows of %j only what is nobody’s secret', (message, shown) => {
  expect(grokFailureMessage({ message }, 'none')).toBe(shown);
});

// Each piece is repeated to about 8 MiB, where a pattern that backtracks heavily would stall the
// test.
test.each(['a ', ' ', '\x1b[0', 'bearer ', 'api key ', '/tmp/'])('gets through a flood of %j', (piece) => {
  expect(grokFailureMessage({ message: `x${piece.repeat((8 * MiB) / piece.length)}` }).length).toBeLessThan(1_000);
});

// The whole line must match, so even a trailing newline fails.
test.each<[string, boolean]>([
  ['grok 1.2.3 (0123456789ab)', true],
  ['grok 1.2.3 (0123456789ab) [alpha]', true],
  ['grok 1.2.3 (0123456789ab) ', false],
  ['grok 1.2.3 (0123456789ab)\n', false],
  ['grok 1.2.3 (0123456789AB)', false],
  ['grok 1.2.3 (0123456789ab) [nightly]', false],
])('%j is a version line: %s', (line, isOne) => {
  expect(isGrokVersionLine(line)).toBe(isOne);
});
