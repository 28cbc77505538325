import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { launchApp, startApp } from '../../test/app.ts';
import { attach, DEBUGGING_PORT } from '../../test/attach.ts';
import { rewriteLayout, storedWorkspaces } from '../../test/desk.ts';
import { applicationOf, currentKit } from '../../test/kit.ts';
import { isRunning } from '../../test/processes.ts';
import { errorLog, pointAtRoot } from '../../test/profile.ts';
import { DEFAULT_EMAIL } from '../../test/standins/index.ts';
import { createWorld } from '../../test/world.ts';
import { browserFolderOf } from '../shell/main/index.ts';

const text = (...path: string[]) => readFileSync(join(...path), 'utf8');

test('a first run asks for the folder, signs in, and signs out again from the menu', async () => {
  const world = createWorld();
  const app = await startApp({
    world,
    before: ({ control, context }) => control.answerNextDialog(`${context.services.folders.home}/Mi trabajo`),
  });
  const { page, control } = app;
  const root = join(world.home, 'Mi trabajo');
  expect(text(world.profile, 'zuv-root')).toBe(root);
  expect(text(root, '.zuv', 'root-id')).toMatch(/^zuv-[0-9a-f]{24}$/);

  world.claude.scriptCommand('login', [{ do: 'exit', code: 0 }]);
  await page.getByRole('button', { name: 'Iniciar sesión con Claude' }).click();
  await page.getByText('Sign-in was not completed.').waitFor();
  await page.getByRole('button', { name: 'Iniciar sesión con Claude' }).click();
  await page.locator('#chat').waitFor();
  await expect.poll(async () => JSON.stringify(await control.menu())).toContain(`Claude: ${DEFAULT_EMAIL}`);

  await control.choose('Cuentas', 'Cerrar sesión de Claude');
  await page.locator('#oauthBtn').waitFor();
  expect(errorLog(world)).toEqual([]);
});

test('without a display to ask on, the first run takes the Documents folder; a hanging CLI holds nothing up', async () => {
  const world = createWorld();
  world.claude.always('hang', 'status');
  const { page } = await startApp({
    world,
    before: ({ waits }) => Object.assign(waits.accounts, { statusQuestion: 200 }),
  });
  expect(await page.evaluate(() => window.api.zuvRootSync()?.root)).toBe(world.root);
  expect(await page.locator('#oauthBtn').isVisible()).toBe(true);
});

test('a quit in the middle of the start leaves no hanging CLI behind', async () => {
  const world = createWorld();
  world.claude.always('hang', 'status');
  const app = await launchApp({ world });
  await expect.poll(() => world.claude.runs('status')).toHaveLength(1);
  await app.control.choose('Telvano', 'Salir de Telvano');
  expect(await app.exitCode).toBe(0);
  await expect.poll(() => world.claude.runs().filter(({ pid }) => isRunning(pid))).toEqual([]);
});

test('a root that was moved and renamed is found again, and the stored paths follow it', async () => {
  const first = await startApp({ signedIn: true });
  const { world } = first;
  const space = (root: string) => ({ folder: `${root}/a`, name: `${world.root}-backup` });
  await first.control.choose('Telvano', 'Salir de Telvano');
  expect(await first.exitCode).toBe(0);
  rewriteLayout(
    world,
    storedWorkspaces(world).map((workspace) => ({ ...workspace, ...space(world.root) })),
  );

  const moved = join(world.home, 'Desktop', 'Renamed');
  mkdirSync(join(moved, '..'));
  renameSync(world.root, moved);
  const { page } = await startApp({ world });
  // The notice comes and goes soon after the first statement of the page.
  await page.reload({ waitUntil: 'commit' });
  await page.getByText('Carpeta raíz de datos movida: rutas actualizadas').waitFor();
  expect(await page.evaluate(() => JSON.parse(String(localStorage.getItem('workspaces'))))).toMatchObject([
    space(moved),
  ]);
  expect(() => text(world.profile, 'zuv-root-moved')).toThrow('ENOENT');
  expect(() => text(world.profile, 'zuv-root-moved-convs')).toThrow('ENOENT');
});

test('choosing another folder restarts on it, and cancelling changes nothing', async () => {
  const app = await startApp();
  const other = join(app.world.home, 'Other');
  mkdirSync(other);
  for (const answer of [null, other]) {
    await app.control.answerNextDialog(answer);
    await app.control.choose('Telvano', 'Cambiar carpeta de Telvano…');
  }
  expect(await app.exitCode).toBe(0);
  const page = await (await app.relaunched()).openPage();
  expect(await page.evaluate(() => window.api.zuvRoot())).toMatchObject({ root: other, movedFrom: '' });
});

test('a missing browser is one sentence, and the next launch is not locked out', async () => {
  const failed = await launchApp({ env: { ZUV_BROWSER: '/no/such/chromium' } });
  expect(await failed.exitCode).toBe(1);
  const complaints = errorLog(failed.world).filter((line) => line.startsWith('browser failed'));
  expect(complaints).toEqual([expect.stringContaining('/no/such/chromium')]);
  await startApp({ world: failed.world });
});

test('the two built scripts start one application, whose browser inherits no password', async () => {
  const world = createWorld();
  pointAtRoot(world);
  const inherited = join(world.folder, 'inherited');
  const ZUV_BROWSER = join(world.folder, 'browser');
  writeFileSync(ZUV_BROWSER, `#!/bin/sh\nenv >> "${inherited}"\nexec "${currentKit().chromium}" "$@"\n`, {
    mode: 0o755,
  });
  function launch(more: Record<string, string>) {
    const env = { ...world.env, ZUV_BROWSER_ARGS: DEBUGGING_PORT, ZUV_LOGIN_PASS: 'hunter2', ...more };
    const child = spawn(process.execPath, [join(applicationOf(currentKit()), 'main.cjs')], { env, stdio: 'ignore' });
    onTestFinished(() => void child.kill());
    return { child, ended: once(child, 'exit') };
  }

  expect(await launch({ ZUV_BROWSER: '/no/such/chromium' }).ended).toEqual([1, null]);
  const complaints = errorLog(world);
  const { child, ended } = launch({ ZUV_BROWSER });
  const { browser, page } = await attach(browserFolderOf(world.profile));
  await page.getByRole('button', { name: 'Iniciar sesión con Claude' }).waitFor();
  expect(await launch({ ZUV_BROWSER }).ended).toEqual([0, null]);
  await browser.close();
  child.kill();
  expect(await ended).toEqual([0, null]);
  expect(text(inherited).match(/^(?:HOME|ZUV_LOGIN_PASS)=/gm)).toEqual(['HOME=']);
  expect(errorLog(world)).toEqual(complaints);
});
