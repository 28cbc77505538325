import type { Workspace } from '../../../workspaces/records.ts';
import { convOf } from './chat-index.ts';
import type { ChatPanel } from './panel.ts';
import { activeWs, workspaceState } from './workspaces.ts';

/** The workspace of a panel. That in view is only the last resort: an agent may work while another one is shown. */
export function panelWorkspace(panel: ChatPanel): Workspace | null {
  const { WORKSPACES, wsCache } = workspaceState;
  const { convId } = panel;
  const folder = convOf(convId)?.folder;
  return (
    WORKSPACES.find(({ panels }) => convId && panels?.includes(convId)) ??
    WORKSPACES.find(({ id }) => wsCache.get(id)?.panels.includes(panel)) ??
    WORKSPACES.find((workspace) => folder && workspace.folder === folder) ??
    activeWs()
  );
}

export const panelFolder = (panel: ChatPanel): string | undefined => panelWorkspace(panel)?.folder;
