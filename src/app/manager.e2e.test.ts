// The manager in the whole application: what it is told, what it does to the board, and what a kill leaves of it.
import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { answered } from '../../test/at-desk.ts';
import { storedBoard } from '../../test/board-file.ts';
import { setDesk } from '../../test/desk.ts';
import { createWorld } from '../../test/world.ts';

test('it fills the board, and answers each message once, in their order, through a kill', async () => {
  const world = setDesk(createWorld(), { tienda: ['a'], blog: [] }, [answered('a')]);
  const wish = { title: 'x'.repeat(200), priority: 'critical', workspaceName: 'tienda' };
  const order = `@@ZUV:kanban_add:${Buffer.from(JSON.stringify(wish)).toString('base64')}@@`;
  world.claude.script(
    [
      { do: 'gate', name: 'one' },
      { do: 'say', text: `Apuntada.\n${order}` },
    ],
    [{ do: 'gate', name: 'two' }],
  );
  const turns = () => world.claude.runs('turn');
  const first = await startApp({ world });
  await first.page.keyboard.press('Control+1');
  for (const text of ['uno', 'dos', 'tres']) {
    await first.page.keyboard.type(text);
    await first.page.keyboard.press('Enter');
  }
  await expect.poll(() => turns().at(-1)?.waitingAt).toBe('one');
  world.claude.open('one');
  await expect.poll(() => turns().at(-1)?.waitingAt).toBe('two');
  await first.kill();

  world.claude.script([{ do: 'say', text: 'Segunda.' }], [{ do: 'say', text: 'Tercera.' }]);
  const { page } = await startApp({ world });
  await page.keyboard.press('Control+1');
  const said = () => page.locator('#zuvChatMsgs > .msg > :is(.md, .msg-text)').allInnerTexts();
  await expect
    .poll(async () => (await said()).slice(1), { timeout: 30_000 })
    .toEqual(['uno', 'Apuntada.', 'dos', 'Segunda.', 'tres', 'Tercera.']);
  expect(turns()).toHaveLength(4);
  for (const part of ['[WORKSPACES MAP — ', 'LIVE AGENT STATE', '[KANBAN board:']) {
    expect(turns()[0]?.stdin).toContain(part);
  }
  const [board] = storedBoard(world).value.boards;
  expect(Object.values(board?.cards ?? {})).toEqual([
    expect.objectContaining({ title: 'x'.repeat(140), priority: 'none', column: 'waiting', workspaceId: 'tienda' }),
  ]);
});
