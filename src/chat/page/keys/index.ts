export { snapStickyToBottom } from './ends.ts';
export { areChatsWithinReach, chatsHaveKeys, isCommand } from './front.ts';
export { startChatKeys } from './start.ts';
export { applyChatZoom, chatZoomTarget } from './zoom.ts';
