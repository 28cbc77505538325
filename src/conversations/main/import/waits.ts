import { MINUTE } from '../../../base/durations.ts';

export const waits = {
  /** How long `sqlite3` has for one query; the database then counts as unreadable. */
  sqliteQuery: 2 * MINUTE,
};
