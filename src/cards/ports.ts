// What cards at work need of the page around them. It sees no window.
import type { Clock } from '../base/clock.ts';
import type { KeyValueStorage } from '../base/storage.ts';
import type { CardBoard } from '../board/card-board.ts';
import type { KanbanCard } from '../board/records.ts';
import type { LiveBoard } from '../board/session/state.ts';
import type { Attachment } from '../chat/records.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import type { ConversationIndexEntry } from '../conversations/records.ts';
import type { Parts } from '../turns/runner/parts.ts';
import type { Newcomers } from '../workspaces/newcomers/records.ts';
import type { Workspace } from '../workspaces/records.ts';

export interface CardChats {
  /** The live chats, those in view first, the manager's last. */
  all(): readonly ChatHost[];
  manager(): ChatHost | undefined;
  /** Every stored chat. Undefined before the index has come: then nothing proves that a chat is gone. */
  index(): readonly ConversationIndexEntry[] | undefined;
  /** Whether a chat that the index lacks is gone. False while the store could not read all of them. */
  isWhole(): boolean;
  /** Whether somebody else reads the chat. */
  isShared(convId: string): boolean;
  /** False for a chat in view whose workspace has lost its folder. */
  hasWorkspaceFolder(host: ChatHost): boolean;
  /**
   * Answers a test whether an agent's pill says "err": its last turn was stopped or has failed. The test holds for as
   * long as nothing changes.
   */
  openFailures(): (convId: string) => boolean;
}

export interface Spaces {
  list(): readonly Workspace[];
  activeWsId(): string | null;
  /** Whether panels are being torn down and built. */
  isRebuilding(): boolean;
  /** Whether the workspace is the one in front, or beneath another view, and has its panels: no build brings more. */
  isMounted(wsId: string): boolean;
  /** Gives the chats of a workspace their panels, out of view. False when that failed. */
  buildWsInBackground(wsId: string): boolean;
}

/** A blank panel that a card is about to take. */
export interface AgentClaim {
  readonly host: ChatHost;
  /** Whether it is still blank: the user has neither written there nor chosen anything. */
  holds(): boolean;
  /** Ends the claim. A panel that was not used goes back, with whatever the user has done in it. */
  release(): void;
}

/** Agents, as a card's start reaches them. Whatever the user has in front and types stays as it is. */
export interface Agents {
  /**
   * The live panel that shows this chat, opened if need be: in the workspace `wsId`, else in the one in view. Undefined when
   * that cannot be.
   */
  open(convId: string, wsId: string | undefined): Promise<ChatHost | undefined>;
  /** Whether the workspace has its folder, or needs none. */
  hasFolder(wsId: string): Promise<boolean>;
  /** Claims a panel for a new agent with this title. Undefined when the workspace cannot take one. */
  claim(wsId: string, title: string): AgentClaim | undefined;
}

export interface CardPorts {
  clock: Clock;
  storage: KeyValueStorage;
  live: LiveBoard;
  board: CardBoard;
  /** Whether another computer has started the card while this page was open, and sees to it. */
  isRunElsewhere(card: KanbanCard): boolean;
  chats: CardChats;
  spaces: Spaces;
  agents: Agents;
  /** The turns of every chat. */
  runner: Parts;
  /** Cards that were at work in a new data root wait until the user has let them in. */
  newcomers: Pick<Newcomers, 'add'>;
  /** Whether the disk has the board as it is now. */
  saveBoard(): boolean;
  /** Ends the run of a request. */
  abort(reqId: string, reason: string): void;
  /** A new key for a done line; `chatKey` is the chat's `keys().doneLine`. */
  nuevaClaveLinea(chatKey: string): string;
  /** Whether the user has accepted the line. */
  isReviewed(lineKey: string): boolean;
  /** Notes that these lines are on disk. */
  kbConfirmaLineaDeTarjetas(lineKeys: string | readonly string[]): void;
  /**
   * Moves cards that an earlier run of the application had given up to "Para revisar". Does nothing once it has run.
   */
  kbBarridoParaRevisar(): void;
  /** The pictures of a card's content, copied as attachments. */
  kbCardAttachments(card: KanbanCard): Promise<Attachment[]>;
  /** Deletes such a copy. */
  attachDelete(path: string): unknown;
  /** The files that a card's content names. */
  kbFilePaths(html: string): string[];
  /** The ids of the cards whose answer is unfolded. */
  kbRespAbiertas: Set<string>;
  toast(text: string, ms?: number): void;
}
