/*
 * Runs the built client script in a blank page and drives the sign-in view without a server.
 * `open` creates the view with a function that records each action and leaves its promise pending
 * until `answer` settles it, so a test can look at the view while a request is still out. `update`
 * hands the view a newer state of the attempt, and `told` reads the line in which it speaks to the
 * user. One page serves all the tests in turn and is emptied before each.
 */
import { beforeEach, expect, test } from 'vitest';
import { webScripts } from '../../../test/mirrored.ts';
import { sharedBrowser } from '../../../test/web.ts';
import { attemptAtClaude } from '../../../test/web-desk.ts';
import type { AuthAttempt } from '../records.ts';
import type { createAuthView } from './auth-view.ts';

declare const ZUVWebClient: { createAuthView: typeof createAuthView };
declare const shown: ReturnType<typeof createAuthView>;
/** What the server was sent, and how it answers the last of it. */
declare const sent: { actions: unknown[]; answer(refusal?: string): void };

const PAGES = ['https://claude.ai/oauth/authorize', 'https://platform.claude.com/oauth/authorize'];
const CLAUDE: AuthAttempt = { ...attemptAtClaude, pages: PAGES };
/**
 * Differs from the other attempt in what the user does: he takes this code to the provider instead
 * of bringing one back.
 */
const CODEX: AuthAttempt = { ...CLAUDE, title: 'Conectar codex', needsCode: false, code: 'ABCD-12345' };

const browser = await sharedBrowser();
const page = await browser.newPage();

beforeEach(async () => {
  const { client } = await webScripts();
  await page.setContent('');
  await page.addScriptTag({ content: client });
});

/**
 * The view and its callback are made inside the page, since functions cannot be passed into it.
 * Both are kept as globals there, so that later calls find them.
 */
const open = (attempt: AuthAttempt) =>
  page.evaluate((attempt) => {
    const record: typeof sent = { actions: [], answer() {} };
    const view = ZUVWebClient.createAuthView(document.body, attempt, (action) => {
      record.actions.push(action);
      return new Promise<void>((resolve, reject) => {
        // Each action replaces this, so only the last one can be answered. With a text it is
        // refused, without one it succeeds.
        record.answer = (refusal) => (refusal ? reject(new Error(refusal)) : resolve());
      });
    });
    view.update(attempt);
    Object.assign(globalThis, { shown: view, sent: record });
  }, attempt);
const update = (attempt: AuthAttempt) => page.evaluate((attempt) => shown.update(attempt), attempt);
const actions = () => page.evaluate(() => sent.actions);
const answer = (refusal?: string) => page.evaluate((refusal) => sent.answer(refusal), refusal);
const told = () => page.getByRole('alert').textContent();

test('only a page of that provider becomes a link, in a tab that knows nothing of this one', async () => {
  const link = page.getByRole('link', { name: 'Abrir autorización' });
  await open(CLAUDE);
  expect(await told()).toBe('Esperando el enlace del proveedor…');
  const linkTo = async (url: string) => {
    await update({ ...CLAUDE, url });
    // A hidden link counts as none, whatever address it may still carry.
    return (await link.isVisible()) ? link.getAttribute('href') : undefined;
  };
  const query = '?code=true&state=a#b';
  for (const address of PAGES) expect(await linkTo(address + query)).toBe(address + query);
  // 443 is the default port of https, so it drops out when the address is parsed, and the link
  // equals the listed page.
  expect(await linkTo('https://claude.ai:443/oauth/authorize')).toBe(PAGES[0]);
  expect([await link.getAttribute('target'), await link.getAttribute('rel')]).toEqual([
    '_blank',
    'noopener noreferrer',
  ]);
  // No address yet, another scheme, another path on a listed host, and a page that this attempt
  // does not list.
  const others = ['', 'javascript:alert(1)', 'https://claude.ai/other', 'https://auth.openai.com/codex/device'];
  for (const url of others) expect(await linkTo(url)).toBeUndefined();
});

test('the code is sent as it was pasted, and one that was refused can be mended', async () => {
  await open(CLAUDE);
  const field = page.getByLabel('Código de autorización');
  const complete = page.getByRole('button', { name: 'Completar conexión' });
  await field.fill(' abc#def ');
  await field.press('Enter');
  expect(await actions()).toEqual([{ action: 'auth-code', id: 'one', code: ' abc#def ' }]);
  // The button stays off while the answer is awaited, so the same code is not sent twice.
  expect(await complete.isDisabled()).toBe(true);
  await answer('Código inválido');
  await expect.poll(told).toBe('Código inválido');
  expect(await field.inputValue()).toBe(' abc#def ');

  await complete.click();
  await answer();
  await expect.poll(told).toBe('Comprobando conexión…');
  // Only an accepted code is cleared from the field. The button works again, because the provider
  // may still complain and want another code.
  expect([await field.inputValue(), await complete.isEnabled()]).toEqual(['', true]);
  await update({ ...CLAUDE, complaint: 'That is half a code.' });
  expect(await told()).toBe('That is half a code.');
});

test('a device code stays selected while the view goes on, and three presses cancel once', async () => {
  await open(CODEX);
  expect(await page.getByLabel('Código de autorización').isVisible()).toBe(false);
  await page.getByText('ABCD-12345').selectText();
  // The same state comes again. If the view wrote the code anew, the selection would be lost while
  // the user copies it.
  await update(CODEX);
  expect(await page.evaluate(() => String(getSelection()))).toBe('ABCD-12345');

  await page.getByRole('button', { name: 'Cancelar conexión' }).dblclick();
  // The third press, after the two of the double click. `void` keeps the call from waiting for an
  // answer that is given only further down.
  await page.evaluate(() => void shown.cancel());
  expect(await actions()).toEqual([{ action: 'auth-cancel', id: 'one' }]);
  await answer('Conexión obsoleta');
  await expect.poll(told).toBe('Conexión obsoleta');
});
