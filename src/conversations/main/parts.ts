import type { MainContext } from '../../bridge/main/context.ts';
import { type CheckpointCache, createCheckpointCache } from './checkpoint-cache.ts';
import { createEncoder, type Encoder } from './encoder.ts';
import { createNotices, type Notices } from './notices.ts';
import { emptyState, type StoreState } from './state.ts';
import { createStoreFile, type StoreFile } from './store-file.ts';

/** What the loader, the writer and the channels share. */
export interface StoreParts {
  context: MainContext;
  state: StoreState;
  file: StoreFile;
  encoder: Encoder;
  notices: Notices;
  /** In web mode only. */
  checkpoints?: CheckpointCache;
}

export function createParts(context: MainContext, convFile: string): StoreParts {
  return {
    context,
    state: emptyState(),
    file: createStoreFile(context, convFile),
    encoder: createEncoder(),
    notices: createNotices(context),
    checkpoints: context.modes.ZUV_WEB_MODE ? createCheckpointCache(context.services, convFile) : undefined,
  };
}
