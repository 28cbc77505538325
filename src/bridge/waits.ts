export const waits = {
  /**
   * How long a browser gesture waits for the calls it started, from its beginning. The server takes a page that needs
   * 30 s for one that hangs.
   */
  effects: 25_000,
};
