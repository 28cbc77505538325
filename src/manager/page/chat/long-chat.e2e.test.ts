import { writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startApp } from '../../../../test/app.ts';
import { setDesk } from '../../../../test/desk.ts';
import { createWorld } from '../../../../test/world.ts';
import { DAY } from '../../../base/durations.ts';
import { storageLogOf } from '../../../shell/main/storage.ts';

const MESSAGES = 3000;
const START = new Date(2026, 0, 1, 12).getTime();

test('what was said long ago to the manager moves into the history by itself, and is found there', async () => {
  const world = setDesk(createWorld(), { uno: [] });
  const history = Array.from({ length: MESSAGES }, (_, at) => ({
    role: at % 2 ? 'assistant' : 'user',
    content: `palabra${at} `.padEnd(1000, 'texto '),
    ts: START + Math.floor(at / 100) * DAY,
  }));
  writeFileSync(storageLogOf(world.profile), `${JSON.stringify(['zuvHistory', JSON.stringify(history)])}\n`);
  const { page } = await startApp({ world });
  await page.keyboard.press('Control+1');
  const stored = () => page.evaluate(() => localStorage.getItem('zuvHistory')?.length ?? 0);
  const before = await stored();
  await expect.poll(stored, { timeout: 60_000 }).toBeLessThan(before / 2);

  // Where the chat now begins, it says where the rest is.
  await page.focus('#zuvChatMsgs');
  const firstSaid = () => page.locator('#zuvChatMsgs > .msg').nth(1).innerText();
  await expect
    .poll(async () => {
      await page.keyboard.press('Home');
      return firstSaid();
    })
    .toMatch(/historial de chats: «Telvano, \d.* 2026»/);

  await page.keyboard.press('Control+f');
  await page.keyboard.type('palabra7 ');
  await page.locator('.gs-item', { hasText: 'Telvano, 1–' }).click();
  await expect.poll(() => page.locator('.panel .msg', { hasText: 'palabra7 ' }).count()).toBe(1);
  await page.click('#historyBtn');
  expect(await page.locator('#historyItems').innerText()).toMatch(/Telvano, .* 2026\n+Telvano, 1–1\d ene 2026/);
}, 180_000);
