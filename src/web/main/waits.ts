import { DAY, MINUTE } from '../../base/durations.ts';

export const waits = {
  /** For the page's first load. */
  load: 60_000,
  /** An input that takes longer has met a page that hangs. What it waits for gives up earlier: see `bridge/waits.ts`. */
  effect: 30_000,
  /** A quit waits so long for the input that is in hand. */
  lastInput: 5000,
  /** A tab keeps control for so long after its last word. */
  lease: 15_000,
  heartbeat: 10_000,
  /** Between two looks at the page while a browser watches. */
  snapshot: 250,
  session: DAY,
  /** The window in which wrong passwords count. */
  attempts: MINUTE,
};
