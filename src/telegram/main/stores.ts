// What the bridge remembers, in the data root: whoever opens that root next goes on with it.
import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { createSmallDocument } from '../../base/main/two-copy-small.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, rootIsThere, zuvPaths } from '../../workspaces/main/index.ts';
import type { OutboxEntry } from '../channels.ts';
import { type Configuration, storedUpdates, tgConfigValid } from '../configuration.ts';
import { tgOutValid } from '../outbox.ts';

export interface Store<T> {
  /** The value is the caller's own. Throws while it cannot be read: that is never taken for an empty one. */
  read(): T;
  /** Saves what `edit` makes of the value on disk. False when it could not, and then nothing has changed. */
  change(edit: (value: T) => T): boolean;
}

export interface Stores {
  configuration: Store<Configuration>;
  outbox: Store<OutboxEntry[]>;
  /** The outbox entries of which a piece may have arrived. */
  quarantine: Store<string[]>;
}

type Kind<T> = Pick<Parameters<typeof createSmallDocument<T>>[1], 'cap' | 'valid' | 'empty' | 'merge'>;

const UNAVAILABLE = 'telegram_store_unavailable';

const tgQuarantineValid = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((id) => typeof id === 'string' && id !== '');

const union = <T>(some: T[], others: T[]) => [...new Set([...some, ...others])];

export function createStores(context: MainContext): Stores {
  const folder = zuvPaths(dataRoot.zuvRootPath ?? context.profile).data;

  function open<T>(name: string, kind: Kind<T>): Store<T> {
    const file = join(folder, name);
    const document = createSmallDocument(context.services, { ...kind, file, unreadable: UNAVAILABLE });
    const read = () => {
      if (!rootIsThere(context)) throw new Error(UNAVAILABLE);
      return document.read();
    };
    const save = (edit: (value: T) => T) => {
      document.save(edit(read()));
      return true;
    };
    return { read, change: (edit) => attempt(() => save(edit)) ?? false };
  }

  return {
    configuration: open('telegram.json', {
      cap: 64 * MiB,
      valid: tgConfigValid,
      empty: () => ({}),
      merge: (onDisk, known) => ({ ...onDisk, vistos: union(storedUpdates(onDisk), storedUpdates(known)) }),
    }),
    // Whoever saves it merges: only he knows what the page had seen.
    outbox: open('telegram-out.json', { cap: 64 * MiB, valid: tgOutValid, empty: () => [] }),
    quarantine: open('telegram-quarantine.json', {
      cap: 8 * MiB,
      valid: tgQuarantineValid,
      empty: () => [],
      merge: union,
    }),
  };
}
