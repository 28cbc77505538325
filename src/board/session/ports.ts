import type { Clock } from '../../base/clock.ts';
import type { Rebase } from '../../base/rebase.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { Api } from '../../bridge/api.ts';
import type { BoardConflict, PurgeReport } from '../channels.ts';
import type { Meeting } from '../lineage.ts';
import type { BoardDocument, KanbanCard, StoredBoardDocument } from '../records.ts';
import type { SendResult, WriteIntent } from './answer.ts';
import type { LiveBoard, Removed, SessionState } from './state.ts';

/** The screen around the document. Nothing here throws. */
export interface BoardScreen {
  /** The board's name, its columns and its cards. */
  repaint(): void;
  /** The cards that chats show. */
  syncEmbeds(): void;
  /** The board is in view. */
  isShown(): boolean;
  /** A card or a template is open in the editor, which is not read-only. */
  isEditing(): boolean;
  /** The document was changed from elsewhere: what the editor shows follows, but for what is being typed. */
  refreshEditor(): void;
}

/** Where the page holds copies of cards, beside the board. */
export interface ChatCopies {
  /** The index of the chats is there. */
  areLoaded(): boolean;
  /** Everything in memory that may hold a card's snapshot, at any depth. */
  inMemory(): readonly object[];
  /** Writes what `inMemory` holds of page storage. False when a write failed. */
  save(): boolean;
  /** The cards shown in chats are drawn anew, as what is left of them. */
  redrawPurged(ids: ReadonlySet<string>): void;
}

export interface SessionPorts {
  /** A member may be missing: the page then has no main process to ask. */
  api: Partial<Pick<Api, 'kbLoadSync' | 'kbSaveSync' | 'kbSave' | 'kbNews' | 'kbRecuerdoSave' | 'kbRecuerdoLoad'>>;
  storage: KeyValueStorage;
  clock: Clock;
  screen: BoardScreen;
  chats: ChatCopies;
  /** Rewrites paths after a move of the data root; null without one. */
  rebase: Rebase | null;
  /** The workspace layout goes to the disk now, and the page stands still until it is there. */
  flushLayout(): void;
  /** Agents that work on no card any more get their own models back. */
  releaseCardModels(): void;
  /** These cards are deleted for good, here or by another writer, alone or with their column or board. */
  cardsGone(cards: readonly KanbanCard[]): void;
  toast(text: string): void;
  logError(line: string): void;
}

/** Ordinary saves come together in one write; whoever needs the disk now asks for it. */
export interface Saves {
  /** After any change of cards, columns or boards. */
  saveKanban(): void;
  /** One write at the end of this tick, however often it is asked for. */
  saveKanbanQuick(): void;
  /** While the user types. */
  saveKanbanTyping(): void;
  /** Writes the live board now. `sync` holds the page until the disk has answered. */
  kbWriteNow(intent?: WriteIntent | null, sync?: false): boolean;
  kbWriteNow(intent: WriteIntent | null, sync: true): SendResult;
  /** The board, unless the disk has it, and the workspace layout. The page stands still meanwhile. */
  kbFlushDisk(): void;
  kbEnviaADisco(text: string, options?: SendOptions): SendResult;
  /** Another program has written the board: it comes into the live one at once, or soon when it is not in view. */
  onOutsideWrite(): void;
  /** Takes in another writer's board, as if a save had met it. True when the live one then goes to the disk. */
  meetNews(news: BoardConflict): boolean;
  /** Sends the live board after `ms` at the latest. */
  kbProgramaTick(ms?: number, intent?: WriteIntent | null): void;
  /** Forgets that send. */
  cancelTick(): void;
  /**
   * The board goes into page storage, or no copy of it stays there. `confirmed` tells of the disk's bytes that it was
   * built on, and the next save names them.
   */
  cacheBoard(text: string, confirmed?: Confirmed): void;
}

export interface Confirmed {
  gen: number;
  hash?: string;
}

export interface SendOptions {
  intent?: WriteIntent | null;
  sync?: boolean;
  /** The one immediate retry after a conflict. */
  retry?: boolean;
  /** The new generation will be above it. */
  minGen?: number;
}

/**
 * What another writer left on the disk comes into the live document, card by card: what only one side changed since
 * `_kbBase` keeps that change, and where both changed a card, the disk's wins. Deletions of both sides hold. The store's
 * `Meeting` tells where the disk's version is older than `_kbBase`, as a sync client may bring it.
 */
export interface Adoption {
  /**
   * Brings a document into the live one and keeps the board and card objects that panels and the editor hold. Answers
   * how many tombstones it kept.
   */
  kbRestauraEnSitio(document: BoardDocument, removed?: Removed | null): number;
  /** Without a word to the user, and without a step in Undo. */
  kbAdopta(document: StoredBoardDocument, gen: number, hash?: string): void;
  /**
   * For a copy from outside: the user is told, and a change that gave way is in Undo. True when the live board then holds
   * what the disk lacks: it is to be sent next, and a timer is set anyway.
   */
  kbAdoptaConAviso(document: StoredBoardDocument, gen: number, hash?: string, meeting?: Meeting): boolean;
  /** For a plain conflict, before the board is sent again: the user hears only of a change that gave way. Answers the same. */
  kbUneConflicto(document: StoredBoardDocument, gen: number, hash?: string, meeting?: Meeting): boolean;
  /**
   * The folder holds an older copy of this very document: the page's board stays, gains the cards that only the copy
   * has, and what else was different there is in Undo. Generation, notice and sending are up to the caller.
   */
  kbGuardaCopiaAntigua(document: StoredBoardDocument): { hadCards: boolean; isInUndo: boolean };
  /** Another computer has started the card while this page was open, and sees to it. */
  isRunElsewhere(card: KanbanCard): boolean;
}

export interface Undo {
  /** False when there was nothing to go back to. */
  kbUndoLast(): boolean;
  /** Adds a step, and keeps the ring within its limits. */
  pushUndo(photo: string): void;
  /** Work that gave way: a step that merges into the board of then, also kept outside memory. */
  pushMergePhoto(photo: string): void;
  /** Outside memory, for 48 hours. False when no place took it. */
  kbGuardaRecuerdo(photo: string): boolean;
  /** The photos that are kept there become the newest steps. */
  kbRecuerdoDelArranque(): void;
}

/** The two-day trash, as the page sees it. */
export interface Purges {
  /** Purged cards, and the time of their first purge. */
  kbPurgadas(): ReadonlyMap<string, number>;
  kbConservaPurgadas(): void;
  /** True when a live card had a tombstone. */
  kbLapidasCoherentes(): boolean;
  kbAjustaLapidasFuturas(): number;
  kbAplicaPurga(ids: readonly string[], marcas?: Record<string, unknown> | null): void;
  /** What a pass of the main process has found. */
  applyPurgeReport(report: PurgeReport): void;
  /** Those that came before the chats were there. */
  applyDeferredPurges(): void;
  /** For `restauraTableroDelDisco`, once the live board is chosen and is the undo baseline: mends its tombstones. */
  mendTombstonesAtStart(): void;
}

/** What was just removed from the live board. */
export interface Burial {
  ids: readonly string[];
  /** The board's JSON text and the undo ring from before the removal. */
  antes: string;
  undoAntes: readonly string[];
  retirados: Removed;
  /** Runs once the deletion is on the disk. */
  alConfirmar?(): void;
}

export interface Deletion {
  /** False when it came back, because the disk did not take the deletion. */
  kbEntierra(burial: Burial): boolean;
  /** `readDisk` gives the board that the disk now holds: what is deleted there stays so. */
  settleDeletions(readDisk: () => unknown): void;
  /** Another writer's board has taken these cards away. */
  tellOfGone(cards: readonly KanbanCard[]): void;
}

export interface Start {
  /** Chooses between the disk's board and page storage's. Comes before anything reads the live board. */
  restauraTableroDelDisco(): void;
  /** Once every feature has started: what the choice left to write and to say. */
  flushAtStart(): void;
}

export interface SessionParts extends Saves, Adoption, Undo, Purges, Deletion, Start {}

/** What each part gets. `parts` is whole only once the session is made. */
export interface SessionCore extends SessionPorts {
  state: SessionState;
  live: LiveBoard;
  parts: SessionParts;
}
