import { expect, test } from 'vitest';
import { chatPages } from '../../../test/chat-page.ts';

const open = chatPages();

test("the store's troubles reach the user as toasts", async () => {
  const { page, api } = await open();
  await api.emit('onStoreReadOnly', { why: 'broken' });
  expect(await page.textContent('#toast')).toContain('No he podido cargar el archivo de chats');
  await api.emit('onStoreTrouble', { trouble: 'disk-full' });
  expect(await page.textContent('#toast')).toContain('El disco está lleno');
});
