export const waits = {
  /** From the page's start to the question whether the vault opens, which reads it whole. */
  firstLook: 3_000,
  /** The notice names a file and its place, so it stays longer than other toasts. */
  lockNotice: 15_000,
  /** For an administrator command, its dialog included. */
  administratorCommand: 600_000,
  /** Between two looks whether the turn that asked for one still stands. */
  askingTurnLook: 500,
  /** From the start to the first look at what others have shared, and between two looks. */
  firstShareSync: 12_000,
  shareSync: 60_000,
};
