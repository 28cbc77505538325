import { readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { written } from '../../test/at-desk.ts';
import { DEBUGGING_PORT } from '../../test/attach.ts';
import { errorLog } from '../../test/profile.ts';
import { MiB } from '../base/sizes.ts';
import { zuvPaths } from '../workspaces/main/index.ts';

test('quitting right after a change loses nothing: the page saves, then the stores write', async () => {
  const app = await startApp({
    // A slow disk.
    before: ({ context }) => {
      const { promises } = context.services.fs;
      const { rename } = promises;
      promises.rename = (from, to) => new Promise((later) => setTimeout(later, 300)).then(() => rename(from, to));
    },
  });
  await app.page.evaluate(() => {
    addEventListener('pagehide', () => void window.api.convUpsert({ id: 'while leaving' }));
    localStorage.setItem('draft', 'last words');
    void window.api.convUpsert({ id: 'just before' });
    void window.api.quit();
  });
  expect(await app.exitCode).toBe(0);
  const stored = readFileSync(zuvPaths(app.world.root).conv, 'utf8');
  expect(JSON.parse(stored)).toEqual([{ id: 'just before' }, { id: 'while leaving' }]);
  const { page } = await startApp({ world: app.world });
  expect(await page.evaluate(() => localStorage.getItem('draft'))).toBe('last words');
});

test('page storage survives a kill', async () => {
  const app = await startApp();
  await app.page.evaluate(() => localStorage.setItem('draft', 'ñ 🙂'));
  await written(app.page);
  await app.kill();
  const { page } = await startApp({ world: app.world });
  expect(await page.evaluate(() => localStorage.getItem('draft'))).toBe('ñ 🙂');
});

test('a full disk under its output and a closed terminal end neither the application nor its agents', async () => {
  // Without a window for its user, the second would end it.
  const env = { DISPLAY: ':none', ZUV_BROWSER_ARGS: `${DEBUGGING_PORT} --headless` };
  const { main, page, world } = await startApp({ output: '/dev/full', env });
  const agent = await main(({ context }) => {
    const { pid } = context.agents.processes.spawn('/bin/sleep', ['600'], {});
    console.log('Nobody');
    console.error('reads');
    process.stdout.write('this.');
    process.kill(process.pid, 'SIGHUP');
    return pid;
  });
  await main(() => new Promise((later) => setTimeout(later, 100)));
  expect(await page.evaluate(() => window.api.liveReqs())).toEqual([]);
  expect(process.kill(Number(agent), 0)).toBe(true);
  expect(errorLog(world)).toEqual([]);
});

test('a fault of either half stands in the error log, without what it quotes', async () => {
  const { main, page, world } = await startApp();
  await main(({ context: { registry } }) => {
    registry.removeHandler('fs:exists');
    registry.handle('fs:exists', (path) => Reflect.get(globalThis, path).there);
  });
  await page.evaluate(async () => {
    await window.api.pathExists('hunter2').catch(() => {});
    setTimeout(() => Reflect.get(window, 'hunter2').here);
  });
  const WHAT = 'TypeError: Cannot read properties of undefined';
  await expect.poll(() => errorLog(world)).toEqual([`fault ${WHAT}`, `page fault ${WHAT}`]);
  const log = join(world.profile, 'main-errors.log');
  expect(readFileSync(log, 'utf8')).not.toMatch(/hunter2|reading/);
  // They would fail this test.
  rmSync(log);
});

test('the shell channels answer the page, and a channel without a handler rejects', async () => {
  const { page, world } = await startApp();
  const file = (name: string, size: number) => {
    writeFileSync(join(world.home, name), 'x');
    truncateSync(join(world.home, name), size);
    return join(world.home, name);
  };
  const link = join(world.home, 'dangling');
  symlinkSync('nowhere', link);
  const paths = [file('empty', 0), file('cap', 64 * MiB), file('over', 64 * MiB + 1), world.home, link, ''];
  const answers = await page.evaluate(async (all) => {
    const { pathExists, readFileBuffer } = window.api;
    const answered = [];
    for (const path of all) answered.push([await pathExists(path), (await readFileBuffer(path))?.length ?? null]);
    return answered;
  }, paths);
  expect(answers).toEqual([
    [true, 0],
    [true, 64 * MiB],
    [true, null],
    [true, null],
    [false, null],
    [false, null],
  ]);
  expect(await page.evaluate(() => window.api.liveReqs())).toEqual([]);
  await expect(page.evaluate(() => window.api.geminiModels())).rejects.toThrow(
    "No handler registered for 'gemini:models'",
  );
});

test('menu, keys and tray reach the page, and the page reaches them', async () => {
  const { page, control } = await startApp({ signedIn: true });
  const heard = await page.evaluateHandle(() => {
    const events: unknown[] = [];
    window.api.onWsAction((action) => events.push(action));
    window.api.onOpenImport((source) => events.push(source));
    window.api.onOpenSettings((tab) => events.push(tab));
    window.api.onNewPanel(() => events.push('panel'));
    window.api.setNewPanelAccel('Cmd+Shift+J');
    window.api.setNewPanelAccel('');
    window.api.setBusy(true);
    return events;
  });
  await expect.poll(control.tray).toMatchObject({ tooltip: 'Telvano — pensando…' });
  await control.choose('Espacio de trabajo', 'Loops (este espacio)');
  await control.choose('Ajustes', 'Importar', 'Cursor');
  await control.chooseTray('Ajustes…');
  await expect.poll(() => heard.jsonValue()).toEqual(['loops', 'cursor', 'telegram']);
  await page.keyboard.press('Control+T');
  await page.keyboard.press('Control+Shift+J');
  await expect.poll(() => heard.jsonValue()).toEqual(['loops', 'cursor', 'telegram', 'panel']);

  await control.emitPower('lock-screen');
  await page.locator('html.zuv-window-inactive').waitFor({ state: 'attached' });
});
