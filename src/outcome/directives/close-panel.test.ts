import { expect, test } from 'vitest';
import { openAgents } from '../../../test/agent-world.ts';
import type { AgentWorld } from './index.ts';

type Opened = ReturnType<typeof openAgents>;
type Chat = ReturnType<Opened['add']>;

const BYE = 'Adiós.\n@@ZUV:close_panel@@';
const CLOSED = ['closed agente 1'];

async function openTwo(world: Partial<AgentWorld> = {}) {
  const opened = openAgents(world);
  const [chat] = [opened.add(), opened.add()] as [Chat, Chat];
  await opened.write(chat, 'Haz esto y ciérrate');
  return { ...opened, chat };
}

type Two = Awaited<ReturnType<typeof openTwo>>;

test('a panel closes once its reply is on disk', async () => {
  const onDisk: (string | undefined)[] = [];
  const { chat, asked, told } = await openTwo({
    closePanel: ({ panel }) => {
      const messages = chat.disk.chats.get(panel.convId ?? '')?.messages;
      onDisk.push(messages?.findLast(({ _hidden }) => !_hidden)?.content);
    },
  });
  await asked[0]?.answer(BYE);
  expect([told, onDisk]).toEqual([[['closed this panel']], ['Adiós.']]);
});

test.each<[string, (two: Two) => unknown, string]>([
  [
    'whose user gave a note just now',
    ({ chat }) => Object.assign(chat.panel, { _steerAfter: chat.panel.reqId }),
    '⚠ this panel stays open: there are words in it that wait for their turn',
  ],
  [
    'in which a message waits',
    ({ write, chat }) => write(chat, 'Y esto'),
    '⚠ this panel stays open: there are words in it that wait for their turn',
  ],
  [
    'in which somebody is writing',
    ({ chat }) => Object.assign(chat.composer, { text: 'Y es' }),
    '⚠ this panel stays open: there are words in it that wait for their turn',
  ],
  [
    'that is the last one',
    ({ chats }) => Object.assign(chats.all()[1]?.panel ?? {}, { _disposed: true }),
    '⚠ this panel stays open: it is the last one here, or out of view',
  ],
])('a panel %s stays open, and nobody hears that it closed', async (_what, prepare, action) => {
  const two = await openTwo();
  await prepare(two);
  await two.asked[0]?.answer(BYE);
  await two.clock.advance(60_000);
  expect([two.told[0], two.done]).toEqual([[action], []]);
});

test.each<[string, (two: Two) => unknown, string[]]>([
  ['its last reply', () => {}, CLOSED],
  ['a stop of the user no more', ({ runner, chat }) => runner.stops.markUserStopped(chat.host), []],
  ['a new task of the user no more', ({ write, chat }) => write(chat, 'Espera'), []],
])('a panel whose reply was cut closes after %s', async (_when, act, effects) => {
  const two = await openTwo();
  const { asked, clock, done } = two;
  await asked[0]?.answer(`${BYE}\nConnection closed mid-response`);
  await clock.advance(5000);
  expect([asked.length, done]).toEqual([2, []]);
  await act(two);
  await asked[1]?.answer('Adiós del todo.');
  await asked[2]?.answer('Espero.');
  await clock.advance(5000);
  expect(done).toEqual(effects);
});
