import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { RanTurn } from '../../records.ts';

const GOES_ON = 'Sigue corriendo en segundo plano, te aviso cuando termine.\n@@ZUV:summary:Compila@@';

test.each([
  ["an agent's", 'c1', /^c1\|/, [expect.stringMatching(/ — Compila · /)]],
  ["not the manager's", null, /^zuv\|/, []],
])('work that goes on after a reply is told below it: %s', async (_whose, convId, key, running) => {
  const opened = openRunner({ outcome: {} });
  const chat = opened.chat([], convId);
  const ownChat: Partial<ChatHost> = {
    keys: () => ({ turn: '__zuv_manager__', doneLine: 'zuv', repairs: 'zuv', queue: '__zuv__' }),
    save: () => true,
    saveProven: () => true,
  };
  await opened.write({ ...chat, host: convId ? chat.host : { ...chat.host, ...ownChat } }, 'Compila el instalador');
  await opened.asked[0]?.answer(GOES_ON);
  const { appRk, appSummary, runTask } = chat.panel.history.at(-1) ?? {};
  expect([appSummary, appRk, [runTask].filter(Boolean)]).toEqual(['Compila', expect.stringMatching(key), running]);
});

const REFUSED = 'Running: rm -rf notes';
const SAID = 'I fixed the parser.\n@@ZUV:summary:Parser fixed@@';

test.each<[what: string, reply: string, did: Partial<RanTurn>, line: Partial<ChatMessage>]>([
  [
    'after work',
    SAID,
    { actions: ['Editing parser.ts'], safeToReplay: false },
    { appSummary: 'Parser fixed', toolActions: ['Editing parser.ts'] },
  ],
  ['beside a plain answer', 'No he podido borrarlas.', {}, {}],
  ['beside a question', 'Falta algo.\n@@ZUV:await_user:Which colour do you want?@@', {}, { waitingForUser: true }],
])('what was refused to the agent, or still ran at its end, is told once: %s', async (_when, reply, did, line) => {
  const opened = openRunner({ outcome: {} });
  const chat = opened.chat();
  await opened.write(chat, 'Fix the parser');
  await opened.asked[0]?.answer(reply, { ...did, notDone: [REFUSED, REFUSED] });
  const told = chat.panel.history.filter(({ appActions }) => appActions?.length);
  expect([opened.asked.length, told]).toEqual([
    1,
    [expect.objectContaining({ ...line, appActions: [`⚠ ${REFUSED}`] })],
  ]);
});

test('a refused call proves nothing, and the agent that is sent back hears of it', async () => {
  const opened = openRunner({ outcome: {} });
  const chat = opened.chat();
  await opened.write(chat, 'Fix the parser');
  const notDone = ['Editing parser.ts'];
  for (const at of [0, 1, 2]) await opened.asked[at]?.answer(SAID, { notDone });
  expect(opened.asked).toHaveLength(3);
  expect(opened.asked[1]?.request.messages?.at(-1)?.content).toContain('Recorded action outcomes this turn: ⚠ Editing');
  expect(chat.panel.history.findLast(({ role }) => role === 'assistant')).toMatchObject({
    appActions: ['⚠ Editing parser.ts'],
  });
});
