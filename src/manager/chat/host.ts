// The manager's chat, without its window.
import { attempt } from '../../base/answer.ts';
import { MiB } from '../../base/sizes.ts';
import { writeStored } from '../../base/storage.ts';
import type { CardBoard } from '../../board/card-board.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatHost, ChatKeys } from '../../conversations/live/host.ts';
import { type OwnChatPorts, ownChatHost } from '../../conversations/record/own-chat.ts';
import { openOwnHistory } from '../../conversations/record/own-history.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { paraZuv } from '../../turns/runner/para-zuv.ts';

/** The names of the manager's chat. An agent's chat goes by its conversation id. */
const KEYS = { turn: '__zuv_manager__', doneLine: 'zuv', repairs: 'zuv', queue: '__zuv__' } satisfies ChatKeys;

/**
 * How much of the chat stays in page storage, and how much leaves it at once. Other chats keep their queues there too,
 * and it holds 16 million characters.
 */
export const ROOM = { kept: MiB, part: MiB };

const MARKS = {
  stopped: 'zuvUserStopped',
  stuckBudget: 'zuvStuckBudget',
  pendingContinuation: 'zuvPendingContinue',
};

/** What ties cards to the chat: those that are not done, and lines that are still looked for. */
export function cardNames(board: Pick<CardBoard, 'cards' | 'isLoaded' | 'kbEnHechos'>): string[] | undefined {
  if (!board.isLoaded()) return undefined;
  const wanted = board.cards().filter((card) => !board.kbEnHechos(card) || card.doneAnswer?.rkPend);
  return wanted.flatMap(({ id, doneAnswer }) => [id, doneAnswer?.rk ?? '', doneAnswer?.rkPend ?? '']);
}

interface ManagerPorts extends OwnChatPorts {
  /** Hears that the chat was written: cards that wait for its done line look again. */
  kbTrasEscribir?(chatKey: string): void;
  whenIdle?(run: () => void): void;
}

/**
 * The chat as page storage keeps it. `history` is the live list: it gets the stored messages, and whoever adds one
 * writes there.
 */
export function storedManagerChat(ports: ManagerPorts, panel: LiveChat, history: ChatMessage[]) {
  const { storage, kbTrasEscribir, whenIdle } = ports;
  const store = {
    keys: KEYS,
    messages: openOwnHistory(storage, 'zuvHistory', whenIdle),
    marks: MARKS,
    onSave: () => void attempt(() => kbTrasEscribir?.(KEYS.doneLine)),
  };
  return {
    ...ownChatHost(ports, store, panel, history),
    saveModel: () => void writeStored(storage, 'zuvModel', panel.model),
    word: paraZuv,
  } satisfies Partial<ChatHost>;
}
