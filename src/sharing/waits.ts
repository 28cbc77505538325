export const waits = {
  /** Between two looks whether a question would still come in between. */
  pageInUse: 500,
  /** After a rename, until the passes that take it to the others. */
  renamed: [200, 2500],
  /** The time of the last exchange is on disk after so long at most, if nothing else is to be written. */
  timesKept: 600_000,
  /** Until the service is asked again for what it has refused: a chat that it denies, or the last words of one. */
  refused: 3_600_000,
  /** After a share that the service has not confirmed, until it is taken back. */
  unconfirmed: 600_000,
  /** Until the inbox is asked again that holds skills which the user put off, or which could not be installed. */
  skillsLeft: 600_000,
};
