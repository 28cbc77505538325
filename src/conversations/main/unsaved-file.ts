// The chats that could not be written to their file wait in the profile, so that neither a crash nor a quit loses them.
// The list joins them again at the next start, and the file goes once theirs holds them.
import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { recordOf } from '../../base/json.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import type { Pause } from '../../base/main/pace.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { type Deletions, deletionsIn } from '../deletions.ts';
import { isChat } from '../merge.ts';
import type { Conversation } from '../records.ts';
import { type EncodedList, listPieces } from './encoder.ts';
import { keepDamaged } from './keep-damaged.ts';
import { desktopWriter } from './replace.ts';
import { createStoreFile } from './store-file.ts';

export interface UnsavedChats {
  chats: Conversation[];
  deletions: Deletions;
}

/**
 * The path of the file. There is one for each data root: what waits for a drive must not get into another root's chats.
 * A root that refuses to be written has no id yet, and may get one later.
 */
function unsavedFile({ services: { fs }, profile }: MainContext): string {
  const pathFor = (root: string) => join(profile, `unsaved-chats-${sha256Hex(root).slice(0, 12)}.json`);
  const withoutId = pathFor(String(dataRoot.zuvRootPath));
  if (!dataRoot.rootId) return withoutId;
  const path = pathFor(dataRoot.rootId);
  if (fs.existsSync(withoutId) && !fs.existsSync(path)) attempt(() => fs.renameSync(withoutId, path));
  return path;
}

export function createUnsavedFile(context: MainContext) {
  const path = unsavedFile(context);
  const file = createStoreFile(context.services, path, desktopWriter(context));
  let isThere = false;

  return {
    /** Whether the list holds what an earlier run left here. */
    isTakenIn: file.isKnown,

    /** Whether something may wait that is not in the list yet. */
    isWaiting: () => !file.isKnown() && context.services.fs.existsSync(path),

    /** Reads what waits here. Rejects when the file is there and cannot be read. It is not replaced then. */
    async takeIn(pause: Pause, parse: (text: string) => unknown): Promise<UnsavedChats | undefined> {
      const found = await file.readList({ pause, parse });
      // It goes once the list is saved, and nothing else holds what could not be read of it.
      if (found?.isPartial) await keepDamaged(context.services, path, 'unread');
      file.takenIn(found);
      isThere = found !== undefined;
      const values = found?.items.map(({ value }) => value) ?? [];
      const deletions = deletionsIn(recordOf(values.find((value) => !isChat(value))).deletions);
      return found && { chats: values.filter(isChat), deletions };
    },

    /** Replaces what waits here by these chats, whose bytes `encoded` holds. Rejects when that fails. */
    async keep(chats: Conversation[], encoded: EncodedList, deletions: Deletions): Promise<void> {
      const last = [Buffer.from(JSON.stringify({ deletions: Object.fromEntries(deletions) }))];
      const elements = chats.map(({ id }) => encoded.bytesOf.get(id) ?? []);
      await file.write({ pieces: listPieces([...elements, last]), bytesOf: encoded.bytesOf }, chats);
      isThere = true;
    },

    /** Deletes what waits here: the chats' own file holds everything now. */
    clear(): void {
      if (!isThere) return;
      file.remove();
      file.takenIn(undefined);
      isThere = false;
    },

    /** The chats that wait here, read back from the disk. */
    read: async (pause: Pause): Promise<Conversation[]> =>
      (isThere && (await file.read({ pause, parse: JSON.parse }))) || [],
  };
}

export type UnsavedFile = ReturnType<typeof createUnsavedFile>;
