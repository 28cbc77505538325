import { messageOf } from '../../base/answer.ts';
import type { KeyValueStorage, StorageChange } from '../../base/storage.ts';
import { STORAGE_LIMIT } from '../wire.ts';
import { table } from './intrinsics.ts';

export interface StorageKeeper {
  read(): [key: string, value: string][];
  /**
   * Makes a change. When it throws, nothing has changed. `known` is the value that the keeper still has, where that is
   * certain.
   */
  change(change: StorageChange, known?: string): void;
}

/** The members of `localStorage` over a copy in memory, which is filled at its first use. */
export function createStorage(keeper: StorageKeeper): KeyValueStorage {
  const { keys } = Object;
  let copy: Record<string, string> | undefined;
  let names: string[] | undefined;
  let used = 0;
  /**
   * Whether the copy holds what the keeper has. A script can be stopped anywhere, also when only the keeper has a
   * change.
   */
  let isCopy = true;

  function items(): Record<string, string> {
    if (copy) return copy;
    const entries = keeper.read();
    copy = table<string>();
    for (let i = 0; i < entries.length; i++) {
      const { 0: key, 1: value } = entries[i] as [string, string];
      copy[key] = value;
      used += key.length + value.length;
    }
    return copy;
  }

  function allNames(): string[] {
    names ??= keys(items());
    return names;
  }

  /**
   * Has the keeper make a change. Whatever the disk's reason for a refusal was, this is the one failure that code
   * expects of page storage.
   */
  function change(news: StorageChange, note: () => void, old?: string): void {
    const wasCopy = isCopy;
    isCopy = false;
    try {
      keeper.change(news, wasCopy ? old : undefined);
    } catch (failure) {
      throw new DOMException(messageOf(failure), 'QuotaExceededError');
    }
    note();
    isCopy = wasCopy;
  }

  function setItem(key: string, value: string): void {
    const old = items()[key];
    if (old === value) return;
    const growth = value.length + (old === undefined ? key.length : -old.length);
    if (growth > 0 && used + growth > STORAGE_LIMIT) {
      throw new DOMException(`Setting the value of '${key}' exceeded the quota.`, 'QuotaExceededError');
    }
    const note = () => {
      items()[key] = value;
      used += growth;
      if (old === undefined) names = undefined;
    };
    change([key, value], note, old);
  }

  function removeItem(key: string): void {
    const old = items()[key];
    if (old === undefined) return;
    change([key], () => {
      delete items()[key];
      used -= key.length + old.length;
      names = undefined;
    });
  }

  const members: KeyValueStorage = {
    get length() {
      return allNames().length;
    },
    key: (index) => allNames()[index >>> 0] ?? null,
    getItem: (key) => items()[`${key}`] ?? null,
    setItem: (key, value) => setItem(`${key}`, `${value}`),
    removeItem: (key) => removeItem(`${key}`),
    clear() {
      change([], () => {
        copy = table<string>();
        names = undefined;
        used = 0;
      });
    },
  };

  // Items are properties too, so that `Object.keys(localStorage)` lists them.
  const itemOf = (name: string | symbol) => (typeof name === 'string' ? items()[name] : undefined);
  const traps: ProxyHandler<KeyValueStorage> = {
    get: (_, name) => (name in members ? members[name as keyof KeyValueStorage] : itemOf(name)),
    has: (_, name) => name in members || itemOf(name) !== undefined,
    ownKeys: allNames,
    getOwnPropertyDescriptor(_, name) {
      const value = itemOf(name);
      return value === undefined ? undefined : { value, writable: true, enumerable: true, configurable: true };
    },
    set(_, name, value) {
      members.setItem(name as string, value);
      return true;
    },
    deleteProperty(_, name) {
      members.removeItem(name as string);
      return true;
    },
  };
  return new Proxy({} as KeyValueStorage, Object.setPrototypeOf(traps, null));
}
