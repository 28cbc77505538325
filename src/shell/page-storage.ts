import type { StorageChange } from '../base/storage.ts';
import type { TextParts } from '../base/text-changes.ts';

/** The page's `localStorage` on disk. */
export interface PageStorage {
  /** True when the page waits for each change, and one that fails has changed nothing. Otherwise none ever fails. */
  readonly isAwaited?: boolean;
  /** Reads it now, so that the page need not wait for it. */
  prepare(): void;
  read(): [key: string, value: string][] | Promise<[key: string, value: string][]>;
  /**
   * Makes a change, which is in the file when this is done. What the disk refuses of a change that nobody awaits is
   * kept and tried again.
   */
  change(change: StorageChange): void | Promise<void>;
  /** Changes a long value, told by what has changed in it. Nobody awaits it. */
  edit?(key: string, parts: TextParts): void;
  /** Tries a last time to write what the disk refused. */
  flush(): void;
}
