// Follows a list that the writer took from the disk, before anything else can save the panels in view.
import { CLOSED_AGENT } from '../../../chat/endings.ts';
import {
  activeWs,
  buildHistory,
  type ChatPanel,
  chatState,
  focusPanel,
  retirePanel,
  savePanelQueues,
  workspaceState,
} from '../../../conversations/page/index.ts';
import { defaultWorkspace, listed } from '../../list.ts';
import type { Workspace } from '../../records.ts';
import { checkWsFolder } from '../folder/check.ts';
import { renderWsChips } from '../menu/chips.ts';
import { newcomers } from '../newcomers.ts';
import { outside } from '../outside.ts';
import { makeOwnFolder } from '../own-folder.ts';
import { cachedPanels } from './mount.ts';
import { rememberUsersPlace, switchTo } from './open.ts';

/**
 * Ends the agents of a workspace that is gone, where nobody could see or stop them. Their chats stay in the history.
 */
export function endAgents(panels: ChatPanel[]): void {
  if (panels.some(({ queue }) => queue.length > 0)) savePanelQueues();
  for (const panel of panels) retirePanel(panel, CLOSED_AGENT, { keepsLimit: true });
}

function dropLostFromCache(): void {
  const { WORKSPACES, wsCache } = workspaceState;
  for (const id of wsCache.keys()) {
    if (listed(WORKSPACES, id)) continue;
    endAgents(cachedPanels(id));
    wsCache.delete(id);
  }
}

function showInstead(target: Workspace): void {
  const changes = target.id !== workspaceState.activeWsId;
  const putBack = rememberUsersPlace();
  if (!activeWs()) endAgents([...chatState.panels]);
  switchTo(target);
  putBack();
  buildHistory();
  if (changes && document.activeElement === document.body) focusPanel(chatState.activePanel);
  void checkWsFolder();
}

export function followReplacedList(activeBefore: string | null): void {
  if (activeBefore === null) return;
  const target = activeWs() ?? defaultWorkspace(outside.clock, [], makeOwnFolder());
  if (workspaceState.WORKSPACES.length === 0) workspaceState.WORKSPACES.push(target);
  // A record that came from the disk has no `_hydrated`, and may list chats that have no panel yet.
  const viewIsStale = chatState.panels.length > 0 && (target.id !== activeBefore || target._hydrated === undefined);

  // The panels in view are put away under the workspace that they belong to.
  workspaceState.activeWsId = activeBefore;
  dropLostFromCache();
  if (viewIsStale) showInstead(target);
  else workspaceState.activeWsId = target.id;
  renderWsChips();
  newcomers.meet();
}
