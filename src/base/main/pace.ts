import type { Clock } from '../clock.ts';
import { yieldToLoop } from './loop.ts';

const SLICE_MS = 8;

/** For every step of long work: something to wait for once the work has had its share of the loop, else nothing. */
export type Pause = () => Promise<void> | undefined;

export function pacing(clock: Clock): Pause {
  let since = clock.monotonic();
  async function rest(): Promise<void> {
    await yieldToLoop();
    since = clock.monotonic();
  }
  return () => (clock.monotonic() - since < SLICE_MS ? undefined : rest());
}
