export const waits = {
  /** From starting the browser to its first answer, and from asking for a window to having it. */
  browserStart: 60_000,
  browserEnd: 2_000,
  /** A page that says nothing for this long while it should save or reload counts as stuck. */
  silence: 4_000,
  /** The most that a page gets for saving, however busy it is with it. */
  save: 20_000,
  /** For a window to close, or for its process to end, before the next harder means. */
  pageEnd: 2_000,
  heartbeat: 5_000,
  unresponsive: 10_000,
  /** From `unresponsive` until the page's process is ended. */
  hung: 35_000,
  /** For the holder of the profile to answer a second launch, or to finish quitting. */
  lockHolder: 10_000,
  storageFlush: 1_000,
};
