// Times and schedules of loops, as texts tell them.
import type { Loop, LoopRun } from './records.ts';

export const DEFAULT_INTERVAL = 30;

/** The interval in a text, in minutes. "0", like an empty text, stands for the usual one. */
export const intervalOf = (text: string): number => Math.max(1, Number.parseInt(text, 10) || DEFAULT_INTERVAL);

function aged(at: number | undefined, now: number, never: string, units: readonly [string, string, string]): string {
  if (!at) return never;
  const seconds = Math.max(0, Math.round((now - at) / 1000));
  if (seconds < 60) return seconds + units[0];
  return seconds < 3600 ? Math.round(seconds / 60) + units[1] : Math.round(seconds / 3600) + units[2];
}

/** The last pass. A check of the gate that saw nothing to do is none. */
export const lastPassOf = ({ runs = [] }: Pick<Loop, 'runs'>): LoopRun | undefined =>
  runs.find(({ state }) => state !== 'vigilando');

/** When that ended. `lastRunAt` may be the time of the loop's switch, or of work that was judged later. */
export const lastPassAt = (loop: Pick<Loop, 'runs' | 'lastRunAt'>): number =>
  (lastPassOf(loop) ?? loop.runs?.[0])?.at ?? loop.lastRunAt;

/** How long ago something was, for agents. */
export const fmtAgo = (at: number | undefined, now: number) => aged(at, now, 'never', ['s ago', 'm ago', 'h ago']);

/** How long ago something was, for the user. */
export const fmtAgoEs = (at: number | undefined, now: number) => aged(at, now, 'nunca', [' s', ' min', ' h']);

/** The schedule within a sentence. */
export const schedText = ({ mode, intervalMin }: Pick<Loop, 'mode' | 'intervalMin'>): string =>
  mode === 'inf' ? 'infinito' : `cada ${intervalMin || DEFAULT_INTERVAL} min`;

const fmtEvery = (minutes: number): string =>
  minutes >= 60 && minutes % 60 === 0 ? `cada ${minutes / 60} h` : `cada ${minutes} min`;

/** The schedule by itself, as on a loop's card. */
export const fmtSched = (loop?: Pick<Loop, 'mode' | 'intervalMin'>): string =>
  loop?.mode === 'inf' ? '∞ infinito' : fmtEvery(loop?.intervalMin ?? DEFAULT_INTERVAL);
