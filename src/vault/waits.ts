export const waits = {
  /** How long after the page's start it is asked whether the vault opens, which reads it whole. */
  firstLook: 3_000,
  /** How long the notice of a locked vault stays: it names a file and its place, so longer than other toasts. */
  lockNotice: 15_000,
  /** How long an administrator command may take, its dialog included. */
  administratorCommand: 600_000,
  /** How often it is looked whether the turn that asked for such a command still stands. */
  askingTurnLook: 500,
  /** How long after the start others' shares are first looked at, and how often from then on. */
  firstShareSync: 12_000,
  shareSync: 60_000,
};
