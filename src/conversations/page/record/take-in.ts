// What comes into a chat from outside its turns: the words of another person who shares it, and the marks of sharing.
import { attemptAsync } from '../../../base/answer.ts';
import { sentLists } from '../../record/sent-lists.ts';
import type { ChatMessage } from '../../records.ts';
import { convOf } from '../chat-index.ts';
import { outside } from '../outside.ts';
import { chatState } from '../state.ts';
import { onItsWay } from '../store-calls.ts';
import { drawBelow } from './catch-up.ts';
import { holderOf, isFree } from './holders.ts';
import { persistConversation } from './persist.ts';
import { holdReadsUntil, readStoredHistory } from './stored-history.ts';

/** Works on the messages in place, and answers whether it changed any. */
type Change = (history: ChatMessage[]) => boolean;

function amendStored(convId: string, change: Change, isNews: boolean): Promise<ChatMessage[] | undefined> {
  const work = attemptAsync(async () => {
    const messages = await readStoredHistory(convId);
    const entry = convOf(convId);
    // A panel that came meanwhile goes on with its own list, which nothing may overtake.
    if (!entry || holderOf(convId)) return undefined;
    if (!change(messages)) return messages;
    if (isNews) entry.updatedAt = outside.clock.now();
    const patch = { id: convId, updatedAt: entry.updatedAt, messages };
    const saving = sentLists.save(patch, async (sent) =>
      chatState.deletedConvs.has(convId) ? undefined : outside.api.convUpsertSync(sent),
    );
    return (await onItsWay(saving))?.ok ? messages : undefined;
  });
  // Whoever opens the chat now reads it changed.
  holdReadsUntil(convId, work);
  return work;
}

/**
 * A chat's messages, in its panel or as they are stored, once a change of their marks is on disk. Nothing when that has to
 * wait for another time. It is no activity, and may happen in the middle of a turn.
 */
export async function amendChat(convId: string, change: Change): Promise<ChatMessage[] | undefined> {
  const panel = holderOf(convId);
  if (!panel) return amendStored(convId, change, false);
  const { history, _layoutConvId, _hydrating } = panel;
  if (panel.convId !== convId || _layoutConvId || _hydrating) return undefined;
  if (!change(history)) return history;
  const answer = await attemptAsync(() => persistConversation(panel, { messages: [], webCheckpoint: true }));
  return answer?.ok ? history : undefined;
}

/** Below all others. Reading place, selection and draft stay. False for a chat at work: it is left as it is. */
export async function takeIn(convId: string, messages: ChatMessage[]): Promise<boolean> {
  const panel = holderOf(convId);
  if (!panel) return Boolean(await amendStored(convId, (history) => history.push(...messages) > 0, true));
  if (panel.convId !== convId || !isFree(panel)) return false;
  panel.history.push(...messages);
  drawBelow(panel, messages);
  await attemptAsync(() => persistConversation(panel));
  return true;
}
