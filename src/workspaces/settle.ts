import { attempt } from '../base/answer.ts';
import { isRecord, parseJsonList } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import { BEGUN_HERE, LOOPS_BEGUN_HERE } from './exported-state.ts';
import { restauraDisposicionDelDisco } from './layout-choice.ts';
import { exchangeRootState, hideRootState } from './root-state.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';
import { rebaseStoredPaths } from './stored-paths.ts';
import { TOLD } from './writer/older-copy.ts';

/**
 * Brings page storage in line with the data root, and answers the storage that the page may use. A step that fails keeps
 * what it did, and the next one runs.
 */
export function settle(given: StartContext, state: StartState): KeyValueStorage {
  const { api, clock } = given;
  state.loadedAt = Math.round(clock.now() - clock.monotonic());
  const root = attempt(() => api.zuvRootSync()) ?? null;
  state.deletedAtStart = root?.deleted ?? [];
  state.isRootKnown = root?.isKnown ?? false;
  const holdsRootState = attempt(() => exchangeRootState(given, state, root)) ?? false;
  const context = holdsRootState ? given : hideRootState(given);
  const { storage } = context;
  // What was begun in the newer state may have been ended there since, and he is told again of what he had deleted.
  if (root?.wasPutBack) for (const key of [BEGUN_HERE, LOOPS_BEGUN_HERE, TOLD]) writeStored(storage, key, null);
  attempt(() => rebaseStoredPaths(context, state, root, holdsRootState));
  attempt(() => restauraDisposicionDelDisco(context, state));
  for (const entry of parseJsonList(readStored(storage, 'workspaces')) ?? []) {
    if (isRecord(entry) && typeof entry.id === 'string' && entry.id) state._wsDelArranque.add(entry.id);
  }
  return storage;
}
