export const waits = {
  /** The life of a stop's mark and of its reason. */
  stopMark: 10 * 60_000,
  /** How often a mark that is kept for a waiting turn is looked at again. */
  stopMarkRecheck: 60_000,
  /** Four minutes of npm, after about ten in its queue. */
  earlyBarrier: 15 * 60_000,
  /** From a stop's TERM to its KILL. */
  killAfterTerm: 2_000,
  /** How often a quit looks whether the agents that it ends are gone, and the start after a crash, which reads more. */
  endLook: 50,
  tableLook: 250,
  /** How often the output of a program that has exited is looked at, when something else holds it open. */
  heldOutputLook: 250,
  /** The longest run of `ps`. */
  processTable: 2_000,
  /** When a new child's descendants are marked for the out-of-memory killer. */
  oomRemark: 2_000,
  /** How long a memory reading serves. Under pressure the machine is asked less often, not more. */
  normalLevelLife: 15_000,
  raisedLevelLife: 30_000,
  swapLife: 30_000,
  /** The longest run of a `sysctl` probe. */
  memoryProbe: 700,
  /** The wait after which a turn enters without a slot, and the same for the one early entry of a person's turn. */
  CLI_ESPERA_MAX_MS: 5 * 60_000,
  earlyEntry: 5_000,
  /** How often the queue looks at its turns, and, when it is empty, for slots of processes that are gone. */
  queueLook: 1_000,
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
