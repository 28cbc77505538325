import { expect, test, vi } from 'vitest';
import { newWorld, openPage } from '../../../../test/phones.ts';
import { memoryBoard, openRunner } from '../../../../test/runner.ts';
import { card } from '../../../../test/tasks.ts';
import { MINUTE } from '../../../base/durations.ts';
import { storedQueue } from '../../../conversations/record/stored-queues.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { AGENTS_PAUSED } from '../../paused.ts';
import type { SendRefusal } from '../parts.ts';

const ANSWERED: ChatMessage[] = [
  { role: 'user', content: 'a' },
  { role: 'assistant', content: 'R' },
];

function open(history = ANSWERED) {
  const opened = openRunner();
  const chat = opened.chat(structuredClone(history));
  Object.assign(chat.composer, { text: 'borrador', attachments: [{ name: 'a.png', path: '/copias/a.png' }] });
  return { ...opened, chat, queue: opened.runner.queue };
}

test.each<[SendRefusal, (opened: ReturnType<typeof open>) => unknown]>([
  ['folder_blocked', ({ chats }) => Object.assign(chats, { hasWorkspaceFolder: () => false })],
  ['not_ready', ({ chats }) => Object.assign(chats, { isPasting: () => true })],
  ['not_ready', ({ chat }) => Object.assign(chat.panel, { _hydrating: true })],
  ['not_ready', ({ chat }) => Object.assign(chat.panel, { convId: null, _layoutConvId: 'c1' })],
  ['empty', ({ chat }) => Object.assign(chat.composer, { text: ' \n', attachments: [] })],
])('a refusal (%s) leaves the composer as it is', async (reason, change) => {
  const opened = open();
  const { chat } = opened;
  change(opened);
  const before = structuredClone(chat.composer);
  expect(await opened.queue.sendMessage(chat.host)).toEqual({ sent: false, reason });
  expect([chat.composer, chat.panel.history, opened.toasts.length]).toEqual([
    before,
    ANSWERED,
    reason === 'empty' ? 0 : 1,
  ]);
});

test('a fault on the way into the chat leaves the words in the composer', async () => {
  const { chat, queue } = open([null as never]);
  await expect(queue.sendMessage(chat.host)).rejects.toThrow();
  expect(chat.composer.text).toBe('borrador');
});

test('a message is stored, and the composer empty, before anything waits', () => {
  const { chat, queue, toasts, storage } = open();
  void queue.sendMessage(chat.host);
  expect(storedQueue(storage, 'c1')?.at(-1)).toMatchObject({
    text: 'borrador',
    content: expect.stringMatching(/^borrador\n\n\[The user attached .*\n- \/copias\/a\.png]$/),
  });
  expect([chat.composer, chat.panel.busy, toasts]).toEqual([{ text: '', attachments: [] }, true, []]);
});

test('a chat is saved once with a new message and its task, which then leaves the queue', async () => {
  const { chat, queue, clock } = open();
  const saved = vi.spyOn(chat.disk.chats, 'set');
  await queue.sendMessage(chat.host);
  await clock.advance(0);
  expect([saved.mock.calls.length, chat.panel.queue]).toEqual([1, []]);
});

test('a message leaves the queue also when a stop has changed its task during that save', async () => {
  const { chat, queue, clock } = open();
  const { saveProven } = chat.host;
  chat.host.saveProven = async (proof) => (await saveProven(proof)) && !proof.tasks;
  await queue.sendMessage(chat.host);
  await clock.advance(0);
  expect(chat.panel.queue).toEqual([]);
});

test('whoever writes to agents that stand still after a crash of the server is told what they wait for', async () => {
  const { chat, queue, runner, toasts } = open();
  Object.assign(runner.web, { webExecutionBlocked: () => true });
  expect(await queue.sendMessage(chat.host)).toMatchObject({ sent: true });
  expect([chat.panel.busy, toasts]).toEqual([false, [AGENTS_PAUSED]]);
});

test('a message does not follow its panel to another chat while its folder is looked for', async () => {
  const { chat, chats, queue } = open();
  const { host, panel, composer } = chat;
  Object.assign(host, { folder: () => '/compartida' });
  Object.assign(chats, {
    ownFolder: () => '/propia',
    hasRunFolder: async () => Object.assign(panel, { convId: 'c2' }),
  });
  expect(await queue.sendMessage(host)).toMatchObject({ sent: false });
  expect(composer.text).toBe('borrador');
});

test('deliveries go one after another as they were given, past the draft', async () => {
  const { chat, queue, asked, clock } = open();
  const attachments = [{ name: 'b.txt', path: '/b.txt' }];
  const sends = ['uno', 'dos'].map((text) => queue.sendInjectedMessage(chat.host, text, { attachments }));
  attachments.length = 0;
  expect(await Promise.all(sends)).toEqual([
    { sent: true, queued: false, reqId: chat.panel.reqId },
    { sent: true, queued: true, reqId: null },
  ]);
  await clock.advance(0);
  const sent = asked[0]?.request.messages?.at(-1);
  expect(sent).toMatchObject({ text: 'uno', attachments: [{ path: '/b.txt' }], _automatic: true, _injected: true });
  expect([chat.composer.text, chat.panel._injectedSendChain]).toEqual(['borrador', null]);
});

test.each([
  ['c1', { sent: true }, 1],
  ['c2', { reason: 'delivery_claim_lost' }, 0],
])('a delivery waits while c1 is opening, and when %s has come it ends with %o', async (convId, result, turns) => {
  const { chat, queue, asked, clock } = open();
  Object.assign(chat.panel, { convId: null, _layoutConvId: 'c1' });
  const sending = queue.sendInjectedMessage(chat.host, 'uno');
  await clock.advance(1000);
  expect(chat.panel.history).toEqual(ANSWERED);
  Object.assign(chat.panel, { convId, _layoutConvId: null });
  await clock.advance(1000);
  expect([await sending, asked.length]).toEqual([expect.objectContaining(result), turns]);
});

test('a delivery whose panel goes meanwhile stays with its sender', async () => {
  const { chat, queue, clock } = open();
  Object.assign(chat.panel, { convId: null, _layoutConvId: 'c1' });
  const sending = queue.sendInjectedMessage(chat.host, 'uno');
  Object.assign(chat.panel, { convId: 'c1', _layoutConvId: null, _leaving: true });
  await clock.advance(1000);
  expect([await sending, chat.panel.history]).toEqual([{ sent: false, reason: 'delivery_claim_lost' }, ANSWERED]);
});

test('a delivery is refused by a stop, which it does not lift, and by a claim that was lost', async () => {
  const { chat, queue, runner } = open();
  const guard = () => false;
  expect(await queue.sendInjectedMessage(chat.host, 'uno', { guard })).toMatchObject({ reason: 'delivery_claim_lost' });
  runner.stops.markUserStopped(chat.host);
  expect(await queue.sendInjectedMessage(chat.host, 'uno')).toMatchObject({ reason: 'user_stopped' });
  expect([runner.stops.isUserStopped(chat.host), chat.panel.history.length]).toEqual([true, 2]);
});

test.each([
  ['k', 'starts it again', false],
  ['otra', 'waits behind it', true],
])('the card %s, delivered to a chat that was cut while working on k, %s', async (kbCard, _name, queued) => {
  const { chat, queue } = open([{ role: 'user', content: 'a', kbCard: 'k' }]);
  expect(await queue.sendInjectedMessage(chat.host, 'tarea', { kbCard })).toMatchObject({ sent: true, queued });
});

test.each([
  [
    'is told how it reads now',
    'de azul<br>oscuro',
    [expect.stringMatching(/edited the board card \[k\].*de azul\noscuro/s)],
  ],
  ['is told nothing when it reads the same', '<div>de rojo</div>', []],
])('the agent of a card that was edited while its chat was opening %s', async (_name, content, notes) => {
  const { chat, runner, asked, clock } = openRunner({ board: memoryBoard([card('k', { content })]) });
  const kbCardSnap = { title: 'k', content: 'de rojo', executionId: 'e1' };
  await runner.queue.sendInjectedMessage(chat().host, 'Pinta de rojo', { kbCard: 'k', kbCardSnap });
  await clock.advance(0);
  expect(asked[0]?.request.messages?.map((message) => message.content)).toEqual([...notes, 'Pinta de rojo']);
});

test.each([
  ['reads the same', '<div>de rojo</div>', 0],
  ['has a picture more', 'de rojo<img src="file:///a.png">', 1],
])('a card that %s once its user has edited it is done by the next try', async (_name, content, notes) => {
  const edited = card('k', { agentConvId: 'c1', content: 'de rojo' });
  const { chat, runner, asked, clock } = openRunner({ board: memoryBoard([edited]), outcome: {} });
  await runner.queue.sendInjectedMessage(chat().host, 'Pinta de rojo', { kbCard: 'k' });
  await clock.advance(0);
  edited.content = content;
  await asked[0]?.fail('API Error: 529 overloaded');
  await clock.advance(MINUTE);
  const told = asked[1]?.request.messages?.filter((message) => message.content?.includes('has edited'));
  await asked[1]?.answer('Pintada.\n@@ZUV:kanban_done:[k]@@\n@@ZUV:summary:Pintada@@');
  expect([told?.length, edited.runState]).toEqual([notes, 'done']);
});

test("a message from the phone is the user's own order: it lifts a stop and leaves the composer alone", async () => {
  const { chat, queue, runner } = open();
  runner.stops.markUserStopped(chat.host);
  const before = structuredClone(chat.composer);
  const phone = { _tg: '77', _tgUpdateId: 5, _tgGen: 1 };
  expect(await queue.sendMessage(chat.host, { text: 'Pinta', phone })).toMatchObject({ sent: true, queued: false });
  expect([chat.composer, chat.panel.busy, chat.panel._autoTurnRun]).toEqual([before, true, false]);
  const message = chat.panel.history.findLast(({ role }) => role === 'user');
  expect(message).toMatchObject({ text: 'Pinta', ...phone });
  expect(message).not.toHaveProperty('_automatic');
});

test.each([
  ['sigue', 'sigue'],
  ['continúa', 'Borra los datos'],
])('after a stop and two questions from the phone, "%s" at the computer is for "%s"', async (word, task) => {
  const page = await openPage(newWorld());
  await page.write('Borra los datos');
  await page.stop();
  for (const question of ['¿Qué es un índice?', '¿Y cuándo conviene?']) {
    await page.say(question);
    await page.reply('Depende.');
    await page.pass(1000);
  }
  await page.write(word);
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual([task]);
});
