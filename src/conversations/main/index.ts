/*
 * Hooks up the chat store held by the context and then the import with its ports, and passes the
 * store's factory and types on to other modules.
 */
import type { MainContext } from '../../bridge/main/context.ts';
import { type ImportPorts, registerImport } from './import/index.ts';
import type { ConversationStore } from './store.ts';

export type { ChatEdit, ChatThreads, PurgeFilter, StoredChats } from './ports.ts';
export { type ConversationStore, createConversationStore, type StorePorts } from './store.ts';

export function register(context: MainContext & { stores: { chats: ConversationStore } }, ports: ImportPorts): void {
  context.stores.chats.register();
  registerImport(context, ports);
}
