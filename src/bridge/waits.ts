export const waits = {
  /** How long a browser gesture waits for the calls it started. */
  effects: 30_000,
};
