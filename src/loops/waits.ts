export const waits = {
  /** Between two looks for what is due. */
  tick: 15_000,
};
