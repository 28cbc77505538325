import { liveChats, ownPanels } from './hosts.ts';
import { outside } from './outside.ts';
import type { ChatPanel } from './panel.ts';
import { chatState } from './state.ts';
import { workspaceState } from './workspaces.ts';

/**
 * The panels of all agents: those in view and those of the workspaces that were left, each once. One that was taken
 * away is none of them, though its turn may still be ending.
 */
export const agentPanels = (): ChatPanel[] => [
  ...new Set([...chatState.panels, ...[...workspaceState.wsCache.values()].flatMap(({ panels }) => panels)]),
];

/** The panels of all agents and of the manager. */
export const allLivePanels = (): ChatPanel[] => [
  ...new Set([...agentPanels(), ...liveChats().map(({ panel }) => panel)]),
];

/** The panels of all chats, also the loop agent's. */
export const allPanels = (): ChatPanel[] => [...new Set([...agentPanels(), ...ownPanels()])];

/** The chat that a panel shows, else the one that it is loading. */
export const chatIdOf = (panel: ChatPanel): string | null => panel.convId || panel._layoutConvId || null;

/** Whether the panel shows the chat, or is loading it in place of another. */
export const holdsChat = (panel: ChatPanel, convId: string) =>
  panel.convId === convId || panel._layoutConvId === convId;

/** Drops whatever load or reply is on its way to the panel: it arrives too late. */
export function dropPendingWork(panel: ChatPanel): void {
  panel._loadGen = (panel._loadGen ?? 0) + 1;
  panel._turnGen = (panel._turnGen ?? 0) + 1;
}

export function abortTurn({ busy, reqId }: ChatPanel, reason: string): void {
  if (busy && reqId) outside.api.abort(reqId, reason);
}
