import type { Attachment } from '../chat/records.ts';
import type { LongPlan } from '../plans/records.ts';
import type { CarriedCardFields } from './card-fields.ts';
import type { DeliveryFields, DoneLineFields, ReplyFields, RetiredReviewFields } from './reply-fields.ts';
import type { AnswerFields, DriverFields, TaskFields, TurnMark } from './task-fields.ts';

/**
 * One message of any chat. The store carries every key unchanged, and a proven save compares JSON texts:
 * change a message in place, for a copy with its keys in another order is another message.
 * Owner of the fields below: the feature that makes the message, unless one is named.
 */
export interface ChatMessage
  extends CarriedCardFields,
    TaskFields,
    AnswerFields,
    DriverFields,
    TurnMark,
    ReplyFields,
    DoneLineFields,
    DeliveryFields,
    RetiredReviewFields {
  role: 'user' | 'assistant';
  /** What the agent receives; with attachments it ends in a note that lists their paths. */
  content: string;
  /** What the bubble shows instead. Empty counts on a user message, which may be attachments alone. */
  text?: string;
  /** Absent on imported messages and on many of the application's notes. */
  ts?: number;
  attachments?: Attachment[];
  /** Names a queued request, or any message that a save has to prove on disk. */
  _qid?: string;

  /** A note for the agent alone: neither drawn nor stored. */
  _system?: boolean;
  /** Stored and sent to the agent, but not drawn. */
  _hidden?: boolean;
  /** turns, manager: a note that asks for a repair or a continuation. */
  _verifier?: boolean;
  /** A notice of the application, never the agent's answer. */
  _aviso?: boolean;
  /** turns, outcome: the application delivered it, so it answers no question and lifts no stop. */
  _automatic?: boolean;
  _injected?: boolean;
  /** outcome: another agent sent it, as the n-th in a row since a word of the user or a card. */
  _relevos?: number;
  /** outcome: the manager has passed on what the user had told it at this time. */
  _usersWord?: number;
  /** That word is for what this card has asked, and for no other card. Gone once it has answered the newest question. */
  _answersCard?: string;
  /** outcome: the cards whose work the manager has handed on for this word of the user, as it has named them. */
  _handedOn?: string[];

  /** turns, on a usage notice: the key of its episode, and when the limit lifts (0 when unknown). */
  uk?: string;
  uresetAt?: number;

  /** sharing: the message's identity on both sides of a shared chat. */
  _mid?: string;
  /** sharing: it came from the other side. */
  _shared?: boolean;

  /** manager: the Telegram chat to answer, and the update to confirm once the message is stored. */
  _tg?: string;
  _tgUpdateId?: number;
  _tgGen?: number;
  /**
   * telegram, on such a message: the time of the last word that its phone was told, 0 before the first, and its own once
   * the phone knows that it waits for its user. Absent when the phone waits for nothing, as on those of older versions.
   */
  _tgTold?: number;
  /** telegram, on a word of the agent: by phone, when that got it, and when it became uncertain what the phone shows. */
  _tgSeen?: Record<string, [from: number, until?: number]>;
  /**
   * turns, on a message from a phone, while something rests that was stopped at the computer: whether it is answered
   * alone. False has that go on, or what has failed.
   */
  _aside?: boolean;
}

/** A message that waits behind a turn. The same object enters the history, task fields of a failed commit and all. */
export interface QueuedMessage extends ChatMessage {
  role: 'user';
  text: string;
  ts: number;
  /** Two messages of one id are one request, or a conflict if they differ. An old stored one may have none. */
  _qid?: string;
  /** Written after a stop, while the stopped turn was still ending: it goes ahead of what had waited before. */
  _afterStop?: boolean;
  /**
   * It waited behind a failure that only the user can mend, and goes on with his next word. "stopped": it waited when the
   * user had stopped the chat, and ▶ on a card or a word from his phone lifted that. From there only "continue" has it go
   * on.
   */
  _atRest?: boolean | 'stopped';
}

/** How a chat's last turn ended. "stopped": cut. "waiting": held by a token limit or a lost connection. */
export type ConversationState = 'stopped' | 'waiting' | 'errored' | 'clear';

/** Work that the agent said goes on in the background. */
export interface RunningTask {
  /** What goes on, in 120 characters at most. */
  state: string;
  at: number;
  /** A number that is carried over from the record before it. */
  n: number;
}

/** By which share others read a chat. */
export interface ShareMark {
  shareId: string;
  /** This user's own address at the service then. */
  account?: string;
  /** They no longer do. A mark that just went would make the chat what it was before: other writers undo that. */
  ended?: true;
}

/**
 * One chat as `conversations.json` holds it. Only the id is certain: the store keeps what it was sent.
 * Owner: conversations, unless a field names another. On the page, owners write to the chat's index entry,
 * and the next save of the chat takes it to the store. How, stands in each field's row of `stored-fields.ts`.
 */
export interface Conversation {
  id: string;
  title?: string;
  /** The title was chosen, and no longer follows the first message. */
  titleCustom?: boolean;
  /** The last real activity. */
  updatedAt?: number;
  /** The workspace's folder; null for a shared clone that has no place yet. */
  folder?: string | null;
  /** The agent's own model id, never a card's; absent for the application's model. */
  model?: string;
  /** Its messages, the oldest first. */
  messages?: ChatMessage[];

  /** These four are derived from the panel by every save. */
  lastSummary?: string;
  /** The newest answer's text behind its "⚠", else empty. Absent in old records. */
  lastError?: string | null;
  state?: ConversationState;
  /** Every pending task waits on the user. */
  waitingForUser?: boolean;

  /** chat: the display names of the models that the last turn really reached. */
  lastModels?: string[];

  /** turns: nothing automatic may start this chat until the user acts. */
  userStopped?: 1;
  /** turns: the stuck watch's budget for the current task. */
  stuckRestarts?: number;
  stuckJudged?: number;
  stuckTold?: boolean;

  /** outcome: a cut reply is to be continued, also after a restart. */
  pendingContinue?: 1;
  /** outcome: the last 24 actions and the last 60 directive keys that the continuation must not run again. */
  pendingActs?: string[];
  pendingDirs?: string[];
  /** outcome. */
  runningTask?: RunningTask;
  /** turns opens and closes it, outcome advances it. */
  planLargo?: LongPlan;

  /** sharing: a copy of another user's chat. */
  sharedClone?: true;
  /** sharing: whether others read the chat. The user's other computers know it from here. */
  share?: ShareMark;

  /**
   * conversations: the chat whose other version this is. Two writers went on with it at the same time, and this history
   * gave way. It goes again once that chat holds all of it.
   */
  branchOf?: string;
}

/** What a save carries: null deletes the stored key, an absent key keeps it, any other value replaces it whole. */
export type ConversationPatch = Pick<Conversation, 'id'> & {
  [Key in Exclude<keyof Conversation, 'id'>]?: Conversation[Key] | null;
};

/** A chat's messages, told by what has changed since a list that the store knows. */
export interface HistoryChanges {
  /** The name of that list. */
  since: string;
  /**
   * The messages in their order: each as it is, or the place and the number of those that stand in that list just so.
   */
  parts: (ChatMessage | [first: number, count: number])[];
}

/** What the user was asked, and when. */
export interface Asked {
  text: string;
  at: number;
}

/** A chat without its messages, as the page holds it for every chat. Owners as in `Conversation`. */
export interface ConversationIndexEntry extends Omit<Conversation, 'messages' | 'lastError' | 'state' | 'lastModels'> {
  titleCustom: boolean;
  updatedAt: number;
  /** Unlike the stored ones, these two leave out an error that is being retried. */
  lastError?: string;
  /** How the last turn ended; empty when that was not stored. */
  state?: ConversationState | '';
  lastModels?: string[] | null;
  /** conversations, never stored: the note of a resumption after four or more outside cuts, for the overview. */
  reintentando?: string;
  /** conversations, never stored: what the chat has asked its user, cards apart. */
  question?: Asked;
}
