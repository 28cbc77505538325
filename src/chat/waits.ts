export const waits = {
  /** How long the system may take to find and click its dictation item. */
  systemDictation: 8_000,
};
