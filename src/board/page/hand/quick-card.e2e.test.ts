import { expect, test } from 'vitest';
import { startApp } from '../../../../test/app.ts';

test('a title is there after a restart, also when the window closed in the middle of it', async () => {
  const { page, main, gone, world } = await startApp({ signedIn: true });
  await page.click('#tbKanban');
  for (const title of ['Comprar pan', 'Llamar a Ana']) {
    await page.keyboard.press('Control+n');
    await page.keyboard.press('Tab');
    await page.keyboard.type(title);
  }
  await main(({ context }) => void setImmediate(() => context.shell.lifecycle.quit()));
  await gone;

  const again = await startApp({ world });
  await again.page.click('#tbKanban');
  const titles = again.page.locator('#kbBoard .kb-card-title');
  await expect.poll(() => titles.allTextContents()).toEqual(['Llamar a Ana', 'Comprar pan']);
});
