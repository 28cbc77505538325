export const waits = {
  /** The tick of a run's silence watch. */
  VIGILA_TIC: 30_000,
  /** The silence that a driver allows a run. */
  silenceBudget: 120 * 60_000,
  /** The silence after which a child that has exited, but whose output never closed, is collected. */
  VIGILA_MUERTO: 20 * 60_000,
  /** The life of a stop's mark and of its reason. */
  stopMark: 10 * 60_000,
  /** How often a mark that is kept for a waiting turn is looked at again. */
  stopMarkRecheck: 60_000,
  /** Four minutes of npm, after about ten in its queue. */
  earlyBarrier: 15 * 60_000,
  /** From a stop's TERM to its KILL. */
  killAfterTerm: 2_000,
  /** When a new child's descendants are marked for the out-of-memory killer. */
  oomRemark: 2_000,
  /** How long a memory reading serves. Under pressure the machine is asked less often, not more. */
  normalLevelLife: 15_000,
  raisedLevelLife: 30_000,
  swapLife: 30_000,
  /** The longest run of a `sysctl` probe. */
  memoryProbe: 700,
  /** The wait after which a turn enters without a slot, and the tick that counts it. */
  CLI_ESPERA_MAX_MS: 5 * 60_000,
  slotTick: 15_000,
  /** The same for the one early entry of a person's turn. */
  earlyEntry: 5_000,
  earlyEntryTick: 2_500,
  /** How often the queue looks for a recovered machine, and for slots of processes that are gone. */
  pressureRecheck: 20_000,
  slotSweep: 60_000,
  /** For a Claude CLI to tell its version. The system's first look at a new binary can take seconds. */
  claudeVersion: 20_000,
  /** How long a run waits for the choice of the newest Claude CLI. */
  claudeChoice: 25_000,
  /** From Claude's result to the end of its run, unless it exits first: a rate-limit event may still follow. */
  afterResult: 150,
  /** From the end of a run to TERM, and to KILL, for a Claude CLI that has answered and stays. */
  reapTerm: 3_000,
  reapKill: 10_000,
  /** How often a run's consult report is read. */
  consultPoll: 2_000,
  /** How often a compatible house's key is checked for its age, and how long its renewal waits for the lock. */
  compatRenewal: 60_000,
  compatLock: 30_000,
};
