/*
 * Follows the Telegram window and the manager's chat from the user's side. The first test runs the
 * application against a share service and a scripted agent; the other two open chat pages whose
 * `api` answers they set themselves. The page reacts in its own time, so steps are polled: each
 * goes on once the one before has shown its effect.
 */
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import { chatPages, talk } from '../../../test/chat-page.ts';
import { RAN } from '../../../test/runner.ts';
import { startShareService } from '../../../test/share-service.ts';

const openChats = chatPages();

const BOT = 'https://telegram.example/bot';

test('a phone is linked by keyboard, and each of its messages has one turn and one answer, through a reload', async () => {
  const service = await startShareService();
  const { app: person } = service.join('ana@example.org');
  const app = await startApp({ signedIn: true, ...person, env: { ...person.env, ZUV_TELEGRAM_BOT: BOT } });
  const { world, control, main } = app;
  let { page } = app;
  const phone = service.phone('42');
  const status = () => page.textContent('#tgStatus');
  const turns = () => world.claude.runs('turn');

  // The focus starts in the text area so that the check after Escape can see it come back there.
  await page.focus('.panel textarea');
  await control.choose('Ajustes', 'Telegram');
  await expect.poll(status).toBe('Guardado, pero desactivado.');
  // The window opens with the focus on its box: Space ticks it, and Enter submits the form.
  for (const key of ['Space', 'Enter']) await page.keyboard.press(key);
  await expect.poll(status).toContain('pégale tu API Key');
  phone.link(await page.inputValue('#tgApiKey'));
  await expect.poll(status, { timeout: 10_000 }).toBe('Activo y vinculado. Ya puedes escribirle desde el móvil.');
  await page.keyboard.press('Escape');
  expect(await page.isVisible('#tgModal')).toBe(false);
  expect(await page.locator('.panel textarea:focus').count()).toBe(1);

  // The application ends the page after it has stored the message, and before that is confirmed.
  await main(({ context: { registry } }) => {
    // Only the first `tg:ack` is swallowed. The replacement puts the real `call` back before it
    // returns, so the page opened after the reload can confirm.
    const { call } = registry.receiver;
    registry.receiver.call = (message) => {
      if (message.channel !== 'tg:ack') return call(message);
      registry.receiver.call = call;
      return true;
    };
  });
  // The gate holds the turn open, so the reload falls in the middle of it.
  world.claude.script([
    { do: 'gate', name: 'work' },
    { do: 'say', text: 'Buenas' },
  ]);
  phone.say('Hola');
  await expect.poll(() => turns().at(-1)?.waitingAt, { timeout: 10_000 }).toBe('work');
  // Still waiting at the service, since its confirmation was held back.
  expect(service.state.telegram.waiting).toHaveLength(1);
  await page.reload();
  page = await app.openPage();
  await expect.poll(() => service.state.telegram.waiting, { timeout: 10_000 }).toEqual([]);
  world.claude.open('work');
  await expect.poll(() => phone.received, { timeout: 10_000 }).toEqual(['Procesando…', 'Buenas']);
  // The message was unconfirmed when the page went, yet it must not start a second turn.
  expect(turns()).toHaveLength(1);
}, 90_000);

/**
 * Everything works here, but `allowed` is empty: no chat is linked. The cases below override
 * single fields.
 */
const STATE = {
  ok: true,
  enabled: true,
  elsewhere: false,
  missing: '',
  apiKey: 'k',
  allowed: [],
  bot: BOT,
  listo: true,
};

test('the window says what holds, and without its settings it says which one is missing', async () => {
  const { page, api, toast } = await openChats(['a']);
  await api.always('shareService', { name: 'servicio.example', missing: '', email: '', home: '' });
  const missing = 'Falta un ajuste.';
  // `not_set_up` keeps the window shut; the toast shows the text in `missing`.
  await api.always('tgGet', { ...STATE, ok: false, error: 'not_set_up', missing });
  await api.emit('onOpenSettings', 'telegram');
  await expect.poll(toast).toBe(missing);
  expect(await page.isVisible('#tgModal')).toBe(false);

  // `elsewhere` is looked at before `enabled`, so the status names the other installation instead
  // of saying that the bridge is off.
  await api.always('tgGet', { ...STATE, enabled: false, elsewhere: true });
  await api.emit('onOpenSettings', 'telegram');
  const status = () => page.textContent('#tgStatus');
  await expect.poll(status).toContain('Activado en otra instalación');
  await page.keyboard.press('Space');
  await expect.poll(status).toContain('«Guardar»');
  // What comes from elsewhere leaves the user's choice alone.
  await api.always('tgGet', { ...STATE, enabled: false, elsewhere: true, listo: false });
  // Without `listo` the relay's text comes before that of the other installation. The box now
  // differs from what was last told, so the refresh must leave it ticked.
  await api.emit('onTgChanged');
  await expect.poll(status).toContain('relé seguro de Telegram en servicio.example');
  await api.always('tgSet', { ...STATE, ok: false, error: 'not_saved', enabled: false, elsewhere: true, listo: false });
  await page.keyboard.press('Enter');
  await expect.poll(toast).toBe('No se pudo guardar la configuración de Telegram');
  // After `not_saved` the window treats the relay as reachable, which brings back the text on the
  // other installation. The one call with `enabled: true` shows that the tick outlived the
  // refresh.
  expect([await status(), await api.calls('tgSet')]).toEqual([
    expect.stringContaining('Activado en otra instalación'),
    [[{ enabled: true }]],
  ]);

  await api.always('tgSet', STATE);
  await page.click('#tgUnlink');
  await expect.poll(toast).toBe('No había ningún chat vinculado');
});

test('who reads in the chat of the manager is left alone by what comes from the phone and by its answer', async () => {
  // Thirty messages give the list something to scroll, so that staying at the top means something.
  const texts = Array.from({ length: 30 }, (_, at) => `m${at}`);
  const { page, inside, api } = await openChats({ stored: { zuvHistory: JSON.stringify(talk(...texts)) } });
  await inside.evaluate(({ manager, conversations }) => {
    manager.resumeManager();
    conversations.showView('zuv');
  });
  await page.focus('#zuvChatMsgs');
  await page.keyboard.press('Home');
  const place = () => page.evaluate(() => [document.activeElement?.id, document.activeElement?.scrollTop]);
  await expect.poll(place).toEqual(['zuvChatMsgs', 0]);
  await api.emit('onTgIncoming', { chatId: '42', text: 'Hola', updateId: 1, gen: 1 });
  await expect.poll(async () => (await api.calls('requestTurn')).length).toBe(1);
  await api.answer('requestTurn', { ...RAN, text: 'Buenas' });
  await expect.poll(() => page.locator('#zuvChatMsgs > .msg').last().innerText()).toContain('Buenas');
  // Two frames leave time for a late scroll or change of focus to happen before the check.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));
  expect(await place()).toEqual(['zuvChatMsgs', 0]);
});
