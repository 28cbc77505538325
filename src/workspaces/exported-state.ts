import { attempt } from '../base/answer.ts';
import { isRecord, textEntries } from '../base/json.ts';
import { withoutTrailingSlashes } from '../base/paths.ts';
import { APP_NAME } from '../base/product.ts';
import { createRebase } from '../base/rebase.ts';
import { writeStored } from '../base/storage.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';
import { waits } from './waits.ts';

const RESTORED_NOTICE = `Copia de ${APP_NAME} restaurada`;

const rootOf = (path: unknown) => (typeof path === 'string' ? withoutTrailingSlashes(path) : '');

/** When the data root is an export copy and this page has no state at all, takes over the state that came with it. */
export function restoreExportedState({ api, storage, clock, showToast }: StartContext, state: StartState): void {
  if (storage.length > 0) return;
  const copy: unknown = api.zuvRestoreStateSync();
  if (!isRecord(copy) || !isRecord(copy.state)) return;
  const entries = textEntries(copy.state);
  if (entries.length === 0) return;

  const oldRoot = rootOf(copy.root);
  const newRoot = rootOf(attempt(() => api.zuvRootSync())?.root);
  const rebase = createRebase(oldRoot, newRoot);
  if (!entries.every(([key, value]) => writeStored(storage, key, rebase?.(value) ?? value))) {
    // An empty storage makes the next start try again.
    storage.clear();
    return;
  }
  writeStored(storage, 'zuvStateRestoredAt', String(copy.at || clock.now()));
  // The board and the layout on disk can win over this cache, also when the main process could not rebase them.
  state._zuvRebase = rebase ?? state._zuvRebase;
  if (oldRoot && oldRoot !== newRoot) api.zuvStateRestored(oldRoot);
  clock.after(waits.restoredNotice, () => showToast(RESTORED_NOTICE));
}
