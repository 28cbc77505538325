import { expect, test } from 'vitest';
import { startApp } from '../../../../test/app.ts';
import { written } from '../../../../test/at-desk.ts';
import { setDesk } from '../../../../test/desk.ts';
import { createWorld } from '../../../../test/world.ts';

test('the manager answers through a reload and after a kill, once each, and keeps what is being written', async () => {
  const world = setDesk(createWorld(), { uno: [] });
  const app = await startApp({ world });
  let { page } = app;
  /** The messages, without the welcome. */
  const said = async () => (await page.locator('#zuvChatMsgs > .msg > :is(.md, .msg-text)').allInnerTexts()).slice(1);
  const runs = () => world.claude.runs('turn').length;

  await page.keyboard.press('Control+1');
  world.claude.script(
    [
      { do: 'say', text: 'Primera' },
      { do: 'gate', name: 'first' },
    ],
    [
      { do: 'gate', name: 'second' },
      { do: 'say', text: 'Tarde' },
    ],
    [{ do: 'say', text: 'Segunda' }],
  );
  await page.keyboard.type('Uno');
  await page.keyboard.press('Enter');
  await expect.poll(() => world.claude.runs('turn')[0]?.waitingAt).toBe('first');
  // Long enough to be stored only now and then.
  const draft = 'a medias '.repeat(5000);
  await page.fill('#zuvAsk', draft);
  await page.reload();
  page = await app.openPage();
  world.claude.open('first');
  await expect.poll(said).toEqual(['Uno', 'Primera']);
  expect([runs(), (await page.inputValue('#zuvAsk')) === draft]).toEqual([1, true]);

  await page.fill('#zuvAsk', 'Dos');
  await page.keyboard.press('Enter');
  await expect.poll(() => world.claude.runs('turn')[1]?.waitingAt).toBe('second');
  await page.keyboard.type('y más');
  await written(page);
  await app.kill();

  ({ page } = await startApp({ world }));
  await expect.poll(said, { timeout: 20_000 }).toEqual(['Uno', 'Primera', 'Dos', 'Segunda']);
  expect(await page.inputValue('#zuvAsk')).toBe('y más');
}, 120_000);
