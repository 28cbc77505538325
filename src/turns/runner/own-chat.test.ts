// A chat that no conversation stores, like the manager's, comes onto the common road by its host alone.
import { expect, test } from 'vitest';
import { memoryChat } from '../../../test/chat-host.ts';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card } from '../../../test/tasks.ts';
import { HOUR } from '../../base/durations.ts';
import { parseJson } from '../../base/json.ts';
import { readStored, writeStored } from '../../base/storage.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { withoutSystemNotes } from '../../conversations/record/sent.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const CHAT = '__zuv_manager__';

/** Its messages and its stop live in page storage, and its panel names no conversation. */
function openOwnChat() {
  const cards = [card('own', { agentConvId: '' }), card('other', { agentConvId: 'c1' })];
  const opened = openRunner({ board: memoryBoard(cards) });
  const { clock, storage, chats } = opened;
  const chat = memoryChat([], null, clock, storage);
  const { panel } = chat;
  const history: ChatMessage[] = [];
  const stored = () => parseJson(readStored(storage, 'zuvHistory')) as ChatMessage[];
  const save = () => writeStored(storage, 'zuvHistory', JSON.stringify(withoutSystemNotes(history)));
  const host: ChatHost = {
    ...chat.host,
    keys: () => ({ turn: CHAT, doneLine: 'zuv', repairs: 'zuv', queue: '__zuv__' }),
    history: () => history,
    mode: 'manager',
    isAgentOf: ({ agentConvId }) => !agentConvId,
    save,
    saveProven({ tasks, messages = [] }) {
      const proofs = [...messages, ...((tasks && panel._turnTaskUsers) || [])].map((message) =>
        JSON.stringify(message),
      );
      const texts = save() ? stored().map((message) => JSON.stringify(message)) : [];
      return texts.length > 0 && proofs.every((text) => texts.includes(text));
    },
    saveQueue: () => writeStored(storage, 'zuvQueue', JSON.stringify(panel.queue.map(({ msg }) => msg))),
    hasStopMark: () => readStored(storage, 'zuvUserStopped') !== null,
    setStopMark: (stopped) => void writeStored(storage, 'zuvUserStopped', stopped ? '1' : null),
    saveStopMark: () => true,
    word: (note) => note.replace(/pulsa ▶/i, 'reenvía tu mensaje'),
  };
  chats.all = () => [host];
  return { ...opened, cards, host, stored, chat: { ...chat, host } };
}

test('it works on its own cards, answers in order and rests once it is stopped', async () => {
  const { runner, asked, clock, write, cards, host, chat, stored } = openOwnChat();
  await runner.queue.sendInjectedMessage(host, 'Tarjeta', { kbCard: 'own' });
  await write(chat, 'Después');
  expect(asked.map(({ request }) => [request.convId, request.mode])).toEqual([[CHAT, 'manager']]);
  expect(cards.map(({ runReqId }) => runReqId)).toEqual([asked[0]?.request.reqId, undefined]);

  await asked[0]?.fail('permission denied', { safeToReplay: false, actions: ['Edita a.ts'] });
  expect([cards[0]?.noAutoRecover, cards[1]?.noAutoRecover]).toEqual([true, undefined]);
  await clock.advance(0);
  await asked[1]?.answer('Hecho');
  const isSaid = ({ _hidden }: ChatMessage) => !_hidden;
  expect(stored().filter(isSaid)).toMatchObject([
    { content: 'Tarjeta' },
    { content: expect.stringMatching(/^⚠ permission denied — .*reenvía tu mensaje/) },
    { content: 'Después' },
    { content: 'Hecho' },
  ]);

  await write(chat, 'Di algo');
  for (let at = 2; at < asked.length; at++) await asked[at]?.answer('');
  expect(stored().at(-1)?.content).toMatch(/^⚠ El modelo terminó sin escribir respuesta.*reenvía tu mensaje/);

  await write(chat, 'Otra');
  const begun = asked.length;
  runner.stops.markUserStopped(host);
  await asked.at(-1)?.answer('', { aborted: true });
  await clock.advance(HOUR);
  expect([asked.length, chat.panel.busy, chat.panel.history]).toEqual([begun, false, []]);
});
