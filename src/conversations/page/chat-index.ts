import { type Answer, messageOf } from '../../base/answer.ts';
import type { ConversationIndexEntry } from '../records.ts';
import { outside } from './outside.ts';
import { chatState } from './state.ts';
import { onItsWay } from './store-calls.ts';

export function convOf(convId: string | null | undefined): ConversationIndexEntry | undefined {
  return convId ? chatState.conversations.find(({ id }) => id === convId) : undefined;
}

/** Stores order, titles, folders and models. The store drops every chat that the index lacks. Never rejects. */
export async function saveConversations(): Promise<Answer> {
  if (!chatState._convsLoaded) return { ok: false, error: 'index_not_loaded' };
  try {
    return await onItsWay(outside.api.convSaveMeta(chatState.conversations));
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}
