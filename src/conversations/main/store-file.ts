// The file, and what it held when it was last read or written here. That knowledge tells another program's file from
// our own, and lets a read-back compare bytes instead of parsing them.
import { basename } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { readFileBounded, readFileBufBounded, readFileBufStrict } from '../../base/main/read.ts';
import { copyIfAbsent, PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { isChat } from '../merge.ts';
import type { Conversation } from '../records.ts';
import { EXACT, stampOf } from './identity.ts';
import { fileHolds } from './pieces.ts';
import { writeDesktopFile, writeDurableFile } from './replace.ts';

/** Far below the longest text that the process can hold, so that a larger file is a refusal and not a crash. */
export const CONV_MAX = 192 * MiB;

interface Known {
  stamp: string;
  pieces: Buffer[];
  /** What the bytes parse to, when that is known. */
  chats?: Conversation[];
  /** Written in this run, and so confirmed to someone, with no copy beside the file. */
  needsKeeping: boolean;
}

export type DiskRead =
  /** Without `chats` when the file holds something else than a list. */
  { ok: true; chats?: Conversation[] } | { ok: false; reason: 'enoent' | 'too-big' | 'error' };

/** Its callers take turns: nothing here may run beside a write. */
export function createStoreFile({ services, modes }: MainContext, path: string) {
  const { fs, clock } = services;
  let known: Known | undefined;
  /** The stamp of a foreign file that has its copy already. */
  let keptAside: string | undefined;
  let lastForeignCopy: string | undefined;

  const status = () => fs.statSync(path, { ...EXACT, throwIfNoEntry: false });

  function freeName(kind: string): string {
    for (let time = clock.now(); ; time++) {
      const name = `${path}.${kind}-${time}`;
      if (!fs.lstatSync(name, { throwIfNoEntry: false })) return name;
    }
  }

  function copyAside(kind: 'corrupt' | 'foreign'): string {
    const copy = freeName(kind);
    copyIfAbsent(fs, path, copy);
    return copy;
  }

  /** Rejects when the file cannot be read. */
  async function isUnchanged(): Promise<boolean> {
    return known !== undefined && status() !== undefined && (await fileHolds(fs, path, known.pieces));
  }

  function hasKnownStamp(): boolean {
    const found = attempt(status);
    return found !== undefined && stampOf(found) === known?.stamp;
  }

  /** A program that puts its version back after every save would otherwise fill the disk with equal copies. */
  async function copyForeign(): Promise<string> {
    const copied = lastForeignCopy && readFileBufBounded(fs, lastForeignCopy, CONV_MAX);
    if (!lastForeignCopy || !copied || !(await fileHolds(fs, path, [copied]))) lastForeignCopy = copyAside('foreign');
    return lastForeignCopy;
  }

  async function keepForeignFile(): Promise<string | undefined> {
    const found = status();
    if (!found) return undefined;
    if (!found.isFile()) throw new Error(`${basename(path)} is not a regular file`);
    const stamp = stampOf(found);
    if (stamp === known?.stamp || stamp === keptAside) return undefined;
    const copy = (await isUnchanged()) ? undefined : await copyForeign();
    const after = status();
    if (after && stampOf(after) !== stamp) throw new Error(`another program keeps changing ${basename(path)}`);
    keptAside = stamp;
    return copy;
  }

  return {
    path,
    copyAside,
    isUnchanged,
    hasKnownStamp,

    /** The text; nothing for a missing file; the size of one that is too large. Throws when it cannot be read. */
    load(): string | { size: number } | undefined {
      known = undefined;
      // Taken first: should the file change under the read, the stamp is the one that is out of date.
      const found = status();
      if (found?.isFile() && found.size > CONV_MAX) return { size: Number(found.size) };
      const bytes = readFileBufStrict(fs, path, CONV_MAX);
      if (!bytes) return undefined;
      known = { stamp: found ? stampOf(found) : '', pieces: [bytes], needsKeeping: false };
      return bytes.toString('utf8');
    },

    loadedAs(chats: Conversation[]): void {
      if (known) known.chats = chats;
    },

    /** What the file holds now. Rejects when it does not parse. */
    async read(): Promise<DiskRead> {
      if (known?.chats && (await attemptAsync(isUnchanged))) return { ok: true, chats: known.chats };
      const read = readFileBounded(fs, path, CONV_MAX);
      if (!read.ok) return read;
      const list: unknown = JSON.parse(read.text);
      return { ok: true, chats: Array.isArray(list) ? list.filter(isChat) : undefined };
    },

    /** Another program's file is copied first, and `onForeign` told where to. Web mode answers the file's identity. */
    write(pieces: Buffer[], chats: Conversation[], onForeign: (copy: string) => void): Promise<string | undefined> {
      return (modes.ZUV_WEB_MODE ? writeDurableFile : writeDesktopFile)(services, path, {
        pieces,
        async beforeRename() {
          const copy = await keepForeignFile();
          if (copy) onForeign(copy);
        },
        renamed(stamp) {
          known = { stamp, pieces, chats, needsKeeping: true };
          keptAside = undefined;
        },
      });
    },

    /** Costs one look at the file's status, unless it has changed. */
    lostLastWrite: async () => known?.needsKeeping && !hasKnownStamp() && !(await attemptAsync(isUnchanged)),

    /** Gives the last write of this run, if any, a name of its own beside another program's file. Throws without one. */
    keepLastWrite(): string | undefined {
      if (!known?.needsKeeping) return undefined;
      if (!status()) throw new Error(`${basename(path)} is gone`);
      const copy = freeName('previous');
      writeFileWhole(fs, copy, Buffer.concat(known.pieces), PRIVATE);
      known.needsKeeping = false;
      return copy;
    },
  };
}

export type StoreFile = ReturnType<typeof createStoreFile>;
