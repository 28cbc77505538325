// The page asks once and promises the user a permanent deletion, so its purge runs all three stages here. The record
// is the first thing written and the last to go: whenever the path is closed, a new start knows why, and it finishes
// what the page could not.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { statusOf } from '../../../base/main/status.ts';
import { type PurgeRecord, purgeRecordOf } from './journals.ts';
import { moveStage } from './move.ts';
import type { Purger } from './purger.ts';
import { confirmMoved, deleteOwned, wsMovidaReal, wsPapelera } from './trash.ts';

/** Opens a folder that is still wholly in place: it is a workspace like any other again. */
function reopenIfUntouched(purger: Purger, folder: string): boolean {
  const { journals } = purger;
  if (wsMovidaReal(purger, folder) || journals.records().get(folder)?.enSitio) return false;
  journals.release(folder);
  journals.drop(folder);
  return true;
}

/**
 * Empties the trash of a purge, and opens its path again. A file that cannot be deleted keeps the record for another
 * try, but not the path closed.
 */
async function emptyAndRelease(purger: Purger, folder: string): Promise<void> {
  try {
    await deleteOwned(purger, folder);
  } finally {
    purger.journals.release(folder);
  }
  purger.journals.put(folder, purgeRecordOf({ completar: true, movida: true }));
}

/** Whether a purge has deleted its files for good. The record stays until its workspace and its chats are gone too. */
export const hasNoFilesLeft = ({ completar, movida, destinos }: PurgeRecord) =>
  completar === true && movida && destinos.length === 0;

/** Whether only trash entries are left of a purge, whose path was opened again. */
const isReleased = (purger: Purger, folder: string) =>
  !purger.journals.isClosed(folder) && confirmMoved(purger, folder);

export async function purgeCompletely(purger: Purger, folder: string): Promise<void> {
  const { journals } = purger;
  wsPapelera(purger);
  if (isReleased(purger, folder) && statusOf(purger.services.fs, folder)) {
    // This is a new folder. What will not go of the earlier one is left to the sweep.
    await attemptAsync(() => deleteOwned(purger, folder));
    journals.drop(folder);
  }
  journals.put(folder, purgeRecordOf({ ...journals.records().get(folder), completar: true }));
  try {
    await moveStage(purger, folder, null);
  } catch (failure) {
    attempt(() => reopenIfUntouched(purger, folder));
    throw failure;
  }
  await emptyAndRelease(purger, folder);
}

/** Goes on with a purge after a restart, unless it had not begun: the user may be at work in that folder again. */
export async function resumePurge(purger: Purger, folder: string): Promise<void> {
  wsPapelera(purger);
  if (reopenIfUntouched(purger, folder)) return;
  if (!isReleased(purger, folder)) await moveStage(purger, folder, null);
  await emptyAndRelease(purger, folder);
}
