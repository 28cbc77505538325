// What the store knows of each chat's messages, because this page has loaded or saved them. So a save and a turn's
// request carry only what is new.
import { randomBase36 } from '../../base/ids.ts';
import { recordOf } from '../../base/json.ts';
import type { SentConversation } from '../channels.ts';
import type { ChatMessage, ConversationPatch, HistoryChanges } from '../records.ts';
import {
  asSent,
  changesIn,
  joinParts,
  type SentMessage,
  type SentParts,
  toldParts,
  UNKNOWN_HISTORY,
} from './history-changes.ts';

/** A list of messages on its way to or from the store. */
export interface NamedList {
  name: string;
  /** Its place among all lists: the one that left last is the newest, whenever its answer comes. */
  order: number;
}

type KnownList = NamedList & { messages: SentMessage[] };

/** A state that left, told by its base. All its messages are put together only once they are needed. */
interface Sent extends NamedList {
  fields: ConversationPatch;
  base: KnownList | undefined;
  parts: SentParts;
}

/** Whether nothing was added, taken out or changed. */
function isAllOf({ messages }: KnownList, parts: SentParts): boolean {
  const [run] = parts;
  if (!run) return messages.length === 0;
  return parts.length === 1 && Array.isArray(run) && run[1] === messages.length;
}

const messagesOf = ({ base, parts }: Sent) => joinParts(base?.messages ?? [], parts);

const wholeOf = (sent: Sent): SentConversation => ({
  ...sent.fields,
  messages: messagesOf(sent).map(({ message }) => message),
  listName: sent.name,
});

export const isUnknownHistory = (answer: unknown) => recordOf(answer).error === UNKNOWN_HISTORY;

export function createSentLists() {
  /** The newest list of each chat that the store is sure to have. */
  const known = new Map<string, KnownList>();
  /**
   * The chats with saves under way: how many each has, and the last state that left, to be sent again should the store
   * not know what one was built on. It stays until all are answered, also when the chat has closed: an older state
   * would undo it.
   */
  const underWay = new Map<string, { saves: number; newest: Sent }>();
  /** The saves that the store refused: when each left, and when its chat was sent again. */
  const repeats: { id: string; left: number; again: number }[] = [];
  let count = 0;

  const nextList = (): NamedList => ({ name: randomBase36(11), order: ++count });

  const isNews = (id: string, { order }: NamedList) => order > (known.get(id)?.order ?? 0);

  function confirm(sent: Sent): void {
    const { fields, name, order } = sent;
    if (isNews(fields.id, sent)) known.set(fields.id, { name, order, messages: messagesOf(sent) });
  }

  return {
    nextList,

    /** What has changed in a chat since the store's newest list. Nothing when the store knows none of this chat. */
    changesOf(id: string, messages: readonly ChatMessage[]): HistoryChanges | undefined {
      const list = known.get(id);
      return list && { since: list.name, parts: toldParts(changesIn(messages, list.messages)) };
    },

    /**
     * Notes that the store has answered with these messages, and keeps them under the list's name. False when they may
     * lack a save that had left before them: the store refused it, and it was sent again behind them.
     */
    loaded(id: string, list: NamedList, messages: ChatMessage[]): boolean {
      if (isNews(id, list)) known.set(id, { ...list, messages: messages.map(asSent) });
      return !repeats.some((save) => save.id === id && save.left < list.order && list.order < save.again);
    },

    /**
     * Saves a chat, and sends only what is new. `send` is called before this returns, and once more when the store
     * lacks the list that the changes are told by.
     */
    async save<Result>(
      { messages, ...fields }: ConversationPatch & { messages: ChatMessage[] },
      send: (sent: SentConversation) => Promise<Result>,
    ): Promise<Result> {
      const { id } = fields;
      const base = known.get(id);
      const parts = changesIn(messages, base?.messages ?? []);
      const sent: Sent = { ...nextList(), fields, base, parts };
      // So that two saves with nothing between them are told alike.
      if (base && isAllOf(base, parts)) sent.name = base.name;
      const chat = underWay.get(id) ?? { saves: 0, newest: sent };
      underWay.set(id, chat);
      chat.saves++;
      chat.newest = sent;
      try {
        const told = base && { ...fields, changes: { since: base.name, parts: toldParts(parts) }, listName: sent.name };
        const answer = await send(told ?? wholeOf(sent));
        if (!isUnknownHistory(answer)) {
          confirm(sent);
          return answer;
        }
        if (known.get(id) === base) known.delete(id);
        // A newer state may have left meanwhile, and this one must not come after it.
        const { newest } = chat;
        repeats.push({ id, left: sent.order, again: ++count });
        const second = await send(wholeOf(newest));
        confirm(newest);
        return second;
      } finally {
        chat.saves--;
        if (chat.saves === 0) underWay.delete(id);
      }
    },

    /** Forgets the chats that are no longer open, and with them their texts. */
    keepOnly(isOpen: (id: string) => boolean): void {
      for (const id of known.keys()) if (!isOpen(id)) known.delete(id);
    },
  };
}

/** The lists that this page has sent or loaded. */
export const sentLists = createSentLists();
