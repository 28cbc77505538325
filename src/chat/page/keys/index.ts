// What keys do in the chat view: zoom, clipboard, jumps, and the way from control to control.
export { startChatKeys } from './start.ts';
