import type { StorageChange } from '../base/storage.ts';

/** The page's `localStorage` on disk: a log with one change a line, rewritten when most of it is out of date. */
export interface PageStorage {
  /** The page waits for each change, and one that throws has changed nothing. Otherwise `change` never throws. */
  readonly isAwaited?: boolean;
  /** Reads the log now, so that the page need not wait for it. */
  prepare(): void;
  read(): [key: string, value: string][] | Promise<[key: string, value: string][]>;
  /** In the file when it returns. What the disk refuses is kept and tried again. */
  change(change: StorageChange): void | Promise<void>;
  /** The last try for what the disk refused. */
  flush(): void;
}
