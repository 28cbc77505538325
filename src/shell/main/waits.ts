export const waits = {
  /** From starting the browser to its first answer, and from asking for a window to having it. */
  browserStart: 60_000,
  browserEnd: 2_000,
  /** A page that says nothing for this long while it should save or reload counts as stuck. */
  silence: 4_000,
  /** The most that a page gets for saving, however busy it is with it. */
  save: 20_000,
  /** How long a window may take to close, or its process to end, before the next harder means. */
  pageEnd: 2_000,
  heartbeat: 5_000,
  unresponsive: 10_000,
  /** A page that waits for blocking calls does not count as silent, unless they hold it for longer than this. */
  blockingCall: 120_000,
  /**
   * From `unresponsive` until the shell itself ends the page's process, so that the window can at least be closed.
   * A backstop for dialog windows and for pages that the application does not probe or has given up: it must stay
   * longer than the application's own recovery takes.
   */
  hung: 35_000,
  /**
   * How long a second launch waits for the holder of the profile to answer, or to finish quitting. It must outlast the
   * page's saving and the stores' last writes, or a launch during a slow quit would give up and leave no application at
   * all.
   */
  lockHolder: 75_000,
  storageFlush: 1_000,
};
