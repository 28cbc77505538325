// The deletions that every writer of the chats knows of, in a small file beside theirs.
import { basename } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { recordOf } from '../../base/json.ts';
import { readFileBounded } from '../../base/main/read.ts';
import type { Services } from '../../base/main/services.ts';
import { MiB } from '../../base/sizes.ts';
import { type Deletion, type Deletions, deletionsIn, isDeleted, joinDeletions, knowsMore } from '../deletions.ts';
import { newestTime } from '../histories.ts';
import { historyOf } from '../merge-chats.ts';
import type { Conversation } from '../records.ts';
import type { ReplaceFile } from './replace.ts';

const SIZE_MAX = 8 * MiB;

export const deletionsFile = (convFile: string) => convFile.replace(/(\.json)?$/, '-deleted.json');

export function createDeletedChats(services: Services, convFile: string, replaceFile: ReplaceFile) {
  const path = deletionsFile(convFile);
  let known: Deletions = new Map();
  let isUnwritten = false;

  function note(id: string, deletion: Omit<Deletion, 'at'>): void {
    // A clock that was set back must not make this the older word.
    const at = Math.max(services.clock.now(), (known.get(id)?.at ?? 0) + 1);
    known = joinDeletions(known, new Map([[id, { at, ...deletion }]]));
    isUnwritten = true;
  }

  /** The deletions in a file: none, if it is missing or makes no sense. Nothing when it cannot be read. */
  function readFrom(file: string): Deletions | undefined {
    const read = readFileBounded(services.fs, file, SIZE_MAX);
    if (!read.ok && read.reason !== 'enoent') return undefined;
    return deletionsIn(read.ok ? recordOf(attempt<unknown>(() => JSON.parse(read.text))) : {});
  }

  /** Takes in what the file holds. False when it cannot be read, and so must stay. */
  function takeIn(): boolean {
    const theirs = readFrom(path);
    if (!theirs) return false;
    isUnwritten = knowsMore(known, theirs);
    known = joinDeletions(known, theirs);
    return true;
  }

  return {
    readFrom,
    takeIn,

    all: (): Deletions => known,
    isUnwritten: () => isUnwritten,
    isDeleted: (chat: Conversation) => isDeleted(known, chat),
    isBuried: (id: string) => known.get(id)?.upTo !== undefined,

    bury(id: string, chat: Conversation | undefined): void {
      note(id, { upTo: chat ? newestTime(historyOf(chat)) : services.clock.now() });
    },

    revive(id: string): void {
      if (known.get(id)?.upTo !== undefined) note(id, {});
    },

    join(others: Deletions): void {
      isUnwritten ||= knowsMore(others, known);
      known = joinDeletions(known, others);
    },

    /** Writes what is known, joined with what the file holds by now. Rejects when it cannot be written. */
    async write(): Promise<void> {
      if (!isUnwritten) return;
      if (!takeIn()) throw new Error(`${basename(path)} could not be read`);
      if (!isUnwritten) return;
      const written = known;
      await replaceFile(services, path, {
        pieces: [Buffer.from(JSON.stringify(Object.fromEntries(written)))],
        async beforeRename() {},
        renamed() {
          isUnwritten = known !== written;
        },
      });
    },
  };
}

export type DeletedChats = ReturnType<typeof createDeletedChats>;
