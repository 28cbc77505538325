/** The members of the page's `localStorage` that pure code may use. */
export interface KeyValueStorage {
  readonly length: number;
  key(index: number): string | null;
  getItem(key: string): string | null;
  /** Throws when the storage is full. */
  setItem(key: string, value: string): void;
  removeItem(key: string): void;
  clear(): void;
}
