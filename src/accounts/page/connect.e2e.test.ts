/*
 * Drives the sign-ins and sign-outs of Claude and ChatGPT in a chat page whose calls to the main
 * process are answered by the test. `api.emit` plays an event from the main process, `api.answer`
 * and `api.fail` end a call that is waiting, and `api.calls` tells what was asked. Because the
 * test chooses when an answer arrives, it can put a cancel, a second attempt or another overlay in
 * between. The results are read from the toast and the busy overlay.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../test/chat-page.ts';

const CANCELLED = 'Inicio de sesión cancelado — puedes reintentarlo.';

const openChats = chatPages();

async function open() {
  const opened = await openChats();
  const { page } = opened;
  return {
    ...opened,
    toast: () => page.textContent('#toast'),
    // Null stands for a hidden overlay, so one comparison covers both whether it shows and what it
    // says.
    cover: async () => ((await page.isVisible('#busyOverlay')) ? page.textContent('#busyText') : null),
  };
}

test('each ending of a sign-in lifts the overlay, says how it went and reads the sign-ins again', async () => {
  const { api, toast, cover } = await open();
  // Each row is the event, the way the call ends and the toast expected. An `oauth` answer without
  // a value gets the general text, and a rejected one gets its own message added.
  const endings = [
    ['onLoginClaude', () => api.answer('oauth', { ok: true }), 'Claude conectado.'],
    ['onLoginClaude', () => api.answer('oauth', { ok: false, error: 'No.' }), 'No.'],
    ['onLoginClaude', () => api.answer('oauth'), 'Fallo al iniciar sesión en Claude.'],
    ['onLoginClaude', () => api.fail('oauth', 'gone'), 'Fallo al iniciar sesión en Claude. gone'],
    ['onLoginChatgpt', () => api.answer('codexLogin', { ok: true, email: 'a@b.c' }), 'ChatGPT connected: a@b.c'],
    ['onLoginChatgpt', () => api.answer('codexLogin', { ok: true, email: '' }), 'ChatGPT connected.'],
    ['onLoginChatgpt', () => api.answer('codexLogin', { ok: false }), 'ChatGPT sign-in failed.'],
    ['onLoginChatgpt', () => api.fail('codexLogin', 'gone'), 'ChatGPT sign-in failed.'],
  ] as const;
  for (const [event, end, text] of endings) {
    await api.emit(event);
    // The repeated event must return at once, since an attempt is in flight. A second attempt
    // would stay unanswered and keep the overlay up after `end`.
    await api.emit(event);
    expect(await cover()).toMatch(/^Connecting to/);
    await end();
    expect([await toast(), await cover()]).toEqual([text, null]);
  }
  expect(await api.calls('authInfo')).toHaveLength(endings.length);
});

test('after a cancel Claude can be tried again, and the first answer leaves the second attempt alone', async () => {
  const { page, api, toast, cover } = await open();
  await api.emit('onLoginClaude');
  await page.click('#busyCancel');
  expect(await cover()).toBe(null);
  await api.emit('onLoginClaude');
  // This answers the first attempt. It began as generation 1, the cancel moved the count to 2 and
  // the second attempt to 3, so the answer no longer matches and leaves toast and overlay alone.
  await api.answer('oauth', { ok: true });
  // Ignored while the second attempt waits. Had the late answer cleared the in-flight flag,
  // `oauth` would be called a third time.
  await api.emit('onLoginClaude');
  // The browser opens once all is installed.
  for (const line of ['Preparando…', '']) await api.emit('onCodexStage', line);
  // The empty stage line brings back the overlay's own text in place of 'Preparando…'.
  expect([await toast(), await cover()]).toEqual([CANCELLED, 'Connecting to Claude…']);
  expect(await api.calls('oauth')).toHaveLength(2);
});

test('a cancelled ChatGPT attempt holds its place until it has ended, and then hides no other overlay', async () => {
  const { page, api, inside, cover } = await open();
  await api.emit('onLoginChatgpt');
  await page.click('#busyCancel');
  // Even a cancel request that fails must not free the place: only the end of `codexLogin` clears
  // the flag, so the next event starts nothing.
  await api.fail('codexLoginCancel', 'gone');
  await api.emit('onLoginChatgpt');
  expect([await cover(), (await api.calls('codexLogin')).length]).toEqual([null, 1]);
  // An overlay of other work is up when the cancelled attempt ends. That attempt releases its hold
  // a second time, which must not take this one down.
  await inside.evaluate(({ ui }) => ui.showBusy('Borrando…'));
  await api.answer('codexLogin', { ok: false, error: 'Sign-in cancelled' });
  expect(await cover()).toBe('Borrando…');
});

test('an attempt that another one covered comes back with its own text and its own cancel', async () => {
  const { page, api, cover } = await open();
  await api.emit('onLoginChatgpt');
  await api.emit('onCodexStage', 'Descargando…');
  await api.emit('onLoginClaude');
  await api.answer('oauth', { ok: true });
  // The Claude hold lay on top. Its release uncovers the ChatGPT hold with the last stage it was
  // given, and the cancel button must again end the ChatGPT attempt.
  expect(await cover()).toBe('Descargando…');
  await page.click('#busyCancel');
  expect([await cover(), (await api.calls('codexLoginCancel')).length]).toEqual([null, 1]);
});

test('a sign-out that failed says so, and the page stays with a session to go on with', async () => {
  const { api, toast } = await open();
  // Claude stays signed in throughout, which is why even a `logout` answered with true counts as
  // failed in the last row.
  await api.always('authInfo', { claude: { loggedIn: true }, codex: {} });
  const endings = [
    ['onLogout', () => api.answer('logout', false), 'Claude'],
    ['onLogoutChatgpt', () => api.answer('codexLogout', false), 'ChatGPT'],
    ['onLogout', () => api.fail('logout', 'gone'), 'Claude'],
    ['onLogoutChatgpt', () => api.fail('codexLogout', 'gone'), 'ChatGPT'],
    // The session is gone, but the CLI is still signed in.
    ['onLogout', () => api.answer('logout', true), 'Claude'],
  ] as const;
  for (const [event, end, provider] of endings) {
    await api.emit(event);
    await end();
    expect(await toast()).toBe(`No se pudo cerrar la sesión de ${provider}.`);
  }
  expect(await api.calls('isLoggedIn')).toHaveLength(endings.length);
});

test('the sign-out of Claude shows the sign-in screen, keeps a draft and leaves no menu open', async () => {
  const { page, api, inside, toast } = await open();
  await api.always('authInfo', { claude: {}, codex: {} });
  await api.always('subscriptionsState');
  await page.fill('.panel textarea', 'a medias');
  await api.emit('onLogout');
  await api.answer('logout', true);
  expect(await toast()).toBe('Sesión de Claude cerrada.');
  // The menu is opened while `isLoggedIn` is still unanswered, so it is the arriving sign-in
  // screen that has to close it. `void` keeps the result of the call from being passed back to the
  // test.
  await inside.evaluate(({ ui }) => void ui.kbCtxMenu(0, 0, [{ label: 'Eliminar', fn() {} }]));
  await api.answer('isLoggedIn', false);
  await page.locator('#oauthBtn').waitFor();
  expect([await page.getByRole('menu').count(), await page.inputValue('.panel textarea')]).toEqual([0, 'a medias']);
});

test('a ChatGPT session that ended by itself is told', async () => {
  const { api, toast } = await open();
  await api.emit('onCodexSessionEnded');
  expect(await toast()).toContain('ChatGPT session expired');
});
