// Chats as a user meets them: the real window, the real stores and a stand-in CLI.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type AppOptions, startApp } from '../../test/app.ts';
import { answered, atDesk, choose, onDisk, onScreen, panelAt, write } from '../../test/at-desk.ts';
import { chatFile } from '../../test/conversations.ts';
import { setDesk, storedSpaces } from '../../test/desk.ts';
import { isRunning } from '../../test/processes.ts';
import { pointAtRoot } from '../../test/profile.ts';
import { createWorld } from '../../test/world.ts';

test('a new user writes, is answered, goes on in the same session, and finds it all again', async () => {
  const { page, world, main, gone } = await startApp({ signedIn: true });
  await expect.poll(() => onScreen(page)).toEqual([[], [], [], []]);
  world.claude.script([{ do: 'say', text: 'Hola, **soy** yo.\n@@ZUV:summary:Saludo@@' }]);
  await write(page, 1, '  Hola   mundo ');
  await expect.poll(() => onScreen(page)).toEqual([[], ['Hola   mundo', 'Hola, soy yo.'], [], []]);
  expect(await panelAt(page, 1).locator('textarea').getAttribute('placeholder')).toBe('Hola mundo');

  // The answer comes before the CLI ends, and only the session of one that has ended is continued.
  await expect.poll(() => isRunning(Number(world.claude.runs('turn')[0]?.pid))).toBe(false);
  await write(page, 1, 'Otra');
  const whole = [[], ['Hola   mundo', 'Hola, soy yo.', 'Otra', 'Done.'], [], []];
  await expect.poll(() => onScreen(page)).toEqual(whole);
  expect(world.claude.runs('turn')[1]?.args).toContain('--resume');

  await main(({ context }) => void setImmediate(() => context.shell.lifecycle.quit()));
  await gone;
  const again = await startApp({ world });
  await expect.poll(() => onScreen(again.page)).toEqual(whole);
});

test('someone signed in to ChatGPT alone is answered by it', async () => {
  const world = createWorld();
  pointAtRoot(world);
  world.codex.signIn();
  const { page } = await startApp({ world });
  await write(page, 0, 'Hola');
  await expect.poll(async () => (await onScreen(page))[0]).toEqual(['Hola', 'Done.']);
  expect(world.claude.runs('turn')).toEqual([]);
});

test('a data root that comes to a new profile keeps the models of its chats', async () => {
  const { page } = await startApp({
    world: setDesk(createWorld(), { uno: ['a'] }, [{ ...answered('a'), model: 'gpt-5.5' }]),
  });
  await expect.poll(() => page.textContent('.model-pill')).toContain('GPT-5.5');
});

test('a working agent shows what it does and stops, and what is written after that goes ahead of what waits', async () => {
  const { page, world, holdNextTurn, gatedRun } = await atDesk({ uno: ['a'] });
  holdNextTurn();
  await write(page, 0, 'Trabaja');
  const pid = await gatedRun();
  expect(world.claude.runs('turn')[0]?.cwd).toBe(join(world.root, 'uno'));
  await expect.poll(() => page.textContent('.status-summary')).toBe('Reading notes.md');

  await write(page, 0, 'Y luego esto');
  expect(await page.locator('.msg.queued').textContent()).toContain('Y luego esto');
  await page.getByRole('button', { name: 'Detener' }).click();
  await expect.poll(() => onDisk(world, 'a')?.at(-1)).toMatch(/^⚠ Interrumpido — este intento ya ejecutó acciones/);
  await expect.poll(() => isRunning(pid)).toBe(false);
  expect(await page.locator('.status-line').count()).toBe(0);

  world.claude.script([{ do: 'limit' }]);
  await write(page, 0, 'Y al final esto');
  await expect.poll(() => chatFile(world).chats()[0]?.state).toBe('waiting');
  expect(onDisk(world, 'a')?.at(-1)).toBe('Y al final esto');
  expect(await page.locator('.msg.assistant').last().textContent()).toMatch(/⏳ .*limit.* Se reanudará/);
  expect(await page.locator('.msg.queued').textContent()).toContain('Y luego esto');
});

test('a reply lands in its own chat while another workspace is in view', async () => {
  const { page, world, holdNextTurn, gatedRun } = await atDesk({ uno: [null], dos: ['b'] });
  holdNextTurn();
  await write(page, 0, 'Trabaja');
  await gatedRun();
  await page.click('#wsMenuBtn');
  await page.locator('#wsMenu').getByText('dos').click();
  await page.locator('.panel textarea').fill('a medias');
  world.claude.open('work');

  const fresh = () => chatFile(world).chats().at(-1);
  await expect.poll(() => fresh()?.messages?.at(-1)?.content).toBe('Listo.');
  expect(fresh()?.folder).toBe(join(world.root, 'uno'));
  expect(await onScreen(page)).toEqual([['pregunta b', 'respuesta b']]);
  expect(await page.inputValue('.panel textarea:focus')).toBe('a medias');
  await expect.poll(() => storedSpaces(world)).toEqual({ uno: [fresh()?.id], dos: ['b'] });
});

test('closing a working chat asks and ends its agent, and undo brings it back without running anything', async () => {
  const { page, world, holdNextTurn, gatedRun } = await atDesk({ uno: ['a', 'b', 'c'] });
  holdNextTurn();
  await write(page, 1, 'Trabaja');
  const pid = await gatedRun();
  await page.keyboard.press('Control+w');
  await page.click('#confirmYes');
  await expect.poll(() => isRunning(pid)).toBe(false);
  await expect.poll(() => storedSpaces(world)).toEqual({ uno: ['a', 'c'] });

  await page.keyboard.press('Control+z');
  await expect.poll(() => storedSpaces(world)).toEqual({ uno: ['a', 'b', 'c'] });
  await expect
    .poll(async () => (await onScreen(page))[1])
    .toEqual(['pregunta b', 'respuesta b', 'Trabaja', expect.stringMatching(/^⚠ Interrumpido/)]);
  expect(world.claude.runs('turn')).toHaveLength(1);
});

test('a reload in the middle of a turn keeps the message and every chat in its place', async () => {
  const { page, world, holdNextTurn, gatedRun } = await atDesk({ uno: ['a', null, 'c'] });
  holdNextTurn();
  await write(page, 1, 'Trabaja');
  await gatedRun();
  await page.reload();
  await expect
    .poll(() => onScreen(page))
    .toEqual([['pregunta a', 'respuesta a'], ['Trabaja'], ['pregunta c', 'respuesta c']]);
  await expect.poll(() => chatFile(world).chats()).toHaveLength(4);
});

test('a chat dropped on a second panel stays in one', async () => {
  const { page } = await atDesk({ uno: ['a', null] });
  const drop = async (title: string) => {
    if (!(await page.isVisible('#historyList'))) await page.click('#historyBtn');
    await page.locator('#historyItems').getByText(title).dragTo(panelAt(page, 1).locator('textarea'));
  };
  await drop('Chat a');
  await panelAt(page, 0).and(page.locator('.active')).waitFor();
  expect(await onScreen(page)).toEqual([['pregunta a', 'respuesta a'], []]);

  await drop('Chat closed');
  await expect.poll(async () => (await onScreen(page))[1]).toEqual(['pregunta closed', 'respuesta closed']);
  expect(await panelAt(page, 1).locator('textarea').inputValue()).toBe('');
});

test('duplicate, move and delete reach the disk', async () => {
  const { page, world } = await atDesk({ uno: ['a', 'b'], dos: [] });
  const stored = () => chatFile(world).chats();
  await choose(page, 0, 'Duplicar chat');
  await page.click('#confirmYes');
  await expect.poll(() => stored().at(-1)?.title).toBe('Chat a x2');
  const copy = stored().at(-1)?.id;

  await choose(page, 1, 'Mover a otro espacio');
  await page.getByRole('menuitem', { name: 'dos' }).click();
  await choose(page, 0, 'Eliminar chat');
  await page.click('#confirmYes');

  await expect.poll(() => storedSpaces(world)).toEqual({ uno: [copy], dos: ['b'] });
  await expect.poll(() => stored().map(({ id }) => id)).toEqual(['b', 'closed', copy]);
  expect(stored()[0]?.folder).toBe(join(world.root, 'dos'));
  expect(onDisk(world, copy)).toEqual(['pregunta a', 'respuesta a']);
});

test('an index that never arrived costs no chat and no place, whatever the user does', async () => {
  const before: AppOptions['before'] = ({ context }) => {
    let asked = 0;
    context.registry.wrap('conv:load', (load) => () => (asked++ === 0 ? Promise.reject(new Error('lost')) : load()));
  };
  const { page, world } = await atDesk({ uno: ['a', 'b'] }, { before });
  expect(await page.evaluate(() => window.zuv.chatState._convsLoaded)).toBe(false);

  await write(page, 0, 'Nuevo');
  await expect.poll(() => chatFile(world).chats().at(-1)?.messages).toHaveLength(2);
  await choose(page, 0, 'Renombrar');
  await page.keyboard.type('Otro nombre\n');
  await choose(page, 1, 'Cerrar chat');

  await page.reload();
  await expect
    .poll(async () => (await onScreen(page)).map(([first]) => first))
    .toEqual(['pregunta a', 'pregunta b', 'Nuevo']);
  expect(chatFile(world).chats()).toHaveLength(4);
});

test('a pasted picture is attached once, and the agent gets a copy that exists', async () => {
  const { page, world } = await atDesk({ uno: [null] });
  await page.locator('.panel textarea').evaluate(async (input) => {
    const canvas = new OffscreenCanvas(8, 8);
    canvas.getContext('2d')?.fillRect(0, 0, 8, 8);
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'mi foto.png', { type: 'image/png' }));
    input.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await page.waitForSelector('.attachs img[src^="data:image/png"]');
  await write(page, 0, 'Mira');
  await expect.poll(() => onScreen(page)).toEqual([['Mira', 'Done.']]);

  const paths = [...String(world.claude.runs('turn')[0]?.stdin).matchAll(/^- (\/.*mi_foto\.png)\]$/gm)];
  expect(paths.map(([, path]) => existsSync(String(path)))).toEqual([true]);
  expect(await page.isVisible('.attachs')).toBe(false);
  await page.dblclick('.att-thumb', { delay: 80 });
  await page.waitForSelector('#previewImg[src^="data:image/png"]');
});
