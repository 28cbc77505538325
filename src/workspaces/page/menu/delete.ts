import { writeStored } from '../../../base/storage.ts';
import { CLOSED_AGENT } from '../../../chat/endings.ts';
import { halfKeyOf } from '../../../conversations/grid/half.ts';
import {
  buildHistory,
  type ChatPanel,
  chatState,
  convOf,
  dropPanel,
  startState,
  type Withdrawal,
  workspaceState,
} from '../../../conversations/page/index.ts';
import { defaultWorkspace, listed } from '../../list.ts';
import type { WorkspaceTombstones } from '../../records.ts';
import { gatherTombstones } from '../../tombstones.ts';
import { cachedPanels } from '../layout/mount.ts';
import { openWorkspace } from '../layout/open.ts';
import { endAgents } from '../layout/replaced.ts';
import { persistWs } from '../layout/save.ts';
import { outside } from '../outside.ts';
import { makeOwnFolder } from '../own-folder.ts';
import { renderWsChips } from './chips.ts';
import { deleteChatsOf, purgeFolder, sweepChatsOf } from './purge.ts';

/** Tells when each workspace was deleted, so that no merge with an older layout brings one back. */
const wsBorradosMapa = (extra: WorkspaceTombstones) => gatherTombstones(outside, startState, extra);

/**
 * Ends the workspace's agents while it is still listed: a chat that is saved now must get its folder, not that of the
 * next one. Those of the folder that was `purged` are not saved any more.
 */
function endPanelsOf(id: string, purged: string | undefined): void {
  const panels = id === workspaceState.activeWsId ? [...chatState.panels] : cachedPanels(id);
  const isPurged = ({ convId }: ChatPanel) => purged !== undefined && (convOf(convId)?.folder ?? purged) === purged;
  for (const panel of panels.filter(isPurged)) dropPanel(panel, CLOSED_AGENT);
  endAgents(panels.filter((panel) => !isPurged(panel)));
  workspaceState.wsCache.delete(id);
}

/** Notes the deletion, so that no merge with an older layout brings the workspace back. */
function bury(id: string): void {
  const { storage, clock } = outside;
  startState._wsBorradosSesion.add(id);
  writeStored(storage, halfKeyOf(id), null);
  writeStored(storage, 'wsBorrados', JSON.stringify(wsBorradosMapa({ [id]: clock.now() })));
}

function unlist(id: string): void {
  const { WORKSPACES, activeWsId } = workspaceState;
  const place = WORKSPACES.findIndex((workspace) => workspace.id === id);
  WORKSPACES.splice(place, 1);
  bury(id);
  const next = WORKSPACES[place] ?? WORKSPACES.at(-1) ?? defaultWorkspace(outside.clock, [], makeOwnFolder());
  if (WORKSPACES.length === 0) WORKSPACES.push(next);
  if (id === activeWsId) openWorkspace(next.id);
  else {
    persistWs();
    renderWsChips();
    // Its chats may belong to no workspace now, and so to this history too.
    buildHistory();
  }
  outside.managerView.scheduleRenderZuvBoard();
}

/**
 * Deletes a workspace. With `purge` its folder and that folder's chats go too. False when it was refused, failed or is
 * gone already.
 */
export async function deleteWorkspace(id: string, purge: boolean, withdrawal?: Withdrawal): Promise<false | undefined> {
  const workspace = listed(workspaceState.WORKSPACES, id);
  if (!workspace) return false;
  const folder = purge ? workspace.folder : undefined;
  const isReady = folder ? purgeFolder(workspace, folder, withdrawal) : !withdrawal || withdrawal.carryOut();
  if (!(await isReady)) return false;

  endPanelsOf(id, folder);
  if (folder) deleteChatsOf(folder);
  const isListed = listed(workspaceState.WORKSPACES, id) !== undefined;
  if (isListed) unlist(id);
  // Last: with it the deletion counts as finished, and until then the next start would finish it.
  if (folder) sweepChatsOf(folder);
  return isListed ? undefined : false;
}
