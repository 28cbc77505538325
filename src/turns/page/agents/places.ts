// Where agents stand, and where a new one gets its panel.
import {
  areChatsInFront,
  type ChatPanel,
  chatIdOf,
  chatState,
  createPanel,
  discardPanel,
  focusPanel,
  makePanel,
  ownPanels,
  relayout,
  updatePlaceholder,
  viewInFront,
} from '../../../conversations/page/index.ts';
import { type AgentWish, workspaceCalled } from '../../../outcome/directives/index.ts';
import {
  buildWsInBackground,
  openWorkspace,
  panelWorkspace,
  persistWs,
  workspaceState,
} from '../../../workspaces/page/index.ts';
import type { Workspace } from '../../../workspaces/records.ts';
import { outside } from '../outside.ts';
import { createTold, type ToldAgent } from './told.ts';
import { isOccupied, quietly } from './user.ts';

/** How long new panels wait for each other, after a first one that has its place at once. */
const GATHERING_MS = 2000;

export const told = createTold(outside);

let isGathering = false;
let hasUnplaced = false;

/** The manager's chat stands in no workspace. */
export const hasPlace = (panel: ChatPanel) => !ownPanels().includes(panel);

const isInView = ({ id }: Workspace) => id === workspaceState.activeWsId;

/** Builds the panels of the workspace that the user left. After a start in the manager's view not even that has any. */
function buildActive(otherwise: Workspace | undefined): void {
  const id = workspaceState.activeWsId ?? otherwise?.id;
  if (id && chatState.panels.length === 0) quietly(() => openWorkspace(id, true));
}

/** The panels of a workspace. Nothing for one that was not opened since the start. */
function panelsOf(home: Workspace): ChatPanel[] | undefined {
  if (isInView(home)) return [...chatState.panels];
  return workspaceState.wsCache.get(home.id)?.panels.filter(({ _disposed }) => !_disposed);
}

/** The chats of a workspace's open agents in their order, null for an empty one. */
export function wsAgentIds({ id, panels }: Workspace): (string | null)[] {
  const isInView = id === workspaceState.activeWsId && chatState.panels.length > 0;
  const live = isInView ? chatState.panels : workspaceState.wsCache.get(id)?.panels.filter((one) => !one._disposed);
  return live?.length ? live.map(chatIdOf) : panels;
}

/** The panels of a workspace, made out of view when it has none yet. */
export function builtPanelsOf(home: Workspace): ChatPanel[] {
  buildActive(home);
  if (!panelsOf(home)) buildWsInBackground(home.id);
  return panelsOf(home) ?? [];
}

export function panelsInView(): ChatPanel[] {
  buildActive(workspaceState.WORKSPACES[0]);
  return [...chatState.panels];
}

/**
 * The agents of the workspace in which `panel` is, itself among them. Its turn is told of them now, and may name them
 * later: by their place in this list, or by their titles.
 */
export function agentsBeside(panel: ChatPanel): ToldAgent[] {
  const inView = panelsInView();
  const home = inView.includes(panel) ? null : panelWorkspace(panel);
  return told.note(panel, (home && panelsOf(home)) ?? inView);
}

/**
 * Adds a panel at the end of a workspace that is out of view. Nothing in view moves, so not even a half-written accent
 * is lost.
 */
function addOutOfView({ id }: Workspace): ChatPanel {
  const { wsCache } = workspaceState;
  // One that was not opened since the start gets the panels of its own chats first.
  if (!wsCache.has(id)) buildWsInBackground(id);
  const home = wsCache.get(id);
  if (!home) throw new Error('The workspace could not be built');
  const panel = makePanel();
  home.panels.push(panel);
  persistWs();
  return panel;
}

/** Lays the grid out for the panels that come meanwhile. Ends once none has come since the last look. */
function placeLater(): void {
  outside.clock.after(GATHERING_MS, () => {
    isGathering = hasUnplaced;
    if (!isGathering) return;
    hasUnplaced = false;
    placeLater();
    relayout();
  });
}

/**
 * Adds a panel to the workspace in view. Those of many cards come within moments, and to lay the grid out for each
 * would take longer than all else.
 */
function addInView(): ChatPanel {
  if (isGathering) {
    hasUnplaced = true;
    const panel = makePanel();
    chatState.panels.push(panel);
    persistWs();
    return panel;
  }
  isGathering = true;
  placeLater();
  return quietly(createPanel);
}

/** Adds a panel at the end of the workspace. Whoever works elsewhere goes on there. */
export function addPanelQuietly(home: Workspace): ChatPanel {
  buildActive(home);
  return isInView(home) ? addInView() : addOutOfView(home);
}

const isInFront = (caller: ChatPanel) =>
  viewInFront()?.chat?.() === caller || (areChatsInFront() && chatState.panels.includes(caller));

/**
 * Takes the view along to the agent that this one orders, where the user has this one in front and does nothing else.
 * Never for a turn that the application has begun.
 */
function isLedTo(home: Workspace, caller: ChatPanel): boolean {
  if (caller._autoTurnRun || isOccupied() || !isInFront(caller)) return false;
  if (!isInView(home) || !areChatsInFront()) openWorkspace(home.id);
  return true;
}

export function agentsOf(caller: ChatPanel, wished: string) {
  const found = workspaceCalled(workspaceState.WORKSPACES, wished);
  if ('refusal' in found) return found;
  const { workspace } = found;
  isLedTo(workspace, caller);
  return { workspace: workspace.name, panels: builtPanelsOf(workspace) };
}

function homeOfNew(caller: ChatPanel, wished?: string) {
  if (wished) return workspaceCalled(workspaceState.WORKSPACES, wished);
  const workspace = panelWorkspace(caller) ?? workspaceState.WORKSPACES[0];
  if (!workspace) throw new Error('There is no workspace');
  return { workspace };
}

export function openAgent(caller: ChatPanel, { title, workspace: wished }: AgentWish) {
  const found = homeOfNew(caller, wished);
  if ('refusal' in found) return found;
  const { workspace } = found;
  const panel = isLedTo(workspace, caller) ? createPanel() : addPanelQuietly(workspace);
  panel._pendingTitle = title ?? null;
  updatePlaceholder(panel);
  return { panel, workspace: workspace.name };
}

export function dropAgent(panel: ChatPanel): void {
  discardPanel(panel);
  relayout();
  persistWs();
  if (areChatsInFront() && document.activeElement === document.body) focusPanel(chatState.activePanel);
}
