import { expect, test } from 'vitest';
import { memoryChat } from '../../../test/chat-host.ts';
import type { ChatHost } from '../../conversations/page/index.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { TurnAnswer, TurnRequest } from '../records.ts';
import { outside } from './outside.ts';
import { runTurn } from './plain-road.ts';

/** A chat without a window whose turn waits for `answer`. `own` is what another kind of chat does its own way. */
async function askedChat(own: Partial<ChatHost> = {}) {
  const chat = memoryChat([{ role: 'user', content: 'Pinta' }]);
  chat.panel.model = 'gpt-5.4';
  let settle = (_: TurnAnswer) => {};
  const requests: TurnRequest[] = [];
  const requestTurn = (request: TurnRequest) => {
    requests.push(request);
    return new Promise<TurnAnswer>((resolve) => (settle = resolve));
  };
  Object.assign(outside, { api: { requestTurn, setBusy() {}, replyStored() {} }, clock: { now: () => 7 } });
  const turn = runTurn({ ...chat.host, ...own });
  await new Promise(setImmediate);
  return {
    ...chat,
    requests,
    answer(text: string) {
      settle({ ok: true, text, tokens: 0, trabajadoMs: 0, actions: [], abortReason: null });
      return turn;
    },
  };
}

test('a turn works over its host alone, without a window', async () => {
  const { panel, seen, disk, answer } = await askedChat();
  expect([panel.busy, seen.splice(0).map(([call]) => call)]).toEqual([true, ['setBusy', 'showStatus']]);
  await answer('Hecho');
  expect(seen.map(([call]) => call)).toEqual(['clearProgress', 'clearStatus', 'draw', 'setBusy']);
  expect([panel.busy, disk.chats.get('c1')?.messages?.at(-1)?.content]).toEqual([false, 'Hecho']);
});

test('a reply for a chat that the panel has left is written nowhere', async () => {
  const { panel, seen, disk, answer } = await askedChat();
  const history = [{ role: 'user' as const, content: 'Otro chat' }];
  Object.assign(panel, { convId: 'c2', history, _turnGen: 2 });
  await answer('Tardía');
  expect([history.length, disk.chats.size, seen.at(-1)?.[0]]).toEqual([1, 0, 'clearProgress']);
});

test('a chat of another kind keeps its own history, name and store', async () => {
  const history: ChatMessage[] = [{ role: 'user', content: 'Reparte' }];
  const saved: number[] = [];
  const { panel, disk, requests, answer } = await askedChat({
    history: () => history,
    keys: () => ({ turn: '__zuv_manager__', doneLine: 'zuv', queue: '__zuv__' }),
    save: () => saved.push(history.length) > 0,
  });
  expect(requests).toMatchObject([{ convId: '__zuv_manager__', messages: history }]);
  await answer('Repartido');
  expect([saved, history.at(-1)?.content]).toEqual([[2], 'Repartido']);
  expect([panel.history.length, disk.chats.size]).toEqual([1, 0]);
});
