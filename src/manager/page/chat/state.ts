import type { ChatPanel } from '../../../conversations/page/index.ts';

/** Filled at the start. Its column comes into the page when the view is first shown. */
export const zuvPanel = {} as ChatPanel;

/** The live list, also of what is not drawn: the panel's own stays empty. */
export const zuvHistory: ChatPanel['history'] = [];
