import type { Answer, Refusal } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';
import type { CursorChat, CursorListing, ImportedProject, ProjectListing } from './imported.ts';
import type { SaveProofs } from './proofs.ts';
import type {
  ChatMessage,
  Conversation,
  ConversationIndexEntry,
  ConversationPatch,
  HistoryChanges,
} from './records.ts';

export interface SearchHit {
  id: string;
  title: string;
  folder: string | null;
  /** What stands around the text in the first message that matches. */
  snippet: string;
  /** The number of messages that match. */
  count: number;
}

/**
 * The answer of a proven change. It is ok only after the change was written and read back, from the profile when the
 * chats' own file refuses it.
 */
export type ProvenAnswer = Answer<{ error: '' }>;

/**
 * A chat on its way to the store. It carries all messages, what has changed in them, or nothing of them. `listName`:
 * what later changes will call the resulting list.
 */
export type SentConversation = ConversationPatch & { changes?: HistoryChanges; listName?: string };

export type ExistsAnswer =
  | { ok: true; exists: boolean; conversation: Conversation | null }
  /** The file is missing or holds no list. */
  | { ok: false; exists: false; conversation: null }
  | Refusal;

/**
 * What is wrong with the chats' file. The first three last, and the file lacks changes. "replaced": another program
 * left a damaged file, of which a copy is kept.
 */
export type StoreTrouble = 'disk-full' | 'too-big' | 'write-failed' | 'replaced';

/** What the page must take over after another program has written the file, and the store has merged both. */
export interface MergedChats {
  index: ConversationIndexEntry[];
  /** The chats whose stored messages are not those that this page last loaded or saved. */
  changed: string[];
  /** New chats, each with the history that lost against another one of the same chat. */
  forked: string[];
}

// "-sync" means confirmed on disk. A change that answers a bare `ok` has reached memory only.
declare module '../bridge/channels.ts' {
  interface Invokes {
    /** The index, with what other programs have written. A bad file gives an empty or partial one, never a failure. */
    'conv:load'(): ConversationIndexEntry[];
    /** `partial`: the index may lack chats, so nothing may be pruned by it. */
    'conv:store-state'(): { partial: boolean };
    /** All messages of a chat; none for an unknown id. `listName`: what later changes will call this list. */
    'conv:get'(id: string, listName?: string): ChatMessage[];
    /** The last `count` messages, oldest first. */
    'conv:newest'(id: string, count: number): ChatMessage[];
    /** Searches all chats. At most 50 hits, the highest count first. */
    'conv:search'(query: string): SearchHit[];

    /**
     * Saves a chat in memory. It refuses only changes since a list that the store does not know, with
     * "unknown_history". Send all of it then.
     */
    'conv:upsert'(patch: SentConversation): Answer;
    /**
     * Saves a chat on disk. "not_on_disk": the chat or a proof is missing. An unchanged web checkpoint is not written.
     */
    'conv:upsert-sync'(patch: SentConversation & SaveProofs, options?: { webCheckpoint?: boolean }): ProvenAnswer;
    /** Saves the index: order, title, time, folder and model. Drops what it lacks of the chats that the page knew. */
    'conv:save-meta'(index: ConversationIndexEntry[]): Answer;

    'conv:delete'(id: string): { ok: true };
    /** Deletes a chat on disk. "still_on_disk" when it stayed in the file; every refusal undoes the deletion. */
    'conv:delete-sync'(id: string): ProvenAnswer;
    /** Deletes every chat of exactly this workspace folder. */
    'conv:delete-folder'(folder: string): { ok: true };

    /** Whether a chat stands in the file, whatever memory holds. */
    'conv:exists-sync'(id: string): ExistsAnswer;
    /** Which of the first 5,000 done-line keys stand in the file. A refusal says nothing about any line. */
    'conv:lines-on-disk'(keys: string[]): Answer<{ lines: string[] }, { lines: [] }>;

    'import:scan'(): { available: boolean; projects: ProjectListing[] };
    'import:run'(options: { folders: string[] }): { ok: true; projects: ImportedProject[] };
    /** Copies prompt and skills from a project's working folder for its new workspace. */
    'import:assets'(folders: { source: string; target: string }): Answer;
    /** The chats of Cursor, as a list and whole. Both are empty on any failure. */
    'cursor:scan'(): CursorListing[];
    'cursor:import'(ids: string[]): CursorChat[];
  }

  interface Events {
    /** The file cannot be read, or not all of it. It is kept as it is, and new work is stored all the same. */
    'zuv:store-readonly': { why: string };
    /** A trouble that lasts, told to each page; null when everything is saved again. */
    'zuv:store-trouble': { trouble: StoreTrouble | null };
    'zuv:chats-merged': MergedChats;
  }
}
