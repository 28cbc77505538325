import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { toldAsFailed } from '../../../outcome/line-text.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { RanTurn } from '../../records.ts';

const GOES_ON = 'Sigue corriendo en segundo plano, te aviso cuando termine.';
const LEFT = { role: 'assistant', content: 'Compilo', runTask: 'tarea en curso' } as const;

/** A reply that counts, in a chat whose last one has such a line. */
async function replyWith(text: string, hasPlan: boolean, convId: string | null = 'c1') {
  const opened = openRunner({ outcome: { verifyTurn: () => ({ ok: true, issues: [], styleOnly: false }) } });
  const chat = opened.chat([{ ...LEFT }], convId);
  const ownChat: Partial<ChatHost> = {
    keys: () => ({ turn: '__zuv_manager__', doneLine: 'zuv', repairs: 'zuv', queue: '__zuv__' }),
    save: () => true,
    saveProven: () => true,
  };
  await opened.write({ ...chat, host: convId ? chat.host : { ...chat.host, ...ownChat } }, 'Compila el instalador');
  if (hasPlan) chat.host.setPlan(PLAN_LARGO.nuevo({ titulo: 'Reglas', total: 40 }));
  await opened.asked[0]?.answer(text);
  const { history } = chat.panel;
  return {
    history,
    clock: opened.clock,
    running: () => [
      chat.seen.findLast(([call]) => call === 'setRunningTask')?.[1],
      ...history.flatMap(({ runTask }) => runTask ?? []),
    ],
  };
}

test('only a long plan goes on after a reply, whatever that says, and the chat tells so until its agent is sent on', async () => {
  expect((await replyWith(GOES_ON, false)).running()).toEqual([null]);
  const { running, clock } = await replyWith('Van 12.', true);
  expect(running()).toEqual(['Reglas', expect.stringMatching(/^tarea en curso — Reglas · /)]);
  await clock.advance(MINUTE);
  expect(running()).toEqual([null]);
});

test.each([
  ['an agent', 'c1', /^c1\|/],
  ['the manager', null, /^zuv\|/],
])('the done line of %s bears the key of its chat', async (_who, convId, key) => {
  const { history } = await replyWith('Compilado\n@@ZUV:summary:Compila@@', false, convId);
  expect(history.at(-1)).toMatchObject({ appSummary: 'Compila', appRk: expect.stringMatching(key) });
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
    [expect.objectContaining({ ...line, appActions: toldAsFailed([REFUSED]) })],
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
    appActions: toldAsFailed(notDone),
  });
});
