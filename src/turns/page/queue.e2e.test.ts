import { expect, test } from 'vitest';
import { chatPages } from '../../../test/chat-page.ts';

const open = chatPages();

test('messages for an agent at work wait below the answer, and the keyboard reaches what can be done with them', async () => {
  const { api, page, panels } = await open(['a']);
  await api.always('convUpsertSync', { ok: true });
  const input = page.locator('.panel textarea');
  for (const text of ['uno', 'dos', 'tres', 'cuatro']) {
    await input.fill(text);
    await input.press('Enter');
  }
  await expect.poll(panels).toEqual(['a: Hola,Hecho,uno | dos,tres,cuatro']);
  const shown = () => page.locator('.msg.user > .msg-text').allTextContents();
  const rows = page.locator('.msg.queued > .queue-row');
  expect(await rows.allTextContents()).toEqual(Array(3).fill('en cola↑ dirigir ahora✕ eliminar'));

  await page.keyboard.press('Shift+F6');
  await page.keyboard.press('Enter');
  expect(await shown()).toEqual(['Hola', 'uno', 'dos', 'tres']);
  expect(await input.evaluate((field) => document.activeElement === field)).toBe(true);

  await rows.last().getByRole('button', { name: 'dirigir' }).click();
  expect(await shown()).toEqual(['Hola', 'uno', 'tres', 'dos']);
  expect(await rows.count()).toBe(1);
});
