// Which panel has a chat. It lives in one at most: every save replaces the stored messages, so a second panel would
// erase the first one's.
import { isModalOpen } from '../../../ui/page/index.ts';
import { esperaPropia } from '../../unanswered.ts';
import { focusPanel, setActivePanel, spotlightPanel } from '../grid/selection.ts';
import { allLivePanels, holdsChat } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { workspaceState } from '../panels/workspaces.ts';

/**
 * Whether something is still writing to a panel's history, be it a load, so that it can take no other. Whether its agent
 * works, `busy` tells.
 */
export const isAtWork = (panel: ChatPanel) =>
  Boolean(panel.busy || panel._finalizing || panel._hydrating || panel._queueCommitting);

/** Whether its chat has something to go on with, now or later. No other chat may then take the panel. */
export const hasWork = (panel: ChatPanel) => isAtWork(panel) || esperaPropia(panel) || outside.turns.hasWorkLeft(panel);

/** Whether an undo may put back the chat that was in the panel before. What rests in this one waits there for its user. */
export const canGiveBack = (panel: ChatPanel) =>
  !isAtWork(panel) && (!hasWork(panel) || outside.turns.isUserStopped(panel));

/** Whether a panel can take what the store has. */
export const isFree = (panel: ChatPanel) => !isAtWork(panel) && !panel._layoutConvId;

export const isInView = (panel: ChatPanel) => chatState.panels.includes(panel);

export function holderOf(convId: string, besides?: ChatPanel): ChatPanel | undefined {
  return allLivePanels().find((panel) => panel !== besides && holdsChat(panel, convId));
}

export function activate(panel: ChatPanel): void {
  if (isModalOpen()) setActivePanel(panel);
  else focusPanel(panel);
}

export function reveal(panel: ChatPanel): void {
  if (!isInView(panel)) {
    const home = workspaceState.WORKSPACES.find(({ id }) => workspaceState.wsCache.get(id)?.panels.includes(panel));
    if (!home) return;
    outside.workspaces.openWorkspace(home.id);
  }
  spotlightPanel(panel);
}
