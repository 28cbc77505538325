export const waits = {
  /** The application's own skills leave the disk to the start of the application. */
  seeding: 2000,
  /** A burst of changes in the watched folders becomes one event. */
  dashQuiet: 250,
  /** A burst that goes on for longer is told of meanwhile. */
  dashLate: 1000,
  /** How often a watched folder is looked for that was away, or that another one replaced unnoticed. */
  dashLook: 15_000,
  /** How long a request to watch waits for a drive that does not answer. */
  dashStart: 2000,
};
