/** The times that tests may shorten, in milliseconds. Each comment says what such a time is for. */
export const waits = {
  /** The life of a stop's mark and of its reason. */
  stopMark: 10 * 60_000,
  /** How often a mark that is kept for a waiting turn is looked at again. */
  stopMarkRecheck: 60_000,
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
  /** How long a turn waits before its chat says so. */
  untoldWait: 1_000,
  /** For a Claude CLI to tell its version. The system's first look at a new binary can take seconds. */
  claudeVersion: 20_000,
  /** How long a run waits for the choice of the newest Claude CLI. */
  claudeChoice: 25_000,
  /** From Claude's result to the end of its run, unless it exits first: a rate-limit event may still follow. */
  afterResult: 150,
  /** The silence after an answer that counts as the end of the run, when the program does not exit. */
  staysAfterAnswer: 60_000,
  /** From the end of a run to TERM, and to KILL, for a Claude CLI that has answered and stays. */
  reapTerm: 3_000,
  reapKill: 10_000,
  /** How often a run's consult report is read. */
  consultPoll: 2_000,
  /** How often a compatible house's key is checked for its age, and how long its renewal waits for the lock. */
  compatRenewal: 60_000,
  compatLock: 30_000,
  /** Between two looks at background work that holds up an answer. */
  backgroundLook: 60_000,
  /** For Meta's CLI to tell its version, and its models; for its installer script to arrive. */
  museVersion: 20_000,
  museModels: 60_000,
  museScript: 60_000,
  /** For the Grok program to tell its version, and for one look at its signature on macOS. */
  grokVersion: 15_000,
  grokSignature: 15_000,
  /** A short text of Grok's vendor. */
  grokText: 60_000,
  /** The longest silence of a download of the Grok program, and all of it with its redirects. */
  grokSilence: 120_000,
  grokDownload: 60 * 60_000,
  /** The run of the vendor's installer script. */
  grokInstaller: 180_000,
  /** From an installation that nobody asked for to the next such one. */
  grokInstallAgain: 60 * 60_000,
  /** The longest run and the longest silence of the Grok CLI in a turn. */
  grokTurn: 4 * 60 * 60_000,
  grokTurnSilence: 10 * 60_000,
  /** From the TERM that a child of Grok's gets to its KILL, and from there to the end of the wait for it. */
  grokKill: 1_500,
  grokGone: 1_000,
  /** How often a working Grok is reported at most. */
  grokLiveness: 5_000,
  /** For a program to tell its version, and for npm to look up the published one. */
  programVersion: 20_000,
  publishedVersion: 8_000,
  /** Between two updates of a CLI that nobody asked for. */
  updateAfterSuccess: 20 * 60 * 60_000,
  updateAfterFailure: 2 * 60 * 60_000,
  /** How long after an update's success another request for one counts as met. */
  recentUpdate: 10 * 60_000,
  /** The longest that an installation holds up turns, and after which an npm that never ends is killed. */
  updateRun: 4 * 60_000,
  hungNpm: 30 * 60_000,
  /** How often an npm that an earlier run of the application left at work is looked at. */
  earlierNpm: 1_000,
  /**
   * How long whoever asks for an update waits for it. When agents still run the program after the first of the two times,
   * new turns wait too. It ends before the page gives up.
   */
  updateUnheld: 2 * 60_000,
  updateAsked: 5 * 60_000,
  /** How often a program that is to be updated is looked at, and one that runs inside an agent's own command. */
  programLook: 250,
  nestedLook: 15_000,
  /** After the last byte of a download, and for npm to tell what an update consists of. */
  downloadSilence: 60_000,
  /** For the user to confirm a Grok sign-in in the browser, and for the Grok CLI to sign out. */
  grokSignIn: 10 * 60_000,
  grokSignOut: 30_000,
  /** For the Grok CLI to list its models, and to tell how much of the subscription is used. */
  grokModels: 30_000,
  grokUsage: 30_000,
  /** For an answer of xAI's API, and for the models of a leased Grok account. */
  xaiAnswer: 20_000,
  grokSubscriptionModels: 8_000,
};
