import { attempt } from '../base/answer.ts';
import { withoutTrailingSlashes } from '../base/paths.ts';
import { createRebase, type Rebase } from '../base/rebase.ts';
import type { KeyValueStorage } from '../base/storage.ts';
import type { RootAtStart } from './channels.ts';
import { LOOPS_BEGUN_HERE } from './exported-state.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';

/** Words that the user has not saved yet are not among them: they stay as they are, also where they name a folder. */
const KEYS_WITH_PATHS = [
  'workspaces',
  'kanban',
  'zuvShares',
  'loops',
  'loopWorkspaces',
  'panelQueues',
  'zuvHistory',
  'zuvHistory:recent',
  'zuvQueue',
  'loopChatHistory',
  'loopChatQueue',
  // By these the manager and the loop agent go on with what they had begun, or do not.
  'zuvPendingContinue',
  'zuvUserStopped',
  'zuvStuckBudget',
  'zuvExecutionCheckpoint:__zuv_manager__',
  'loopChatPendingContinue',
  'loopChatStopped',
  'loopChatStuckBudget',
  'zuvExecutionCheckpoint:__zuv_loops__',
  'loopChatDone',
  'zuvWebDrafts',
  'zuvDraftChanges',
  LOOPS_BEGUN_HERE,
];

function rebaseKey(storage: KeyValueStorage, key: string, rebase: Rebase): true {
  const stored = storage.getItem(key) ?? '';
  const rebased = rebase(stored);
  if (rebased !== stored) storage.setItem(key, rebased);
  return true;
}

/** Brings all stored paths under the root's new place. `isWhole`: page storage holds all that the move concerns. */
export function rebaseStoredPaths(
  { api, storage }: StartContext,
  state: StartState,
  answer: RootAtStart | null,
  isWhole: boolean,
): void {
  const root = withoutTrailingSlashes(answer?.root ?? '');
  state._zuvRootCached = root;
  const rebase = createRebase(answer?.movedFrom ?? '', root);
  if (!rebase) return;
  state._zuvRebase = rebase;
  state._rootMovedTo = root;
  const outcomes = KEYS_WITH_PATHS.map((key) => attempt(() => rebaseKey(storage, key, rebase)));
  // Once told, the main process forgets the move, and a key that was refused would keep its old paths for ever.
  if (isWhole && outcomes.every(Boolean)) api.zuvRootRebased();
}
