/*
 * Opens a stored chat that ends on the mark of an interruption, and checks in the page that its
 * task is asked for once and the mark disappears.
 */
import { expect, test } from 'vitest';
import { chatPages, FOLDER, talk } from '../../../../test/chat-page.ts';

const open = chatPages();

test('the mark of a restart leaves the chat as its task goes on', async () => {
  const spaces = [{ id: 'w1', name: 'Uno', folder: FOLDER, panels: ['a'] }];
  const { api, panel, enter } = await open({ panels: 0, spaces, resumes: true });
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  await enter('w1');
  await api.answer('convGet', talk('Pinta', '⚠ Interrumpido — se detuvo antes de terminar.'));
  await expect.poll(() => api.calls('requestTurn')).toHaveLength(1);
  // One entry means that the note pushed for the agent is not drawn either.
  expect(await panel(0).locator('.msg').allTextContents()).toEqual([expect.stringContaining('Pinta')]);
});
