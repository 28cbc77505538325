import { expect, test } from 'vitest';
import { MiB } from '../../base/sizes.ts';
import { quotaRotationAllowed, quotaVerdict } from './quota.ts';

const THROTTLED_BY_CLAUDE =
  'API Error: Server is temporarily limiting requests (not your usage limit) · This request would exceed the rate limit ' +
  'for your organization of 50 requests per minute.';
/** What the application says of any 429. */
const OUR_SENTENCE = "You've hit your token limit — resets in 2 h 15 min (14:30).";

const nested = (levels: number): unknown => (levels === 0 ? 'usage limit' : { cause: nested(levels - 1) });

const circular = new Error('weekly limit reached');
circular.cause = circular;

function readingOf(failure: unknown) {
  if (quotaVerdict(failure, { claro: true })) return quotaVerdict(failure) ? 'spent' : 'contradictory';
  return quotaVerdict(failure) ? 'try another' : 'no quota';
}

test.each<[unknown, ReturnType<typeof readingOf>]>([
  ["You've hit your weekly Opus limit · resets 3pm", 'spent'],
  ['You have reached your Fable limit', 'spent'],
  ['5-hour limit reached', 'spent'],
  ['You exceeded your current quota', 'spent'],
  ['Quota is exhausted', 'spent'],
  [{ error: { type: 'usage_limit_reached' } }, 'spent'],
  [{ code: 'usageLimitReached' }, 'spent'],
  ["The 'gpt-5.6-sol' model is not supported when using Codex with a ChatGPT account.", 'spent'],
  [{ status: 429, message: 'Rate limit: insufficient_quota' }, 'spent'],
  [{ code: 'zuv_s4_cupo', status: 503, message: 'rate limit' }, 'spent'],
  [{ code: 'zuv_s4_cupo', providerStatus: 429 }, 'spent'],
  [circular, 'spent'],
  [nested(5), 'spent'],
  [{ status: 429, message: 'rate_limit_error' }, 'try another'],
  [{ providerStatus: 429 }, 'try another'],
  [{ message: OUR_SENTENCE, providerStatus: 429, providerDiagnostic: THROTTLED_BY_CLAUDE }, 'try another'],
  [{ message: OUR_SENTENCE, providerStatus: 500, providerDiagnostic: 'Internal server error' }, 'no quota'],
  [{ message: OUR_SENTENCE, providerStatus: 0, providerDiagnostic: '' }, 'no quota'],
  [{ message: 'x', providerStatus: 429, providerDiagnostic: "You've hit your 5-hour limit · resets 3pm" }, 'spent'],
  [{ message: 'x', providerStatus: 429, providerDiagnostic: "You're out of extra usage · resets 3pm" }, 'spent'],
  ['ChatGPT error: exceeded retry limit, last status: 429 Too Many Requests', 'try another'],
  ['You’ve hit your usage limit. Upgrade to Pro or try again at 10:43 PM.', 'spent'],
  ['Selected model is at capacity', 'try another'],
  ['RESOURCE_EXHAUSTED', 'try another'],
  ['You exceeded your current quota of tokens per minute', 'try another'],
  ['Too long for the context window', 'try another'],
  ['context window; check your billing', 'no quota'],
  ['Your credit balance is too low', 'no quota'],
  ['You hit your head\non the limit', 'no quota'],
  [{ code: 'zuv_s4_cupo', status: 500 }, 'no quota'],
  [{ transporte: true, status: 429, message: 'usage limit' }, 'no quota'],
  [{ details: ['usage limit'] }, 'no quota'],
  [nested(6), 'no quota'],
  ['--dangerously-skip-permissions cannot be used with root/sudo privileges for security reasons', 'no quota'],
  [null, 'no quota'],
])('%o reads as "%s"', (failure, reading) => {
  expect(readingOf(failure)).toBe(reading);
});

test.each(['hit your ', 'model ', '1', '_', 'aB'])('gets through a megabyte of %j', (piece) => {
  expect(quotaVerdict(`hit your ${piece.repeat(MiB / piece.length)}`)).toBe(false);
});

test('finds the verdict at the end of a flood', () => {
  expect(readingOf(`${'aB'.repeat(16 * MiB)} usage limit`)).toBe('spent');
});

test('a turn moves to another account once, and only when it surely did nothing', () => {
  const idle = { message: 'at capacity', safeToReplay: true, actions: [] };
  expect(quotaRotationAllowed(idle)).toBe(true);
  expect(quotaRotationAllowed(idle, true)).toBe(false);
  for (const change of [{ safeToReplay: undefined }, { hadAction: true }, { actions: ['ls'] }, { message: 'oops' }]) {
    expect(quotaRotationAllowed({ ...idle, ...change })).toBe(false);
  }
});
