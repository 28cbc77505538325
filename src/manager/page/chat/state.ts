import type { ChatPanel } from '../../../conversations/page/index.ts';

/** The manager's panel, filled at the start. Its column comes into the page when the view is first shown. */
export const zuvPanel = {} as ChatPanel;

/** The manager's messages, also those that are not drawn. The panel's own list stays empty. */
export const zuvHistory: ChatPanel['history'] = [];
