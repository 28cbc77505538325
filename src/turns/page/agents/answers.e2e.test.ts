import { expect, test } from 'vitest';
import { directive } from '../../../../test/agent-world.ts';
import { startApp } from '../../../../test/app.ts';
import { atDesk, goTo, onScreen, write, written } from '../../../../test/at-desk.ts';

const says = (text: string) => [{ do: 'say', text }] as const;
const answer = (target: string, message: string) => directive('send_to_agent', { target, message, answer: true });

test('the user answers two agents through the manager, one of them in a workspace that was not opened since the start', async () => {
  const { page, world, kill } = await atDesk({ Web: ['a'], 'Web nueva': ['b'], Casa: ['c'] });
  for (const space of ['Web nueva', 'Casa']) {
    await goTo(page, space);
    world.claude.script([...says(`Falta algo.\n@@ZUV:await_user:¿Borro la copia de ${space}?@@`)]);
    await write(page, 0, 'Limpia');
    await expect.poll(async () => (await onScreen(page)).flat().at(-1)).toContain('¿Borro la copia');
  }
  await goTo(page, 'Web');
  await written(page);
  await kill();

  const next = await startApp({ world });
  await next.page.waitForSelector('.panel');
  await goTo(next.page, 'Web nueva');
  await next.page.keyboard.press('Control+1');
  const turns = world.claude.runs('turn').length;
  world.claude.script(
    [
      ...says(
        `Se lo digo.${answer('Chat b', 'Sí, bórrala')}${answer('Chat c', 'No, déjala')}${answer('Chat z', 'Sí')}`,
      ),
    ],
    [...says('Listo.')],
    [...says('Listo.')],
  );
  await next.page.fill('#zuvAsk', 'A Web nueva dile que sí, y a Casa que no');
  await next.page.keyboard.press('Enter');
  await expect.poll(() => world.claude.runs('turn').length).toBe(turns + 3);
  await expect.poll(() => next.page.locator('#zuvChatMsgs .app-action').last().innerText()).toContain('No he podido');
  const told = 'No he podido escribir a otro agente: no hay ningún chat “Chat z”. Dime su nombre tal como está.';
  expect(await next.page.locator('#zuvChatMsgs .app-action').last().innerText()).toContain(told);
  for (const [space, said] of [
    ['Web nueva', 'Sí, bórrala'],
    ['Casa', 'No, déjala'],
  ] as const) {
    await goTo(next.page, space);
    await expect.poll(() => onScreen(next.page)).toContainEqual(expect.arrayContaining([said, 'Listo.']));
  }
}, 120_000);
