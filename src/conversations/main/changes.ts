// Changes to the list in memory. One that waits for a write can be taken back: the list returns to what it was before,
// and every later change is made again, so the result is what it would have been without that one.
import { isChat, mergeConv, withMeta } from '../merge.ts';
import type { Conversation, ConversationIndexEntry, ConversationPatch } from '../records.ts';
import type { ChatThreads } from './ports.ts';
import type { StoreState } from './state.ts';

export interface Change {
  keep(): void;
  undo(): void;
}

/** Makes the new list. `bury` takes a chat's thread and, unless told otherwise, marks the chat as deleted for good. */
type Rule = (chats: Conversation[], bury: (id: string, forGood?: boolean) => void) => Conversation[];

interface Step {
  rule: Rule;
  kept: boolean;
  before: Conversation[];
  /** Each gives a buried chat its thread and its life back. */
  revivals: (() => void)[];
}

function withIndex(chats: Conversation[], index: ConversationIndexEntry[], dropUnlisted: boolean): Conversation[] {
  const stored = new Map(chats.toReversed().map((chat) => [chat.id, chat]));
  const listed = new Map<string, Conversation>();
  for (const entry of index.filter((entry) => isChat(entry))) {
    listed.set(entry.id, withMeta(stored.get(entry.id) ?? { id: entry.id, messages: [] }, entry));
  }
  // A hand-edited file may hold an id twice, and the second stays with the first.
  const others = chats.filter((chat) => (listed.has(chat.id) ? stored.get(chat.id) !== chat : !dropUnlisted));
  return [...listed.values(), ...others];
}

export function createChanges(state: StoreState, threads: ChatThreads, deadConvs: Set<string>) {
  /** From the oldest change that may still be taken back. */
  const steps: Step[] = [];

  const find = (id: string) => state.convFull.find((chat) => chat.id === id);

  function bury(id: string, forGood = true): () => void {
    const wasDead = deadConvs.has(id);
    if (forGood) deadConvs.add(id);
    const thread = threads.take(id);
    return () => {
      if (!wasDead) deadConvs.delete(id);
      if (thread !== undefined) threads.put(id, thread);
    };
  }

  function run(step: Step): void {
    step.before = state.convFull;
    state.convFull = step.rule(step.before, (id, forGood) => step.revivals.push(bury(id, forGood)));
    steps.push(step);
  }

  function forgetKept(): void {
    while (steps[0]?.kept) steps.shift();
  }

  function undo(step: Step): void {
    const since = steps.splice(steps.indexOf(step));
    for (const { revivals } of since.toReversed()) for (const revive of revivals.splice(0)) revive();
    state.convFull = step.before;
    for (const later of since.slice(1)) run(later);
    forgetKept();
  }

  function change(rule: Rule): Change {
    const step: Step = { rule, kept: false, before: [], revivals: [] };
    run(step);
    return {
      keep() {
        step.kept = true;
        forgetKept();
      },
      undo: () => undo(step),
    };
  }

  return {
    find,

    upsert(patch: ConversationPatch): void {
      if (!isChat(patch)) throw new Error('A conversation needs an id');
      change((chats) => {
        const at = chats.findIndex(({ id }) => id === patch.id);
        const chat = mergeConv(chats[at], patch);
        return at < 0 ? [...chats, chat] : chats.with(at, chat);
      }).keep();
    },

    deleteChat: (id: string): Change =>
      change((chats, bury) => {
        bury(id);
        return chats.filter((chat) => chat.id !== id);
      }),

    deleteFolder: (folder: string): Change =>
      change((chats, bury) => {
        const ids = new Set(chats.filter((chat) => folder && chat.folder === folder).map(({ id }) => id));
        for (const id of ids) bury(id);
        return chats.filter(({ id }) => !ids.has(id));
      }),

    applyIndex(index: ConversationIndexEntry[]): Change {
      // A page that never got the index cannot mean that the chats it lacks should go.
      const dropUnlisted = state.indexSent;
      return change((chats, bury) => {
        const left = withIndex(chats, index, dropUnlisted);
        const ids = new Set(left.map(({ id }) => id));
        // The history list deletes a chat this way alone. A later save may still bring it back, so it is not dead.
        for (const { id } of chats) if (!ids.has(id)) bury(id, false);
        return left;
      });
    },
  };
}

export type Changes = ReturnType<typeof createChanges>;
