import { expect, test } from 'vitest';
import { MiB } from '../../base/sizes.ts';
import { quotaRotationAllowed, quotaVerdict } from './quota.ts';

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
