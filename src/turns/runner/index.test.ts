import { expect, test } from 'vitest';
import { openRunner } from '../../../test/runner.ts';

test('a message goes to the agent, and its answer into the chat', async () => {
  const { chat, write, asked } = openRunner();
  const talk = chat();
  await write(talk, 'Pinta');
  expect([talk.panel.busy, asked.map(({ request }) => request.convId)]).toEqual([true, ['c1']]);
  await asked[0]?.answer('Pintado');
  expect(talk.panel.busy).toBe(false);
  expect(talk.disk.chats.get('c1')?.messages).toMatchObject([{ content: 'Pinta' }, { content: 'Pintado' }]);
});
