import { DAY, HOUR, MINUTE } from '../../base/durations.ts';

export const waits = {
  /** For the page's first load. */
  load: 60_000,
  /** An input that takes longer has met a page that hangs. What it waits for gives up earlier: see `bridge/waits.ts`. */
  effect: 30_000,
  /** A file that comes in pieces is given up when none has come for so long. */
  upload: 10 * MINUTE,
  /** A quit waits so long for the input that is in hand. */
  lastInput: 5000,
  /** A tab keeps control for so long after its last word. */
  lease: 15_000,
  heartbeat: 10_000,
  /** Between two looks at the page while a browser watches. */
  snapshot: 250,
  session: DAY,
  /** For a user to sign in to a provider. */
  providerSignIn: 5 * MINUTE,
  /** A backup waits so long to be fetched, and for whoever's line broke to fetch the rest. */
  exported: HOUR,
  /** Before a backup that something has spoiled is tried again. */
  calm: 3000,
  /** Between two looks at the room on the disk while a backup grows. */
  room: 1000,
  /** The window in which wrong passwords count. */
  attempts: MINUTE,
};
