import type { Clock } from '../src/base/clock.ts';

export interface ManualClock extends Clock {
  /** Runs every timer that falls due, in order, and lets promises settle around each. */
  advance(ms: number): Promise<void>;
  /** Moves the wall clock alone, as a user or a time server would. */
  setNow(time: number): void;
}

const settle = () => new Promise((resolve) => setImmediate(resolve));

export function manualClock(start = Date.UTC(2026, 0, 1)): ManualClock {
  const timers = new Set<{ due: number; period?: number; run(): void }>();
  let elapsed = 0;
  let origin = start;

  function add(ms: number, run: () => void, period?: number) {
    const timer = { due: elapsed + ms, period, run };
    timers.add(timer);
    return () => void timers.delete(timer);
  }

  return {
    now: () => origin + elapsed,
    monotonic: () => elapsed,
    after: (ms, run) => add(ms, run),
    every: (ms, run) => add(ms, run, ms),
    setNow(time) {
      origin = time - elapsed;
    },
    async advance(ms) {
      const end = elapsed + ms;
      for (;;) {
        await settle();
        const [next] = [...timers].sort((a, b) => a.due - b.due);
        if (!next || next.due > end) break;
        elapsed = next.due;
        if (next.period) next.due += next.period;
        else timers.delete(next);
        next.run();
      }
      elapsed = end;
    },
  };
}
