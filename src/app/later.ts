// What the main process calls of features that are not built yet. A feature that lands deletes its lines.
const nothing = () => {};

export const later = {
  // updates
  migrateLegacyBundleName: () => false,
  setupAutoUpdate: nothing,
};
