export const waits = {
  /** For the system to find and click its dictation item. */
  systemDictation: 8_000,
};
