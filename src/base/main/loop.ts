import { setImmediate } from 'node:timers/promises';

/** Lets waiting messages and timers run, in the middle of long work. */
export function yieldToLoop(): Promise<void> {
  return setImmediate();
}
