export const waits = {
  /** For the user's shell to say where a program is. */
  shellLookup: 8_000,
  /** For a CLI to say whether it is signed in; silence then counts as signed out. */
  statusQuestion: 10_000,
};
