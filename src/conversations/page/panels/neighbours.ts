// What the features of the page need of those above them. `neighbours` in `app/page.ts` tells who gives it.
import type { ModelId } from '../../../accounts/records.ts';
import type { CardBoard } from '../../../board/card-board.ts';
import type { CardRuns } from '../../../board/card-runs.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { Loop } from '../../../loops/records.ts';
import type { ChatShareRecord, OwnerContext } from '../../../sharing/records.ts';
import type { PickedFolder } from '../../../workspaces/channels.ts';
import type { Workspace } from '../../../workspaces/records.ts';
import type { ChatHost } from '../../live/host.ts';
import type { ChatMessage, QueuedMessage } from '../../records.ts';
import type { ChatPanel } from './panel.ts';

/** An offer to the user who deletes chats that he shares. */
export interface Withdrawal {
  /** The tick by which he takes it up, for the question that he is asked. */
  tick: HTMLElement;
  /** Withdraws the chats for the others, if he wants that. False when one could not be, which he is told: none is deleted. */
  carryOut(): Promise<boolean>;
  /** Whether some were withdrawn. */
  hasWithdrawn(): boolean;
}

/** What panels, the history list, workspaces and turns need of sharing. Nothing here throws or rejects. */
export interface ShareView {
  /** Whether others read what is said in a chat, also when another computer of this user shares it. */
  isShared(convId: string | null): boolean;
  /** How this computer shares a chat; null when it does not. */
  shareOf(convId: string | null): ChatShareRecord | null;
  /** The prompt and rules that hold in a received chat, once this user has agreed to them. He is asked while he may be. */
  ownersWords(convId: string | null, mayAsk: () => boolean): Promise<OwnerContext | null>;
  /** Asks with whom to share the panel's chat. */
  shareModal(panel: ChatPanel): void;
  /** Asks the same for every chat of a workspace. */
  shareProject(wsId: string): Promise<void>;
  /** Shows who shares the chat; does nothing when nobody does. */
  shareInfoModal(convId: string): void;
  /** Exchanges what is new in the shared chats. Returns at once while an earlier pass is under way. */
  shareSyncNow(): Promise<void>;
  /** Takes a shared chat's new title to the other side. */
  shareRenamePush(convId: string): void;
  /** Asks with whom to share a skill, by its folder's name. */
  skillModal(skill: { dir: string; name: string }): void;
  /** For chats that are about to be deleted. Nothing when this user shares none of them. */
  offerWithdrawal(convIds: readonly string[]): Withdrawal | undefined;
  /** Forgets the shares of deleted chats, so that they do not come back. */
  dropSharesFor(convIds: ReadonlySet<string>): void;
  /** Tells that the user has put the chat into another workspace, where its agent works from now on. */
  chatMoved(convId: string): void;
  /**
   * Tells that a folder was renamed or located again: the agents shared from it, or from inside it, run in the new one.
   */
  folderMoved(from: string, to: string): void;
}

/** What panels need of the code that sends their messages and runs their turns. */
export interface TurnRunner {
  /**
   * Starts a turn. This is the one way to do so, in any kind of chat. Returns without waiting for the turn; if one
   * began, the panel's `reqId` is already the new one. An automatic turn takes no focus and lifts no stop, and its mark
   * never outlives a start that was refused. Asking `autoTurnAllowed` first is up to the caller.
   */
  start(panel: ChatPanel, options: { automatic: boolean }): void;
  /** Sends what the composer holds. */
  sendMessage(panel: ChatPanel): void;
  /** Marks the chat as stopped by the user, in memory: from here on nothing automatic restarts the turn. */
  markUserStopped(panel: ChatPanel): void;
  /** Does the same, and answers true once the stop is on disk. */
  markUserStoppedDurably(panel: ChatPanel): Promise<boolean>;
  isUserStopped(panel: ChatPanel): boolean;
  /** Picks up an interrupted task of a chat that was loaded with its workspace. */
  maybeResume(panel: ChatPanel): void;
  /** Sees to a chat that was opened by itself: what is unfinished there may be old, and mostly rests. */
  resumeOpened(panel: ChatPanel): void;
  /** Whether a chat would go on by itself: something waits there, was left unanswered, or was to follow. */
  hasWorkLeft(panel: ChatPanel): boolean;
  /**
   * Ends the work of a chat whose panel is taken away, as the user's ✕ does. Resolves once the chat holds what was done;
   * until then the panel must not be discarded. `reason`: what the chat says of it. `keepsLimit`: a task that waits for
   * a limit to lift goes on when the chat is opened again.
   */
  leave(panel: ChatPanel, reason: string, options: { keepsLimit: boolean }): Promise<void>;
  /**
   * Whether a chat may go on by itself. False for one that came with a new data root, until the user has let that in or
   * gone on in the chat.
   */
  mayGoOn(convId: string): boolean;
  /** Whether an earlier page's turn of this chat is still at work, or its answer is kept. */
  hasLeftTurn(convId: string): boolean;
  /** Starts the head of an idle panel's queue. */
  panelDrainOne(panel: ChatPanel): void;
  /** Gives a queued bubble its buttons. */
  addSteerBtn(panel: ChatPanel, el: HTMLElement, msg: QueuedMessage): void;
  clearTokenWaitFor(convIds: ReadonlySet<string>): void;
  /** Tries the turns that wait for tokens again; `force` skips the pause between two such passes. */
  resumeTokenWaiters(force: boolean): void;
  /** Whether a model is parked: it is so while its limit is used up, or until the user picks it. */
  isModelExhausted(id: ModelId): boolean;
  unparkModel(id: ModelId): void;
  /** How a chat that ended on an error can go on: a number when it can, "unsafe" when its attempt had acted. */
  resumableAfterError(panel: ChatPanel): number | 'unsafe' | undefined;
  continueAfterError(panel: ChatPanel): void;
  /** Two repairs of a history as it was fetched; each answers whether it changed something. */
  respuestaDeTarjetaEnChat(history: ChatMessage[]): boolean;
  devuelveLoteViejo(history: ChatMessage[], convId: string): boolean;
}

/** The tasks that a chat's messages stand for. */
export interface TaskView {
  /** Whether every pending task waits on the user. */
  taskWaitOnly(panel: ChatPanel): boolean;
  taskCardIds(messages: readonly ChatMessage[], withWaiting?: boolean, withParked?: boolean): string[];
  /** The tasks that the chat's next turn takes. It changes nothing. */
  taskUsersForTurn(history: readonly ChatMessage[]): ChatMessage[];
  /** Whether a bare "continue" of the user has unfinished tasks left. */
  sigueTieneMas(panel: ChatPanel): boolean;
}

/** The board, as chats see it. */
export interface BoardView extends CardBoard {
  /** The cards of the board that is chosen. */
  activeCards(): KanbanCard[];
  /** Keeps the caret of the card editor in view. */
  kbSeguirCaret(field: HTMLElement): void;
  /** Makes a card as a message shows it; null when there is nothing to show. */
  kbEmbedEl(cardId: string, snapshot: ChatMessage['kbCardSnap'], text: string): HTMLElement | null;
  /** Has the cards look again that wait for a chat's done line, once that was written. */
  kbTrasEscribir(convId: string): void;
  kbCuraTarjetasPendientes(): void;
  /** The check of such cards, while it is under way. */
  pendingLineCheck(): Promise<unknown> | null;
}

/** Cards at work, those that wait for the user's review, and their lines in a chat. */
export interface CardsAtWork extends CardRuns {
  kbEnRevision(card: KanbanCard): boolean;
  /** Ties cards to the review lines of this history again. */
  religaLineasDelVigilante(history: ChatMessage[]): void;
  /** A stored summary as its done line shows it. */
  resumenSinMotivo(summary: string): string;
}

/** Workspaces, as the chats in them see them. */
export interface WorkspaceView {
  /** Brings a workspace into view. */
  openWorkspace(id: string): void;
  /** Adds a workspace at the end of the list, and does not open it. */
  addWorkspace(folder: PickedFolder): Workspace;
  /** Lists a workspace in the manager's overview again, because the user opens it. */
  muestraEnPanel(id: string): void;
  /**
   * Saves what the panels of all workspaces show. `allowBlank`: the user closed, deleted or moved a chat, so the list of
   * the workspace in view may get shorter.
   */
  persistWs(options?: { allowBlank?: boolean }): void;
  /** Saves the records of all workspaces as they are. */
  guardaMetadatosWs(): void;
}

export type ManagerSection = 'prompts' | 'skills' | 'loops' | 'vault';

/** The manager's view, with its overview of all agents. */
export interface ManagerView {
  /** Opens one of its sections for a workspace; without one, for whatever the user has in front. */
  showList(section: ManagerSection, wsId?: string): void;
  /** Has the overview drawn anew. Calls close together make one repaint. */
  scheduleRenderZuvBoard(): void;
}

export interface LoopView {
  /** The loops of every scope. */
  list(): readonly Loop[];
  /** Whether a pass of one is under way. */
  isRunning(): boolean;
}

/** The features around the chats, which the start-up hands to each feature that takes part in them. */
export interface Neighbours {
  turns: TurnRunner;
  tasks: TaskView;
  workspaces: WorkspaceView;
  board: BoardView;
  cards: CardsAtWork;
  managerView: ManagerView;
  loops: LoopView;
  share: ShareView;
  /** The model for small jobs; "system" for none. */
  subtaskModel(): ModelId;
  /** The application's words in a turn's request. */
  turnContext(panel: ChatPanel): Promise<string>;
  shortcuts: { closeShortcutText(): string };
  /** The link to a phone. `turnOver`: a turn of the chat has ended, and a phone may wait for what it said. */
  telegram: { openWindow(): void; turnOver(host: ChatHost): void };
  /** Whether an update is under way, whose overlay takes every key and click. */
  updates: { holdsInput(): boolean };
  /** Notes work that belongs to a command: in the browser version, that is committed only after such work has ended. */
  web: { zuvWebTrack(work: Promise<unknown>): void };
}
