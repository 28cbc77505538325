// Changes to one chat. Each makes a new record, so one that was handed to a write stays what was written.
import { isRecord } from '../base/json.ts';
import type { Conversation, ConversationIndexEntry, ConversationPatch } from './records.ts';
import { fieldsToSave, SET_BY_INDEX } from './stored-fields.ts';

export function isChat(value: unknown): value is Conversation {
  return isRecord(value) && typeof value.id === 'string' && value.id !== '';
}

/** A chat with some fields changed; undefined removes one. They go through a map, because a key may be `__proto__`. */
export function withFields(chat: Conversation | undefined, changes: [string, unknown][]): Conversation {
  const fields = new Map<string, unknown>(Object.entries(chat ?? {}));
  for (const [key, value] of changes) {
    if (value === undefined) fields.delete(key);
    else fields.set(key, value);
  }
  return Object.fromEntries(fields) as unknown as Conversation;
}

export function mergeConv(prev: Conversation | undefined, next: ConversationPatch): Conversation {
  const sent = Object.entries(next).filter(([, value]) => value !== undefined);
  return withFields(
    prev,
    sent.map(([key, value]) => [key, value ?? undefined]),
  );
}

/** The chat with the fields that the page's index decides. The very same record when they already agree. */
export function withMeta(chat: Conversation, entry: ConversationIndexEntry): Conversation {
  const meta = fieldsToSave(entry, SET_BY_INDEX);
  return meta.every(([key, value]) => chat[key] === value) ? chat : withFields(chat, meta);
}
