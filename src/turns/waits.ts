export const waits = {
  /** Before a thread that a restart cut is asked a second time. */
  restartRetry: 5000,
};
