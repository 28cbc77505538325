export const waits = {
  /** Between two looks for what is due. */
  tick: 15_000,
  /** A gate that takes longer is ended. */
  gate: 30_000,
};
