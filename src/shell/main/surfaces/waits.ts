export const waits = {
  /** Power watching stays out of the start-up's way for this long. */
  powerStart: 5_000,
  /** How often the two clocks are compared. */
  sleepCheck: 5_000,
  /** An opener that still runs after this long has become the program it opened. */
  opener: 3_000,
};
