export const waits = {
  /** A load that has not finished by then is tried again. */
  load: 20_000,
  /** How long what the page does not ask for then waits for its first view. */
  firstView: 2_000,
  beforeProbe: 5_000,
  probeAnswer: 10_000,
  afterProcessLoss: 1_500,
  /** How long an engine's page may hang: the engine looks after it by itself, and is given the time to. */
  enginePageHung: 80_000,
  /** How long a quit waits for the stores' last writes. */
  storesAtQuit: 30_000,
  /** How long it then waits for what could not be written to be kept elsewhere, before it asks the user. */
  unsavedAtQuit: 10_000,
  memoryPressure: 800,
  /** How long the first agents wait for their skills. */
  agentsPrepared: 5_000,
  hygiene: 20_000,
  trashSweep: 60_000,
  usageRefresh: 120_000,
  firstInboxCheck: 4_000,
  inboxCheck: 45_000,
};
