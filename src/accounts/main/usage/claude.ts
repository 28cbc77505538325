/*
 * Turns the answer of Claude's usage endpoint into the figures that `cache.merge` takes over, with
 * null for what the answer does not say.
 */
import { recordOf, recordsOf, textOf } from '../../../base/json.ts';
import type { Services } from '../../../base/main/services.ts';
import type { ClaudeUsage } from '../../records.ts';
import { waits } from '../../waits.ts';
import { askAnthropic, USAGE_PATH, windowPercent } from './anthropic.ts';

/**
 * An empty text must become null: `cache.merge` falls back on the known value with `??`, which
 * would let '' replace it.
 */
export const textOrNull = (value: unknown): string | null => textOf(value) || null;

function cappedModels(limits: unknown): ClaudeUsage['capped'] {
  return recordsOf(limits).flatMap(({ scope, percent, resets_at }) => {
    const name = textOrNull(recordOf(recordOf(scope).model).display_name);
    return name && typeof percent === 'number' && percent >= 100 ? [{ name, resets: textOrNull(resets_at) }] : [];
  });
}

/** Asks for the usage. Null when there is nothing new to say, which is not the same as nothing used. */
export async function claudeUsage(services: Services, token: string): Promise<ClaudeUsage | null> {
  const answer = await askAnthropic(services, { path: USAGE_PATH, token, timeoutMs: waits.usageQuestion });
  const { five_hour, seven_day, limits } = answer ?? {};
  const session = windowPercent(five_hour);
  const weekly = windowPercent(seven_day);
  // A failed request ends here too, since its empty answer has neither window. A window at 0
  // percent is a figure and goes through.
  if (session === null && weekly === null) return null;
  return {
    session,
    sessionReset: textOrNull(recordOf(five_hour).resets_at),
    weekly,
    weeklyReset: textOrNull(recordOf(seven_day).resets_at),
    capped: cappedModels(limits),
  };
}
