// The loop agent's chat, without its window.
import { KiB } from '../../base/sizes.ts';
import { writeStored } from '../../base/storage.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatHost, ChatKeys, ChatProof } from '../../conversations/live/host.ts';
import { type OwnChatPorts, ownChatHost } from '../../conversations/record/own-chat.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { paraZuv } from '../../turns/runner/para-zuv.ts';
import { doneLineOf, saveLoopChatDone } from './done-line.ts';
import { openLoopMessages } from './messages.ts';

const KEYS = { turn: '__zuv_loops__', doneLine: '', repairs: 'loops', queue: '__loops__' } satisfies ChatKeys;

/** How much of the chat is kept here, since each save writes all of it. */
export const ROOM = { kept: 200 * KiB, part: 200 * KiB };

const MARKS = {
  stopped: 'loopChatStopped',
  stuckBudget: 'loopChatStuckBudget',
  pendingContinuation: 'loopChatPendingContinue',
};

/** `history` is the live list: it gets the stored messages, and whoever adds one writes there. */
export function storedLoopChat(ports: OwnChatPorts, panel: LiveChat, history: ChatMessage[]) {
  const { storage, clock } = ports;
  const store = { keys: KEYS, messages: openLoopMessages(storage), marks: MARKS };
  const chat = ownChatHost(ports, store, panel, history);
  return {
    ...chat,
    saveQueue(): boolean {
      // Each message comes by here. Without this mark, two that are unanswered pass for a batch of an old version, whose
      // second one goes back to the queue at the next start, and would be carried out twice.
      for (const { msg } of panel.queue) msg._v1526 = true;
      return chat.saveQueue();
    },
    /**
     * Saves the chat, and with it what the agent has done last: a turn proves its tasks before it begins, and what it
     * delivers when it is done.
     */
    saveProven(proof: ChatProof): boolean {
      if (!chat.saveProven(proof)) return false;
      if (proof.tasks) saveLoopChatDone(storage, null);
      const isDelivery = proof.messages?.some(({ _completionDelivery }) => _completionDelivery);
      if (isDelivery) saveLoopChatDone(storage, doneLineOf(history, clock));
      return true;
    },
    saveModel: () => void writeStored(storage, 'loopChatModel', panel.model ?? ''),
    // It belongs to no workspace.
    folder: () => undefined,
    isAgentOf: () => false,
    // Its chat has no ▶ either.
    word: paraZuv,
  } satisfies Partial<ChatHost>;
}
