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
