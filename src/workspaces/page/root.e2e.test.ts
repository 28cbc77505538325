import { expect, test } from 'vitest';
import { chatPages, FOLDER } from '../../../test/chat-page.ts';

const open = chatPages();

test('while the data root is away a notice stands, and then everything is saved and free again', async () => {
  const { page, api, inside } = await open();
  const notice = page.getByText('No se encuentra tu carpeta de Telvano');
  await api.emit('onRootState', { there: true });
  expect(await api.calls('wsResolve')).toEqual([]);
  for (const _time of [1, 2]) await api.emit('onRootState', { there: false });
  await api.answer('wsResolve', { ok: false, folder: FOLDER });
  expect([await notice.count(), await page.isVisible('#wsLock')]).toEqual([1, true]);
  expect(await page.getByRole('button', { name: 'Localizar carpeta' }).count()).toBe(0);

  await inside.evaluate(({ workspaces }) => Object.assign(workspaces.activeWs() ?? {}, { name: 'Nuevo' }));
  await api.emit('onRootState', { there: true });
  await api.answer('wsResolve', { ok: true, folder: FOLDER });
  expect([await notice.count(), await page.isVisible('#wsLock')]).toEqual([0, false]);
  await expect.poll(async () => JSON.stringify((await api.calls('uiSave')).at(-1))).toContain('Nuevo');
});
