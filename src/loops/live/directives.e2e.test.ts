// An agent's loops in the whole application, from its reply to the file of its workspace and into the next start.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { directive } from '../../../test/agent-world.ts';
import { startApp } from '../../../test/app.ts';
import { answered } from '../../../test/at-desk.ts';
import { setDesk } from '../../../test/desk.ts';
import { put } from '../../../test/files.ts';
import { storedLoop } from '../../../test/loops.ts';
import { createWorld } from '../../../test/world.ts';
import type { StoredLoop } from '../records.ts';

test('what an agent orders of loops lies beside those that its workspace had, also after a kill', async () => {
  const world = setDesk(createWorld(), { tienda: ['a'], blog: [] }, [answered('a')]);
  const loops = { '.zuv/loops.json': JSON.stringify([storedLoop({ enabled: false, lastRunAt: Date.now() })]) };
  const tienda = join(world.root, 'tienda');
  for (const folder of [world.root, tienda]) put(folder, loops);
  put(join(world.root, 'blog'), { '.zuv/loops.json': '[{"id":"lp' });
  const stored = (folder: string) =>
    JSON.parse(readFileSync(join(folder, '.zuv/loops.json'), 'utf8')).map(({ name, task }: StoredLoop) => [name, task]);

  async function orders(text: string) {
    world.claude.script([{ do: 'say', text: `Hecho.${text}` }]);
    const app = await startApp({ world });
    await app.page.keyboard.type('Ocúpate de los bucles');
    await app.page.keyboard.press('Enter');
    return app;
  }

  const first = await orders(directive('loop_create', { name: 'Fotos', task: 'Ordena las fotos', stopWhen: 'Listas' }));
  await expect.poll(() => first.page.textContent('#toast')).toContain('No he podido leer un archivo de bucles');
  const docs = ['Docs', 'Revisa los documentos'];
  await expect.poll(() => stored(tienda)).toEqual([docs, ['Fotos', 'Ordena las fotos']]);
  await first.kill();

  await orders(
    directive('loop_update', { name: 'fotos', task: 'Borra las malas' }) + directive('loop_delete', { name: 'Docs' }),
  );
  await expect.poll(() => stored(tienda)).toEqual([['Fotos', 'Borra las malas']]);
  expect(stored(world.root)).toEqual([docs]);
  expect(stored(join(world.root, 'blog'))).toEqual([]);
});

test('what the manager replaces in a loop of any workspace is with the loop agent in its next turn', async () => {
  const world = setDesk(createWorld(), { tienda: [], blog: [] });
  const task = 'Mira el correo.\nNUNCA contestes a Luis.';
  const file = join(world.root, 'blog/.zuv/loops.json');
  put(world.root, { 'blog/.zuv/loops.json': JSON.stringify([storedLoop({ task, lastRunAt: Date.now() })]) });
  const { page } = await startApp({ world });
  const turns = () => world.claude.runs('turn');
  async function ask(box: '#loopAsk' | '#zuvAsk', text: string, answer: string) {
    const before = turns().length;
    world.claude.script([{ do: 'say', text: answer }]);
    await page.fill(box, text);
    await page.keyboard.press('Enter');
    await expect.poll(() => turns().length).toBe(before + 1);
    await page
      .locator('.msg', { hasText: answer.split('\n')[0] })
      .first()
      .waitFor();
    return turns().at(-1)?.stdin ?? '';
  }

  await page.click('#tbLoops');
  expect(await ask('#loopAsk', '¿Qué mira el bucle?', 'Mira el correo de todos.')).toContain('NUNCA contestes a Luis');
  await page.click('#zuvLoopsBack');
  const update = directive('loop_update', { name: 'docs', task: 'Mira el spam' });
  await ask('#zuvAsk', 'Que mire también el spam', `Cambiado, ya lo mira.\n${update}`);
  await expect.poll(() => JSON.parse(readFileSync(file, 'utf8'))[0].task).toBe('Mira el spam');

  await page.click('#tbLoops');
  await page.locator('#loopChatMsgs', { hasText: 'NUNCA contestes a Luis.' }).waitFor();
  const told = await ask('#loopAsk', 'Ponlo como estaba', 'Lo pongo como estaba antes.');
  expect(told).toContain(JSON.stringify(task));
  expect(told.indexOf(JSON.stringify(task))).toBeLessThan(told.indexOf('Ponlo como estaba'));
}, 120_000);
