// The application's own views, used from a browser elsewhere while life goes on.
import { expect, test } from 'vitest';
import { answered, onDisk, panelAt } from '../../test/at-desk.ts';
import { boardOf, cardOf, places, putBoard, storedBoard } from '../../test/board-file.ts';
import { chatFile, said } from '../../test/conversations.ts';
import { setDesk } from '../../test/desk.ts';
import { startShareService } from '../../test/share-service.ts';
import { holdAnswers, startWeb } from '../../test/web.ts';
import { createWorld } from '../../test/world.ts';

test('menus, questions and the board by keys and by hand on a slow line, with texts that would like to be more than that', async () => {
  const hostile = '<img src=x onerror="ran=1"><script>ran=1</script>';
  const messages = [said('Hola'), said(`Toma ${hostile}`, { role: 'assistant' })];
  const chats = [{ id: 'a', title: hostile, updatedAt: 1, messages }, answered('b')];
  const world = setDesk(createWorld(), { uno: ['a', 'b'] }, chats);
  const cards = ['k1', 'k2', 'k3', 'k4', 'k5'].map((id) => cardOf(id));
  const review = [cardOf('k8', { title: hostile, content: hostile })];
  putBoard(world, boardOf({ waiting: cards, review, done: [cardOf('k6'), cardOf('k7')] }));
  const web = await startWeb({ world });
  const page = await web.open();
  web.line.delay = 100;
  await panelAt(page, 1).locator('.messages').focus();
  // Whoever sees a menu, a question or a list goes on, though the server still saves what has opened it.
  const answerMenu = await holdAnswers(page, 'contextmenu');
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menuitem', { name: 'Eliminar' }).waitFor();
  const answerEnter = await holdAnswers(page, '"Enter"');
  for (const key of ['ArrowUp', 'Enter']) await page.keyboard.press(key);
  answerMenu();
  await page.locator('#confirmYes').waitFor();
  for (const key of ['Tab', 'Enter']) await page.keyboard.press(key);
  answerEnter();
  await expect.poll(() => onDisk(world, 'b')).toBeUndefined();

  const stored = () => storedBoard(world).value.boards[0]?.cardOrder;
  await page.click('#tbKanban');
  await page.locator('#kbBoard .kb-card').first().focus();
  for (const key of ['ArrowDown', 'ArrowDown', 'Alt+ArrowRight', 'ArrowLeft', 'Delete']) {
    await page.keyboard.press(key, { delay: 30 });
    await page.waitForTimeout(90);
  }
  await expect.poll(stored).toMatchObject({ waiting: ['k2', 'k4', 'k5'], progress: ['k3'], done: ['k6', 'k7'] });
  await page.keyboard.press('Enter');
  await page.locator('#kbEdTitle').waitFor();
  await page.keyboard.press('Escape');
  await page.locator('#kbEdTitle').waitFor({ state: 'hidden' });

  web.line.delay = 300;
  await page.locator('#kbBoard .kb-card', { hasText: 'k2' }).locator('.kb-card-title').hover();
  await page.mouse.down();
  const box = await page.locator('#kbBoard .kb-card', { hasText: 'k7' }).boundingBox();
  await page.mouse.move((box?.x ?? 0) + 60, (box?.y ?? 0) + 4, { steps: 40 });
  await page.mouse.up();
  await expect.poll(stored).toMatchObject({ waiting: ['k4', 'k5'], done: ['k6', 'k2', 'k7'] });
  await expect.poll(() => places(page)).toMatch(/Completado: k6 k2 k7$/);

  expect(await page.locator('#kbBoard .kb-card-title', { hasText: 'onerror' }).textContent()).toBe(hostile);
  for (const side of [page, await web.server.openPage()]) {
    const made = () => [Reflect.get(window, 'ran'), document.querySelectorAll('[onerror], #web-root script').length];
    expect(await side.evaluate(made)).toEqual([undefined, 0]);
  }

  // Of these buttons the browser sends a click alone, and a drag of the board ends for good with the next press.
  await page.click('#tbVault');
  await page.locator('#zuvVault').waitFor();
});

test('a click counts while another program writes, the share service is silent and page storage is full', async () => {
  const service = await startShareService();
  const ana = service.join('ana@example.org');
  const world = setDesk(createWorld(), { uno: ['a', 'b'] }, [answered('a'), answered('b')]);
  putBoard(world, boardOf({ waiting: [cardOf('k1')] }));
  service.fail('held');
  const web = await startWeb({ ...ana.app, world });
  const page = await web.open();
  world.claude.script([
    { do: 'read', path: 'notes.md' },
    { do: 'gate', name: 'work' },
    { do: 'say', text: 'Listo.' },
  ]);
  await panelAt(page, 0).locator('textarea').click();
  await page.keyboard.type('Sigue');
  // The second half of it would stop the agent.
  await panelAt(page, 0).getByRole('button', { name: 'Enviar' }).dblclick();
  await expect.poll(() => world.claude.runs('turn').at(-1)?.waitingAt).toBe('work');
  await page.click('#tbVault');
  await page.locator('#zuvVault').waitFor();
  const inside = await web.server.openPage();
  const isTaken = (length: number) => {
    try {
      localStorage.setItem('large', 'x'.repeat(length));
      return true;
    } catch (error) {
      return (error as Error).name;
    }
  };
  expect([await inside.evaluate(isTaken, 17_000_000), await inside.evaluate(isTaken, 1)]).toEqual([
    'QuotaExceededError',
    true,
  ]);

  await page.click('#tbKanban');
  await page.locator('#kbBoard .kb-card').waitFor();
  await page.keyboard.press('Control+n');
  const { _zuvTgGen, value } = storedBoard(world);
  for (const board of value.boards) {
    Object.assign(board.cards, { k2: cardOf('k2') });
    board.cardOrder.done = ['k2'];
  }
  putBoard(world, value, _zuvTgGen + 1);
  const chats = chatFile(world).chats();
  chats.find(({ id }) => id === 'b')?.messages?.push(said('de otro programa'));
  chatFile(world).put(chats);
  await page.locator('#kbBoard .kb-inline-agent').waitFor();
  await page.keyboard.type('Pan');
  await page.keyboard.press('Enter');
  await expect.poll(() => places(page)).toBe('Planificado: Pan k1 | En proceso: | Para revisar: | Completado: k2');

  world.claude.open('work');
  await expect.poll(() => onDisk(world, 'a')?.at(-1)).toBe('Listo.');
  expect(onDisk(world, 'b')).toContain('de otro programa');
  expect(await page.locator('#web-tools').isVisible()).toBe(false);
});
