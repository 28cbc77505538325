import type { ChatPanel } from '../../../conversations/page/index.ts';

/** Filled at the start. */
export const loopPanel = {} as ChatPanel;

/** The live list, also of what is not drawn. */
export const loopChatHistory: ChatPanel['history'] = [];
