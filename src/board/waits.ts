import { HOUR, MINUTE } from '../base/durations.ts';

export const waits = {
  /** After a save that published only the `.bak`, until the read that repairs the main copy. */
  repair: 1_000,
  folderFlush: 5_000,
  /** Until a pass when a tombstone has expired already, and after a pass with news. */
  soon: 5_000,
  /** Until the next look without a data root or a readable board, and until a pass for work that is owed. */
  recheck: MINUTE,
  /** After a pass without news; it doubles with each further one. */
  idlePass: MINUTE,
  longestUntilPass: 6 * HOUR,
  /** Between two looks of the chat filter at the board files, and after its failed load. */
  filterLook: MINUTE,
};
