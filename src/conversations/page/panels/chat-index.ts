import { type Answer, attemptAsync, messageOf } from '../../../base/answer.ts';
import type { ConversationIndexEntry, ConversationPatch, ShareMark } from '../../records.ts';
import { outside } from './outside.ts';
import { chatState } from './state.ts';
import { onItsWay } from './store-calls.ts';

let known = { list: chatState.conversations, length: 0, byId: new Map<string, ConversationIndexEntry>() };

/** A chat of the index. Some ask for each of thousands in a row, so they are looked up by id until the list changes. */
export function convOf(convId: string | null | undefined): ConversationIndexEntry | undefined {
  const { conversations: list } = chatState;
  if (known.list !== list || known.length !== list.length) {
    known = { list, length: list.length, byId: new Map(list.toReversed().map((chat) => [chat.id, chat])) };
  }
  return convId ? known.byId.get(convId) : undefined;
}

/** Whether somebody else reads the chat. */
export const isSharedChat = (convId: string | null) => outside.share.isShared(convId);

/** Notes in a chat by which share others read it, or that they no longer do. */
export function markShared(chat: ConversationIndexEntry, share: ShareMark): void {
  chat.share = share;
  void attemptAsync(() => onItsWay(outside.api.convUpsert({ id: chat.id, share })));
}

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
