// Two lists of chats become one, chat by chat. What is missing in one of them is not deleted: see `deletions.ts`.
import { holdsAllOf } from './histories.ts';
import { growBranch, historyOf, type JoinedChat, joinChats } from './merge-chats.ts';
import type { Conversation } from './records.ts';

export interface OtherList {
  theirs: readonly Conversation[];
  /** What both lists came from, by id; empty when it is not known. */
  base: ReadonlyMap<string, Conversation>;
  isDeleted(chat: Conversation): boolean;
  /** Whether this is a version that was left behind here: then it is no change, but an older file that was put back. */
  isOutdated(chat: Conversation): boolean;
}

export interface ListJoin {
  /** Does the long part of the work for one of our chats ahead of time. */
  prepare(chat: Conversation): void;
  join(ours: readonly Conversation[]): Conversation[];
}

/** Joins both lists: ours in its order, and each new chat of theirs behind the one that it follows in their list. */
function inOrder(ours: Conversation[], theirs: readonly Conversation[]): Conversation[] {
  const known = new Set(ours.map(({ id }) => id));
  const following = new Map<string, Conversation[]>();
  let anchor = '';
  for (const chat of theirs) {
    if (known.has(chat.id)) anchor = chat.id;
    else following.set(anchor, [...(following.get(anchor) ?? []), chat]);
  }
  return [...(following.get('') ?? []), ...ours.flatMap((chat) => [chat, ...(following.get(chat.id) ?? [])])];
}

function placeBranch(chats: Map<string, Conversation>, branch: Conversation): void {
  const known = chats.get(branch.id);
  const { chat, branch: next } = known ? growBranch(known, branch) : { chat: branch, branch: undefined };
  chats.set(chat.id, chat);
  if (next) placeBranch(chats, next);
}

/** The chats without the branches of which no word is missing in their chat, or in another branch of it. */
function withoutContained(chats: Map<string, Conversation>): Conversation[] {
  const all = [...chats.values()];
  const holds = (one: Conversation, other: Conversation) => holdsAllOf(historyOf(one), historyOf(other));
  function isSpare(branch: Conversation): boolean {
    const family = all.filter(({ id, branchOf }) => id === branch.branchOf || branchOf === branch.branchOf);
    // Of two that hold the same, every writer keeps the same one.
    const yields = (other: Conversation) => !other.branchOf || other.id < branch.id || !holds(branch, other);
    return family.some((other) => other !== branch && holds(other, branch) && yields(other));
  }
  return all.filter((chat) => !chat.branchOf || !isSpare(chat));
}

/** Adds the history that gave way within one chat. The other branches of that chat go when it holds all of them. */
export function withBranch(chats: Conversation[], branch: Conversation | undefined): Conversation[] {
  const byId = new Map(chats.map((chat) => [chat.id, chat]));
  if (branch) placeBranch(byId, branch);
  return withoutContained(byId);
}

/** Joins chats that stand twice in a list, as in a file that was edited by hand, or torn by two writes at once. */
export function foldTwins(chats: Conversation[]): Conversation[] {
  const byId = new Map<string, Conversation>();
  for (const chat of chats) {
    const known = byId.get(chat.id);
    const { chat: joined, branch } = known ? joinChats(known, chat) : { chat, branch: undefined };
    byId.set(chat.id, joined);
    if (branch) placeBranch(byId, branch);
  }
  return byId.size === chats.length ? chats : [...byId.values()];
}

export function joinWith({ theirs, base, isDeleted, isOutdated }: OtherList): ListJoin {
  const others = new Map(theirs.map((chat) => [chat.id, chat]));
  const done = new Map<Conversation, JoinedChat>();

  function joined(chat: Conversation): JoinedChat {
    const other = others.get(chat.id);
    const before = base.get(chat.id);
    if (!other || other === chat || other === before) return { chat };
    const known = done.get(chat) ?? (isOutdated(other) ? { chat } : joinChats(chat, other, before));
    done.set(chat, known);
    return known;
  }

  return {
    prepare: joined,

    join(ours) {
      const pairs = ours.map(joined);
      const kept = pairs.map(({ chat }) => chat);
      const living = inOrder(kept, theirs).filter((chat) => !isDeleted(chat));
      const chats = new Map(living.map((chat) => [chat.id, chat]));
      for (const { branch } of pairs) if (branch && !isDeleted(branch)) placeBranch(chats, branch);
      return withoutContained(chats);
    },
  };
}
