import { expect, onTestFinished, test } from 'vitest';
import { startPageBench } from '../../../test/page.ts';
import type * as conversations from './index.ts';

test("the store's troubles reach the user as toasts", async () => {
  const bench = await startPageBench<{ conversations: typeof conversations }>(['conversations']);
  onTestFinished(bench.close);
  const { page, api, inside } = await bench.open();
  await inside.evaluate(({ conversations, context }) => conversations.followStoreNotices(context));
  await api.emit('onStoreReadOnly', { why: 'broken' });
  expect(await page.textContent('#toast')).toContain('No he podido cargar el archivo de chats');
  await api.emit('onStoreTrouble', { trouble: 'disk-full' });
  expect(await page.textContent('#toast')).toContain('El disco está lleno');
});
