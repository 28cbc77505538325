import { MINUTE } from '../base/durations.ts';

export const waits = {
  /** Between two looks for running-task records that are too old. */
  runningTaskSweep: MINUTE,
  /** Between two repaints of the overview, in which a workspace turns idle by time alone. */
  overviewRepaint: 30 * MINUTE,
};
