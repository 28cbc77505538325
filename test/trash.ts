// The board's service over a real board store, with chats that live in memory and do as the test says.
import { writeFileSync } from 'node:fs';
import { vi } from 'vitest';
import { createBoardService } from '../src/board/main/index.ts';
import { createAnswerer, type Reply } from '../src/board/main/thread/questions.ts';
import type { StoredBoardDocument } from '../src/board/records.ts';
import type { StoredChats } from '../src/conversations/main/ports.ts';
import type { ChatMessage, Conversation } from '../src/conversations/records.ts';
import { zuvPaths } from '../src/workspaces/main/index.ts';
import { testContext } from './context.ts';
import { useRoot } from './profile.ts';

type TestContext = ReturnType<typeof testContext>;

export interface BoardState {
  cards?: string[];
  tombstones?: Record<string, unknown>;
  purgadas?: Record<string, number>;
}

export function boardWith({ cards = [], ...rest }: BoardState): StoredBoardDocument {
  return { boards: [{ id: 'b1', cards: Object.fromEntries(cards.map((id) => [id, { id }])) }], ...rest };
}

/** Saves as a page would that has just read the board. */
export async function saveBoard({ call }: TestContext, state: BoardState): Promise<unknown> {
  const { gen } = (await call('kb:load-sync')) as { gen: number };
  return call('kb:save-sync', { baseGen: gen, value: JSON.stringify(boardWith(state)), intent: 'delete' });
}

/** Plays a sync client. */
export function replaceBoard({ root }: { root: string }, gen: number, state: BoardState): void {
  const text = JSON.stringify({ _zuvTgGen: gen, value: boardWith(state) });
  for (const name of ['kanban.json.bak', 'kanban.json']) writeFileSync(`${zuvPaths(root).data}/${name}`, text);
}

export function cardMessage(id: string): ChatMessage {
  return { role: 'user', content: 'Do this card', kbCard: id, kbCardSnap: { title: `Secret of ${id}`, content: '' } };
}

/** The cards whose snapshots from `cardMessage` stand in a text. */
export function cardsIn(text: string): string[] {
  return [...text.matchAll(/Secret of (\w+)/g)].map(([, id]) => id ?? '');
}

/**
 * Starts the board's service, in web mode unless told otherwise: a pass then waits for no device, so it ends within
 * `clock.advance`.
 */
export function startBoard(options: Parameters<typeof testContext>[0] = {}, cards: string[] = []) {
  const context = testContext({ modes: { ZUV_WEB_MODE: true }, ...options });
  useRoot(context);
  const list: Conversation[] = cards.map((id) => ({ id: `chat-${id}`, messages: [cardMessage(id)] }));
  let written = JSON.stringify(list);
  const chats = {
    loadWithoutPage: vi.fn(async () => {}),
    isLoaded: vi.fn(() => true),
    isReadOnly: vi.fn(() => false),
    editEach: vi.fn<StoredChats['editEach']>(async (edit) => list.reduce((sum, chat) => sum + edit(chat), 0)),
    writeConvFull: vi.fn(() => {
      if (!chats.convWriteFailed() && !chats.isReadOnly()) written = JSON.stringify(list);
    }),
    convFlushedRef: vi.fn(async () => {}),
    convWriteFailed: vi.fn(() => false),
  };
  let reply: Reply | undefined;
  const service = createBoardService(context, (options) => {
    const answer = createAnswerer(options);
    return (call, args) => (reply = answer(call, args));
  });
  service.register(chats);
  return {
    ...context,
    service,
    /** Calls as the page does, which stands still meanwhile. The service goes on with the answer afterwards. */
    callNow(channel: string, ...args: unknown[]): unknown {
      reply = undefined;
      void context.call(channel, ...args);
      return reply ? (reply as Reply).answer : { ok: false, pending: true };
    },
    chats,
    list,
    save: (state: BoardState) => saveBoard(context, state),
    cardsOnDisk: () => cardsIn(written),
  };
}
