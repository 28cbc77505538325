import type { Clock } from '../../../base/clock.ts';
import { MINUTE } from '../../../base/durations.ts';

export const waits = {
  /** While the user types, the board is written this often. */
  typing: 1200,
  /** An open editor adds an undo step this often. */
  undoWhileEditing: 5000,
  /** An ordinary save waits so long at most, while others are on their way or due. */
  grouped: 3000,
  /** The same while page storage holds no copy of the board. */
  groupedUncached: 1000,
  /** After somebody else has written at the same time. */
  afterConflict: 3000,
  /** After a failure that may pass, and until there is a data root. */
  retry: 15_000,
  /** Between two looks at a store that cannot be written. */
  readOnly: MINUTE,
  betweenWarnings: 10 * MINUTE,
  /** Until what another program has written comes into a board that is not in view. Cards at work need it, too. */
  newsUnseen: 10_000,
  newsAfterSave: 1000,
};

/** How long ago it was. When the clock was set back meanwhile, that is long enough for anything. */
export const msSince = (clock: Clock, at: number) => Math.abs(clock.now() - at);

/** The store writes and flushes a whole board twice, so a large one travels less often. */
export const sizeGap = (length: number) => Math.min(3000, Math.floor(length / 4000));
