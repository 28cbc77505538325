import { attempt } from '../../../base/answer.ts';
import {
  activeWs,
  applyHalfView,
  buildHistory,
  CHATS,
  chatState,
  clearSelection,
  dropLegacyAgentNames,
  focusPanel,
  loadHalfState,
  relayout,
  scrollAllToBottom,
  setActivePanel,
  showView,
  toggleSelect,
  workspaceState,
} from '../../../conversations/page/index.ts';
import { listed } from '../../list.ts';
import type { Workspace } from '../../records.ts';
import { checkWsFolder } from '../folder/check.ts';
import { renderWsChips } from '../menu/chips.ts';
import { cacheCurrentWs, mountPanels } from './mount.ts';
import { persistWs } from './save.ts';

/** Shows the panels of a workspace. Those in view are put away as they are: saving them first is up to the caller. */
export function switchTo(workspace: Workspace): void {
  clearSelection();
  cacheCurrentWs();
  workspaceState.activeWsId = workspace.id;
  loadHalfState();
  try {
    mountPanels(workspace);
  } finally {
    // Also after a build that failed: the panels that were left must not stay on screen.
    // A half view outlasts a visit on which its chat could not be mounted.
    if (workspace._hydrated) applyHalfView();
    else relayout();
    setActivePanel(chatState.panels[0]);
  }
  scrollAllToBottom();
  dropLegacyAgentNames();
  persistWs();
  renderWsChips();
}

/** Brings a workspace into view. With `bg`, whatever view is on screen stays there, and nothing takes the focus. */
export function openWorkspace(id: string, bg = false): void {
  const workspace = listed(workspaceState.WORKSPACES, id);
  if (!workspace) return;
  if (!bg) showView(CHATS);
  if (chatState.panels.length > 0) {
    if (id === workspaceState.activeWsId) {
      dropLegacyAgentNames();
      renderWsChips();
      if (!bg) void checkWsFolder();
      return;
    }
    persistWs();
  }
  switchTo(workspace);
  if (bg) return;
  // A list that stays open would offer to delete other chats than those that it shows.
  buildHistory();
  focusPanel(chatState.activePanel);
  void checkWsFolder();
}

/** Remembers what the user is doing in the panels in view; the answer puts it back. */
export function rememberUsersPlace(): () => void {
  const { activePanel } = chatState;
  const selected = [...chatState.selectedPanels];
  const focused = document.activeElement;
  const field = focused instanceof HTMLTextAreaElement || focused instanceof HTMLInputElement ? focused : null;
  const { selectionStart = null, selectionEnd = null, selectionDirection, scrollTop = 0 } = field ?? {};
  return () => {
    setActivePanel(activePanel);
    for (const panel of selected) if (chatState.panels.includes(panel)) toggleSelect(panel);
    if (!(focused instanceof HTMLElement) || focused === document.activeElement) return;
    focused.focus({ preventScroll: true });
    if (!field || selectionStart === null) return;
    field.setSelectionRange(selectionStart, selectionEnd, selectionDirection ?? undefined);
    field.scrollTop = scrollTop;
  };
}

/**
 * Remembers the text that is selected in a chat; the answer selects it again. A panel that leaves the page, however
 * briefly, takes its selection along.
 */
function rememberSelectedText(): () => void {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return () => {};
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  return () => {
    if (!anchorNode?.isConnected || !focusNode?.isConnected) return;
    selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  };
}

/** Opens a workspace out of sight. False when that threw. The loads that it starts take no focus when they land. */
export function openUnseen(id: string): boolean {
  const before = chatState._bgSwitching;
  chatState._bgSwitching = true;
  const opened = attempt(() => {
    openWorkspace(id, true);
    return true;
  });
  chatState._bgSwitching = before;
  return opened === true;
}

/**
 * Builds the panels of a workspace out of view: there and back in one task, so that nothing is painted in between. They
 * stay alive in the cache.
 */
export function buildWsInBackground(wsId: string | null | undefined): boolean {
  const previous = activeWs();
  if (!wsId || !previous || wsId === previous.id || !listed(workspaceState.WORKSPACES, wsId)) return false;
  const putBack = rememberUsersPlace();
  const selectAgain = rememberSelectedText();
  const built = openUnseen(wsId);
  const returned = openUnseen(previous.id);
  if (workspaceState.activeWsId !== previous.id) return false;
  putBack();
  selectAgain();
  return built && returned;
}
