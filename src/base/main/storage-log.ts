// Page storage as a log has it: one change a line.
import { parseJson } from '../json.ts';
import type { StorageChange } from '../storage.ts';

export const lineOfChange = (change: StorageChange): string => `${JSON.stringify(change)}\n`;

export function isStorageChange(value: unknown): value is StorageChange {
  return Array.isArray(value) && value.length <= 2 && value.every((part) => typeof part === 'string');
}

export function applyChange(items: Map<string, string>, [key, value]: StorageChange): void {
  if (key === undefined) items.clear();
  else if (value === undefined) items.delete(key);
  else items.set(key, value);
}

interface LoggedChanges {
  items: Map<string, string>;
  /** Of the whole lines. What follows them was cut as it was written. */
  size: number;
  /** Some of it cannot be read, and the rest counts. */
  isDamaged: boolean;
}

/** Applies what a log says to `items`. */
export function replayLog(bytes: Buffer, items = new Map<string, string>()): LoggedChanges {
  const size = bytes.lastIndexOf('\n') + 1;
  const lines = bytes.toString('utf8', 0, size).split('\n').filter(Boolean);
  const changes = lines.map((line) => parseJson(line)).filter(isStorageChange);
  for (const change of changes) applyChange(items, change);
  const isCutChange = size === bytes.length || bytes[size] === '['.charCodeAt(0);
  return { items, size, isDamaged: changes.length < lines.length || !isCutChange };
}
