import { attemptAsync } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import {
  chatState,
  convOf,
  dropLegacyAgentNames,
  isWorkspaceOpen,
  showView,
  storedQueueOf,
  workspaceState,
} from '../../../conversations/page/index.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import { activeAmong, chatsOf } from '../../list.ts';
import type { Workspace } from '../../records.ts';
import { renderWsChips } from '../menu/chips.ts';
import { newcomers } from '../newcomers.ts';
import { outside } from '../outside.ts';
import { cachedPanels } from './mount.ts';
import { buildWsInBackground, openUnseen, openWorkspace } from './open.ts';

async function wasInterrupted(convId: string): Promise<boolean> {
  if (outside.turns.hasLeftTurn(convId)) return true;
  const chat = convOf(convId);
  if (!chat || chat.userStopped || chat.waitingForUser) return false;
  // The application may have ended between an answer and the next message. Behind an error, that waits for the user.
  const isUnderWay = Boolean(chat.pendingContinue) || PLAN_LARGO.enMarcha(chat.planLargo);
  const goesOn = isUnderWay || (!chat.lastError && storedQueueOf(convId).length > 0);
  return goesOn || lastIsUnanswered(await outside.api.convGet(convId));
}

async function mustResume(chats: readonly string[]): Promise<boolean> {
  for (const convId of chats) if (await attemptAsync(() => wasInterrupted(convId))) return true;
  return false;
}

/** Whether the workspace has its panels: loading its chats has already restarted its agents. */
function isBuilt({ id }: Workspace): boolean {
  return id === workspaceState.activeWsId ? chatState.panels.length > 0 : cachedPanels(id).length > 0;
}

/**
 * Builds the workspaces whose agents must go on, one after another, out of sight. `startsInWorkspace`: the page has
 * begun with one in view.
 */
async function resumeWorkspaces(startsInWorkspace: boolean): Promise<void> {
  // All at once: what is let in meanwhile has a pass of its own.
  const workspaces = workspaceState.WORKSPACES.map((workspace) => ({
    workspace,
    chats: chatsOf(workspace.panels).filter(outside.turns.mayGoOn),
  }));
  for (const { workspace, chats } of workspaces) {
    if (isBuilt(workspace) || !(await mustResume(chats)) || isBuilt(workspace)) continue;
    // Whoever has gone to another view meanwhile comes back to the workspace that they left.
    if (startsInWorkspace || isWorkspaceOpen()) buildWsInBackground(workspace.id);
    else openUnseen(workspace.id);
    await pause(outside.clock, 0);
  }
  dropLegacyAgentNames();
}

/**
 * Shows the view that the user left, before anything is awaited: no other is ever painted. The workspaces with an
 * interrupted agent are then built: at once for what was begun here in a new data root, else once that is let in.
 */
export async function bootResumeAllWorkspaces(savedView: string | null, savedWs: string | null): Promise<void> {
  renderWsChips();
  if (savedView) showView(savedView);
  const startsInWorkspace = isWorkspaceOpen();
  const first = activeAmong(workspaceState.WORKSPACES, savedWs, workspaceState.activeWsId);
  if (first && startsInWorkspace) openWorkspace(first);

  newcomers.add({
    describe: () => [],
    refuse: async () => true,
    welcome: ({ root }) => root && void resumeWorkspaces(startsInWorkspace),
  });
  await resumeWorkspaces(startsInWorkspace);
}
