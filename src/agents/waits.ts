export const waits = {
  /** The tick of a run's silence watch. */
  VIGILA_TIC: 30_000,
  /** The silence after which a child that has exited, but whose output never closed, is collected. */
  VIGILA_MUERTO: 20 * 60_000,
  /** The life of a stop's mark and of its reason. */
  stopMark: 10 * 60_000,
  /** How often a mark that is kept for a waiting turn is looked at again. */
  stopMarkRecheck: 60_000,
  /** Four minutes of npm, after about ten in its queue. */
  earlyBarrier: 15 * 60_000,
};
