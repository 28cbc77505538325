// Which folder is the data root of this run.
import { resolve } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { PRIVATE_FOLDER } from '../../base/main/write.ts';
import { isServerEngine, type MainContext } from '../../bridge/main/context.ts';
import { assignZuvRoot, getZuvRoot, makeDataFolders, zuvRootPointer } from './adopt.ts';
import { adoptDefaultRoot, chooseFirstRoot, defaultRoot, recoverLostRoot } from './choice.ts';
import { settlePlace } from './export/copied.ts';
import { settleExportCopy } from './export/opened.ts';
import { isOnMissingDrive } from './first-run/places.ts';
import { takeRootAsOwn } from './known/index.ts';
import { keepStoresOutOfCommits } from './links/commits.ts';
import { type LostRoot, lostRoot } from './lost.ts';
import { isDataRoot } from './marks.ts';
import { type MoveNote, noteRootMoved, readRootMoved, removeNote } from './moves.ts';
import { writeNote } from './notes.ts';
import { dataRoot, placeRoot, type RootPorts } from './root.ts';
import { idOf, isKnownFolder, localMarkerFile, rememberRootId } from './root-id.ts';
import { describeRoot, findRoots } from './search.ts';

/** Roots that the environment names, already checked by the run modes. */
export interface RootPreset {
  selfTestRoot?: string;
  localDevRoot?: string;
}

interface Resolved {
  root: string;
  /** Where the root was at the last start, when it has moved since. */
  oldRoot?: string;
}

const WEB_ROOT_MISSING = 'Web data root is missing; restore the configured directory before starting the worker.';
const WEB_ROOT_UNKNOWN = 'Web data root is missing; make one with "npm run web-owner".';

function adoptLocalDevRoot(context: MainContext, ports: RootPorts, folder: string): string {
  const { fs, clock } = context.services;
  assignZuvRoot(context, ports, folder);
  writeNote(fs, localMarkerFile(folder), String(clock.now()));
  attempt(() => fs.chmodSync(folder, PRIVATE_FOLDER));
  return folder;
}

async function promptZuvRoot(
  context: MainContext,
  ports: RootPorts,
  { localDevRoot }: RootPreset,
  lost: LostRoot | undefined,
): Promise<string> {
  if (context.modes.ZUV_LOCAL) {
    return localDevRoot ? adoptLocalDevRoot(context, ports, localDevRoot) : ports.chooseLocalRoot(lost?.found);
  }
  if (context.modes.ZUV_WEB_MODE) throw new Error(lost ? `${lost.path}: ${WEB_ROOT_MISSING}` : WEB_ROOT_UNKNOWN);
  // Nobody would see a question there.
  if (isServerEngine(context.modes)) {
    if (lost) throw new Error(`The data root is not there: ${lost.path}. The engine needs it back to start.`);
    return adoptDefaultRoot(context, ports);
  }
  return lost ? recoverLostRoot(context, ports, lost) : chooseFirstRoot(context, ports);
}

/**
 * Follows the root to its new place. What may as well be a backup is left to the user: it goes on from an older day, and
 * the newer work would be missing.
 */
function followMovedRoot(context: MainContext, lost: LostRoot): Resolved | undefined {
  const { path: oldRoot, lastId } = lost;
  const found = findRoots(context.services, oldRoot, lastId);
  const [root] = found;
  if (!root) return undefined;
  if (found.length > 1 || !isKnownFolder(context, root)) {
    // A copy may have the same chats. Of two equals, the first is offered.
    const likely = found.find((folder) => isKnownFolder(context, folder)) ?? root;
    lost.found = [...new Set([likely, ...found])].map((folder) => describeRoot(context.services.fs, folder));
    return undefined;
  }
  // The notes go first: once the pointer is rewritten, nothing else remembers the old root.
  noteRootMoved(context, oldRoot);
  writeNote(context.services.fs, zuvRootPointer(context), root);
  return { root, oldRoot };
}

/** The known root, in web mode by its real path: there, no link is followed on the way to what is written. */
function atRealPath(context: MainContext, known: string): Resolved {
  const { fs } = context.services;
  const root = context.modes.ZUV_WEB_MODE ? fs.realpathSync(known) : known;
  if (root === known) return { root };
  noteRootMoved(context, known);
  writeNote(fs, zuvRootPointer(context), root);
  return { root, oldRoot: known };
}

async function findRoot(context: MainContext, ports: RootPorts, preset: RootPreset): Promise<Resolved> {
  if (preset.selfTestRoot) return { root: resolve(preset.selfTestRoot) };
  const lost = lostRoot(context);
  const known = lost ? undefined : getZuvRoot(context);
  if (known) return atRealPath(context, known);
  // A backup is a copy of the folder, with its id. While something stands at the root's path, or its drive is not
  // plugged in, a folder with that id elsewhere is no sign that the root has moved.
  const mayHaveMoved = lost?.trouble === 'missing' && !isOnMissingDrive(context.services.fs, lost.path);
  const moved = mayHaveMoved ? followMovedRoot(context, lost) : undefined;
  return moved ?? { root: await promptZuvRoot(context, ports, preset, lost) };
}

/** Fills `dataRoot` from the pointer, else the moved root, else the user's choice. A server never asks. */
export async function resolveDataRoot(context: MainContext, ports: RootPorts, preset: RootPreset): Promise<string> {
  const { root, oldRoot } = await findRoot(context, ports, preset);
  // A server's first root is only pointed at until now.
  const isNew = !isDataRoot(context.services.fs, root);
  dataRoot.isOwn = preset.selfTestRoot !== undefined || getZuvRoot(context) === root;
  rememberRootId(context, root);

  function pendingOrigin(note: MoveNote): string {
    const origin = readRootMoved(context, note) || oldRoot || '';
    if (origin !== root) return origin;
    // The root is back where the stored paths point. Left there, the note would make a later change of root a move.
    removeNote(context, note);
    return '';
  }

  dataRoot.zuvRootMovedFrom = pendingOrigin('ui');
  dataRoot.zuvRootMovedConv = pendingOrigin('conv');
  placeRoot(root);
  dataRoot.rootId = idOf(context.services.fs, root);
  // Whoever runs the service has put that folder there, and nobody could answer there.
  if (isServerEngine(context.modes) && root === defaultRoot(context)) attempt(() => takeRootAsOwn(context));
  makeDataFolders(context, root);
  if (isNew) attempt(() => keepStoresOutOfCommits(context.services.fs, root));
  await settlePlace(context, ports);
  await settleExportCopy(context, ports);
  return root;
}
