export const waits = {
  /**
   * How long a commit may take, with all that an input has begun. The server takes a page that needs 30 s for one that
   * hangs.
   */
  commit: 25_000,
  look: 20,
};
