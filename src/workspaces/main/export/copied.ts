// A data root that was copied as any folder is. It has the id of the original, and its workspaces still lie there.
import { dirname } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import { randomHex } from '../../../base/ids.ts';
import { readForeignFile } from '../../../base/main/read.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import { identityOf } from '../first-run/entries.ts';
import { isOnMissingDrive } from '../first-run/places.ts';
import { workspaceFolders } from '../folders.ts';
import { copyDecisions, lastPlaceOf, letNothingGoOn, notePlace } from '../known/index.ts';
import { noteRootMoved, rebaseChatsFrom, rebaseLoops, rebaseStores } from '../moves.ts';
import { writeNote } from '../notes.ts';
import { wasPutBack } from '../put-back.ts';
import { dataRoot, type RootPorts, zuvPaths } from '../root.ts';
import { exportedStateFile, ID_CAP, knownRootPath, rememberRootId, rootIdFile } from '../root-id.ts';

/** Whether a folder is a data root of this id, and another one than that in use. */
async function isTwin({ services: { fs } }: MainContext, folder: string): Promise<boolean> {
  const id = await attemptAsync(() => readForeignFile(fs, rootIdFile(folder), ID_CAP));
  if (id?.toString('utf8').trim() !== dataRoot.rootId) return false;
  // Two roots may share their data by a link. Then they are one.
  const identityAt = (root: string) => attempt(() => identityOf(fs, zuvPaths(root).data));
  return identityAt(folder) !== identityAt(dataRoot.zuvRootPath ?? '');
}

/**
 * The root that this one was copied from, when it is still there: this installation has worked there, or the workspaces
 * lie in it.
 */
async function findOriginal(context: MainContext, root: string, lastPlace: string): Promise<string | undefined> {
  const outside = workspaceFolders(context, root).filter((folder) => !isAtOrBelow(folder, root));
  const asked = new Set(['', root]);
  for (const place of [lastPlace, ...outside]) {
    for (let folder = place; !asked.has(folder) && folder !== dirname(folder); folder = dirname(folder)) {
      asked.add(folder);
      if (await isTwin(context, folder)) return folder;
    }
  }
  return undefined;
}

/**
 * Where the paths that a copy has stored lead: to the root that it was copied from, or to where that was when the copy was
 * made, which is gone since.
 */
function storedPlaceOf(context: MainContext, root: string, original: string): string {
  const { fs } = context.services;
  const folders = workspaceFolders(context, root);
  // A workspace that is gone from elsewhere may have a namesake here.
  if (folders.some((folder) => isAtOrBelow(folder, original))) return original;
  for (const folder of folders.filter((folder) => !fs.existsSync(folder))) {
    for (let place = dirname(folder); place !== dirname(place); place = dirname(place)) {
      if (fs.existsSync(root + folder.slice(place.length))) return place;
    }
  }
  return original;
}

/**
 * Has nothing go on in this run, where nothing could note that the root is a copy or a backup. The next start tries again:
 * with the root's id, the page would go on with what has been finished elsewhere.
 */
function beginAsStranger(): void {
  dataRoot.rootId = '';
  dataRoot.isOwn = false;
}

/**
 * Makes a copied root one of its own. Its id is written last: until then, the next start does it again. `wasInUse`: page
 * storage may hold what an earlier version has left of this very root.
 */
async function separate(
  context: MainContext,
  ports: Pick<RootPorts, 'rebasa'>,
  original: string,
  wasInUse = false,
): Promise<void> {
  const root = dataRoot.zuvRootPath ?? '';
  const { services, profile } = context;
  const { fs } = services;
  const id = `zuv-${randomHex(12)}`;
  const from = storedPlaceOf(context, root, original);
  rebaseChatsFrom(context, from);
  if (wasInUse || !(await rebaseStores(context, ports, from, { isCopy: true }))) {
    // The page brings the paths along, as after a move.
    noteRootMoved(context, from);
    dataRoot.zuvRootMovedFrom ||= from;
  }
  // What an export once brought along went to the original. Taken up again, its old queues would run a second time.
  attempt(() => fs.unlinkSync(exportedStateFile(root)));
  const isNoted = attempt(() => {
    copyDecisions(context, { id: dataRoot.rootId, root: original }, { id, root });
    return true;
  });
  // Cut short between the two ids, the next start would take this root for a stranger's in the place of the known one.
  writeNote(fs, knownRootPath(profile), original);
  if (!isNoted || !writeNote(fs, rootIdFile(root), id)) return beginAsStranger();
  dataRoot.rootId = id;
  rememberRootId(context, root);
}

/** Has what is stored follow a root that has moved while another one was in use. */
function follow(context: MainContext, lastPlace: string): void {
  noteRootMoved(context, lastPlace);
  dataRoot.zuvRootMovedFrom = lastPlace;
  dataRoot.zuvRootMovedConv ||= lastPlace;
}

/**
 * Settles a backup that has taken the place of the data root. The page has the newer board and list of workspaces, but the
 * chats and loops may still name where the root was before an earlier move.
 */
function settleBackup(context: MainContext, root: string, lastPlace: string): void {
  const isNoted = attempt(() => {
    letNothingGoOn(context);
    return true;
  });
  if (!isNoted) beginAsStranger();
  const from = storedPlaceOf(context, root, lastPlace);
  if (from === root || from === dataRoot.zuvRootMovedConv) return;
  // The note for the chats comes last: until it is there, the next start does it again.
  if (!rebaseLoops(context, from, root)) noteRootMoved(context, from);
  rebaseChatsFrom(context, from);
}

/**
 * Finds out how the data root came to its place. A copy gets an id and paths of its own, with the user's word on the
 * original.
 */
export async function settlePlace(context: MainContext, ports: Pick<RootPorts, 'rebasa'>): Promise<void> {
  const { clock, fs } = context.services;
  const { zuvRootPath: root, rootId } = dataRoot;
  if (!root || !rootId) return;
  const isOlder = wasPutBack(context);
  const lastPlace = lastPlaceOf(context, rootId);
  // An ordinary start asks no other drive.
  if (lastPlace === root) return isOlder ? settleBackup(context, root, root) : undefined;

  // One that does not answer must not hold up the start. Then the root counts as moved, or the next start looks again.
  const original = await within(clock, waits.newcomerLook, findOriginal(context, root, lastPlace), null);
  const hasMoved = lastPlace && !dataRoot.zuvRootMovedFrom;
  if (original) await separate(context, ports, original, !lastPlace);
  // Nobody can tell a copy from the root itself while the drive is away. The original may come back.
  else if (hasMoved && isOnMissingDrive(fs, lastPlace)) await separate(context, ports, lastPlace);
  else {
    if (hasMoved) follow(context, lastPlace);
    if (isOlder) settleBackup(context, root, lastPlace || root);
  }
  // Until the page has followed a move, what is stored lies under the place before.
  if (original !== null && !dataRoot.zuvRootMovedFrom) attempt(() => notePlace(context));
}
