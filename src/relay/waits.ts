export const waits = {
  /** How long a connection may take to say who it is. */
  hello: 2_000,
  healthLook: 15_000,
  /** A page that leaves a ping unanswered for longer has hung. */
  pageSilence: 60_000,
  /** A look this late means that the whole process stood still, and its page with it. */
  frozen: 45_000,
  /** How long the quit of an engine that starts anew may take: it may hang on the page that hangs. */
  recoveryQuit: 8_000,
  /** How long a quit waits for answers on their way to the disk, and for what the file explorer has begun. */
  answersAtQuit: 30_000,
  /** How long between two looks at a local port that is taken, or at an earlier server that still saves. */
  localLook: 250,
  /** How long the local web server has to say that it is ready: at the application's start, and after an exit. */
  localServer: 30_000,
  localServerAgain: 120_000,
};
