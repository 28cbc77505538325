// What the runner needs of the page around it. It sees no window.
import type { HouseId } from '../../accounts/catalog/catalog.ts';
import type { ModelId } from '../../accounts/records.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { Api } from '../../bridge/api.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ConversationIndexEntry, ConversationPatch } from '../../conversations/records.ts';
import type { CardClaims, CardLines, OutcomePorts } from '../../outcome/ports.ts';
import type { Directive } from '../../outcome/reply-outcome.ts';
import type { Newcomers } from '../../workspaces/newcomers/records.ts';
import type { TurnAnswer, TurnRequest } from '../records.ts';

export interface Chats {
  /** Every chat whose turns run here, also out of view: one that is missing never wakes from a wait. */
  all(): ChatHost[];
  /** The manager's, once there is one. */
  manager(): ChatHost | undefined;
  /** The folder of its workspace. An agent that is shared may work in another one. */
  ownFolder(host: ChatHost): string | undefined;
  /** False for a chat in view, while the folder of its workspace is not there. */
  hasWorkspaceFolder(host: ChatHost): boolean;
  /** Follows a folder to its new name. False when it is gone, or the panel left the chat meanwhile. */
  hasRunFolder(host: ChatHost): Promise<boolean>;
  /** A file that was pasted into its composer is still being copied. */
  isPasting(host: ChatHost): boolean;
  /** Every stored chat. Undefined before the index has come. */
  index(): readonly ConversationIndexEntry[] | undefined;
  /** Changes a stored chat that no panel has. True once that is on disk. */
  saveClosed(patch: ConversationPatch): Promise<boolean>;
  /** The chats whose reply is being applied. A reopen reads the stored history only after that. */
  readonly _convFinalizing: Map<string, Promise<unknown>>;
}

export interface Models {
  appModel(): ModelId;
  /** Resolves once it is certain that somebody is signed in to that model's house. */
  appModelSettled(): Promise<unknown>;
  /** The model's name, as the user knows it. */
  displayName(model: ModelId): string;
  /** The judge of stuck turns: the model for small jobs, else the application's best. */
  judge(): { model: ModelId; isSmall: boolean };
  /** The models of the Claude house, with their names. */
  claudeModels(): { id: ModelId; name: string }[];
  /** The e-mail of a house's sign-in; empty when unknown. */
  emailOf(house: HouseId): string;
}

/** The prompt and the rules of the user who shared a chat. */
export interface OwnersWords {
  prompt: string;
  rules: string[];
}

export interface RunnerPorts extends OutcomePorts {
  api: Api;
  chats: Chats;
  /** What came with a new data root waits until the user has let it in. */
  newcomers: Pick<Newcomers, 'add' | 'isKnown'>;
  models: Models;
  /** False when the board could not be written to the disk. */
  isBoardOnDisk(): boolean;
  cardLines: CardLines;
  cards: OutcomePorts['cards'] & {
    /** Whether a card stands in "Para revisar". */
    kbEnRevision(card: KanbanCard): boolean;
  };
  cardClaims: CardClaims;
  /** What a reply may do, row by row: their order is that of the effects. */
  directives: readonly Directive[];
  /** Whether others read what is said in a chat. */
  isShared(convId: string | null): boolean;
  /**
   * What holds in a received chat in place of this user's own prompt and rules; null as long as he has not agreed.
   * He is asked for as long as `mayAsk` says so, and the answer waits for his.
   */
  ownersWords(convId: string | null, mayAsk: () => boolean): Promise<OwnersWords | null>;
  /** Takes what is new in shared chats to the other side. */
  shareSyncNow?(): unknown;
  /** Tells the phone that a turn of the chat is over. Another may have begun, but none that waits behind it. */
  turnOver?(host: ChatHost): void;
  /** Sends a turn to the engine, with only what the store lacks of its chat. Rejects when the call itself fails. */
  requestTurn(request: TurnRequest): Promise<TurnAnswer>;
  toast(text: string, ms?: number): void;
  logError(what: string, failure: unknown): void;
  /** Whether a pass of a loop is under way. */
  isLoopRunning?(): boolean;
  /** Shows on the page and in the tray whether agents work. */
  showWorking(isWorking: boolean): void;
  /** Runs something on the next frame that the user sees. */
  onNextFrame(run: () => void): void;
  /** The browser version, where an earlier start may have left work that the user has to review. */
  isWeb: boolean;
  /** Runs something whenever the system has a connection again. */
  onOnline(run: () => void): void;
}
