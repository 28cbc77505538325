// Whether Claude's session is being spent unusually fast, judged by the user's own pace.
import { MINUTE } from '../../../base/durations.ts';

interface Sample {
  /** Percent of the session used. */
  pct: number;
  t: number;
}

export interface BurnMonitor {
  record(pct: number, now: number): void;
  burning(): boolean;
}

const KEPT = 40;
/** A drop of more points than that is a new session. */
const NEW_SESSION = 3;
const SAME = 0.001;
const AT_ONCE = 20_000;
const BASELINE = { samples: 4, span: 5 * MINUTE };
const [SHORT, LONG] = [3 * MINUTE, 30 * MINUTE];

/** Percentage points a minute over the samples since `from`; null for fewer than two. */
export function burnRate(samples: Sample[], from: number): number | null {
  const chosen = samples.filter(({ t }) => t >= from);
  const [first, last] = [chosen[0], chosen.at(-1)];
  if (!first || !last || chosen.length < 2) return null;
  return (last.pct - first.pct) / Math.max(0.5, (last.t - first.t) / MINUTE);
}

/** Watches the pace. `onAlert` is called once for each episode. */
export function createBurnMonitor(onAlert: () => void): BurnMonitor {
  let samples: Sample[] = [];
  let alert = false;

  function judge(now: number): void {
    const first = samples[0];
    if (!first || samples.length < BASELINE.samples || now - first.t < BASELINE.span) return;
    const [short, long] = [burnRate(samples, now - SHORT), burnRate(samples, now - LONG)];
    // A pause says nothing about the pace.
    if (short === null || short <= 0) return;
    const recent = samples.filter(({ t }) => t >= now - SHORT);
    const spent = (recent.at(-1)?.pct ?? 0) - (recent[0]?.pct ?? 0);
    const isUnusual = long === null || long <= 0 ? short >= 10 : short >= 2.5 * long;
    const isFast = spent >= 8 && short >= 4 && isUnusual;
    if (isFast && !alert) onAlert();
    alert = isFast;
  }

  return {
    record(pct, now) {
      const previous = samples.at(-1);
      if (previous && pct < previous.pct - NEW_SESSION) {
        samples = [{ pct, t: now }];
        alert = false;
        return;
      }
      if (previous && Math.abs(pct - previous.pct) < SAME && now - previous.t < AT_ONCE) return;
      samples = [...samples, { pct, t: now }].slice(-KEPT);
      judge(now);
    },
    burning: () => alert,
  };
}
