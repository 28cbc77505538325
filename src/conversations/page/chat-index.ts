import { type Answer, attemptAsync, messageOf } from '../../base/answer.ts';
import type { ConversationIndexEntry, ConversationPatch } from '../records.ts';
import { outside } from './outside.ts';
import { chatState } from './state.ts';
import { onItsWay } from './store-calls.ts';

export function convOf(convId: string | null | undefined): ConversationIndexEntry | undefined {
  return convId ? chatState.conversations.find(({ id }) => id === convId) : undefined;
}

/** Whether somebody else reads the chat. */
export const isSharedChat = (convId: string | null) => Boolean(outside.share.shareOf(convId));

/** Saves fields of a chat that no panel has. True once they are on disk. */
export async function saveClosedChat(patch: ConversationPatch): Promise<boolean> {
  if (chatState.deletedConvs.has(patch.id)) return true;
  const answer = await attemptAsync(() => onItsWay(outside.api.convUpsertSync(patch)));
  if (!answer?.ok) return false;
  const { messages: _stored, ...marks } = patch;
  const shown = Object.entries(marks).map(([key, value]) => [key, value ?? undefined]);
  Object.assign(convOf(patch.id) ?? {}, Object.fromEntries(shown));
  return true;
}

/** Saves the index: order, titles, folders and models. The store drops every chat that it lacks. Never rejects. */
export async function saveConversations(): Promise<Answer> {
  if (!chatState._convsLoaded) return { ok: false, error: 'index_not_loaded' };
  try {
    return await onItsWay(outside.api.convSaveMeta(chatState.conversations));
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}
