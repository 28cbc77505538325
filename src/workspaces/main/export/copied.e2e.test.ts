import { cpSync, existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from '../../../../test/app.ts';
import { atDesk, onDisk, write } from '../../../../test/at-desk.ts';
import { boardOf, cardOf, putBoard } from '../../../../test/board-file.ts';
import { chatFile, said } from '../../../../test/conversations.ts';
import { put } from '../../../../test/files.ts';
import { storedLoop } from '../../../../test/loops.ts';
import type { World } from '../../../../test/world.ts';

function backUp({ home, root }: World): string {
  const backup = join(home, 'Copias/Telvano');
  // The application is at work, and its drafts come and go.
  cpSync(root, backup, { recursive: true, filter: (path) => !path.endsWith('.tmp') });
  return backup;
}

test('whoever looks into a backup works on its files, and finds his own as they were', async () => {
  const app = await atDesk({ uno: ['a'] });
  const { world } = app;
  const backup = backUp(world);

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

test('what was at work when a backup was made waits in it until the user has it go on', async () => {
  const app = await atDesk({ uno: ['a'], dos: [] });
  const { world } = app;
  const backup = backUp(world);
  // It was made at night. The original has long finished all of this.
  const copied = { ...world, root: backup };
  const chats = ['a', 'closed'].map((id) => ({
    ...{ id, title: id, updatedAt: 1, folder: join(world.root, 'uno') },
    messages: [said(`escribe a Marta ${id}`, { _taskPending: true })],
  }));
  chatFile(copied).put(chats);
  putBoard(copied, boardOf({ waiting: [cardOf('k', { runState: 'running', executionId: 'x' })] }), 50);
  const loop = storedLoop({ id: 'l', name: 'l', gate: 'touch ran; exit 1', folder: join(backup, 'dos') });
  put(join(backup, 'dos'), { '.zuv/loops.json': JSON.stringify([loop]) });

  await app.control.answerNextDialog(backup);
  await app.control.choose('Telvano', 'Cambiar carpeta de Telvano…');
  await app.exitCode;
  const page = await (await app.relaunched()).openPage();
  const brought = page.locator('#confirmNames li');
  await expect
    .poll(async () => (await brought.allInnerTexts()).join('\n').split(/\n+/))
    .toEqual([
      ...['Carpeta raíz de datos', '2 chats con una tarea sin terminar: «a», «closed»', 'Una tarjeta en proceso'],
      ...['dos', 'Un bucle activo'],
    ]);
  await page.getByText('Puede que ya esté terminado').waitFor();
  const hasLoopRun = () => existsSync(join(backup, 'dos/ran'));
  expect([world.claude.runs('turn').length, hasLoopRun()]).toEqual([0, false]);
  await page.click('#confirmNo');
  const stops = () =>
    chatFile(copied)
      .chats()
      .map(({ userStopped }) => userStopped);
  await expect.poll(stops).toEqual([1, 1]);
  await write(page, 0, 'continúa');
  await expect.poll(() => onDisk(copied, 'a')?.at(-1)).toBe('Done.');
  expect([world.claude.runs('turn').map(({ cwd }) => cwd), hasLoopRun()]).toEqual([[join(backup, 'uno')], false]);
});
