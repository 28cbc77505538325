// The versions of each chat that this run has seen replaced. A sync client that puts an older file back brings them
// again: they are no changes, and undo nothing.
import type { Clock } from '../../base/clock.ts';
import { textOf } from '../../base/json.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import { historyOf } from '../merge-chats.ts';
import type { Conversation } from '../records.ts';
import { waits } from '../waits.ts';

const VERSIONS_KEPT = 200;

/**
 * What tells one version of a chat from another. It is short work also for a long chat or a huge message, because each
 * save asks for it.
 */
function digestOf(chat: Conversation): string {
  const messages = historyOf(chat);
  const { role, ts, text, content } = messages.at(-1) ?? {};
  const last = [role, ts, textOf(text).length, textOf(content).length];
  return sha256Hex(JSON.stringify([{ ...chat, messages: messages.length }, last])).slice(0, 16);
}

export function createVersions(clock: Clock) {
  const replaced = new Map<string, Set<string>>();
  const overruledAt = new Map<string, number>();
  /** The answers so far. Each holds for as long as the same copy of the chat is asked about. */
  const answers = new WeakMap<Conversation, boolean>();

  /**
   * Whether to overrule a version that comes back. What does so at once is no old file, but the will of another writer,
   * who would overrule us as often.
   */
  function overrule(chat: Conversation): boolean {
    const digest = digestOf(chat);
    const now = clock.now();
    const before = overruledAt.get(digest) ?? -Infinity;
    if (!replaced.get(chat.id)?.has(digest) || now - before < waits.insisting) return false;
    overruledAt.set(digest, now);
    return true;
  }

  function isOutdated(chat: Conversation): boolean {
    const answer = answers.get(chat) ?? overrule(chat);
    answers.set(chat, answer);
    return answer;
  }

  function replace(old: Conversation, next: Conversation): void {
    const digests = replaced.get(old.id) ?? new Set();
    replaced.set(old.id, digests);
    digests.add(digestOf(old));
    digests.delete(digestOf(next));
    for (const digest of digests) if (digests.size > VERSIONS_KEPT) digests.delete(digest);
  }

  return {
    isOutdated,

    /** Notes that the file holds `next` in the place of `old`. */
    follow(old: readonly Conversation[], next: readonly Conversation[]): void {
      const current = new Map(next.map((chat) => [chat.id, chat]));
      for (const chat of old) {
        const successor = current.get(chat.id);
        if (successor && successor !== chat && !isOutdated(successor)) replace(chat, successor);
      }
    },
  };
}

export type Versions = ReturnType<typeof createVersions>;
