import { liftTimeIn } from '../../../accounts/failures/lift-time.ts';
import { parseResetMs } from '../limits/reset-time.ts';

/** In milliseconds; null when the words do not tell. Codex tells a time of day: a night of short tries would end in none. */
export function liftsIn(text: string, now: number): number | null {
  const time = liftTimeIn(text, now);
  return parseResetMs(text) ?? (time ? Math.max(0, time - now) : null);
}
