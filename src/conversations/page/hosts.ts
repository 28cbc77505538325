// What serves every kind of chat asks here, and nowhere else which kind it has.
import { agentHost } from './agent-host.ts';
import type { ChatHost, OwnChat } from './chat-host.ts';
import type { ChatPanel } from './panel.ts';

const ownChats = new Map<ChatPanel, OwnChat>();

/** For the start of the manager and of the loop agent. */
export const addChat = (chat: OwnChat) => void ownChats.set(chat.panel, chat);

export const hostOf = (panel: ChatPanel): ChatHost => ownChats.get(panel) ?? agentHost(panel);

/** Those that live beside the grid. */
export const liveChats = (): OwnChat[] => [...ownChats.values()].filter(({ isLive }) => isLive);
