import { MINUTE } from '../../../base/durations.ts';

export const waits = {
  /** For `sqlite3` to answer one query; the database then counts as unreadable. */
  sqliteQuery: 2 * MINUTE,
};
