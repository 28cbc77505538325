// What the words of a phone answer.
import { expect, test } from 'vitest';
import { CHAT, LIMIT, newWorld, openPage, type Page, type World } from '../../test/phones.ts';
import { HOUR } from '../base/durations.ts';

const DELETE = '@@ZUV:await_user:¿Borro la carpeta vieja?@@';
const openQuestions = ({ history }: Page) =>
  history.flatMap(({ _taskWaitingUser, _taskPending }) => (_taskPending && _taskWaitingUser?.reason) || []);

test.each<[what: string, ask: (page: Page, world: World) => unknown, told: string]>([
  [
    'that has read something else',
    async ({ say, reply }) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
    },
    '¿La publico?',
  ],
  ['that has read nothing', async () => {}, 'It may show none of your replies'],
  [
    'that was told nothing since, because the relay is silent',
    async ({ say, reply, state }) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
      Object.assign(state, { takes: 0, fault: { error: 'http_0' } });
      await say('¿Y el correo?');
      await reply('Sin leer. ¿Lo borro?');
    },
    '¿La publico?',
  ],
  [
    'of which nobody knows what it shows',
    async ({ say, reply, state }) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
      Object.assign(state, { takes: 0, fault: { ambiguous: true } });
      await say('¿Y el correo?');
      await reply('Sin leer. ¿Lo borro?');
    },
    'It may show none of your replies',
  ],
  [
    'that got a reply so late that what it says may be older',
    async ({ say, reply, state, pass, phones }) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
      Object.assign(state, { takes: 0, fault: { error: 'http_0' } });
      await say('¿Y el correo?');
      await reply('Sin leer. ¿Lo borro?');
      await pass(HOUR);
      Object.assign(state, { takes: 9 });
      await phones.send();
    },
    'It may show none of your replies',
  ],
  [
    'that an earlier version has told something else since',
    async ({ say, reply, phones }, world) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
      world.outbox = [{ id: 'o1', chat: CHAT, text: '¿Lo borro?', sent: 0, at: 0, bot: '' }];
      await phones.send();
    },
    'It may show none of your replies',
  ],
  [
    'to which another installation may have spoken since',
    async ({ say, reply, phones }) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
      phones.wasOff();
    },
    'It may show none of your replies',
  ],
])('a phone %s answers no question of the computer', async (_what, ask, told) => {
  const world = newWorld();
  const page = await openPage(world);
  await ask(page, world);
  await page.write('Mira la carpeta vieja');
  await page.reply(`Sobra.\n${DELETE}`);
  await page.pass(1000);
  await page.say('Sí');
  expect(page.told()).toContain(told);
  expect(openQuestions(page)).toEqual(['¿Borro la carpeta vieja?']);
  await page.reply('Vale');
  await page.pass(1000);

  await page.write('Sí, bórrala');
  expect(openQuestions(page)).toEqual([]);
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Mira la carpeta vieja']);
});

test('each phone answers what it was asked, whatever was asked since', async () => {
  const world = newWorld();
  const page = await openPage(world);
  await page.say('Pinta la puerta');
  await page.reply('@@ZUV:await_user:¿De qué color la puerta?@@');
  await page.pass(1000);
  await page.say('Pinta el techo', '43');
  await page.reply('@@ZUV:await_user:¿De qué color el techo?@@');
  expect(openQuestions(page)).toHaveLength(2);
  await page.pass(1000);
  const next = await openPage(world);
  const worksOn = () => next.chat.panel._turnTaskUsers?.map(({ content }) => content);
  await next.say('Verde');
  expect([worksOn(), openQuestions(next)]).toEqual([['Pinta la puerta'], ['¿De qué color el techo?']]);
  await next.reply('Pintada');
  await next.pass(1000);
  await next.say('Azul', '43');
  expect([worksOn(), openQuestions(next)]).toEqual([['Pinta el techo'], []]);
});

test('a task of the computer that a limit holds keeps its place before what a phone answers meanwhile', async () => {
  const page = await openPage(newWorld());
  await page.say('Pinta la puerta');
  await page.reply('@@ZUV:await_user:¿De qué color?@@');
  await page.pass(1000);
  await page.write('Mira la carpeta');
  await page.asked.at(-1)?.fail(LIMIT);
  await page.say('Verde');
  expect(page.chat.panel.busy).toBe(false);
  await page.pass(3 * HOUR);
  await page.reply('Mirada');
  expect([page.asked.length, page.asked.at(-1)?.request.messages?.at(-1)?.content]).toEqual([4, 'Verde']);
});

test('what an earlier version has told a phone counts as read there', async () => {
  const world = newWorld();
  const history = [
    { role: 'user', content: '¿Qué queda?', ts: 1, _tg: CHAT, _tgUpdateId: 1, _tgGen: 1, _tgTold: 2 },
    { role: 'assistant', content: 'La web. ¿La publico?', ts: 2 },
    { role: 'user', content: 'Mira la carpeta', ts: 3 },
    { role: 'assistant', content: '¿La borro?', ts: 4 },
  ];
  world.disk.setItem('zuvHistory', JSON.stringify(history));
  const page = await openPage(world);
  await page.say('Sí');
  expect(page.told()).toContain('¿La publico?');
});
