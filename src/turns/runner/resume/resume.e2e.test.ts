import { expect, test } from 'vitest';
import { chatPages, talk } from '../../../../test/chat-page.ts';

const open = chatPages();

test('the mark of a restart leaves the chat as its task goes on', async () => {
  const { api, panel, startLoad } = await open({ resumes: true });
  await api.always('wsResolve', { ok: true, folder: '/data/uno' });
  await startLoad(0, 'a');
  await api.answer('convGet', talk('Pinta', '⚠ Interrumpido — se detuvo antes de terminar.'));
  await expect.poll(() => api.calls('requestTurn')).toHaveLength(1);
  expect(await panel(0).locator('.msg').allTextContents()).toEqual([expect.stringContaining('Pinta')]);
});
