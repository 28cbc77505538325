import { attempt } from './answer.ts';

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

/** A value to set, a key to remove, or nothing to clear all. */
export type StorageChange = [key: string, value: string] | [key: string] | [];

/** Reads a value. A key that cannot be read counts as missing. */
export function readStored(storage: KeyValueStorage, key: string): string | null {
  return attempt(() => storage.getItem(key)) ?? null;
}

/** Writes a value; null removes the key. False when the storage refused. */
export function writeStored(storage: KeyValueStorage, key: string, value: string | null): boolean {
  try {
    if (value === null) storage.removeItem(key);
    else storage.setItem(key, value);
    return true;
  } catch {
    return false;
  }
}
