/** The pause before the agent is pushed on, by the attempts in a row that did not move the counter. */
export const waits = {
  push: 4_000,
  pushAfterOneMiss: 15_000,
  pushAfterMoreMisses: 45_000,
};
