import type { Answer, Refusal } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';

/** How the bridge stands. Comes with a refusal too. */
export interface TelegramState {
  /** The bridge is on, and this installation answers the phone. */
  enabled: boolean;
  /**
   * The bridge is on in another installation that uses the same data root: `enabled` is false here. Whoever switches it
   * on here takes it over.
   */
  elsewhere: boolean;
  /**
   * The sentence that says what is missing: a setting, an account that the service accepts, or the file with this
   * installation's keys. The bridge does nothing until it is there. Empty when nothing is missing.
   */
  missing: string;
  /** The link key that the user gives to the bot. */
  apiKey: string;
  /** The ids of the linked chats. */
  allowed: string[];
  /** The bot's whole public address; empty when this installation names none. */
  bot: string;
  /** The relay answered when it was last asked. False with every refusal. */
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

/**
 * `sent` counts every chunk accepted so far. `permanent`: never retry. `ambiguous`: it may have arrived. The refusal
 * "off" is neither: the bridge is off or on elsewhere, and the reply waits in the outbox for whoever is on.
 */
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
  /** The times of the agent's words in it. Absent in those of older versions. */
  words?: number[];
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
    /** What another installation has written since the last load is kept. */
    'tg:out-save'(outbox: OutboxEntry[]): boolean;
    'tg:out-quarantine'(outId: string): boolean;
    'tg:out-unquarantine'(outIds: string[]): boolean;
  }

  interface Events {
    'tg:incoming': TelegramIncoming;
    'tg:invalidate': { gen: number };
    /** A chat was linked or unlinked, or another installation has taken the bridge over: `tg:get` tells. */
    'tg:changed': undefined;
  }
}
