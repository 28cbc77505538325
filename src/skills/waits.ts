export const waits = {
  /** A burst of changes in the watched folders becomes one event. */
  dashQuiet: 250,
  /** How often a watched folder is looked for that was away, or that another one replaced unnoticed. */
  dashLook: 15_000,
  /** How long a request to watch waits for a drive that does not answer. */
  dashStart: 2000,
};
