// Where agents stand, and where a new one gets its panel.
import {
  areChatsInFront,
  type ChatPanel,
  chatState,
  createPanel,
  discardPanel,
  focusPanel,
  ownPanels,
  relayout,
  updatePlaceholder,
} from '../../../conversations/page/index.ts';
import type { AgentWish } from '../../../outcome/orders/index.ts';
import {
  buildWsInBackground,
  openWorkspace,
  panelWorkspace,
  persistWs,
  workspaceState,
} from '../../../workspaces/page/index.ts';
import type { Workspace } from '../../../workspaces/records.ts';
import { isOccupied, quietly } from './user.ts';

/** The panels of the workspace in which `panel` is, itself among them. An agent's number is its place in this list. */
export function panelsBeside(panel: ChatPanel): ChatPanel[] {
  const home = chatState.panels.includes(panel) ? null : panelWorkspace(panel);
  const isInView = !home || home.id === workspaceState.activeWsId;
  const cached = isInView ? undefined : workspaceState.wsCache.get(home.id)?.panels;
  return cached?.filter(({ _disposed }) => !_disposed) ?? [...chatState.panels];
}

/** Behind those of a workspace that is out of view. Nothing in view moves, so not even a half-written accent is lost. */
function addOutOfView({ id }: Workspace): ChatPanel {
  const { wsCache } = workspaceState;
  // One that was not opened since the start gets the panels of its own chats first.
  if (!wsCache.has(id)) buildWsInBackground(id);
  const home = wsCache.get(id);
  if (!home) throw new Error('The workspace could not be built');
  workspaceState.wsRebuilding = true;
  try {
    createPanel();
  } finally {
    workspaceState.wsRebuilding = false;
  }
  const panel = chatState.panels.pop() as ChatPanel;
  panel.el.remove();
  home.panels.push(panel);
  persistWs();
  return panel;
}

/** The user has this agent in front and does nothing else, so the view may go to the one that it opens. */
const mayLead = (caller: ChatPanel) =>
  !isOccupied() && (ownPanels().includes(caller) || (areChatsInFront() && chatState.panels.includes(caller)));

function addPanelTo(home: Workspace, caller: ChatPanel): ChatPanel {
  if (mayLead(caller)) {
    if (home.id !== workspaceState.activeWsId || !areChatsInFront()) openWorkspace(home.id);
    return createPanel();
  }
  return home.id === workspaceState.activeWsId ? quietly(createPanel) : addOutOfView(home);
}

export function openAgent(caller: ChatPanel, { title, workspace }: AgentWish) {
  const name = workspace?.trim().toLowerCase();
  const wished = workspaceState.WORKSPACES.find((one) => one.name.toLowerCase() === name);
  const home = wished ?? panelWorkspace(caller);
  if (!home) throw new Error('There is no workspace');
  const panel = addPanelTo(home, caller);
  panel._pendingTitle = title ?? null;
  updatePlaceholder(panel);
  return { panel, workspace: home.name, isAsWished: !name || home === wished };
}

export function dropAgent(panel: ChatPanel): void {
  discardPanel(panel);
  relayout();
  persistWs();
  if (areChatsInFront() && document.activeElement === document.body) focusPanel(chatState.activePanel);
}
