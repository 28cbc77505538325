import { clearProgress, clearStatus } from '../../../chat/page/index.ts';
import { endAllWaits } from '../../live/fresh.ts';
import { unwatchModelPill } from '../model/pill.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { workspaceState } from '../panels/workspaces.ts';
import { isHalfPanel, setHalfConv } from './half-state.ts';
import { unwatchScrolling } from './scrolling.ts';
import { setActivePanel, toggleSelect } from './selection.ts';

/** Takes a panel out of its workspace. Laying out the others is left to the caller, who may have more to take out. */
export function takeOutPanel(panel: ChatPanel): void {
  const { panels, selectedPanels } = chatState;
  // The caller may have taken its chat from the panel already.
  if (isHalfPanel(panel) || panel.el.matches('#panels > .is-half')) setHalfConv(null);
  if (selectedPanels.has(panel)) toggleSelect(panel);
  panel.el.remove();
  if (panels.includes(panel)) panels.splice(panels.indexOf(panel), 1);
  for (const left of workspaceState.wsCache.values()) left.panels = left.panels.filter((other) => other !== panel);
  setActivePanel(chatState.activePanel);
}

/** Removes a panel for good, never for a mere change of workspace: nothing that waits may wake it again. */
export function discardPanel(panel: ChatPanel): void {
  takeOutPanel(panel);
  endAllWaits(panel);
  unwatchModelPill(panel);
  unwatchScrolling(panel);
  panel._disposed = true;
  clearStatus(panel);
  clearProgress(panel.reqId, panel);
}
