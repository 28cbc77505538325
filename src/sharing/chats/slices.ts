import { type Clock, pause } from '../../base/clock.ts';

/** With what else happens between two frames, the page still paints in time. */
const LONGEST = 6;

/** For work on thousands of messages: called between its steps, it lets the page go on in time. */
export function slices(clock: Clock): () => Promise<void> {
  let began = clock.monotonic();
  return async () => {
    if (clock.monotonic() - began < LONGEST) return;
    await pause(clock, 0);
    began = clock.monotonic();
  };
}
