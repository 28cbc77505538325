/*
 * These tests write Codex logs into a temporary home and check that a thread's total is taken from
 * the last count before its last finished turn.
 */
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { NO_TOKENS, tokensUntilNow } from './thread-tokens.ts';

const THREAD = '01a2b44e-06f7-7812-af43-4de1a6d42402';

const event = (payload: object) => `${JSON.stringify({ type: 'event_msg', payload })}\n`;
const used = (input_tokens: number, cached_input_tokens = 0) =>
  event({ type: 'token_count', info: { total_token_usage: { input_tokens, cached_input_tokens, output_tokens: 10 } } });
const limits = event({ type: 'token_count', info: null, rate_limits: {} });
const finished = event({ type: 'task_complete', last_agent_message: '"token_count"' });

// A count without info is passed over, so the first case uses 300 input, 200 of it cached: 300 -
// 200 + 10 output gives 110 fresh.
it.each<[string, string | undefined, object]>([
  ['the last finished turn', used(100) + used(300, 200) + limits + finished, { input: 300, fresh: 110 }],
  ['the one before a turn that was cut', used(100) + finished + used(300), { input: 100, fresh: 110 }],
  ['a first turn that was cut', used(100), NO_TOKENS],
  ['a thread without a log', undefined, NO_TOKENS],
])('a thread had used what it had after %s', async (_name, log, total) => {
  const { services, world } = testContext();
  const home = join(world.folder, 'codex');
  const logOf = (day: string, thread: string) =>
    `sessions/2026/12/${day}/rollout-2026-12-${day}T21-42-23-${thread}.jsonl`;
  // The other thread's log lies in the newer day folder, which is searched first, so only matching
  // the thread id avoids its count.
  put(home, { [logOf('27', 'another')]: used(7) + finished, ...(log && { [logOf('26', THREAD)]: log }) });
  expect(await tokensUntilNow(services.fs, home, THREAD)).toEqual(total);
});
