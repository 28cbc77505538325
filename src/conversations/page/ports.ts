import type { ChatShareRecord } from '../../sharing/records.ts';
import type { ChatMessage } from '../records.ts';
import type { ChatPanel } from './panel.ts';

/** The one way to start a turn, in any kind of chat. */
export interface TurnStarter {
  /**
   * Returns without waiting for the turn; if one began, the panel's `reqId` is already the new one.
   * An automatic turn takes no focus and lifts no stop, and its mark never outlives a start that was refused.
   * Asking `autoTurnAllowed` first is up to the caller.
   */
  start(panel: ChatPanel, options: { automatic: boolean }): void;
}

/** The manager's chat, as the features below it see it. */
export interface ManagerChat {
  /** Null until the manager's chat is wired. */
  readonly panel: ChatPanel | null;
  /** The live list. */
  readonly history: ChatMessage[];
  /**
   * Sends the text of `input` (the manager's composer when absent), which is read before anything waits.
   * `internal`: the application wrote it; it is hidden and lifts no stop.
   * `forceZuv`: it goes to the manager even while the composer serves the loop agent, and takes no attachments.
   * True once saved in the history or the queue, false when it did not arrive, nothing when it was empty
   * or went to the loop agent.
   */
  send(
    input?: HTMLTextAreaElement,
    internal?: boolean,
    forceZuv?: boolean,
    kbCardIds?: string[],
  ): Promise<boolean | undefined>;
  /** One turn on the history as it stands. */
  runTurn(): Promise<void>;
  /** Both are false when page storage refuses. */
  saveHistory(): boolean;
  saveQueue(): boolean;
  /** Asks for one pass over the queue, shortly. */
  drain(): void;
}

/** What panels, the history list, workspaces and turns need of sharing. Nothing here throws or rejects. */
export interface ShareView {
  /** Null for a chat that is not shared. */
  shareOf(convId: string | null): ChatShareRecord | null;
  /** Asks with whom to share the panel's chat. */
  shareModal(panel: ChatPanel): void;
  /** The same for every chat of a workspace. */
  shareProject(wsId: string): Promise<void>;
  /** Shows who shares the chat; does nothing when nobody does. */
  shareInfoModal(convId: string): void;
  /** Takes a shared chat's new title to the other side. */
  shareRenamePush(convId: string): void;
  /** Exchanges new messages, leaving out chats whose panel is at work. Does nothing while an exchange runs. */
  shareSyncNow(): Promise<void>;
  /** Forgets the shares of deleted chats, so that they do not come back. */
  dropSharesFor(convIds: ReadonlySet<string>): void;
}
