export const waits = {
  /** Before a thread that a restart cut is asked a second time. */
  restartRetry: 5000,
  /** Between two looks at whether Codex has run during a Claude turn. */
  codexLogPoll: 2500,
  /** Before a turn that waits for the accounts service says so. */
  slowService: 5_000,
  /** For the listing of accounts, when it only decides how a failed attempt goes on. */
  shortListing: 6000,
  /** Before a turn on a spent account asks again for a listing that did not arrive. */
  listingRetry: 1000,
  /** For all the probes of the accounts that could take over from one without a session. */
  relayProbes: 6000,
  /** For how long a command that has just appeared takes no answer: nobody has read it yet. */
  commandUnseen: 500,
  /** One call of the direct loop, whose answer comes only when the model has finished. */
  directCall: 600_000,
  /** A command of the direct loop's `run` tool. */
  directCommand: 120_000,
  /** One run of the model that summarizes a long conversation. */
  summarizer: 90_000,
};
