import { DAY, HOUR, MINUTE } from '../../base/durations.ts';

export const waits = {
  /** How long the page's first load may take. */
  load: 60_000,
  /**
   * How long an input may take: a longer one has met a page that hangs. What it waits for gives up earlier: see
   * `bridge/waits.ts`.
   */
  effect: 30_000,
  /** How long the next piece of a file may take before the file is given up. */
  upload: 10 * MINUTE,
  /** How long a quit waits for the input that is in hand. */
  lastInput: 5000,
  /** How long a tab keeps control after its last word. */
  lease: 15_000,
  heartbeat: 10_000,
  /** The time between two looks at the page while a browser watches. */
  snapshot: 250,
  session: DAY,
  /** How long a user may take to sign in to a provider. */
  providerSignIn: 5 * MINUTE,
  /** How long a backup waits to be fetched, and for whoever's line broke to fetch the rest. */
  exported: HOUR,
  /** How long to wait before a backup that something has spoiled is tried again. */
  calm: 3000,
  /** The time between two looks at the room on the disk while a backup grows. */
  room: 1000,
};
