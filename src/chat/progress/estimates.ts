// How far a turn has come, guessed from its time and its steps. No model is asked.

import type { Clock } from '../../base/clock.ts';
import { numberOf, parseJson, recordOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import { LARGE, type Pace, paceOf, UNSIZED } from './pace.ts';

const STORAGE_KEY = 'pctStarts';
/** How long there is no news until the agent may be writing its answer, and the figure may pass 95. */
const QUIET_MS = 90_000;

interface Run extends Pace {
  /** The distinct activities so far. */
  seen: Set<string>;
  /** The figure last shown. */
  last: number;
  lastAct?: number;
  /** How long it had worked when it was held. */
  worked?: number;
}

export interface Estimates {
  /** Starts the key's run, or joins the one that began earlier, also before a restart. Gives its reader. */
  begin(key: string): () => number;
  calibrate(key: string, taskText: string): void;
  noteActivity(key: string, summary: string): void;
  /**
   * Stops the time of a run that waits, until it is begun again: from 0 when nothing was done yet. Whoever reads it after
   * a restart finds no start.
   */
  hold(key: string): void;
  clear(key: string): void;
}

const freshRun = (): Run => ({ ...UNSIZED, seen: new Set(), last: 0 });

function percentAfter(elapsed: number, { dur, steps, seen }: Run): number {
  const byTime = elapsed < dur ? (95 * elapsed) / dur : 95 + 4 * (1 - Math.exp(-(elapsed - dur) / (2 * dur)));
  const bySteps = Math.min(98, (100 * seen.size) / steps);
  const floor = Math.min(4, Math.floor(elapsed / 2000));
  return Math.max(floor, Math.round(Math.max(byTime, bySteps)));
}

function storedStarts(storage: KeyValueStorage): Map<string, number> {
  const entries = Object.entries(recordOf(parseJson(readStored(storage, STORAGE_KEY))));
  return new Map(entries.flatMap(([key, at]) => (numberOf(at) > 0 ? [[key, numberOf(at)] as const] : [])));
}

export function createEstimates(storage: KeyValueStorage, clock: Pick<Clock, 'now'>): Estimates {
  const starts = storedStarts(storage);
  const runs = new Map<string, Run>();
  const saveStarts = () => writeStored(storage, STORAGE_KEY, JSON.stringify(Object.fromEntries(starts)));

  /** What is known of a run. Without a key nothing is kept. */
  function runOf(key: string): Run {
    const run = runs.get(key) ?? freshRun();
    if (key) runs.set(key, run);
    return run;
  }

  return {
    begin(key) {
      const run = runOf(key);
      const start = starts.get(key) ?? clock.now() - (run.worked ?? 0);
      if (key && !starts.has(key)) {
        starts.set(key, start);
        saveStarts();
      }
      run.lastAct ??= clock.now();
      return () => {
        const now = clock.now();
        const ceiling = now - (run.lastAct ?? 0) < QUIET_MS ? 95 : 99;
        run.last = Math.min(ceiling, Math.max(run.last, percentAfter(now - start, run)));
        return run.last;
      };
    },
    calibrate(key, taskText) {
      Object.assign(runOf(key), paceOf(taskText));
    },
    noteActivity(key, summary) {
      if (!summary) return;
      const run = runOf(key);
      // More steps than any pace expects change nothing, and a long turn reports thousands.
      if (run.seen.size < LARGE.steps) run.seen.add(summary.trim());
      run.lastAct = clock.now();
    },
    hold(key) {
      const run = runOf(key);
      const hasBegun = run.seen.size > 0;
      run.worked = hasBegun ? clock.now() - (starts.get(key) ?? clock.now()) : 0;
      if (!hasBegun) run.last = 0;
      run.lastAct = undefined;
      if (starts.delete(key)) saveStarts();
    },
    clear(key) {
      runs.delete(key);
      if (starts.delete(key)) saveStarts();
    },
  };
}
