export const waits = {
  /** Both notices come once the first view stands, so that they are seen. */
  restoredNotice: 1500,
  movedNotice: 1200,
};
