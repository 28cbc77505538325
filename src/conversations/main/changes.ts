// Changes to the list in memory. Those that wait for a write can be taken back, without undoing what others did since.
import { isChat, mergeConv, rejoined, withMeta, withoutMeta } from '../merge.ts';
import type { Conversation, ConversationIndexEntry, ConversationPatch } from '../records.ts';
import type { ChatThreads } from './ports.ts';
import type { StoreState } from './state.ts';

export interface Change {
  keep(): void;
  undo(): void;
}

/** A chat that is out of the list and may come back. Whoever removed it last decides, so a later deletion stands. */
interface Removal {
  chat?: Conversation;
  place: number;
  by: symbol;
  /** Set by a deletion: gives back the chat's thread and its life. */
  revive?(): void;
}

export function createChanges(state: StoreState, threads: ChatThreads, deadConvs: Set<string>) {
  const removals = new Map<string, Removal>();

  const find = (id: string) => state.convFull.find((chat) => chat.id === id);

  function put(chat: Conversation, place = state.convFull.length): void {
    const at = state.convFull.findIndex(({ id }) => id === chat.id);
    state.convFull = at < 0 ? state.convFull.toSpliced(place, 0, chat) : state.convFull.with(at, chat);
  }

  function remove(ids: Set<string>, by: symbol): void {
    for (const id of ids) removals.set(id, { place: 0, ...removals.get(id), by });
    state.convFull = state.convFull.filter((chat, place) => {
      const removal = ids.has(chat.id) && removals.get(chat.id);
      if (removal) Object.assign(removal, { place, chat: removal.chat ? rejoined(removal.chat, chat) : chat });
      return !removal;
    });
  }

  function release(by: symbol): Removal[] {
    const own = [...removals].filter(([, removal]) => removal.by === by);
    for (const [id] of own) removals.delete(id);
    return own.map(([, removal]) => removal);
  }

  function restore(by: symbol): void {
    for (const { chat, place, revive } of release(by)) {
      const savedSince = chat && find(chat.id);
      if (chat) put(savedSince ? rejoined(chat, savedSince) : chat, place);
      revive?.();
    }
  }

  function bury(id: string): () => void {
    const wasDead = deadConvs.has(id);
    deadConvs.add(id);
    const thread = threads.take(id);
    return () => {
      if (!wasDead) deadConvs.delete(id);
      if (thread !== undefined) threads.put(id, thread);
    };
  }

  function deleteChats(ids: string[]): Change {
    const by = Symbol();
    remove(new Set(ids), by);
    for (const id of ids) {
      const revive = bury(id);
      const removal = removals.get(id);
      if (removal) removal.revive ??= revive;
    }
    return { keep: () => void release(by), undo: () => restore(by) };
  }

  function undoIndex(before: Conversation[], after: Map<string, Conversation>, by: symbol): void {
    const old = new Map(before.map((chat, place) => [chat.id, { chat, place }]));
    state.convFull = state.convFull.flatMap((chat) => {
      const was = old.get(chat.id)?.chat;
      const set = after.get(chat.id);
      if (!was) return chat === set ? [] : [chat];
      return [set ? withoutMeta(chat, was, set) : chat];
    });
    restore(by);
    const placeOf = ({ id }: Conversation) => old.get(id)?.place ?? before.length;
    state.convFull = state.convFull.toSorted((a, b) => placeOf(a) - placeOf(b));
  }

  return {
    find,
    deleteChats,

    upsert(patch: ConversationPatch): Conversation {
      if (!isChat(patch)) throw new Error('A conversation needs an id');
      const chat = mergeConv(find(patch.id), patch);
      put(chat);
      return chat;
    },

    deleteFolder(folder: string): Change {
      const chats = [...state.convFull, ...[...removals.values()].flatMap(({ chat }) => chat ?? [])];
      return deleteChats(chats.filter((chat) => folder && chat.folder === folder).map(({ id }) => id));
    },

    applyIndex(index: ConversationIndexEntry[]): Change {
      const by = Symbol();
      const before = state.convFull;
      const stored = new Map(before.toReversed().map((chat) => [chat.id, chat]));
      const after = new Map<string, Conversation>();
      for (const entry of index.filter((entry) => isChat(entry))) {
        after.set(entry.id, withMeta(stored.get(entry.id) ?? { id: entry.id, messages: [] }, entry));
      }
      // A page that never got the index cannot mean that the chats it lacks should go.
      const unlisted = [...stored.keys(), ...removals.keys()].filter((id) => !after.has(id));
      if (state.indexSent) remove(new Set(unlisted), by);
      const others = state.convFull.filter((chat) => !after.has(chat.id) || stored.get(chat.id) !== chat);
      state.convFull = [...after.values(), ...others];
      return { keep: () => void release(by), undo: () => undoIndex(before, after, by) };
    },
  };
}

export type Changes = ReturnType<typeof createChanges>;
