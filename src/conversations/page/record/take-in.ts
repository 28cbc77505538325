// What comes into a chat from outside its turns: the words of another person who shares it, and the marks of sharing.
import { type Answer, attemptAsync } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import { sentLists } from '../../record/sent-lists.ts';
import type { ChatMessage } from '../../records.ts';
import { convOf } from '../panels/chat-index.ts';
import { outside } from '../panels/outside.ts';
import { chatState } from '../panels/state.ts';
import { onItsWay } from '../panels/store-calls.ts';
import { isBeingRead, showAdded } from './catch-up.ts';
import { holderOf, isFree } from './holders.ts';
import { persistConversation } from './persist.ts';
import { holdReadsUntil, readStoredHistory } from './stored-history.ts';

/** Works on the messages in place, and answers whether it changed any. */
type Change = (history: ChatMessage[]) => boolean;

/** How many bubbles are drawn within a frame. */
const AT_ONCE = 5;

/** Chats whose last change may not be on disk. */
const unproven = new Set<string>();

/** Whether the history has changed, now or by a change that an earlier save has not proved. */
function changes(convId: string, change: Change, history: ChatMessage[]): boolean {
  if (change(history)) unproven.add(convId);
  return unproven.has(convId);
}

function proved(convId: string, answer: Answer | undefined): boolean {
  if (answer?.ok) unproven.delete(convId);
  return answer?.ok === true;
}

function amendStored(convId: string, change: Change, isNews: boolean): Promise<ChatMessage[] | undefined> {
  const work = attemptAsync(async () => {
    const messages = await readStoredHistory(convId);
    const entry = convOf(convId);
    // A panel that came meanwhile goes on with its own list, which nothing may overtake.
    if (!entry || holderOf(convId)) return undefined;
    if (!changes(convId, change, messages)) return messages;
    if (isNews) entry.updatedAt = outside.clock.now();
    const patch = { id: convId, updatedAt: entry.updatedAt, messages };
    const saving = sentLists.save(patch, async (sent) =>
      chatState.deletedConvs.has(convId) ? undefined : outside.api.convUpsertSync(sent),
    );
    return proved(convId, await onItsWay(saving)) ? messages : undefined;
  });
  // Whoever opens the chat now reads it changed.
  holdReadsUntil(convId, work);
  return work;
}

/**
 * Changes marks of a chat's messages, and answers these, from its panel or as they are stored, once the change is on
 * disk. Nothing when that has to wait for another time. It is no activity, and may happen in the middle of a turn.
 */
export async function amendChat(convId: string, change: Change): Promise<ChatMessage[] | undefined> {
  const panel = holderOf(convId);
  if (!panel) return amendStored(convId, change, false);
  const { history, _layoutConvId, _hydrating } = panel;
  if (panel.convId !== convId || _layoutConvId || _hydrating) return undefined;
  if (!changes(convId, change, history)) return history;
  const answer = await attemptAsync(() => persistConversation(panel, { messages: [], webCheckpoint: true }));
  return proved(convId, answer) ? history : undefined;
}

/**
 * Adds messages below all others. Reading place, selection and draft stay. False for a chat at work: it is left as it
 * is, or with the first of them when its work began meanwhile.
 */
export async function takeIn(convId: string, messages: ChatMessage[]): Promise<boolean> {
  const panel = holderOf(convId);
  if (!panel) return Boolean(await amendStored(convId, (history) => history.push(...messages) > 0, true));
  const { history } = panel;
  for (let taken = 0; taken < messages.length; ) {
    // The list is another one once the chat was read anew.
    if (holderOf(convId) !== panel || panel.history !== history || !isFree(panel)) return false;
    const added = isBeingRead(panel) ? messages.slice(taken, taken + AT_ONCE) : messages.slice(taken);
    history.push(...added);
    showAdded(panel, added);
    taken += added.length;
    if (taken < messages.length) await pause(outside.clock, 0);
  }
  await attemptAsync(() => persistConversation(panel));
  return true;
}
