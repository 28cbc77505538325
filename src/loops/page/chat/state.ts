import type { ChatPanel } from '../../../conversations/page/index.ts';

/** Filled at the start. */
export const loopPanel = {} as ChatPanel;

/** The chat's live messages, also those that are not drawn. */
export const loopChatHistory: ChatPanel['history'] = [];
