// Page storage as a log has it: one change a line.
import { parseJson } from '../json.ts';
import type { StorageChange } from '../storage.ts';
import { changePieces, type TextParts } from '../text-changes.ts';
import { sha256Hex } from './hash.ts';

/**
 * A long value, told by what has changed in it. `since` names what it was made from: by the line of the edit before, or
 * by the whole value. Should a power cut lose a line, the edits that follow would otherwise go into the wrong text.
 */
export type LoggedEdit = [key: string, parts: TextParts, since: string];

export const lineOfChange = (change: StorageChange | LoggedEdit): string => `${JSON.stringify(change)}\n`;

export function isStorageChange(value: unknown): value is StorageChange {
  return Array.isArray(value) && value.length <= 2 && value.every((part) => typeof part === 'string');
}

const isEdit = (value: unknown): value is LoggedEdit =>
  Array.isArray(value) && value.length === 3 && typeof value[0] === 'string' && Array.isArray(value[1]);

export function applyChange(items: Map<string, string>, [key, value]: StorageChange): void {
  if (key === undefined) items.clear();
  else if (value === undefined) items.delete(key);
  else items.set(key, value);
}

/** Long values under edits. They are put together only when they are asked for: a copy costs more than all the rest. */
export function createEdits(items: Map<string, string>) {
  const edited = new Map<string, { pieces: string[]; name: string }>();

  function settle(key: string): void {
    const value = edited.get(key);
    if (value) items.set(key, value.pieces.join(''));
    edited.delete(key);
  }

  return {
    /** `items` has the value of that key from then on, until its next edit. */
    settle,
    settleAll: () => [...edited.keys()].forEach(settle),
    /** For what takes the place of a value, or of all. */
    forget(key: string | undefined): void {
      if (key === undefined) edited.clear();
      else edited.delete(key);
    },
    /** The `since` of the next edit. */
    nameOf: (key: string): string => edited.get(key)?.name ?? sha256Hex(items.get(key) ?? ''),
    edit(key: string, parts: TextParts, line: string): void {
      const pieces = changePieces(edited.get(key)?.pieces ?? [items.get(key) ?? ''], parts);
      edited.set(key, { pieces, name: sha256Hex(line) });
    },
  };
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
  const edits = createEdits(items);

  function edit([key, parts, since]: LoggedEdit, line: string): boolean {
    if (!items.has(key)) return false;
    if (since !== edits.nameOf(key)) {
      edits.settle(key);
      if (since !== edits.nameOf(key)) return false;
    }
    edits.edit(key, parts, `${line}\n`);
    return true;
  }

  function apply(line: string): boolean {
    const change = parseJson(line);
    if (isEdit(change)) return edit(change, line);
    if (!isStorageChange(change)) return false;
    applyChange(items, change);
    edits.forget(change[0]);
    return true;
  }

  const unread = lines.filter((line) => !apply(line));
  edits.settleAll();
  const isCutChange = size === bytes.length || bytes[size] === '['.charCodeAt(0);
  return { items, size, isDamaged: unread.length > 0 || !isCutChange };
}
