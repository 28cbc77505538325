/*
 * Purges through the board with the chat store attached, and answers whether `gone` was among the
 * purged ids.
 */
import { createBoardService } from '../../src/board/main/index.ts';
import { createConversationStore } from '../../src/conversations/main/index.ts';
import type { testContext } from '../context.ts';
import type { CrashAct } from '../crash.ts';

/** The board and the conversation store, joined as the application joins them. */
export function startStores(context: ReturnType<typeof testContext>) {
  // The board is created first because the chat store needs its `purgeFilter`, and registered last
  // because it needs the chat store in turn.
  const board = createBoardService(context);
  const threads = { take: () => undefined, put() {} };
  const chats = createConversationStore(context, { purgeFilter: board.purgeFilter, threads });
  chats.register();
  board.register(chats);
  return chats;
}

export const purgeTrash: CrashAct = async (context, arm) => {
  await startStores(context).loadWithoutPage();
  arm();
  const { ids } = (await context.invoke('kb:purge')) as { ids: string[] };
  return ids.includes('gone');
};
