/** How long a turn and its chat wait for what they need, in milliseconds. */
export const waits = {
  /** For the application's own words in a turn's request, which then leaves without them. */
  context: 20_000,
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
  /** Before the next queued message is saved again, whose save has failed; the second once that goes on for minutes. */
  queueRetry: 5000,
  slowQueueRetry: 60_000,
  /** Before a task that was cut from outside goes on; it doubles with each cut in a row. */
  firstCut: 8000,
  longestCut: 300_000,
  /** Before a turn that the provider's service failed is tried again; half as long again each time. */
  firstProviderRetry: 150_000,
  longestProviderRetry: 900_000,
  /** For a limit that does not say when it lifts. */
  unknownLimit: 900_000,
  /** Between two looks at the tasks whose limit should have lifted, and at the providers' figures. */
  tokenReset: 60_000,
  usagePoll: 90_000,
  /** Between two times that the figures wake the tasks that wait for a limit. */
  tokenWaiters: 45_000,
  /** For the update of an agent's program that is too old for its model. */
  engineUpdate: 360_000,
  /** After the system reports a connection, before the cut tasks go on. */
  connectionBack: 2000,
  /** From the load of a chat to the resume of its cut task, which comes before its queue. */
  resumeAfterLoad: 600,
  /** Before a cut reply is continued whose chat was at work. */
  continuationRetry: 3000,
  /** For a stopped turn to tell what it had done, before its panel goes. */
  lastWords: 15_000,
  /** Between two looks of the watches over all chats. */
  turnWatch: 60_000,
  /** For the engine's list of what runs. Shorter than the time between two looks, so that no two of them are open. */
  liveRequests: 30_000,
  /** After a turn was sent, before one that the engine does not know counts as missing. */
  sentGrace: 90_000,
  /** Before a turn that has not even been sent counts as hung, and from then until it begins again. */
  unsentTurn: 300_000,
  unsentRetry: 300,
  /** Between two looks at whether the computer may sleep. */
  sleepWatch: 5000,
};
