export { snapStickyToBottom } from './ends.ts';
export { startChatKeys } from './start.ts';
export { applyChatZoom, chatZoomTarget } from './zoom.ts';
