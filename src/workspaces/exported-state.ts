import { isRecord, textEntries } from '../base/json.ts';
import { withoutTrailingSlashes } from '../base/paths.ts';
import { APP_NAME } from '../base/product.ts';
import { createRebase } from '../base/rebase.ts';
import type { RootAtStart } from './channels.ts';
import { isOfRoot, ON_DISK, RESTORED_AT, ROOT_STATE } from './root-place.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';
import { waits } from './waits.ts';

/** The key that holds what the user has begun in a data root that is still to be let in. No copy may say so. */
export const BEGUN_HERE = 'begunHere';

/** The key that holds the same for loops. */
export const LOOPS_BEGUN_HERE = 'loopsBegunHere';

const OF_PROFILE = [ROOT_STATE, BEGUN_HERE, LOOPS_BEGUN_HERE];

const RESTORED_NOTICE = `Copia de ${APP_NAME} restaurada`;

const rootOf = (path: unknown) => (typeof path === 'string' ? withoutTrailingSlashes(path) : '');

/**
 * Has the page's state that came with an export copy wait in the profile, under the root's id, with its paths under the
 * current root. The copy then has none left: whoever copies it again, or opens it in another profile, would have its old
 * queues run a second time. False when nothing came.
 */
export function restoreExportedState(
  context: StartContext,
  state: StartState,
  { id = '', root }: RootAtStart,
): boolean {
  const { api, storage, clock, showToast } = context;
  const copy: unknown = api.zuvRestoreStateSync();
  if (!isRecord(copy) || !isRecord(copy.state)) return false;
  const texts = textEntries(copy.state);
  // A start that was cut short may have had it wait.
  if (texts.length === 0) return isRecord(api.zuvKeptRootState(id));

  const [from, to] = [rootOf(copy.root), rootOf(root)];
  const rebase = createRebase(from, to);
  const isNewProfile = storage.length === 0;
  const isWanted = (key: string) => isNewProfile || (isOfRoot(key) && !ON_DISK.includes(key));
  const entries = texts
    .filter(([key]) => isWanted(key) && !OF_PROFILE.includes(key))
    .map(([key, text]) => [key, rebase?.(text) ?? text]);
  const restored = { ...Object.fromEntries(entries), [RESTORED_AT]: String(copy.at || clock.now()) };
  if (!api.zuvKeepRootState(id, restored)) throw new Error('The state of the export copy could not be kept.');

  // The board and the layout on disk can win over this cache, also when the main process could not rebase them.
  state._zuvRebase = rebase ?? state._zuvRebase;
  if (from && from !== to) api.zuvStateRestored(from);
  clock.after(waits.restoredNotice, () => showToast(RESTORED_NOTICE));
  return true;
}
