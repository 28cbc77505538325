import { expect, test } from 'vitest';
import { chatPages } from '../../../test/chat-page.ts';

const open = chatPages();

test('a trouble of the store stands until it is over, and covers neither the top bar nor a chat', async () => {
  const { page, api } = await open();
  const topOf = (selector: string) => page.locator(selector).evaluate((element) => element.getBoundingClientRect().top);
  const before = await topOf('.topbar');
  await api.emit('onStoreTrouble', { trouble: 'write-failed' });
  await api.emit('onStoreTrouble', { trouble: 'disk-full' });
  await api.emit('onStoreReadOnly', { why: 'broken' });
  expect(await page.textContent('#toast')).toContain('No he podido cargar el archivo de chats');
  expect(await page.innerText('#notices')).toMatch(/^El disco está lleno.*No se ha perdido nada/);
  const bottom = await page.locator('#notices').evaluate((element) => element.getBoundingClientRect().bottom);
  await expect.poll(() => topOf('.topbar')).toBe(bottom);

  await api.emit('onStoreTrouble', { trouble: null });
  expect(await page.isVisible('#notices')).toBe(false);
  await expect.poll(() => topOf('.topbar')).toBe(before);
});
