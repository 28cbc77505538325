import { recordsOf } from '../../../base/json.ts';
import { sentLists } from '../../record/sent-lists.ts';
import type { ChatMessage } from '../../records.ts';
import { outside } from '../panels/outside.ts';
import { chatState } from '../panels/state.ts';
import { holderOf } from './holders.ts';

/** The chats that a reopened panel is still reading, and to which it may owe a save. */
const readingBack = new Map<string, Promise<unknown>>();

export function holdReadsUntil(convId: string, work: Promise<unknown>): void {
  const ended = Promise.allSettled([work]).then(() => {
    if (readingBack.get(convId) === ended) readingBack.delete(convId);
  });
  readingBack.set(convId, ended);
}

/**
 * Reads a stored chat, with whatever a panel that was closed is still saving. Rejects rather than pass a bad answer off
 * as an empty chat.
 */
export async function readStoredHistory(convId: string): Promise<ChatMessage[]> {
  const writers = [chatState._convFinalizing.get(convId), readingBack.get(convId)].filter(Boolean);
  if (writers.length > 0) await Promise.allSettled(writers);
  for (;;) {
    const list = sentLists.nextList();
    const answer: unknown = (await outside.api.convGet(convId, list.name)) ?? [];
    if (!Array.isArray(answer)) throw new Error('The stored messages are not a list');
    sentLists.keepOnly((id) => holderOf(id) !== undefined);
    // Copied at once, because whoever takes the messages may repair them.
    if (sentLists.loaded(convId, list, answer)) return recordsOf(answer) as unknown as ChatMessage[];
  }
}
