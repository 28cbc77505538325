import { expect, test } from 'vitest';
import { emptyWorld, openMortalPage } from '../../../test/mortal-page.ts';
import { task } from '../../../test/tasks.ts';

const DOOR = 'Puerta';
const QUESTION = `Sigo.\n@@ZUV:await_user:[${DOOR}]:¿De qué color?@@`;

/** Answers whether the page lived to its end. */
async function dieAfter(effects: number): Promise<boolean> {
  const world = emptyWorld();
  const page = openMortalPage(world);
  page.panel.history.push(...[DOOR, 'Mesa'].map((key) => task(key, { _taskBatchId: 'batch' })));
  page.runner.runs.start(page.host, { automatic: false });
  await world.clock.advance(0);
  page.life.effects = effects;
  await page.reply(QUESTION);

  const next = openMortalPage(world);
  const { asked, chat, panel, write } = next;
  const finish = async (from = 0) => {
    for (let at = from; at < asked.length; at++) await next.reply(`Hecho: ${panel._turnTaskUsers?.[0]?.content}`);
  };
  await next.resume();
  await finish();
  await write(chat, 'Rojo');
  await finish(asked.length - 1);
  expect(
    world.chats.get('c1')?.messages?.flatMap(({ content, _hidden }) => (_hidden ? [] : content)),
    `after ${effects} effects`,
  ).toEqual([DOOR, 'Mesa', 'Sigo.\n\n¿De qué color?', 'Hecho: Mesa', 'Rojo', `Hecho: ${DOOR}`]);
  return page.life.effects > 0;
}

test('wherever a page dies that stores a question, the rest of its work goes on, and the answer brings the task back', async () => {
  let effects = 0;
  while (!(await dieAfter(effects))) effects++;
  expect(effects).toBeGreaterThan(2);
});
