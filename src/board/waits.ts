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
  /** How long a write of the chats waits for a look at the board: a drive that does not answer must not hold up both. */
  filterPatience: 5_000,
  /** From the first touch of a board file until the look at it: a sync client replaces both copies. */
  outsideSettles: 1_500,
  /** Between two looks at the board files where no touch is told, as on a network drive. */
  outsideLook: 10_000,
};
