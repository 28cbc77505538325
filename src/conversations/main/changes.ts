// Changes to the list in memory. One that waits for a write can be taken back: the list returns to what it was before,
// and every later change is made again, so the result is what it would have been without that one.
import { holdsAllOf } from '../histories.ts';
import { isChat, mergeConv, withMeta } from '../merge.ts';
import { historyOf, type JoinedChat, joinChats } from '../merge-chats.ts';
import { withBranch } from '../merge-lists.ts';
import type { Conversation, ConversationIndexEntry, ConversationPatch } from '../records.ts';
import type { StoreParts } from './parts.ts';
import type { ChatThreads } from './ports.ts';

export interface Change {
  keep(): void;
  undo(): void;
}

/**
 * How a chat went. "deleted": for good, here. "unlisted": a later save may still bring it back, so it is not dead.
 * "elsewhere": another writer did it.
 */
type Burial = 'deleted' | 'unlisted' | 'elsewhere';

/** Makes the new list. `bury` takes a chat's thread, and notes that the chat was deleted. */
type Rule = (chats: Conversation[], bury: (id: string, how: Burial) => void) => Conversation[];

interface Step {
  rule: Rule;
  kept: boolean;
  before: Conversation[];
  /** Each gives a buried chat its thread and its life back. */
  revivals: (() => void)[];
}

interface PageIndex {
  entries: ConversationIndexEntry[];
  /** Whether the page leaves this chat out on purpose. */
  drops(id: string): boolean;
  /** Whether an entry without a stored chat is a new one. */
  mayAdd(id: string): boolean;
}

function withIndex(chats: Conversation[], { entries, drops, mayAdd }: PageIndex): Conversation[] {
  const stored = new Map(chats.map((chat) => [chat.id, chat]));
  const listed = new Map<string, Conversation>();
  for (const entry of entries) {
    const chat = stored.get(entry.id) ?? (mayAdd(entry.id) ? { id: entry.id, messages: [] } : undefined);
    if (chat) listed.set(entry.id, withMeta(chat, entry));
  }
  return [...listed.values(), ...chats.filter(({ id }) => !listed.has(id) && !drops(id))];
}

export function createChanges(
  { state, deleted, lists, notices }: StoreParts,
  threads: ChatThreads,
  deadConvs: Set<string>,
) {
  /** The changes since the oldest one that may still be taken back. */
  const steps: Step[] = [];

  const find = (id: string) => state.convFull.find((chat) => chat.id === id);

  function bury(id: string, how: Burial): () => void {
    const wasDead = deadConvs.has(id);
    const wasBuried = deleted.isBuried(id);
    if (how === 'deleted') {
      deadConvs.add(id);
      lists.forget(id);
    }
    if (how === 'elsewhere') state.deletedElsewhere.add(id);
    else deleted.bury(id, find(id));
    const thread = threads.take(id);
    return () => {
      if (!wasDead) deadConvs.delete(id);
      if (!wasBuried) deleted.revive(id);
      if (thread !== undefined) threads.put(id, thread);
    };
  }

  function run(step: Step): void {
    step.before = state.convFull;
    state.convFull = step.rule(step.before, (id, how) => step.revivals.push(bury(id, how)));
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

  /**
   * Whether a chat that the page sends stays deleted: without messages, or with none newer than its deletion elsewhere.
   */
  function staysDeleted(sent: Conversation, isProof: boolean): boolean {
    if (!deleted.isBuried(sent.id)) return false;
    if (historyOf(sent).length === 0) return true;
    return !isProof && state.deletedElsewhere.has(sent.id) && deleted.isDeleted(sent);
  }

  /**
   * Joins what the page sends with the stored chat. The page may not have seen yet what another writer added: its copy
   * is one more version then.
   */
  function joinSent(stored: Conversation, patch: ConversationPatch, seen: Conversation): JoinedChat {
    const joined = joinChats(stored, mergeConv(seen, patch), seen);
    if (holdsAllOf(patch.messages ?? [], historyOf(joined.chat))) state.outdated.delete(patch.id);
    return joined;
  }

  return {
    find,

    upsert(patch: ConversationPatch, { isProof = false } = {}): void {
      if (!isChat(patch)) throw new Error('A conversation needs an id');
      const { id } = patch;
      state.listed.add(id);
      const seen = patch.messages ? state.outdated.get(id) : undefined;
      const before = state.convFull;
      let hasBranch = false;
      change((chats) => {
        const at = chats.findIndex((chat) => chat.id === id);
        const stored = chats[at];
        if (!stored) {
          const chat = mergeConv(undefined, patch);
          if (staysDeleted(chat, isProof)) return chats;
          deleted.revive(id);
          return [...chats, chat];
        }
        if (!seen) return chats.with(at, mergeConv(stored, patch));
        const { chat, branch } = joinSent(stored, patch, seen);
        hasBranch = branch !== undefined && !deleted.isDeleted(branch);
        return withBranch(chats.with(at, chat), hasBranch ? branch : undefined);
      }).keep();
      if (hasBranch) notices.merged(state, before, state.outdated.has(id) ? [id] : []);
    },

    /** Takes over what another writer did. */
    join(joinList: (chats: Conversation[]) => Conversation[]): void {
      change((chats, bury) => {
        const joined = joinList(chats);
        const ids = new Set(joined.map(({ id }) => id));
        for (const { id } of chats) if (!ids.has(id)) bury(id, 'elsewhere');
        return joined;
      }).keep();
    },

    deleteChat: (id: string): Change =>
      change((chats, bury) => {
        bury(id, 'deleted');
        return chats.filter((chat) => chat.id !== id);
      }),

    deleteFolder: (folder: string): Change =>
      change((chats, bury) => {
        const ids = new Set(chats.filter((chat) => folder && chat.folder === folder).map(({ id }) => id));
        for (const id of ids) bury(id, 'deleted');
        return chats.filter(({ id }) => !ids.has(id));
      }),

    applyIndex(index: ConversationIndexEntry[]): Change {
      const entries = index.filter((entry) => isChat(entry));
      // A page that never got the index, or that has not heard of a chat, cannot mean that it should go.
      const known = state.indexSent ? new Set(state.listed) : new Set<string>();
      for (const { id } of entries) state.listed.add(id);
      return change((chats, bury) => {
        const left = withIndex(chats, {
          entries,
          drops: (id) => known.has(id),
          mayAdd: (id) => !deleted.isBuried(id),
        });
        const ids = new Set(left.map(({ id }) => id));
        for (const { id } of chats) if (!ids.has(id)) bury(id, 'unlisted');
        return left;
      });
    },
  };
}

export type Changes = ReturnType<typeof createChanges>;
