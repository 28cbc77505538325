// The list of workspaces as page storage holds it: which chats the panels of each show, and how large they are.
import { attempt } from '../../../base/answer.ts';
import { recordOf } from '../../../base/json.ts';
import { writeStored } from '../../../base/storage.ts';
import { shapeKey } from '../../../conversations/grid/weights.ts';
import {
  activeWs,
  chatIdOf,
  chatState,
  convOf,
  gridState,
  halfPanel,
  startState,
  workspaceState,
} from '../../../conversations/page/index.ts';
import { readFirstList } from '../../first-list.ts';
import { workspacesText } from '../../list.ts';
import { placesInView, placesOutOfView } from '../../places.ts';
import type { GridSizes, Workspace } from '../../records.ts';
import { newcomers } from '../newcomers.ts';
import { outside } from '../outside.ts';
import { makeOwnFolder } from '../own-folder.ts';
import { kbUiEnviaADisco } from './disk.ts';

export function loadWorkspaces(): void {
  // What the page began with is older than a list that is already live.
  if (workspaceState.WORKSPACES.length > 0) return;
  const { recovered, ...first } = readFirstList(outside, startState, makeOwnFolder);
  Object.assign(workspaceState, first);
  if (recovered) guardaMetadatosWs();
}

/** Whether the index has all chats. Only such a one proves that a chat which it lacks is gone. */
export function indexIsComplete(): boolean {
  return chatState._convsLoaded && !chatState._convStorePartial && chatState.conversations.length > 0;
}

function mayExist(convId: string): boolean {
  return !chatState.deletedConvs.has(convId) && (!indexIsComplete() || convOf(convId) !== undefined);
}

function saveSizes(workspace: Workspace): void {
  const { rowCounts: counts, rowFr, colFrByRow } = structuredClone(gridState);
  const sizes: GridSizes = { counts, rowFr, colFrByRow };
  workspace.grid = sizes;
  workspace.grids = { ...(recordOf(workspace.grids) as Workspace['grids']), [shapeKey(counts)]: sizes };
}

function followPanelsInView(workspace: Workspace, allowBlank: boolean): void {
  const { panels } = chatState;
  // Not built yet: that no panel is shown says nothing about its chats.
  if (panels.length === 0 && workspace._hydrated === undefined) return;
  workspace.panels = placesInView(workspace, panels.map(chatIdOf), mayExist, allowBlank);
  if (panels.length > 0 && !halfPanel()) saveSizes(workspace);
}

/**
 * Brings the record of a workspace that was left up to date. Its panels go on: a chat gets its id, a load lands, an
 * agent is closed.
 */
function followPanelsOutOfView(workspace: Workspace): void {
  const entry = workspaceState.wsCache.get(workspace.id);
  if (!entry) return;
  const held = entry.chats ?? [];
  entry.chats = entry.panels.map(chatIdOf);
  if (JSON.stringify(entry.chats) === JSON.stringify(held)) return;
  workspace.panels = placesOutOfView(workspace, entry.chats, mayExist, held);
}

/**
 * Saves what the panels of all workspaces show. `allowBlank`: the user closed, deleted or moved a chat, so the list of
 * the workspace in view may get shorter.
 */
export function persistWs({ allowBlank = false } = {}): void {
  const { WORKSPACES, activeWsId, wsRebuilding } = workspaceState;
  if (wsRebuilding || WORKSPACES.length === 0) return;
  const active = activeWs();
  for (const workspace of WORKSPACES) {
    if (workspace === active) followPanelsInView(workspace, allowBlank);
    else followPanelsOutOfView(workspace);
  }
  writeStored(outside.storage, 'activeWorkspace', activeWsId);
  guardaMetadatosWs();
}

/** Saves the records as they are. It looks at no panel, so it is safe while a workspace is being built. */
export function guardaMetadatosWs(): void {
  writeStored(outside.storage, 'workspaces', workspacesText(workspaceState.WORKSPACES));
  attempt(() => kbUiEnviaADisco());
  attempt(() => outside.managerView.scheduleRenderZuvBoard());
  newcomers.meet();
}
