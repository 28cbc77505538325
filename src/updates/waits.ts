import { DAY, HOUR, MINUTE } from '../base/durations.ts';

export const waits = {
  manifest: { silence: 30_000, whole: MINUTE },
  archive: { silence: 2 * MINUTE, whole: 30 * MINUTE },
  extraction: 5 * MINUTE,
  /** One value of a property list, or the identity in a signature. */
  reading: 8_000,
  /** A whole bundle's seal, or the certificates in it. */
  seal: 20_000,
  /** A swap script that has ended by then, with this process still there, has given up. */
  deadSwap: 10 * MINUTE,
  firstCheck: 8_000,
  checks: 6 * HOUR,
  /** Until a check that was put off for want of memory. */
  calmer: 20 * MINUTE,
  /** How long the proof of a staged bundle holds, if nothing in it changes: a page that says no is asked every minute. */
  proof: HOUR,
  /** From a staged update until it is tried for the first time. */
  soon: 6_000,
  /** Until it is tried again while somebody works, or may. */
  busy: MINUTE,
  afterFailure: 5 * MINUTE,
  /** Between two restarts for the same version. */
  autoApply: 15 * MINUTE,
  /** The same, from the failure on that is told. */
  refused: [HOUR, 6 * HOUR, DAY],
  /** The page's answer to whether the application may begin anew. */
  handshake: 4_000,
  lastSaves: 10_000,
  /** After its yes the page takes no input for this long, and some seconds more. */
  lockHolds: 15_000,
  /** Whoever starts the application again during a quit waits for its end, but not for ever. */
  stagingAtQuit: 20_000,
  /** A failure that is told at a start, however few there were. */
  oldFailure: 6 * HOUR,
  noticeAfterStart: 20_000,
  /** Until the page shows the notice. */
  noticeRepeat: MINUTE,
  rareNotice: 10 * MINUTE,
  /** A staged update that has waited longer is told. */
  stale: DAY,
};
