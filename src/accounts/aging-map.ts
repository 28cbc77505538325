import type { Clock } from '../base/clock.ts';

/** A map whose entries are gone once they reach an age. It keeps no timer: every use drops the old ones. */
export interface AgingMap<Value> {
  get(key: string): Value | undefined;
  /** The entry's age starts again. */
  set(key: string, value: Value): void;
  delete(key: string): void;
  values(): Value[];
}

export function createAgingMap<Value>(clock: Clock, lifeOf: (value: Value) => number): AgingMap<Value> {
  const entries = new Map<string, { value: Value; until: number }>();

  function alive() {
    const now = clock.now();
    for (const [key, { until }] of entries) if (now >= until) entries.delete(key);
    return entries;
  }

  return {
    get: (key) => alive().get(key)?.value,
    set: (key, value) => void alive().set(key, { value, until: clock.now() + lifeOf(value) }),
    delete: (key) => void entries.delete(key),
    values: () => Array.from(alive().values(), ({ value }) => value),
  };
}
