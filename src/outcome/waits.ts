import { MINUTE } from '../base/durations.ts';

export const waits = {
  /** The time between two looks for running-task records that are too old. */
  runningTaskSweep: MINUTE,
  /** The time between two repaints of the overview, in which a workspace turns idle by time alone. */
  overviewRepaint: 30 * MINUTE,
};
