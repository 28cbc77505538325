export type { ChatEdit, ChatThreads, PurgeFilter, StoredChats } from './ports.ts';
export { type ConversationStore, createConversationStore, type StorePorts } from './store.ts';
