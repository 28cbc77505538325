// The token counts in the events of the Grok CLI, whose `usage` may stand in any of them.
import { type Fields, recordOf } from '../../../../../base/json.ts';

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

function countOf(value: unknown): number {
  const count = typeof value === 'string' && /^\s*\d{1,15}\s*$/.test(value) ? Number(value) : value;
  return isCount(count) ? count : Number.NaN;
}

export function totalOf({ usage }: Fields): number | undefined {
  const { total_tokens, totalTokens } = recordOf(usage);
  const total = total_tokens ?? totalTokens;
  return isCount(total) ? total : undefined;
}

/** The total without what came from the cache or went there, as the other CLIs count. Nothing unless it adds up. */
export function shownTokensOf(event: Fields): number | undefined {
  const usage = recordOf(event.usage);
  const input = countOf(usage.input_tokens ?? usage.inputTokens);
  const output = countOf(usage.output_tokens ?? usage.outputTokens);
  const cacheRead = countOf(usage.cache_read_input_tokens ?? usage.cacheReadInputTokens);
  const cacheWritten = countOf(usage.cache_creation_input_tokens ?? usage.cacheCreationInputTokens ?? 0);
  return input + cacheRead + cacheWritten + output === totalOf(event) ? input + output : undefined;
}

function highest(events: Fields[], countIn: (event: Fields) => number | undefined): number | undefined {
  const counts = events.map(countIn).filter((count) => count !== undefined);
  return counts.length > 0 ? counts.reduce((most, count) => Math.max(most, count)) : undefined;
}

/** The tokens of a stream. The first `end` settles the count; without one, the highest that was seen. */
export function tokensOfStream(events: Fields[]): number {
  const end = events.findIndex(({ type }) => type === 'end');
  const exact = end < 0 ? events : events.slice(end, end + 1);
  const seen = end < 0 ? events : events.slice(0, end + 1);
  return highest(exact, shownTokensOf) ?? highest(seen, totalOf) ?? 0;
}
