// What loops need of the page around them. They see no window.
import type { ModelId } from '../accounts/records.ts';
import type { Clock } from '../base/clock.ts';
import type { KeyValueStorage } from '../base/storage.ts';
import type { Api } from '../bridge/api.ts';
import type { ChatMessage } from '../conversations/records.ts';
import type { TurnAnswer, TurnRequest } from '../turns/records.ts';
import type { Models } from '../turns/runner/ports.ts';
import type { Newcomers } from '../workspaces/newcomers/records.ts';
import type { Workspace } from '../workspaces/records.ts';

export interface LoopPorts {
  clock: Clock;
  storage: KeyValueStorage;
  api: Pick<
    Api,
    | 'loopsLoad'
    | 'loopsSave'
    | 'loopGate'
    | 'abort'
    | 'onProgress'
    | 'subtaskEstimate'
    | 'webMode'
    | 'webExecutionBlocked'
    | 'webExecutionComplete'
  >;
  /** The workspaces, in their order. Loops follow a workspace that gets another folder. */
  workspaces(): Workspace[];
  /** What came with a workspace waits until the user has let it in. */
  newcomers: Omit<Newcomers, 'meet'>;
  /**
   * Where the folder is now. Follows one that was renamed outside the application, which is told only to who asks.
   * Nothing when it is gone, also when another one stands in its place.
   */
  checkFolder?(folder: string): Promise<string | undefined>;
  /** False when the system has no connection at all. */
  isOnline(): boolean;
  /** Sends one message to an agent of its own. Rejects when the call itself fails. */
  requestTurn(request: TurnRequest): Promise<TurnAnswer>;
  chats: {
    /** A chat's title. Nothing for one that is gone. */
    titleOf(convId: string): string | undefined;
    /** A chat's messages. Rejects when they cannot be read. */
    messages(convId: string): Promise<readonly ChatMessage[]>;
    isAgentWorking(convId: string): boolean;
  };
  models: {
    appModel(): ModelId;
    /**
     * Settles when the application's model is sure. Right after the start, it may still belong to a house that nobody
     * is signed in to.
     */
    appModelSettled(): Promise<unknown>;
    /** A model's name as the user knows it. */
    displayName(model: ModelId): string;
    judge: Models['judge'];
  };
  /** What each turn is told of the application. Never rejects. */
  context(): Promise<string>;
  /** The user's rules, at the end of each request. */
  rulesTail(): string;
  /** Puts a line of the application's into the loop agent's chat, and stores it. */
  report(line: string): void;
  toast(text: string, ms?: number): void;
  /** Draws the loops anew. Calls close together make one repaint. */
  repaint(): void;
}
