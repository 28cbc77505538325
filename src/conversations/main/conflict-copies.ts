// A sync client that meets two versions of the chats, or of their deletions, keeps one beside the other under a name of
// its own making, "conversations (1).json" for one. What it holds joins the list, and then it gets another name.
import { basename, dirname, join } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { MINUTE } from '../../base/durations.ts';
import type { Services } from '../../base/main/services.ts';
import { MiB } from '../../base/sizes.ts';
import { deletionsFile } from './deleted-chats.ts';
import { EXACT, stampOf } from './identity.ts';
import { removeOld, type SecondName, secondName } from './keep-damaged.ts';

/** How much is read before the list is given out. What is left waits for the next look. */
const READ_AT_ONCE = 128 * MiB;

/** For how long a copy that is not whole may still be on its way. */
const ARRIVES = MINUTE;

export interface ConflictCopy {
  path: string;
  stamp: string;
  size: number;
  changedAt: number;
  /** Whether it tells what was deleted, and holds no chats. */
  hasDeletions: boolean;
}

export function createConflictCopies({ fs, clock }: Services, convFile: string) {
  const { promises } = fs;
  const folder = dirname(convFile);
  const files = [convFile, deletionsFile(convFile)].map((file) => basename(file));
  const [chats = '', deletions = ''] = files.map((file) => basename(file, '.json'));
  /** The state of each copy that was looked at: it is not read again before it changes. */
  const seen = new Map<string, string>();
  const joined = new Map<ConflictCopy, SecondName>();

  /** The second names that the store itself gives begin with the whole name of the file. */
  const isCopy = (name: string) =>
    name.startsWith(chats) && name.endsWith('.json') && !files.some((file) => name.startsWith(file));

  async function statusOf(name: string): Promise<ConflictCopy | undefined> {
    const path = join(folder, name);
    const status = await promises.lstat(path, EXACT);
    if (!status.isFile()) return undefined;
    return {
      path,
      stamp: stampOf(status),
      size: Number(status.size),
      changedAt: Number(status.mtimeMs),
      hasDeletions: name.startsWith(deletions),
    };
  }

  return {
    /** Whether there is one that was not read yet. */
    isWaiting: () =>
      attempt(() => fs.readdirSync(folder).some((name) => isCopy(name) && !seen.has(join(folder, name)))) ?? false,

    /** The copies that are new, as many as are read at once: first what was deleted, then the newest chats. */
    async find(): Promise<ConflictCopy[]> {
      const names = (await promises.readdir(folder)).filter(isCopy);
      const all = await Promise.all(names.map((name) => attemptAsync(() => statusOf(name))));
      const found = all.filter((copy) => copy !== undefined && seen.get(copy.path) !== copy.stamp) as ConflictCopy[];
      found.sort((a, b) => Number(b.hasDeletions) - Number(a.hasDeletions) || b.changedAt - a.changedAt);
      let size = 0;
      return found.filter((copy) => {
        const isNext = size < READ_AT_ONCE;
        size += copy.size;
        return isNext;
      });
    },

    noteSeen: ({ path, stamp }: ConflictCopy): void => void seen.set(path, stamp),

    mayStillArrive: ({ changedAt }: ConflictCopy) => Math.abs(clock.now() - changedAt) < ARRIVES,

    /** Notes that the list holds what it can take of a copy, which is to get this kind of name. */
    noteJoined: (copy: ConflictCopy, kind: SecondName): void => void joined.set(copy, kind),

    /** Gives the joined copies another name. To be called once the file holds the list. */
    async setAside(): Promise<void> {
      for (const [copy, kind] of joined) {
        joined.delete(copy);
        const file = copy.hasDeletions ? deletionsFile(convFile) : convFile;
        await attemptAsync(async () => {
          // The client may have put another one in its place.
          if (stampOf(await promises.lstat(copy.path, EXACT)) !== copy.stamp) return;
          await promises.rename(copy.path, secondName(fs, file, kind, copy.changedAt));
          if (kind !== 'older') await removeOld(fs, file, kind);
        });
      }
    },
  };
}

export type ConflictCopies = ReturnType<typeof createConflictCopies>;
