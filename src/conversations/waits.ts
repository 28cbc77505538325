export const waits = {
  /** After a failed write, so that a disk with room again gets the chats without waiting for the next save. */
  writeAgain: 30_000,
  /** Such a notice comes only once, so it stays longer than other toasts. */
  storeNotice: 12_000,
};
