export const waits = {
  /** How long the application's own skills leave the disk to its start. */
  seeding: 2000,
  /** How long the watched folders must be quiet until a burst of changes becomes one event. */
  dashQuiet: 250,
  /** How long a burst may go on until it is told of meanwhile. */
  dashLate: 1000,
  /** How often a watched folder is looked for that was away, or that another one replaced unnoticed. */
  dashLook: 15_000,
  /** How long a request to watch waits for a drive that does not answer. */
  dashStart: 2000,
};
