// The CLI counts the tokens of a thread, not those of a turn.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import { type Fields, isRecord, parseJson, recordOf } from '../../../base/json.ts';
import { linesFromEnd } from '../../../base/main/lines-from-end.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { findRollout } from '../continuation/codex-rollouts.ts';

export interface Tokens {
  /** Null when the CLI did not tell it. The cached part is included. */
  input: number | null;
  /** Input that did not come from the cache, and output. */
  fresh: number;
}

export const NO_TOKENS: Tokens = { input: 0, fresh: 0 };

const isNumber = (value: unknown): value is number => Number.isFinite(value);

const countOf = (value: unknown): number => (isNumber(value) ? Math.max(0, value) : 0);

export function tokensIn({ input_tokens, cached_input_tokens, output_tokens }: Fields): Tokens {
  return {
    input: isNumber(input_tokens) ? countOf(input_tokens) : null,
    fresh: Math.max(0, countOf(input_tokens) - countOf(cached_input_tokens)) + countOf(output_tokens),
  };
}

/** What was used between the two totals. */
export function tokensSince(earlier: Tokens, total: Tokens): Tokens {
  return {
    input: total.input === null ? null : Math.max(0, total.input - (earlier.input ?? 0)),
    fresh: Math.max(0, total.fresh - earlier.fresh),
  };
}

async function totalIn(fs: FileSystem, rollout: string): Promise<Tokens> {
  let isOfFinishedTurn = false;
  for await (const line of linesFromEnd(fs, rollout, { words: ['"task_complete"', '"token_count"'] })) {
    const { type, info } = recordOf(recordOf(parseJson(line)).payload);
    if (type === 'task_complete') isOfFinishedTurn = true;
    if (isOfFinishedTurn && type === 'token_count' && isRecord(info)) return tokensIn(recordOf(info.total_token_usage));
  }
  return NO_TOKENS;
}

/**
 * The thread's total at the end of its last finished turn. A turn that a restart cut is repeated, so what it used until
 * then counts as its own. Never rejects.
 */
export async function tokensUntilNow(fs: FileSystem, codexHome: string, thread: string): Promise<Tokens> {
  const rollout = await findRollout(fs, join(codexHome, 'sessions'), thread);
  return (rollout && (await attemptAsync(() => totalIn(fs, rollout)))) || NO_TOKENS;
}
