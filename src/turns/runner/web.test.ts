import { expect, test } from 'vitest';
import { openRunner } from '../../../test/runner.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const REPLY: ChatMessage = { role: 'assistant', content: 'Hecho', _webExecutionId: 'r1' };
const works = { chat: true, board: true, queue: true, ledger: true };

test.each<[name: string, stores: typeof works, reply: ChatMessage | undefined, isWeb: boolean, outcome: string]>([
  ['once all is stored', works, REPLY, true, 'confirmed'],
  ['not without its chat', { ...works, chat: false }, REPLY, true, 'No se pudo confirmar el resultado'],
  ['not without the board', { ...works, board: false }, REPLY, true, 'No se pudo guardar el tablero'],
  ['not without the queues', { ...works, queue: false }, REPLY, true, 'No se pudo guardar la cola'],
  ['not when the ledger keeps it', { ...works, ledger: false }, REPLY, true, 'El intento sigue sin confirmar'],
  ['not when it did nothing', works, { role: 'assistant', content: 'Hecho' }, true, ''],
  ['not after a failure', works, undefined, true, ''],
  ['not outside the browser version', works, REPLY, false, ''],
])('a turn is confirmed to the ledger %s', async (_name, stores, reply, isWeb, outcome) => {
  let end = '';
  const { runner, chat } = openRunner({
    isWeb,
    isBoardOnDisk: () => stores.board,
    api: {
      webExecutionComplete: async (reqId: string) => {
        if (stores.ledger) end = reqId === 'r1' ? 'confirmed' : reqId;
        return { ok: stores.ledger };
      },
    } as never,
  });
  const { host, disk } = chat(reply ? [structuredClone(reply)] : []);
  disk.refuses = !stores.chat;
  host.saveQueue = () => stores.queue;
  await runner.web.webCompleteOutcome(host, 'r1', host.history()[0]).catch(({ message }) => (end = message));
  expect(end).toBe(outcome);
});
