export const waits = {
  /** The time between two looks for what is due. */
  tick: 15_000,
  /** The longest that a gate may take before it is ended. */
  gate: 30_000,
};

/** What a gate answers that was ended after that time. */
export const GATE_TIMED_OUT = 'gate timed out';
