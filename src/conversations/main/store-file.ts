// A file of chats, and what it held when it was last read or written here. That knowledge tells another program's work
// from our own, and spares what has not changed from being read again.
import { basename } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { withOpenFile } from '../../base/main/open-file.ts';
import type { Pause } from '../../base/main/pace.ts';
import { isMissing, readFileBufStrict } from '../../base/main/read.ts';
import type { Services } from '../../base/main/services.ts';
import { GiB, MiB } from '../../base/sizes.ts';
import { isChat } from '../merge.ts';
import type { Conversation } from '../records.ts';
import type { EncodedList } from './encoder.ts';
import { EXACT, stampOf } from './identity.ts';
import { type Damage, keepDamaged } from './keep-damaged.ts';
import { readStoredList, type StoredList } from './list-reader.ts';
import { fileHolds, holdsBytes, readEnd, readFilePiece } from './pieces.ts';
import type { ReplaceFile } from './replace.ts';

/** The largest list that is written. Earlier versions of the application read no larger one. */
export const CONV_MAX = 192 * MiB;

/** The largest list that is read: a larger one could not be held in memory. */
const READ_MAX = GiB;

const NO_FILE = '';

interface Known {
  /** What told its state from others; empty for a missing file. */
  stamp: string;
  pieces: Buffer[];
  chats: Conversation[];
  /** The bytes of each chat, once they are asked for. */
  bytesOf?: Map<string, Buffer[]>;
  /** Where the damage of a file came from that has no copy yet. */
  damage?: Damage;
  /** Another file stands in its place, and was not read yet. */
  isReplaced?: boolean;
}

export interface FoundList extends StoredList {
  stamp: string;
  bytes: Buffer;
}

/** Thrown when another program is writing the file, or has done so since. It must be taken in before it is replaced. */
export class FileChanged extends Error {
  override message = 'another program keeps writing the file';
}

type Reading = { pause: Pause; parse(text: string): unknown };

/** The id of the chat in these bytes, if this application wrote them. Any other is read like a new one. */
const idIn = (bytes: Buffer) => /^\{"id":"([^"\\]+)"/.exec(bytes.toString('latin1', 0, 200))?.[1] ?? '';

const chatsIn = (list: StoredList) => list.items.map(({ value }) => value).filter(isChat);

const bytesIn = ({ items, bytes }: FoundList) =>
  new Map(items.map(({ start, end }) => bytes.subarray(start, end)).map((part) => [idIn(part), [part]]));

async function bytesOfEach(known: Known, pause: Pause): Promise<Map<string, Buffer[]>> {
  const bytesOf = new Map<string, Buffer[]>();
  const recall = (bytes: Buffer) => bytesOf.set(idIn(bytes), [bytes]);
  for (const bytes of known.pieces) await readStoredList(bytes, { pause, parse: () => undefined, recall });
  return bytesOf;
}

/** Opens a file of chats. Its callers take turns: nothing here may run beside a write. */
export function createStoreFile(services: Services, path: string, replaceFile: ReplaceFile) {
  const { fs } = services;
  const { promises } = fs;
  let known: Known | undefined;

  async function currentStamp(): Promise<string> {
    try {
      return stampOf(await promises.stat(path, EXACT));
    } catch (failure) {
      if (isMissing(failure)) return NO_FILE;
      throw failure;
    }
  }

  /** Whether the file still holds what is known of it. Rejects when it cannot be read. */
  const isUnchanged = async () => known !== undefined && (await fileHolds(fs, path, known.pieces));

  const readBytes = (from: string) =>
    withOpenFile(fs, from, async (handle) => {
      const status = await handle.stat(EXACT);
      if (!status.isFile()) throw new Error(`${basename(from)} is not a regular file`);
      if (status.size > READ_MAX) throw new Error(`${basename(from)} is too large to be read`);
      const bytes = Buffer.allocUnsafe(Number(status.size));
      for (let filled = 0; filled < bytes.length; ) {
        const count = await readFilePiece(handle, bytes, filled);
        if (count === 0) throw new Error(`${basename(from)} could not be read fully`);
        filled += count;
      }
      const stamp = stampOf(await handle.stat(EXACT));
      if (stamp !== stampOf(status)) throw new FileChanged();
      return { bytes, stamp };
    });

  /**
   * Reads the list, or the one in a copy of the file: what both hold is not parsed again, and gives the very same chats.
   * Nothing when there is no file. Rejects for one that cannot be read.
   */
  async function readList({ pause, parse }: Reading, from = path): Promise<FoundList | undefined> {
    const found = await readBytes(from).catch((failure) => {
      if (isMissing(failure)) return undefined;
      throw failure;
    });
    if (!found) return undefined;
    const before = known;
    if (before) before.bytesOf ??= await bytesOfEach(before, pause);
    const chats = new Map(before?.chats.map((chat) => [chat.id, chat]));
    function recall(bytes: Buffer): Conversation | undefined {
      const id = idIn(bytes);
      const pieces = before?.bytesOf?.get(id);
      return pieces && holdsBytes(pieces, bytes) ? chats.get(id) : undefined;
    }
    return { ...found, ...(await readStoredList(found.bytes, { pause, parse, recall })) };
  }

  return {
    readList,

    isKnown: () => known !== undefined,

    /** The chats that it held when it was last read or written here. */
    chats: (): readonly Conversation[] => known?.chats ?? [],

    /** The chats among them that are still there, as far as the last look could tell. */
    heldChats: (): readonly Conversation[] =>
      known && known.stamp !== NO_FILE && !known.isReplaced ? known.chats : [],

    forget(): void {
      known = undefined;
    },

    /**
     * Reads the text of a file that seems sound; nothing for a missing one; null for one that only `readList` can read.
     * Throws when it cannot be read at all.
     */
    load(): string | null | undefined {
      // Taken first: should the file change under the read, the stamp is the one that is out of date.
      const found = fs.statSync(path, { ...EXACT, throwIfNoEntry: false });
      // A file that was cut is not worth an attempt to parse it whole, and neither is one with a hole.
      if (found?.isFile() && (found.size > CONV_MAX || !/\]\s*$/.test(readEnd(fs, path, Number(found.size)))))
        return null;
      const bytes = readFileBufStrict(fs, path, CONV_MAX);
      if (bytes?.includes(0)) return null;
      known = { stamp: found && bytes ? stampOf(found) : NO_FILE, pieces: bytes ? [bytes] : [], chats: [] };
      return bytes?.toString('utf8');
    },

    loadedAs(chats: Conversation[]): void {
      if (known) known.chats = chats;
    },

    /** Whether the file has changed. Costs one look at its status, unless another program has touched it. */
    async hasChanged(): Promise<boolean> {
      const stamp = await currentStamp();
      if (!known) return true;
      known.isReplaced = stamp !== known.stamp;
      if (!known.isReplaced) return false;
      if (stamp === NO_FILE || !(await isUnchanged())) return true;
      Object.assign(known, { stamp, isReplaced: false });
      return false;
    },

    /** Notes that the list holds what was found: the file may be replaced now. `found`: nothing for a missing one. */
    takenIn(found: FoundList | undefined): void {
      const kind = known ? 'unread' : 'corrupt';
      if (found) {
        const { stamp, bytes, isDamaged } = found;
        const damage = isDamaged ? kind : undefined;
        known = { stamp, pieces: [bytes], chats: chatsIn(found), bytesOf: bytesIn(found), damage };
      } else {
        known = { pieces: [], chats: [], ...known, stamp: NO_FILE, damage: undefined };
      }
    },

    /** Reads what the file holds now; nothing when it is missing. Rejects when it cannot be read or is damaged. */
    async read(reading: Reading): Promise<Conversation[] | undefined> {
      if (known && (await attemptAsync(isUnchanged))) return known.chats;
      const found = await readList(reading);
      if (found?.isDamaged) throw new Error(`${basename(path)} is damaged`);
      return found && chatsIn(found);
    },

    /** Replaces the file, unless it holds what was not taken in (`FileChanged`). Web mode answers its identity. */
    write({ pieces, bytesOf }: EncodedList, chats: Conversation[]): Promise<string | undefined> {
      return replaceFile(services, path, {
        pieces,
        async beforeRename() {
          const stamp = await currentStamp();
          if (stamp !== known?.stamp) throw new FileChanged();
          if (known.damage) await keepDamaged(services, path, known.damage);
          known.damage = undefined;
        },
        renamed(stamp) {
          known = { stamp, pieces, chats, bytesOf };
        },
      });
    },

    remove: () => attempt(() => fs.rmSync(path, { force: true })),
  };
}

export type StoreFile = ReturnType<typeof createStoreFile>;
