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

interface EditedValue {
  /** The value, joined only when it is asked for: a copy costs more than all the rest. Absent once `items` has it. */
  pieces?: string[];
  /** The `since` of its next edit. */
  name?: string;
}

/** Keeps the long values that the log tells by edits. */
export function createEdits(items: Map<string, string>) {
  const edited = new Map<string, EditedValue>();

  function settle(key: string): void {
    const pieces = edited.get(key)?.pieces;
    if (!pieces) return;
    items.set(key, pieces.join(''));
    edited.set(key, {});
  }

  return {
    /** Gives `items` the value of that key, until its next edit. */
    settle,
    settleAll: () => [...edited.keys()].forEach(settle),
    /** The keys of all values that the log no longer has whole. */
    keys: () => [...edited.keys()],
    /** Forgets a value whose place another takes, or all of them. */
    forget(key: string | undefined): void {
      if (key === undefined) edited.clear();
      else edited.delete(key);
    },
    /** The `since` of the key's next edit. It is noted, because many edits may ask for it in vain. */
    nameOf(key: string): string {
      const value = edited.get(key) ?? {};
      edited.set(key, value);
      value.name ??= sha256Hex(items.get(key) ?? '');
      return value.name;
    },
    edit(key: string, parts: TextParts, line: string): void {
      const pieces = changePieces(edited.get(key)?.pieces ?? [items.get(key) ?? ''], parts);
      edited.set(key, { pieces, name: sha256Hex(line) });
    },
  };
}

interface LoggedChanges {
  items: Map<string, string>;
  /** The bytes of the whole lines. What follows them was cut as it was written. */
  size: number;
  /** Whether some of it cannot be read. The rest counts. */
  isDamaged: boolean;
}

/** Applies what a log says to `items`. */
export function replayLog(bytes: Buffer, items = new Map<string, string>(), edits = createEdits(items)): LoggedChanges {
  const size = bytes.lastIndexOf('\n') + 1;
  const lines = bytes.toString('utf8', 0, size).split('\n').filter(Boolean);

  function edit([key, parts, since]: LoggedEdit, line: string): boolean {
    if (!items.has(key)) return false;
    if (since !== edits.nameOf(key)) edits.settle(key);
    if (since !== edits.nameOf(key)) return false;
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
