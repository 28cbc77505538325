import { attempt } from '../base/answer.ts';
import { isRecord, textEntries } from '../base/json.ts';
import { withoutTrailingSlashes } from '../base/paths.ts';
import { APP_NAME } from '../base/product.ts';
import { createRebase, type Rebase } from '../base/rebase.ts';
import { writeStored } from '../base/storage.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';
import { waits } from './waits.ts';

/** The key in page storage that holds the time of the export whose state it took over. */
export const RESTORED_AT = 'zuvStateRestoredAt';

/** The key that tells whose state page storage holds. A copy has it too, but there it is another profile's. */
export const ROOT_STATE = 'zuvRootState';

/** The key that holds what the user has begun in a data root that is still to be let in. No copy may say so. */
export const BEGUN_HERE = 'begunHere';

/** The key that holds the same for loops. */
export const LOOPS_BEGUN_HERE = 'loopsBegunHere';

const OF_PROFILE = [ROOT_STATE, BEGUN_HERE, LOOPS_BEGUN_HERE];

const RESTORED_NOTICE = `Copia de ${APP_NAME} restaurada`;

const rootOf = (path: unknown) => (typeof path === 'string' ? withoutTrailingSlashes(path) : '');

interface CopiedState {
  /** The keys and texts, with their paths under the current root. */
  entries: [string, string][];
  at: unknown;
  /** The root that the paths in the copy's stores lead to, when it is another one; else empty. */
  oldRoot: string;
  rebase: Rebase | undefined;
}

/** Reads the page's state that came with an export copy. */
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

/** Takes over the state that came with an export copy, when that is the data root and this page has no state at all. */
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
