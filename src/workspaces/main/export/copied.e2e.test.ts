import { cpSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from '../../../../test/app.ts';
import { atDesk, onDisk, write } from '../../../../test/at-desk.ts';

test('whoever looks into a backup works on its files, and finds his own as they were', async () => {
  const app = await atDesk({ uno: ['a'] });
  const { world } = app;
  const backup = join(world.home, 'Copias/Telvano');
  cpSync(world.root, backup, { recursive: true });

  await app.control.answerNextDialog(backup);
  await app.control.choose('Telvano', 'Cambiar carpeta de Telvano…');
  await app.exitCode;
  const copy = await app.relaunched();
  const copyPage = await copy.openPage();
  await copyPage.waitForSelector('.panel .msg');
  await write(copyPage, 0, 'Prueba algo');
  await expect.poll(() => onDisk({ ...world, root: backup }, 'a')?.length).toBe(4);
  expect(world.claude.runs('turn').map(({ cwd }) => cwd)).toEqual([join(backup, 'uno')]);

  await copy.kill();
  // By hand, as a user may who knows the file.
  writeFileSync(join(world.profile, 'zuv-root'), world.root);
  const { page } = await startApp({ world });
  await page.waitForSelector('.panel .msg');
  await write(page, 0, 'Sigue');
  await expect.poll(() => onDisk(world, 'a')?.slice(2)).toEqual(['Sigue', 'Done.']);
  expect(world.claude.runs('turn').at(-1)?.cwd).toBe(join(world.root, 'uno'));
});
