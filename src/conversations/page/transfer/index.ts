// Import of other programs' chats, and the export of all data.
export { startTransfer } from './start.ts';
