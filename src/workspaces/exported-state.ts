import { attempt } from '../base/answer.ts';
import { isRecord, textEntries } from '../base/json.ts';
import { withoutTrailingSlashes } from '../base/paths.ts';
import { APP_NAME } from '../base/product.ts';
import { createRebase, type Rebase } from '../base/rebase.ts';
import { writeStored } from '../base/storage.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';
import { waits } from './waits.ts';

/** In page storage: the time of the export whose state it took over. */
export const RESTORED_AT = 'zuvStateRestoredAt';

/** In page storage: whose state it holds. This is true of one profile alone, though the state of a copy has it too. */
export const ROOT_STATE = 'zuvRootState';

/** In page storage: what the user has begun in a data root that is still to be let in. No copy may say so. */
export const BEGUN_HERE = 'begunHere';

/** The same for loops. */
export const LOOPS_BEGUN_HERE = 'loopsBegunHere';

const OF_PROFILE = [ROOT_STATE, BEGUN_HERE, LOOPS_BEGUN_HERE];

const RESTORED_NOTICE = `Copia de ${APP_NAME} restaurada`;

const rootOf = (path: unknown) => (typeof path === 'string' ? withoutTrailingSlashes(path) : '');

interface CopiedState {
  /** With their paths under the current root. */
  entries: [string, string][];
  at: unknown;
  /** Where the paths in the copy's stores lead, when that is elsewhere. */
  oldRoot: string;
  rebase: Rebase | undefined;
}

/** The page's state that came with an export copy. */
export function readCopiedState({ api }: StartContext): CopiedState | undefined {
  const copy: unknown = api.zuvRestoreStateSync();
  if (!isRecord(copy) || !isRecord(copy.state)) return undefined;
  const [from, root] = [rootOf(copy.root), rootOf(attempt(() => api.zuvRootSync())?.root)];
  const rebase = createRebase(from, root);
  const texts = textEntries(copy.state).filter(([key]) => !OF_PROFILE.includes(key));
  const entries = texts.map(([key, text]): [string, string] => [key, rebase?.(text) ?? text]);
  return { entries, at: copy.at, oldRoot: from === root ? '' : from, rebase };
}

export function announceRestored({ clock, showToast }: StartContext): void {
  clock.after(waits.restoredNotice, () => showToast(RESTORED_NOTICE));
}

/** When the data root is an export copy and this page has no state at all, takes over the state that came with it. */
export function restoreExportedState(context: StartContext, state: StartState): void {
  const { api, storage, clock } = context;
  if (storage.length > 0) return;
  const copy = readCopiedState(context);
  if (!copy || copy.entries.length === 0) return;
  if (!copy.entries.every(([key, text]) => writeStored(storage, key, text))) {
    // An empty storage makes the next start try again.
    storage.clear();
    return;
  }
  writeStored(storage, RESTORED_AT, String(copy.at || clock.now()));
  // The board and the layout on disk can win over this cache, also when the main process could not rebase them.
  state._zuvRebase = copy.rebase ?? state._zuvRebase;
  if (copy.oldRoot) api.zuvStateRestored(copy.oldRoot);
  announceRestored(context);
}
