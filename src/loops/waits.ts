export const waits = {
  /** The time between two looks for what is due. */
  tick: 15_000,
  /** The longest that a gate may take before it is ended. */
  gate: 30_000,
};
