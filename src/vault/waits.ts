import { HOUR } from '../base/durations.ts';

export const waits = {
  /** How long after the page's start it is asked whether the vault opens, which reads it whole. */
  firstLook: 3_000,
  /** How long the notice of a locked vault stays: it names a file and its place, so longer than other toasts. */
  lockNotice: 15_000,
  /** How long a notice of lost values stays after the user's first sign of life. */
  lossNotice: 20_000,
  /** How long after the start kept values that are too old are first looked for, and how often from then on. */
  firstKeptSweep: 60_000,
  keptSweep: 6 * HOUR,
  /** How long an administrator command may take, its dialog included. */
  administratorCommand: 600_000,
  /** How often it is looked whether the turn that asked for such a command still stands. */
  askingTurnLook: 500,
  /** How long after the start others' shares are first looked at, and how often from then on. */
  firstShareSync: 12_000,
  shareSync: 60_000,
};
