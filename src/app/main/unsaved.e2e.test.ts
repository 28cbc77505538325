import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import { eventually } from '../../../test/attach.ts';
import { startDisplay } from '../../../test/display.ts';
import { zuvPaths } from '../../workspaces/main/index.ts';

test('a quit on a full disk asks after the last window has closed, and saves once there is room', async () => {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const app = await startApp({ env: { DISPLAY: display.name } });
  const ballast = join(app.world.home, 'ballast');
  writeFileSync(ballast, '');
  await app.main(({ context }, filling) => {
    const { existsSync, promises } = context.services.fs;
    const { open } = promises;
    promises.open = (path, flags, mode) => {
      const fails = flags === 'wx' && /conversations|unsaved-chats/.test(String(path)) && existsSync(filling);
      return fails ? Promise.reject(Object.assign(new Error('no space'), { code: 'ENOSPC' })) : open(path, flags, mode);
    };
  }, ballast);

  await app.page.evaluate(() => void window.api.convUpsert({ id: 'new' }).then(() => window.api.quit()));
  const windows = app.page.context();
  const question = await eventually('the question', () =>
    windows.pages().find((page) => page.url().endsWith('/dialog.html')),
  );
  expect(windows.pages()).toEqual([question]);
  rmSync(ballast);
  const press = async () => {
    // The window may close before the key's answer is back.
    await question.keyboard.press('Enter').catch(() => {});
    return Promise.race([app.exitCode, 'asking']);
  };
  await expect.poll(press).toBe(0);
  expect(JSON.parse(readFileSync(zuvPaths(app.world.root).conv, 'utf8'))).toEqual([{ id: 'new' }]);
});
