import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { answered } from '../../test/at-desk.ts';
import { setToWork, WORKING } from '../../test/bench/chats.ts';
import { setDesk } from '../../test/desk.ts';
import { startWeb } from '../../test/web.ts';
import { createWorld } from '../../test/world.ts';

/** The agents write what time it is. */
const shownIn = (page: Page) =>
  page.evaluate(() => Math.max(0, ...(document.body.textContent.match(/\d{13}(?=\.ts)/g) ?? []).map(Number)));

test('two tabs on a slow line keep up with eight agents that write, and are never cut off', async () => {
  const ids = Array.from({ length: WORKING }, (_, at) => `chat${at}`);
  const world = setDesk(createWorld(), { uno: ids }, ids.map(answered));
  world.claude.always([{ do: 'hang' }]);
  const web = await startWeb({ world });
  const tabs = [await web.open(), await web.open()];
  let streams = 0;
  for (const tab of tabs) tab.on('request', (asked) => (streams += Number(asked.url().endsWith('/events'))));
  Object.assign(web.line, { delay: 300, rate: 50_000 });
  const page = await web.server.openPage();
  await setToWork({ ...web.server, page });
  for (let look = 0; look < 5; look++) {
    await page.waitForTimeout(1000);
    const now = await shownIn(page);
    expect(now).toBeGreaterThan(0);
    for (const tab of tabs) await expect.poll(() => shownIn(tab)).toBeGreaterThanOrEqual(now);
  }
  expect(streams).toBe(0);
});
