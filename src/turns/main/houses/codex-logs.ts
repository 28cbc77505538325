// A skill can run Codex without a command that shows it. Every agent of the computer shares these logs, so they are a
// hint that Codex ran, and never prove that a review was made.
import type { Clock } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';

export interface CodexLogWatch {
  /** Whether a log was written since the watch began. Looks once more, unless one was seen. */
  grew(): Promise<boolean>;
  end(): void;
}

/** Nobody waits for the first look: it runs beside the start of the CLI, which takes far longer. */
export function watchCodexLogs(clock: Clock, latestMtime: () => Promise<number>): CodexLogWatch {
  const before = latestMtime();
  let seen = false;

  async function grew(): Promise<boolean> {
    if (!seen && (await before) < (await latestMtime())) seen = true;
    return seen;
  }

  return { grew, end: clock.every(waits.codexLogPoll, grew) };
}
