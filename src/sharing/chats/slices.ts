import { type Clock, pause } from '../../base/clock.ts';

/** How long work may hold the page. With what else happens between two frames, it still paints in time. */
const LONGEST = 6;

/** Makes the breaks for work on thousands of messages. Called between its steps, they let the page go on in time. */
export function slices(clock: Clock): () => Promise<void> {
  let began = clock.monotonic();
  return async () => {
    if (clock.monotonic() - began < LONGEST) return;
    await pause(clock, 0);
    began = clock.monotonic();
  };
}
