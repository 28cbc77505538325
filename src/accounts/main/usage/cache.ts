// The last good figures of Claude's usage. The file is read once; from then on it only follows the memory.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { isRecord, recordOf, recordsOf, textOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { writeCache } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ClaudeUsage } from '../../records.ts';
import { textOrNull } from './claude.ts';

export interface UsageCache {
  /** Null while nothing is known. */
  readonly claude: ClaudeUsage | null;
  /** When the endpoint last answered, in milliseconds; 0 for never. */
  readonly at: number;
}

const WEEKLY_LIMIT = /seven_day|week/i;

const numberOrNull = (value: unknown) => (typeof value === 'number' ? value : null);

function storedUsage(stored: unknown): ClaudeUsage | null {
  if (!isRecord(stored)) return null;
  return {
    session: numberOrNull(stored.session),
    sessionReset: textOrNull(stored.sessionReset),
    weekly: numberOrNull(stored.weekly),
    weeklyReset: textOrNull(stored.weeklyReset),
    capped: recordsOf(stored.capped).flatMap(({ name, resets }) =>
      typeof name === 'string' ? [{ name, resets: textOrNull(resets) }] : [],
    ),
  };
}

export function createUsageCache({ services: { fs, clock }, profile }: MainContext) {
  const file = join(profile, 'usage-cache.json');
  let usageCache: UsageCache | undefined;

  function load(): UsageCache {
    if (!usageCache) {
      const { claude, at } = recordOf(readJsonBounded(fs, file, 8 * MiB));
      usageCache = { claude: storedUsage(claude), at: numberOrNull(at) ?? 0 };
    }
    return usageCache;
  }

  function keep(claude: ClaudeUsage, at: number): void {
    usageCache = { claude, at };
    writeCache(fs, file, usageCache);
  }

  /** Takes over a reading. What it does not say stays as it was known. */
  function merge(reading: ClaudeUsage): ClaudeUsage {
    const known = load().claude;
    const merged = {
      session: reading.session ?? known?.session ?? null,
      sessionReset: reading.sessionReset ?? known?.sessionReset ?? null,
      weekly: reading.weekly ?? known?.weekly ?? null,
      weeklyReset: reading.weeklyReset ?? known?.weeklyReset ?? null,
      capped: reading.capped,
    };
    keep(merged, clock.now());
    return merged;
  }

  /** Corrects the time of a reset. A run's event tells no percent, so only figures that are there are corrected. */
  function noteReset(info: unknown): void {
    const { resetsAt, rateLimitType } = recordOf(info);
    const { claude, at } = load();
    if (!resetsAt || !claude || claude.session === null) return;
    const time = attempt(() => new Date(Number(resetsAt) * 1000).toISOString());
    const field = WEEKLY_LIMIT.test(textOf(rateLimitType)) ? 'weeklyReset' : 'sessionReset';
    if (time && time !== claude[field]) keep({ ...claude, [field]: time }, at);
  }

  return { load, merge, noteReset };
}
