import { join } from 'node:path';
import { expect, test } from 'vitest';
import { atDesk, goTo, panelAt } from '../../test/at-desk.ts';
import { isRunning } from '../../test/processes.ts';
import { installDictation } from '../../test/standins/dictation.ts';

async function atDeskWithOwnResources() {
  const app = await atDesk(
    { Uno: ['a'], Dos: ['b'] },
    {
      // The program lies beside the application's folder, and the real one is that of every test.
      before: ({ context }) => {
        const { fs, folders } = context.services;
        const link = `${folders.home}/app`;
        fs.symlinkSync(folders.application, link);
        folders.application = link;
      },
    },
  );
  return { ...app, install: () => installDictation(join(app.world.home, 'app')) };
}

test('the shortcut says what is missing, and with the program dictates into the composer', async () => {
  const { page, install } = await atDeskWithOwnResources();
  const composer = panelAt(page, 0).locator('textarea');
  await composer.click();
  await page.keyboard.press('Control+d');
  await page.getByText('Para dictar hace falta instalar el programa helper/zuv-dictate.').waitFor();

  const program = install();
  await page.keyboard.press('Control+d');
  await page.getByText('Grabando…').waitFor();
  program.say('P revisa', 'F Revisa el código');
  await expect.poll(() => composer.inputValue()).toBe('Revisa el código ');
  await page.keyboard.type('main.ts ');
  program.say('F por favor', 'P y desp');
  await expect.poll(() => composer.inputValue()).toBe('Revisa el código main.ts por favor y desp');
  await page.evaluate(() => window.zuv.showToast('Otra cosa', 1));
  await page.getByText('Grabando…').waitFor();

  await page.keyboard.press('Control+d');
  expect(await composer.inputValue()).toBe('Revisa el código main.ts por favor y desp ');
  expect(await page.isVisible('#toast')).toBe(false);
  await expect.poll(() => program.runs().map(({ pid }) => isRunning(pid))).toEqual([false]);
});

test('the microphone goes off when its workspace is left, and when the page is loaded again', async () => {
  const { page, main, install } = await atDeskWithOwnResources();
  const program = install();
  const running = () => program.runs().map(({ pid }) => isRunning(pid));
  const draft = () => page.locator('.panel textarea:visible').inputValue();
  await page.keyboard.press('Control+d');
  await expect.poll(running).toEqual([true]);
  program.say('F uno', 'P dos');
  await expect.poll(draft).toBe('uno dos');

  await goTo(page, 'Dos');
  await expect.poll(running).toEqual([false]);
  expect(await draft()).toBe('');
  await goTo(page, 'Uno');
  await expect.poll(draft).toBe('uno dos');

  await page.keyboard.press('Control+d');
  await expect.poll(running).toEqual([false, true]);
  await main(({ context }) => context.mainWin()?.reload());
  await expect.poll(running).toEqual([false, false]);
});
