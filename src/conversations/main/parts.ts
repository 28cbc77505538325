/*
 * Builds the set of objects that one open conversation store works with, around a single context
 * and file path. `openStore` calls it once and hands the same set to the loader, the writer and
 * the others, so what one of them changes in the state is seen by the rest.
 */
import type { MainContext } from '../../bridge/main/context.ts';
import { type CheckpointCache, createCheckpointCache } from './checkpoint-cache.ts';
import { type ConflictCopies, createConflictCopies } from './conflict-copies.ts';
import { createDeletedChats, type DeletedChats } from './deleted-chats.ts';
import { createEncoder, type Encoder } from './encoder.ts';
import { createNamedLists, type NamedLists } from './named-lists.ts';
import { createNotices, type Notices } from './notices.ts';
import { desktopWriter, writeDurableFile } from './replace.ts';
import { emptyState, type StoreState } from './state.ts';
import { createStoreFile, type StoreFile } from './store-file.ts';
import { createUnsavedFile, type UnsavedFile } from './unsaved-file.ts';
import { createVersions, type Versions } from './versions.ts';

/** What the loader, the writer and the channels share. */
export interface StoreParts {
  context: MainContext;
  /**
   * Change its fields, but do not swap the object: `openStore` spreads the parts into a second
   * object, and a replacement would reach only one of the two.
   */
  state: StoreState;
  file: StoreFile;
  copies: ConflictCopies;
  unsaved: UnsavedFile;
  deleted: DeletedChats;
  versions: Versions;
  encoder: Encoder;
  lists: NamedLists;
  notices: Notices;
  /** The proven saves, in web mode only. */
  checkpoints?: CheckpointCache;
}

export function createParts(context: MainContext, convFile: string): StoreParts {
  const { services, modes } = context;
  // The web writer answers the new file's identity, the desktop one answers undefined.
  // `desktopWriter` looks up the profile's inode right here, once, so its draft name stays the
  // same for every later write.
  const replaceFile = modes.ZUV_WEB_MODE ? writeDurableFile : desktopWriter(context);
  return {
    context,
    state: emptyState(),
    file: createStoreFile(services, convFile, replaceFile),
    copies: createConflictCopies(services, convFile),
    unsaved: createUnsavedFile(context),
    deleted: createDeletedChats(services, convFile, replaceFile),
    versions: createVersions(services.clock),
    encoder: createEncoder(),
    lists: createNamedLists(),
    notices: createNotices(context),
    checkpoints: modes.ZUV_WEB_MODE ? createCheckpointCache(services, convFile) : undefined,
  };
}
