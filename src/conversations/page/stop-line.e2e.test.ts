import { expect, test } from 'vitest';
import { chatPages, queued, talk } from '../../../test/chat-page.ts';
import type { ChatPanel } from './index.ts';

const open = chatPages();

test('the line of a stopped chat stands above what waits, and counts up while it stays the last word', async () => {
  const { inside, panel, api, startLoad } = await open(['a']);
  const show = (...texts: string[]) =>
    inside.evaluate(({ conversations }, texts) => {
      const host = conversations.hostOf(conversations.chatState.panels[0] as ChatPanel);
      for (const text of texts) host.showStopLine(text);
    }, texts);
  const rows = () => panel(0).locator('> *').allTextContents();
  await inside.evaluate(
    ({ conversations }, msg) =>
      conversations.hostOf(conversations.chatState.panels[0] as ChatPanel).drawQueued({ msg }),
    queued('Después'),
  );
  await show('⏸ Uno', '⏸ Uno', '⏸ Uno', '⏸ Dos');
  expect((await rows()).slice(-3)).toEqual(['⏸ Uno ×3', '⏸ Dos', expect.stringContaining('Después')]);

  await api.hold('convGet');
  await startLoad(0, 'b');
  await api.answer('convGet', talk('Otra', 'Hecha'));
  await show('⏸ Dos');
  expect((await rows()).at(-1)).toBe('⏸ Dos');
});
