import { attemptAsync } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import { chatState, convOf, dropLegacyAgentNames } from '../../../conversations/page/index.ts';
import { lastIsUnanswered } from '../../../turns/unanswered.ts';
import { activeAmong, chatsOf } from '../../list.ts';
import type { Workspace } from '../../records.ts';
import { renderWsChips } from '../menu/index.ts';
import { outside } from '../outside.ts';
import { workspaceState } from '../state.ts';
import { cachedPanels } from './mount.ts';
import { buildWsInBackground, openUnseen, openWorkspace } from './open.ts';

async function wasInterrupted(convId: string): Promise<boolean> {
  const chat = convOf(convId);
  if (!chat || chat.userStopped || chat.waitingForUser) return false;
  return Boolean(chat.pendingContinue) || lastIsUnanswered(await outside.api.convGet(convId));
}

async function mustResume({ panels }: Workspace): Promise<boolean> {
  for (const convId of chatsOf(panels)) if (await attemptAsync(() => wasInterrupted(convId))) return true;
  return false;
}

/** Loading its chats has already restarted the agents of such a workspace. */
function isBuilt({ id }: Workspace): boolean {
  return id === workspaceState.activeWsId ? chatState.panels.length > 0 : cachedPanels(id).length > 0;
}

/**
 * The view that the user left comes first, before anything is awaited: no other is ever painted. The workspaces with
 * an interrupted agent are then built out of sight.
 */
export async function bootResumeAllWorkspaces(savedView: string | null, savedWs: string | null): Promise<void> {
  const { managerView, clock } = outside;
  const inManagerView = () => savedView === 'zuv' && managerView.isShown();
  renderWsChips();
  if (savedView === 'zuv') managerView.show();
  const first = activeAmong(workspaceState.WORKSPACES, savedWs, workspaceState.activeWsId);
  if (first && !inManagerView()) openWorkspace(first);

  for (const workspace of [...workspaceState.WORKSPACES]) {
    if (isBuilt(workspace) || !(await mustResume(workspace)) || isBuilt(workspace)) continue;
    if (inManagerView()) openUnseen(workspace.id);
    else buildWsInBackground(workspace.id);
    await pause(clock, 0);
  }
  dropLegacyAgentNames();
}
