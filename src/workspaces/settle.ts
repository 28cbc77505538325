import { attempt } from '../base/answer.ts';
import { isRecord, parseJsonList } from '../base/json.ts';
import { readStored } from '../base/storage.ts';
import { restoreExportedState } from './exported-state.ts';
import { restauraDisposicionDelDisco } from './layout-choice.ts';
import { exchangeRootState } from './root-state.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';
import { rebaseStoredPaths } from './stored-paths.ts';

/** Brings page storage in line with the data root. A step that fails keeps what it did, and the next one runs. */
export function settle(context: StartContext, state: StartState): void {
  const { clock, storage } = context;
  state.loadedAt = Math.round(clock.now() - clock.monotonic());
  const root = attempt(() => context.api.zuvRootSync()) ?? null;
  state.deletedAtStart = root?.deleted ?? [];
  attempt(() => exchangeRootState(context, root));
  attempt(() => rebaseStoredPaths(context, state, root));
  attempt(() => restoreExportedState(context, state));
  attempt(() => restauraDisposicionDelDisco(context, state));
  for (const entry of parseJsonList(readStored(storage, 'workspaces')) ?? []) {
    if (isRecord(entry) && typeof entry.id === 'string' && entry.id) state._wsDelArranque.add(entry.id);
  }
}
