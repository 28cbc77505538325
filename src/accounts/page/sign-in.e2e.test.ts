import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageBench, startPageBench } from '../../../test/page.ts';
import { NOT_PREPARED } from '../missing-programs.ts';
import type * as accounts from './index.ts';

const GREY = 'rgb(136, 136, 136)';
const RED = 'rgb(192, 57, 43)';

let bench: PageBench<{ accounts: typeof accounts }>;

beforeAll(async () => {
  bench = await startPageBench(['accounts']);
});
afterAll(() => bench?.close());

async function open({ drawn = true } = {}) {
  const opened = await bench.open();
  const entered = await opened.inside.evaluateHandle(({ accounts, context }, drawn) => {
    const entered = { times: 0 };
    const showChat = () => {
      entered.times++;
      accounts.loginView().classList.add('hidden');
    };
    accounts.start(context, { showSignIn() {}, showChat });
    if (drawn) accounts.renderLoginForm();
    return entered;
  }, drawn);
  return {
    ...opened,
    entries: async () => (await entered.jsonValue()).times,
    status: () => opened.page.locator('#status').evaluate((line) => [line.textContent, getComputedStyle(line).color]),
  };
}

test.each([
  ['Iniciar sesión con Claude', 'oauth', 'Abriendo Claude…'],
  ['Iniciar sesión con ChatGPT', 'codexLogin', 'Abriendo ChatGPT…'],
] as const)('%s shows a failure, and enters the chat view on a second try', async (name, member, opening) => {
  const { page, api, status, entries } = await open();
  await page.getByRole('button', { name }).dblclick();
  expect(await api.calls(member)).toHaveLength(1);
  await api.answer(member, { ok: false, error: '<i>Sign-in was not completed.</i>' });
  expect(await status()).toEqual(['<i>Sign-in was not completed.</i>', RED]);
  expect(await entries()).toBe(0);

  await page.getByRole('button', { name }).click();
  expect(await status()).toEqual([opening, GREY]);
  await api.answer(member, { ok: true });
  expect(await entries()).toBe(1);
});

test('a menu item for chats or workspaces says what comes first, and only on the sign-in screen', async () => {
  const { page, api } = await open();
  const told = async (member: 'onNewPanel' | 'onWsAction') => {
    await page.evaluate(() => document.getElementById('toast')?.replaceChildren());
    await api.emit(member, 'new');
    return page.locator('#toast').textContent();
  };
  const sentence = 'Inicia sesión antes de abrir chats o espacios de trabajo.';
  expect([await told('onNewPanel'), await told('onWsAction')]).toEqual([sentence, sentence]);
  await page.click('#oauthBtn');
  await api.answer('oauth', { ok: true });
  expect(await told('onNewPanel')).toBe('');
});

test('a failure without a sentence of its own still says something', async () => {
  const { page, api, status } = await open();
  const cases = [
    ['#gptOauthBtn', () => api.answer('codexLogin', { ok: false }), 'ChatGPT sign-in failed.'],
    ['#gptOauthBtn', () => api.fail('codexLogin', 'no handler'), 'Fallo al iniciar sesión en ChatGPT. no handler'],
    ['#oauthBtn', () => api.fail('oauth', 'no handler'), 'No se pudo iniciar sesión.'],
  ] as const;
  for (const [button, end, text] of cases) {
    await page.click(button);
    await end();
    expect(await status()).toEqual([text, RED]);
  }
});

test('an earlier attempt cannot paint its failure over a running one, but its success counts, once', async () => {
  const { page, api, status, entries } = await open();
  for (const button of ['#oauthBtn', '#gptOauthBtn', '#gptOauthBtn']) await page.click(button);
  await api.answer('codexLogin', { ok: false, error: 'Sign-in cancelled' });
  expect(await status()).toEqual(['Abriendo ChatGPT…', GREY]);
  await api.answer('oauth', { ok: true });
  expect(await entries()).toBe(1);
  await api.answer('codexLogin', { ok: true });
  expect(await entries()).toBe(1);
});

test('progress lines reach the busy text and, once it is drawn, the status line', async () => {
  const { page, api, inside, status } = await open({ drawn: false });
  await api.emit('onCodexStage', 'Descargando…');
  expect(await page.textContent('#busyText')).toBe('Descargando…');

  await inside.evaluate(({ accounts }) => accounts.renderLoginForm());
  await api.emit('onGrokStage', 'Instalando…');
  await api.emit('onCodexStage', '');
  expect(await status()).toEqual(['Instalando…', GREY]);
  expect(await page.textContent('#busyText')).toBe('');

  await inside.evaluate(({ accounts }) => accounts.renderLoginForm());
  expect(await status()).toEqual(['', GREY]);

  await page.click('#oauthBtn');
  await api.emit('onCodexStage', 'Descargando…');
  expect(await status()).toEqual(['Descargando…', GREY]);
  await api.emit('onCodexStage', '');
  expect(await status()).toEqual(['Abriendo Claude…', GREY]);
});

test('a failed preparation is told, but not over a sign-in that is under way', async () => {
  const { page, api, status } = await open();
  const fail = async () => {
    for (const line of ['Preparando…', NOT_PREPARED, '']) await api.emit('onCodexStage', line);
    return [await status(), await page.textContent('#busyText')];
  };
  expect(await fail()).toEqual([[NOT_PREPARED, RED], '']);
  await page.click('#oauthBtn');
  expect(await fail()).toEqual([['Abriendo Claude…', GREY], '']);
});

test('a preparation that fails before the form is drawn is told once it is, until somebody signs in', async () => {
  const { page, api, inside, status } = await open({ drawn: false });
  for (const line of ['Preparando…', NOT_PREPARED, '']) await api.emit('onCodexStage', line);
  const draw = () => inside.evaluate(({ accounts }) => accounts.renderLoginForm());
  for (const _ of [1, 2]) {
    await draw();
    expect(await status()).toEqual([NOT_PREPARED, RED]);
  }
  await page.click('#oauthBtn');
  await draw();
  expect(await status()).toEqual(['', GREY]);
});

test('on a small screen a failure is brought into view', async () => {
  const { page, api } = await open();
  await page.setViewportSize({ width: 900, height: 600 });
  await page.click('#oauthBtn');
  await api.answer('oauth', { ok: false, error: 'No se pudo iniciar sesión. '.repeat(12) });
  const line = await page.locator('#status').boundingBox();
  expect((line?.y ?? 0) + (line?.height ?? 600)).toBeLessThanOrEqual(600);
});

test('the status line tells nothing of an earlier sign-in', async () => {
  const { page, api, inside, status } = await open();
  await api.emit('onCodexStage', 'Opening your browser to sign in to ChatGPT…');
  await page.click('#oauthBtn');
  expect(await status()).toEqual(['Abriendo Claude…', GREY]);

  await api.answer('oauth', { ok: true });
  await inside.evaluate(({ accounts }) => accounts.renderLoginForm());
  for (const line of ['Installing Grok Build…', '']) await api.emit('onGrokStage', line);
  expect(await status()).toEqual(['', GREY]);
});

test('nothing moves when the buttons or a long line arrive', async () => {
  const { page, api, inside } = await open({ drawn: false });
  const top = async (selector: string) => (await page.locator(selector).boundingBox())?.y;
  expect(await page.isVisible('#login')).toBe(true);
  const brand = await top('.brand');
  await inside.evaluate(({ accounts }) => accounts.renderLoginForm());
  const button = await top('#oauthBtn');
  await api.emit('onCodexStage', 'Preparando. '.repeat(200));
  expect([await top('.brand'), await top('#oauthBtn')]).toEqual([brand, button]);
});

test('a sign-in from the menu lets the user in, but never ahead of the boot', async () => {
  const { api, inside, status, entries } = await open({ drawn: false });
  await api.emit('onLoginClaude');
  await api.answer('oauth', { ok: true });
  await inside.evaluate(({ accounts }) => accounts.renderLoginForm());
  await api.emit('onLoginChatgpt');
  await api.emit('onCodexStage', 'Abriendo…');
  await api.answer('codexLogin', { ok: false });
  expect([await entries(), await status()]).toEqual([0, ['', GREY]]);

  await api.emit('onLoginChatgpt');
  await api.answer('codexLogin', { ok: true });
  expect(await entries()).toBe(1);
});

test('a sign-in that a reload cut off from its page lets the user in, too', async () => {
  const { api, entries } = await open();
  for (const [signedIn, times] of [
    [false, 0],
    [true, 1],
  ] as const) {
    await api.emit('onAuthChanged');
    await api.answer('isLoggedIn', signedIn);
    expect(await entries()).toBe(times);
  }
});
