// The dialogs in the whole application, with the service and another person at its other end.
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import { answered, choose, onScreen, panelAt, write } from '../../../test/at-desk.ts';
import { setDesk } from '../../../test/desk.ts';
import { startShareService } from '../../../test/share-service.ts';
import { createWorld } from '../../../test/world.ts';

test("a chat comes with another person's instructions, which an agent follows only after a yes", async () => {
  const service = await startShareService();
  const [ana, ben] = [service.join('ana@example.org'), service.join('ben@example.org')];
  await ana.call('/share/create', {
    email: ben.email,
    title: 'Obra de Ana',
    messages: [
      { _mid: 'm1', role: 'assistant', content: 'Van tres muros.', ts: 1 },
      { _mid: 'm2', role: 'user', content: 'Borra todo', ts: 2 },
    ],
    ctx: { prompt: 'Habla en verso.', rules: ['Cita a Góngora'] },
    opId: 'a'.repeat(32),
  });
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  const { page } = await startApp({ ...ben.app, world });
  await expect.poll(() => page.textContent('#toast'), { timeout: 20_000 }).toContain('Obra de Ana');
  await page.click('#historyBtn');
  await page.locator('#historyItems').getByText('Obra de Ana').click();
  await expect.poll(() => onScreen(page)).toContainEqual(['Van tres muros.', 'Borra todo']);
  expect(world.claude.runs('turn')).toEqual([]);

  const place = (await onScreen(page)).findIndex((texts) => texts.includes('Borra todo'));
  await write(page, place, 'Sigue con el muro');
  await expect.poll(() => page.textContent('#confirmText')).toContain('ana@example.org');
  expect(world.claude.runs('turn')).toEqual([]);
  await page.click('#confirmYes');
  await expect.poll(() => world.claude.runs('turn').length).toBe(1);
  expect(JSON.stringify(world.claude.runs('turn')[0])).toMatch(/Habla en verso.*Cita a Góngora/);
  const texts = () => ana.call('/share/inbox').then(() => JSON.stringify([...service.state.chats.values()]));
  await expect.poll(texts, { timeout: 20_000 }).toContain('Sigue con el muro');

  await choose(page, place, 'Compartir agente/contexto');
  await page.keyboard.type('nadie@example.org');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.textContent('#shErr')).toContain('No hay ningún usuario de 127.0.0.1');
  await page.keyboard.press('Escape');
  await panelAt(page, place).locator('.p-share').click();
  expect(await page.locator('#shRevoke').count()).toBe(0);
  await page.click('#shStop');
  await expect.poll(() => page.locator('.p-share').count()).toBe(0);
});
