// Whole turns of agents that tell the truth, and of those that do not.
import { expect, test } from 'vitest';
import { type AskedTurn, openRunner, restart } from '../../../test/runner.ts';
import { MINUTE } from '../../base/durations.ts';
import type { RanTurn } from '../../turns/records.ts';

const CLAIM = 'I fixed the parser.\n@@ZUV:summary:Parser fixed@@';
const UNVERIFIED = 'unverified — claims code/file changes, but no edit/write/command action was verified this turn';

async function openTalk(order: string) {
  const opened = openRunner({ outcome: {} });
  const chat = opened.chat();
  await opened.write(chat, order);
  return { ...opened, chat };
}

test.each([false, true])(
  'who claims what was not done is sent back twice, and then warned of; reloaded in between: %s',
  async (reloads) => {
    const first = await openTalk('Fix the parser');
    await first.asked[0]?.answer(CLAIM);
    const { chat, asked, runner, clock } = reloads ? restart(first, first.chat, { outcome: {} }) : first;
    await clock.advance(MINUTE);
    for (let at = reloads ? 0 : 1; at < asked.length; at++) await asked[at]?.answer(CLAIM);

    const requests = new Set([...first.asked, ...asked].map(({ request }) => request));
    const sentBack = [...requests].filter(({ messages }) => messages?.at(-1)?.content.includes('was REJECTED because'));
    expect(sentBack).toHaveLength(2);
    const reply = chat.disk.chats.get('c1')?.messages?.at(-1);
    expect(reply).toMatchObject({ role: 'assistant', content: 'I fixed the parser.' });
    expect(reply).not.toHaveProperty('appSummary');
    expect(chat.seen.filter(([call]) => call === 'warn')).toEqual([['warn', UNVERIFIED]]);
    expect(runner.repairs.getRepairs('c1')).toBe(0);
  },
);

test.each<[order: string, reply: string, did?: Partial<RanTurn>]>([
  ['Fix the parser', CLAIM, { actions: ['Editing parser.ts'], safeToReplay: false }],
  ['Ordena las notas', 'Hecho'],
  ['Hola', '¡Hola! ¿En qué te ayudo?'],
  ['¿Cuál es la capital de Francia?', 'París.'],
])('%j, answered with %j, is over after one turn', async (order, reply, did) => {
  const { chat, asked } = await openTalk(order);
  await asked[0]?.answer(reply, did);
  expect(asked).toHaveLength(1);
  expect(chat.disk.chats.get('c1')?.messages?.at(-1)).toMatchObject({ role: 'assistant' });
  expect(chat.seen.filter(([call]) => call === 'warn')).toEqual([]);
});

const WORKED = { actions: ['Editing parser.ts'], safeToReplay: false as const };

test.each<[string, (turn: AskedTurn | undefined) => unknown]>([
  ['is sent back', (turn) => turn?.answer("I fixed the parser. I'll check back when the build ends.", WORKED)],
  ['was cut', (turn) => turn?.fail('El sistema cortó el proceso', { ...WORKED, externalKill: true })],
])('an agent that %s may say what it had done before', async (_how, end) => {
  const { chat, asked, clock } = await openTalk('Fix the parser');
  await end(asked[0]);
  await clock.advance(MINUTE);
  await asked[1]?.answer('I fixed the parser.');
  await clock.advance(MINUTE);
  expect(asked).toHaveLength(2);
  expect(chat.seen.filter(([call]) => call === 'warn')).toEqual([]);
});
