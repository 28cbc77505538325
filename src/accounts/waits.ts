/** The times that tests may shorten, in milliseconds. Each comment says what such a time is for. */
export const waits = {
  /** For the user's shell to say where a program is. */
  shellLookup: 8_000,
  /** For a CLI to say whether it is signed in. */
  statusQuestion: 10_000,
  /** For a CLI to sign out. */
  signOut: 10_000,
  /** A toast that says what went wrong with a sign-in, or what to do next. */
  signInNotice: 8_000,
  /** From the user's first sign of life to the end of a notice about the main model. */
  modelNotice: 10_000,
  /** Between two looks whether the house of the user's main model is signed in again. */
  signInLook: 5 * 60_000,
  /** For the macOS keychain, which may first ask the user's permission. */
  keychain: 30_000,
  /** For new tokens of a direct Claude session. */
  tokenRefresh: 30_000,
  /** For Claude's usage figures. */
  usageQuestion: 10_000,
  /** From a run's rate-limit event to the refresh of the usage, and to the next look while a refresh is running. */
  usageDebounce: 2_500,
  usageBusy: 1_500,
  /** For one answer of the accounts service. */
  serviceAnswer: 20_000,
  /** For a lease with all its retries, and for one of a single attempt: no longer may it hold its provider's lock. */
  leaseBudget: 25_000,
  singleLeaseBudget: 6_000,
  /** Before a lease is asked for again after a failure in transport, the first time and the second. */
  firstLeaseRetry: 1_000,
  secondLeaseRetry: 3_000,
  /** For an accounts engine that refuses connections because it is restarting. */
  engineRestart: 2_000,
  /** For the usage reading of one leased Claude account. */
  usageProbe: 8_000,
  /** For all the probes of one choice of an account together. */
  accountChoice: 6_000,
  /** Before a lease that failed in passing is asked for again. It doubles with each further try. */
  accountRetry: 3_000,
  /** Before an account that was only busy is asked one last time. */
  busyAccount: 30_000,
  /** After the last change in the folder of the owner's effort level, before it is read again. */
  effortFileQuiet: 150,
  /** For the Anthropic API to list its models. */
  modelList: 10_000,
  /** Between two looks at the accounts web service, and for its answers: its list may have to renew credentials. */
  webUsageLook: 5 * 60_000,
  webAccounts: 35_000,
  webUsage: 20_000,
  /** For the keychain's tool, and between two looks whether the local web server has prepared its folder. */
  keychainTool: 10_000,
  seedingLook: 2_000,
  /** Before the board is written again that still holds a key to the accounts service. */
  keyOnBoard: 2_000,
};
