// The host of each chat. What serves every kind of chat asks here, and nowhere else which kind it has.

import type { ChatHost } from '../../live/host.ts';
import type { ChatPanel } from './panel.ts';

/** A chat without a place in the grid, as its feature adds it. */
export interface OwnChat extends ChatHost {
  readonly panel: ChatPanel;
  /** Whether `allLivePanels` lists it, so that it is stopped and reset like an agent. The loop agent's is not. */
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

/** The panels of the manager and of the loop agent. */
export const ownPanels = (): ChatPanel[] => [...ownChats.keys()];

/** The chats among them that are stopped and reset like agents. */
export const liveChats = (): OwnChat[] => [...ownChats.values()].filter(({ isLive }) => isLive);
