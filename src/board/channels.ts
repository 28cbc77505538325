import type { Answer } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';
import type {
  Conflict,
  Loaded,
  NoRootYet,
  ReadOnly,
  RefusedEmptying,
  SaveBase,
  Unreadable,
  WriteFailed,
  Written,
} from '../workspaces/stored.ts';
import type { Meeting } from './lineage.ts';
import type { StoredBoardDocument, UndoPhoto } from './records.ts';

/**
 * Why the page saves. "delete", "reset" and "undo" may empty the board; "delete" and "purge" may exceed the write cap.
 * To the store every other intent is an ordinary save.
 */
export type SaveIntent = '' | 'delete' | 'reset' | 'undo' | 'purge' | 'migrate' | 'retry' | 'flush' | 'restart';

export interface BoardSaveRequest extends SaveBase {
  /** The page sends the JSON text, a long one as UTF-8. */
  value: string | Uint8Array | StoredBoardDocument;
  intent?: SaveIntent;
}

/** What this computer saved last, when another writer's file has taken its place without knowing it. */
export interface LastOwn {
  gen: number;
  hash: string;
  value: StoredBoardDocument;
  /** How the board on the disk stands to it. */
  meeting: Meeting;
}

export interface LoadedBoard extends Loaded<StoredBoardDocument> {
  own?: LastOwn;
  /** All that this computer has ever saved is in this board, or was changed by somebody who knew it. */
  hasOurs?: true;
}

/** The store's own answer; the channel adds `NoRootYet`. */
export type BoardLoadAnswer = LoadedBoard | Unreadable<StoredBoardDocument>;

/** `meeting` is there when another writer's board can be compared with what the page has. */
export type BoardConflict = Conflict<StoredBoardDocument> & { meeting?: Meeting };

/** The store's own answer; the channels add `NoRootYet`. */
export type BoardSaveAnswer = Written | ReadOnly | BoardConflict | RefusedEmptying<StoredBoardDocument> | WriteFailed;

export interface PhotoToKeep {
  /** A long text may come as UTF-8. */
  json: string | Uint8Array;
  at?: number;
}

/** The newest photo, and in `fotos` every current one, newest first. */
export interface KeptPhotos extends UndoPhoto {
  fotos: UndoPhoto[];
}

/** What one pass over the trash found. */
export interface PurgeReport {
  /** Cards whose snapshots are emptied on disk. They are reported again until the page drops their tombstones. */
  ids: string[];
  /** For each of `ids`, the tombstone's value that the purge holds for; a malformed one is no number. */
  marcas: Record<string, unknown>;
  /** Cards emptied because the board lists them as purged. */
  registro: string[];
  /** Expired tombstones whose card is on the board. */
  incoherentes: string[];
  /** Expired tombstones wait because the conversation store is read-only. */
  bloqueada: boolean;
}

export type TrashPurgeAnswer =
  | (PurgeReport & { /** How much of it is news. */ nuevos: number })
  | { ids: []; pending: true }
  | { ids: []; error: string };

declare module '../bridge/channels.ts' {
  interface Invokes {
    'kb:save'(request: BoardSaveRequest): BoardSaveAnswer | NoRootYet;
    /** What another program has written since the board that the page has; null when there is nothing. */
    'kb:news'(base: SaveBase): BoardConflict | null;
    'kb:purge'(): TrashPurgeAnswer;
  }

  interface Calls {
    'kb:load-sync'(): BoardLoadAnswer | NoRootYet;
    'kb:save-sync'(request: BoardSaveRequest): BoardSaveAnswer | NoRootYet;
    'kb:recuerdo-save'(photo: PhotoToKeep): Answer | NoRootYet;
    'kb:recuerdo-load'(): KeptPhotos | null;
  }

  interface Events {
    'kb:purged': PurgeReport;
    /** Another program has written the board: `kb:news` has it. Told once. */
    'kb:outside': undefined;
  }
}
