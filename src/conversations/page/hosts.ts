// What serves every kind of chat asks here, and nowhere else which kind it has.

import type { ChatHost } from '../live/host.ts';
import type { ChatPanel } from './panel.ts';

/** A chat without a place in the grid, as its feature adds it. */
export interface OwnChat extends ChatHost {
  readonly panel: ChatPanel;
  /** `allLivePanels` lists it, so it is stopped and reset like an agent. The loop agent's is not. */
  readonly isLive: boolean;
}

const ownChats = new Map<ChatPanel, OwnChat>();

/** Makes the host of a chat in the grid. Given at the start, because half of the page stands behind it. */
let agentHost: (panel: ChatPanel) => ChatHost;

export function serveAgents(make: typeof agentHost): void {
  agentHost = make;
}

/** Adds the chat of the manager or of the loop agent, at their start. */
export const addChat = (chat: OwnChat) => void ownChats.set(chat.panel, chat);

export const hostOf = (panel: ChatPanel): ChatHost => ownChats.get(panel) ?? agentHost(panel);

/** The manager's and the loop agent's. */
export const ownPanels = (): ChatPanel[] => [...ownChats.keys()];

/** Those that live beside the grid. */
export const liveChats = (): OwnChat[] => [...ownChats.values()].filter(({ isLive }) => isLive);
