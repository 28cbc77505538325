import type { Answer, Refusal } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';

/** Comes with a refusal too. */
export interface TelegramState {
  enabled: boolean;
  /** The link key that the user gives to the bot. */
  apiKey: string;
  /** The ids of the linked chats. */
  allowed: string[];
  /** The bot's user name. */
  bot: string;
  /** Always the same as `ok`. */
  listo: boolean;
}

export interface TelegramChange {
  enabled?: boolean;
  /** Unlinks every chat. */
  clearAllowed?: boolean;
  /** Replaces the link key, which unlinks every chat too. */
  nuevaClave?: boolean;
}

export interface TelegramSendRequest {
  chatId: string;
  /** The whole reply, also on a retry. */
  text: string;
  fromChunk: number;
  outId: string;
}

/** `sent` counts every chunk accepted so far. `permanent`: never retry. `ambiguous`: it may have arrived. */
export type TelegramSendAnswer = Answer<
  { failed: 0 },
  { failed?: number; permanent?: boolean; ambiguous?: boolean }
> & { sent: number };

/** Owner: telegram (the page). */
export interface OutboxEntry {
  id: string;
  chat: string;
  text: string;
  /** Chunks that the relay has accepted. */
  sent: number;
  /** The last attempt. */
  at: number;
  /** Always written empty. */
  bot: string;
  /** A send may have arrived: the entry is never sent again by itself. */
  ambiguousAt?: number;
}

export interface TelegramUpdate {
  updateId: number;
  /** Raised by a stop, a new key and a new page; what carries an older one is void. */
  gen: number;
}

export interface TelegramIncoming extends TelegramUpdate {
  chatId: string;
  text: string;
}

declare module '../bridge/channels.ts' {
  interface Invokes {
    'tg:get'(): Answer & TelegramState & { botName: string };
    'tg:set'(change: TelegramChange): Answer & TelegramState;
    'tg:send'(request: TelegramSendRequest): TelegramSendAnswer;
    /** The refusal "already_delivered" settles the send as well. */
    'tg:resolve'(request: { outId: string; index: number; action: 'discard' }): Answer;
  }

  // False means that the save failed.
  interface Calls {
    'tg:renderer-ready'(): true;
    'tg:ack'(update: TelegramUpdate): boolean;
    'tg:out-load'(): OutboxEntry[] | Refusal;
    'tg:out-save'(outbox: OutboxEntry[]): boolean;
    'tg:out-quarantine'(outId: string): boolean;
    'tg:out-unquarantine'(outIds: string[]): boolean;
  }

  interface Events {
    'tg:incoming': TelegramIncoming;
    'tg:invalidate': { gen: number };
  }
}
