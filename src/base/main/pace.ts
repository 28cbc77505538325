import type { Clock } from '../clock.ts';
import { yieldToLoop } from './loop.ts';

const SLICE_MS = 8;

/** Called at every step of long work. It answers what to wait for once the work has had its share of the loop. */
export type Pause = () => Promise<void> | undefined;

export function pacing(clock: Clock): Pause {
  let since = clock.monotonic();
  async function rest(): Promise<void> {
    await yieldToLoop();
    since = clock.monotonic();
  }
  return () => (clock.monotonic() - since < SLICE_MS ? undefined : rest());
}
