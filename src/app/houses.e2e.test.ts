// The agents' programs in the whole application: how they arrive, sign in and answer, and what they see of keys.
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, type AppOptions, startApp } from '../../test/app.ts';
import { answered, goTo, onScreen, write, written } from '../../test/at-desk.ts';
import { setDesk } from '../../test/desk.ts';
import type { MainStep } from '../../test/driver/process.ts';
import { type Files, filesIn } from '../../test/files.ts';
import { isRunning } from '../../test/processes.ts';
import { errorLog, pointAtRoot } from '../../test/profile.ts';
import { startAccountsService } from '../../test/standins/accounts.ts';
import { DEVICE_CODE, startGrokVendor } from '../../test/standins/grok.ts';
import type { Step } from '../../test/standins/index.ts';
import { startReleaseSite } from '../../test/standins/releases.ts';
import { createWorld } from '../../test/world.ts';
import { NOT_PREPARED } from '../accounts/missing-programs.ts';

const freshComputer = ({ env }: Awaited<ReturnType<typeof startReleaseSite>>): AppOptions => ({
  env: { ...env, ZUV_TEST_UPKEEP: '1' },
  before: ({ context: { services }, nodeRelease }) => {
    services.endpoints.nodeReleases = String(services.env.RELEASES);
    nodeRelease.NODE_BOOT_LINUX_SHA256 = { x64: String(services.env.NODE_DIGEST) };
  },
});

test('a computer without any agent program gets from the first screen to an answer, also after a cut download', async () => {
  const world = createWorld();
  pointAtRoot(world);
  const site = await startReleaseSite(world);
  const { page } = await startApp({ world, ...freshComputer(site) });
  const status = () => page.textContent('#status');
  await page.click('#oauthBtn');
  await expect.poll(status).toContain('No se pudo iniciar sesión.');
  const cut = site.downloads();

  site.hold();
  await page.click('#oauthBtn');
  await expect.poll(status).toContain('descargando su motor');
  await expect.poll(() => site.downloads()).toBe(cut + 1);
  await page.click('#oauthBtn');
  await written(page);
  site.serve();
  await page.waitForSelector('.panel');
  await write(page, 0, 'Hola');
  await expect.poll(async () => (await onScreen(page))[0]).toEqual(['Hola', 'Done.']);
  expect([site.downloads(), world.claude.runs('login').length]).toEqual([cut + 1, 1]);
  expect(errorLog(world)).toEqual([]);
}, 90_000);

test('Grok alone opens the application: a code, a chat, a stop, and a turn that outlives the application', async () => {
  const world = createWorld();
  pointAtRoot(world);
  const grok = await startGrokVendor(world);
  world.env.OPENAI_API_KEY = 'sk-of-the-user';
  const before: MainStep<unknown> = ({ context: { services } }) => {
    services.endpoints.xaiWeb = String(services.env.XAI_WEB);
  };
  const first = await startApp({ world, before });
  const { page, control } = first;
  const menu = async () => JSON.stringify(await control.menu());
  const inFront = async (at: typeof page) => (await onScreen(at))[0];
  await expect.poll(menu).toContain('Conectar Grok');
  await control.choose('Cuentas', 'Conectar Grok');
  await page.click('#grokSignIn');
  await page.click(`text=${DEVICE_CODE}`);
  await expect.poll(() => page.evaluate(() => window.api.clipRead())).toBe(DEVICE_CODE);
  grok.confirm();
  await page.waitForSelector('.panel');
  await expect.poll(() => page.textContent('#toast')).toBe('Grok conectado');
  await expect.poll(menu).toContain('Grok: ada@example.com');

  await write(page, 0, 'Hola');
  await expect.poll(() => inFront(page)).toEqual(['Hola', 'Hecho.']);
  grok.hold();
  await write(page, 0, 'Trabaja');
  await expect.poll(() => grok.turns()).toHaveLength(2);
  await page.getByRole('button', { name: 'Detener' }).click();
  await page.getByText('⚠ Interrumpido').waitFor();
  await expect.poll(() => grok.turns().filter(({ pid }) => isRunning(pid))).toEqual([]);

  await write(page, 0, 'Sigue');
  await expect.poll(() => grok.turns()).toHaveLength(3);
  await written(page);
  await first.kill();
  grok.release();
  const next = await startApp({ world, before });
  const stopped = expect.stringContaining('⚠ Interrumpido');
  await expect.poll(() => inFront(next.page)).toEqual(['Hola', 'Hecho.', 'Trabaja', stopped, 'Sigue', 'Hecho.']);
  expect(grok.turns().at(-1)?.prompt).toMatch(/Hola.*Hecho\..*Trabaja.*Sigue/s);
  expect(grok.turns().filter(({ env }) => env.includes('sk-of-the-user'))).toEqual([]);
  expect(errorLog(world)).toEqual([]);
}, 90_000);

test('each program sees the key of its own house alone, and no key is left anywhere', async () => {
  const [kimi, claude, users] = ['kimi-leased-0123456789', 'sk-ant-oat01-leased-0123456789', 'sk-ant-of-the-user'];
  const accounts = [
    { id: 1, provider: 'kimi', token: kimi },
    { id: 2, provider: 'claude', token: claude },
  ];
  const service = await startAccountsService({ accounts });
  service.script('credential', ...Array(20).fill({ change: { api_base: 'https://api.kimi.com/coding/v1' } }));
  const chats = [{ ...answered('a'), model: 'kimi:k3' }, answered('b')];
  const world = setDesk(createWorld(), { tienda: ['a', 'b'] }, chats);
  Object.assign(world.env, { QOR_MODELOS_LOCAL: service.origin, ANTHROPIC_API_KEY: users });
  const { page, control, exitCode } = await startApp({ world });
  await page.evaluate((key) => window.api.subscriptionsSetKey(key), service.key);

  const tells = (key: string): Step[] => [
    { do: 'gate', name: 'work' },
    { do: 'say', text: `Mi clave es ${key}.` },
  ];
  await write(page, 0, `Hola ${world.claude.marker(tells(kimi))}`);
  await write(page, 1, `Hola ${world.claude.marker(tells(claude))}`);
  const runs = () => world.claude.runs('turn');
  await expect.poll(() => runs().map(({ waitingAt }) => waitingAt)).toEqual(['work', 'work']);
  const ofKimi = runs().find(({ env }) => env.ZUV_CASA_COMPAT);
  const keyFile = /cat '([^']+)'/.exec(ofKimi?.args.join() ?? '')?.[1] ?? '';
  expect([readFileSync(keyFile, 'utf8'), statSync(keyFile).mode & 0o777]).toEqual([kimi, 0o600]);
  const keys = [kimi, claude, users, service.key];
  const told = runs().map(({ args, env }) => JSON.stringify([env.ZUV_CASA_COMPAT ?? 'claude', args, env]));
  const seen = told.map((text) => [JSON.parse(text)[0], ...keys.filter((key) => text.includes(key))]);
  expect(seen.sort()).toEqual([['claude', claude], ['kimi']]);

  world.claude.open('work');
  const last = async () => (await onScreen(page)).map((texts) => texts.at(-1));
  await expect.poll(last).toEqual(Array(2).fill('Mi clave es [redacted].'));
  await expect.poll(() => existsSync(keyFile)).toBe(false);
  const shown = await page.evaluate(() => document.documentElement.outerHTML + JSON.stringify(localStorage));
  await control.choose('Telvano', 'Salir de Telvano');
  await exitCode;
  const files: Files = { ...filesIn(world.profile), ...filesIn(world.root), ...filesIn(world.env.TMPDIR ?? ''), shown };
  const telling = Object.keys(files).filter((name) => keys.some((key) => files[name]?.includes(key)));
  // What the program itself keeps of its own words.
  expect(telling.filter((name) => !/^tienda\/\.zuv\/[\da-f-]+\.jsonl$/.test(name))).toEqual([]);
}, 90_000);

test('a ChatGPT session that its vendor ends is told once, and its model comes back with the next start', async () => {
  const world = setDesk(createWorld(), { uno: ['a', 'b'] }, [answered('a'), answered('b')]);
  world.codex.signIn();
  const first = await startApp({ world });
  const mainModel = ({ page }: Pick<App, 'page'>) => page.innerText('#railMain');
  await first.page.setViewportSize({ width: 1440, height: 900 });
  await first.page.click('.brandlabel');
  await first.page.click('#railMain');
  for (const name of ['Codex ›', 'GPT-5.5']) await first.page.getByRole('menuitem', { name }).click();
  await expect.poll(() => mainModel(first)).toContain('GPT-5.5');

  const toasts = await first.page.evaluateHandle(() => {
    const texts: string[] = [];
    const place = document.getElementById('toast');
    if (place) new MutationObserver(() => texts.push(String(place.textContent))).observe(place, { childList: true });
    return texts;
  });
  // From the first end on, nothing new goes to ChatGPT.
  world.codex.always([{ do: 'gate', name: 'both' }, { do: 'lostSession' }]);
  await goTo(first.page, 'uno');
  for (const panel of [0, 1]) await write(first.page, panel, 'Hola');
  await expect.poll(() => world.codex.runs('turn').map(({ waitingAt }) => waitingAt)).toEqual(['both', 'both']);
  world.codex.open('both');
  const ended = expect.stringContaining('⚠ ChatGPT session expired');
  const answers = async () => (await onScreen(first.page)).slice(0, 2).map((texts) => texts.at(-1));
  await expect.poll(answers).toEqual([ended, ended]);
  expect(await toasts.jsonValue()).toEqual([expect.stringContaining('ChatGPT session expired')]);
  await expect.poll(() => first.page.textContent('#notices')).toContain('el modelo principal es ahora Opus');
  await write(first.page, 0, 'Otra vez');
  await expect.poll(answers).toEqual(['Done.', ended]);

  await first.page.click('.brandlabel');
  await expect.poll(() => mainModel(first)).toContain('Opus');
  await expect.poll(() => first.page.innerText('#railHouses')).toContain('Iniciar sesión con ChatGPT');
  await first.control.choose('Telvano', 'Salir de Telvano');
  await first.exitCode;

  const next = await startApp({ world });
  await next.page.click('.brandlabel');
  await expect.poll(() => mainModel(next)).toContain('GPT-5.5');
}, 90_000);

test.each(['serve', 'drop'] as const)(
  'the first screen tells of the first installation until its end: %s',
  async (end) => {
    const world = createWorld();
    pointAtRoot(world);
    const site = await startReleaseSite(world);
    site.hold();
    const { page } = await startApp({ world, ...freshComputer(site) });
    const status = () => page.textContent('#status');
    await expect.poll(status).toBe('Preparando Telvano (solo una vez): descargando su motor…');
    await expect.poll(site.downloads).toBe(1);
    site[end]();
    await expect.poll(status).toBe(end === 'serve' ? '' : NOT_PREPARED);
    expect(existsSync(join(world.profile, 'runtime/bin/claude'))).toBe(end === 'serve');
  },
);
