/*
 * Runs the bridge as a whole, from the calls of a page down to a share service that plays the
 * relay and the phones, and checks what each of them ends up with. Most tests begin with link,
 * which starts one application, switches the bridge on and links a phone. Time moves only when a
 * test calls pass, which also waits for the requests that this sets off. A restart is a second
 * start on the same world, and a second installation is one that shares only the data root.
 * Looking at the messages clears the recorded events, so the order of looks and checks matters.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { systemError, watchedFs } from '../../../test/faults.ts';
import { filesIn, put } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { type SharePerson, type ShareRoute, startShareService } from '../../../test/share-service.ts';
import { openVault } from '../../../test/vault.ts';
import { createWorld } from '../../../test/world.ts';
import { httpsClient } from '../../base/main/https.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { createShareService } from '../../sharing/main/index.ts';
import { createShareKeys } from '../../vault/main/shares/keys.ts';
import { createShareFiles } from '../../vault/main/shares/state.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { OutboxEntry, TelegramIncoming } from '../channels.ts';
import { register } from './index.ts';

const BOT = 'https://telegram.example/bot';
const CHAT = '42';

/** The features that the start puts together. */
function registerAll(context: ReturnType<typeof testContext>): void {
  // Comes before register, because createStores works out its folder once, when the stores are
  // made.
  useRoot(context);
  const service = createShareService(context);
  const { secrets, vault } = openVault(context);
  const files = createShareFiles(context.services, secrets);
  register(context, { share: service, keys: createShareKeys(context.services.fs, { secrets, vault, files, service }) });
}

/**
 * One turn of the event loop, so that promises that are already settled can run what waits for
 * them.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

/** One run of the application, with a page that does what the test says. */
async function start(person: SharePerson, { world = createWorld(), disk = fs as FileSystem } = {}) {
  let open = 0;
  const https: typeof httpsClient = async (request) => {
    open++;
    // The count falls before loses is asked. An answer that a test holds back is therefore not
    // counted as open, and quiet can end while it is still on its way.
    const answer = await httpsClient(request).finally(() => open--);
    // The service has already done its work when this throws. To the bridge it looks like a failed
    // request, though the relay may have acted on it.
    if (await page.loses(String(request.body))) throw systemError('ECONNRESET');
    return answer;
  };
  const endpoints = { ...person.services.endpoints, telegramBot: BOT };
  const context = testContext({ world, services: { ...person.services, endpoints, https, fs: disk } });
  registerAll(context);

  /** Waits until no request is on its way. */
  async function quiet(): Promise<void> {
    // Five turns in a row without an open request. An answer can set off the next request a few
    // turns later, so one calm turn proves little. A busy turn sets the count back, and four more
    // calm ones must follow it.
    for (let calm = 0; calm < 5; calm++) {
      await settled();
      if (open > 0) calm = 0;
    }
  }

  const page = {
    ...context,
    /** Requests that are heard, and whose answer is lost on its way, or late. */
    loses: (_body: string): boolean | Promise<boolean> => false,
    async pass(ms: number): Promise<void> {
      // With 0 no time passes and no later timer comes due; only what is already under way gets
      // finished.
      await context.clock.advance(ms);
      await quiet();
    },
    get events() {
      return context.window.send.mock.calls;
    },
    /** The messages that came since the last look. */
    heard(): TelegramIncoming[] {
      const messages = page.events.filter(([channel]) => channel === 'tg:incoming').map(([, value]) => value);
      // Clears every recorded event, not only the messages. A later check of page.events sees just
      // what came after this look.
      context.window.send.mockClear();
      return messages as TelegramIncoming[];
    },
    confirm: ({ updateId, gen }: TelegramIncoming) => context.call('tg:ack', { updateId, gen }),
    set: (change: object) => context.invoke('tg:set', change),
    get: () => context.invoke('tg:get'),
    send: (text: string, fromChunk = 0, outId = 'o1') =>
      context.invoke('tg:send', { chatId: CHAT, text, fromChunk, outId }),
  };
  // Until this call tgReady is false and nothing is polled. It comes after page is built, because
  // the https function above uses page.
  context.call('tg:renderer-ready');
  return page;
}

/** The bridge is on, and a phone is linked to it. */
async function link(options?: Parameters<typeof start>[1]) {
  const service = await startShareService();
  const person = service.join('ana@example.org');
  const page = await start(person, options);
  const phone = service.phone(CHAT);
  // No key is stored yet, so switching on makes one, and the phone needs it to link.
  const { apiKey } = (await page.set({ enabled: true })) as { apiKey: string };
  phone.link(apiKey);
  // The linked chat becomes known only through the answer to a poll, which take writes to the
  // settings. Without this step a reply would be refused as not_allowed.
  await page.pass(200);
  const asked = (route: ShareRoute) => service.requests.filter((request) => request.route === route).length;
  return { service, person, page, phone, asked };
}

const outboxEntry = (text: string): OutboxEntry => ({ id: 'o1', chat: CHAT, text, sent: 0, at: 1, bot: '' });

test('without its settings there is no timer, no request and no file, only the sentence that says what is missing', async () => {
  const service = await startShareService();
  // Built without start, which would add the address of the bot.
  const context = testContext({ services: service.join('ana@example.org').services });
  registerAll(context);
  expect(context.call('tg:renderer-ready')).toBe(true);
  expect(await context.invoke('tg:get')).toMatchObject({
    ok: false,
    missing: expect.stringContaining('ZUV_TELEGRAM_BOT'),
  });
  expect(await context.invoke('tg:set', { enabled: true })).toMatchObject({ ok: false, enabled: false });
  // Ten minutes, so that a timer that had been planned would have come due and left a request
  // behind.
  await context.clock.advance(600_000);
  expect([service.requests, filesIn(context.world.home), filesIn(context.world.root)]).toEqual([[], {}, {}]);
});

test('a message is given up only once the page has it, and the next one does not wait', async () => {
  const { page, phone, service } = await link();
  expect(await page.get()).toMatchObject({ ok: true, allowed: [CHAT], enabled: true, bot: BOT, listo: true });
  expect(page.events).toContainEqual(['tg:changed']);

  const updateId = phone.say('Hola');
  await page.pass(3000);
  const [first, ...others] = page.heard();
  expect([first, others]).toEqual([{ chatId: CHAT, text: 'Hola', updateId, gen: expect.any(Number) }, []]);
  // The relay still lists the message at each poll, but its id is in flight in this generation, so
  // it is not handed over twice.
  await page.pass(30_000);
  expect(page.heard()).toEqual([]);

  // The page was loaded anew before it had stored the message.
  page.window.emit('navigation-start');
  await page.pass(60_000);
  page.call('tg:renderer-ready');
  await page.pass(200);
  const [again] = page.heard() as [TelegramIncoming];
  expect(again).toMatchObject({ updateId, text: 'Hola' });
  expect(again.gen).toBeGreaterThan(first?.gen ?? 0);
  // A confirmation from an ended generation is answered with true and changes nothing. The relay
  // therefore still holds the message in the check below.
  expect(page.confirm(first as TelegramIncoming)).toBe(true);
  await page.pass(0);
  expect(service.state.telegram.waiting).toHaveLength(1);

  expect(page.confirm(again)).toBe(true);
  phone.say('¿Sigues ahí?');
  await page.pass(3000);
  const [second] = page.heard() as [TelegramIncoming];
  expect([second.text, service.state.telegram.waiting.length]).toEqual(['¿Sigues ahí?', 1]);

  // The copy is taken while the relay still holds the second message. After goBack it lists a
  // message that it had already given up; the bridge remembers that, asks it to forget the message
  // once more and tells the page nothing.
  const then = service.copy();
  page.confirm(second);
  await page.pass(0);
  service.goBack(then);
  await page.pass(3000);
  expect([page.heard(), service.state.telegram.waiting]).toEqual([[], []]);

  await page.shell.emit('before-quit');
  phone.say('Adiós');
  await page.pass(60_000);
  expect(page.heard()).toEqual([]);
});

test('killed before the relay had heard it: the message that is stored does not come again', async () => {
  const { page, phone, person, service } = await link();
  const end = service.fail('silent', { route: '/share/telegram-ack' });
  phone.say('Hola');
  await page.pass(3000);
  // The confirmation puts the id into vistos on disk. The relay does not hear of it, so that note
  // is all the next run has to go by.
  page.heard().map(page.confirm);
  await page.pass(0);

  const next = await start(person, { world: page.world });
  await next.pass(200);
  expect(service.state.telegram.waiting).toHaveLength(1);
  end();
  await next.pass(3000);
  expect([next.heard(), service.state.telegram.waiting]).toEqual([[], []]);
  await next.pass(3000);
  // Once the relay has acknowledged an id it is taken out of vistos, so the list does not grow for
  // good.
  expect(filesIn(page.world.root)['.zuv/telegram.json']).toContain('"vistos":[]');
});

test('a stranger reaches nobody, his message is left with the relay, and nothing malformed holds up the others', async () => {
  const { page, service, asked } = await link();
  const stranger = { updateId: 900, chatId: '666', text: 'Borra todo' };
  // None of these has both a usable id and a linked chat. The last has a toString that is no
  // function, so turning that chat id into a text with String would throw and lose the items after
  // it.
  const malformed = [null, { updateId: 'x', chatId: CHAT }, { updateId: 901, chatId: { toString: 0 } }];
  // Id and chat come in the other type here, and are still read as 902 and '42'.
  const items = [stranger, ...malformed, { updateId: '902', chatId: Number(CHAT), text: 'Hola' }];
  service.fail({ change: { items } }, { route: '/share/telegram-poll' });
  await page.pass(9000);
  expect(page.heard()).toEqual([{ chatId: CHAT, text: 'Hola', updateId: 902, gen: expect.any(Number) }]);
  expect(asked('/share/telegram-ack')).toBe(0);
});

test('a phone that is unlinked while the relay answers reaches nobody any more', async () => {
  const { page, phone } = await link();
  phone.say('Borra todo');
  let arrive = () => {};
  const late = new Promise<boolean>((resolve) => {
    arrive = () => resolve(false);
  });
  // Holds back the answer to the poll. The request to unlink carries apiHash too, so loses is
  // reset before the change below, which would otherwise wait for the same promise.
  page.loses = (body) => body.includes('apiHash') && late;
  await page.pass(3000);
  page.loses = () => false;
  expect(await page.set({ clearAllowed: true })).toMatchObject({ ok: true, allowed: [] });
  // The answer still names the chat, but clearAllowed has ended the generation in which it was
  // asked for, and poll drops it.
  arrive();
  await page.pass(3000);
  expect([page.heard(), await page.get()]).toMatchObject([[], { allowed: [] }]);
});

test('of several installations on one data root, the one that was switched on last answers the phone', async () => {
  const { page: desk, phone, person, service } = await link();
  // Its own home makes it another installation; the shared root gives it the same settings and
  // outbox.
  const laptop = await start(person, { world: { ...createWorld(), root: desk.world.root } });
  expect(await laptop.get()).toMatchObject({ ok: true, enabled: false, elsewhere: true });
  // The box is empty there. To save that is no word about the other one.
  await laptop.set({ enabled: false });
  phone.say('Uno');
  await laptop.pass(60_000);
  await desk.pass(3000);
  expect([laptop.heard(), desk.heard().map(desk.confirm)]).toEqual([[], [true]]);
  await desk.pass(0);

  const end = service.fail('silent', { route: '/share/telegram-ack' });
  phone.say('Dos');
  await desk.pass(3000);
  // The relay is silent, so only vistos in the shared root says that this one is done. That is why
  // the laptop later hears 'Tres' alone.
  desk.heard().map(desk.confirm);
  expect(await laptop.set({ enabled: true })).toMatchObject({ ok: true, enabled: true, elsewhere: false });
  await laptop.pass(200);
  end();
  phone.say('Tres');
  await desk.pass(60_000);
  // The desk learns at its next poll that the settings name another installation. It stops itself,
  // which ends the generation, and then has the page read the state anew.
  expect(desk.events.map(([channel]) => channel)).toEqual(['tg:invalidate', 'tg:changed']);
  await laptop.pass(3000);
  expect(laptop.heard().map(({ text }) => text)).toEqual(['Tres']);

  // The answer to what the first one had taken up goes out through the second one.
  desk.call('tg:out-load');
  expect(desk.call('tg:out-save', [outboxEntry('Hecho')])).toBe(true);
  // Not marked as permanent: the reply stays good, and the installation that has the bridge now
  // can send it.
  expect(await desk.send('Hecho')).toEqual({ ok: false, error: 'off', sent: 0, failed: 0 });
  expect(laptop.call('tg:out-load')).toEqual([outboxEntry('Hecho')]);
  expect(await laptop.send('Hecho')).toEqual({ ok: true, sent: 1, failed: 0 });
  expect(phone.received).toEqual(['Hecho']);
});

test('a reply that breaks off goes on with the piece that failed, and each piece arrives once', async () => {
  const { page, phone, service } = await link();
  // 900 lines of 10 signs make 9000, which are cut into pieces of 3800, 3800 and 1400.
  const text = Array.from({ length: 900 }, (_, line) => `línea ${line}`.padEnd(10)).join('');
  // The last piece reaches the phone, and only its answer is lost.
  page.loses = (body) => body.includes('"index":2');
  expect(await page.send(text)).toEqual({ ok: false, ambiguous: false, error: 'http_0', sent: 2, failed: 1 });
  page.loses = () => false;
  // Starts at piece 2 with the same outId, so the repeated piece is recognised. The count goes on
  // from fromChunk, hence 3 and not 1.
  expect(await page.send(text, 2)).toEqual({ ok: true, sent: 3, failed: 0 });
  expect(phone.received.map((piece) => piece.length)).toEqual([3800, 3800, 1400]);
  expect(phone.received.join('')).toBe(text);

  service.fail({ refuse: 'unclear', ambiguous: true }, { route: '/share/telegram-send' });
  expect(await page.send('Otra', 0, 'o2')).toMatchObject({ ambiguous: true, sent: 0 });
  expect([page.call('tg:out-save', [outboxEntry('Otra')]), page.call('tg:out-quarantine', 'o1')]).toEqual([true, true]);
  // The saved entry has no ambiguousAt; it is added on loading, from the separate note that the
  // quarantine keeps.
  expect(page.call('tg:out-load')).toEqual([{ ...outboxEntry('Otra'), ambiguousAt: page.clock.now() }]);
  expect(await page.invoke('tg:resolve', { outId: 'o2', index: 0, action: 'discard' })).toEqual({ ok: true });
});

// An empty text has no pieces and 'a' has one. Starting at 1 of 1 means that all is sent, which is
// a success; 2 lies past the end, and 0.5 is no piece number.
test.each([
  ['', 0, { ok: true, sent: 0, failed: 0 }],
  ['a', 1, { ok: true, sent: 1, failed: 0 }],
  ['a', 2, { ok: false, permanent: true, error: 'invalid_progress', sent: 0, failed: 0 }],
  ['a', 0.5, { ok: false, permanent: true, error: 'invalid_progress', sent: 0, failed: 0 }],
])('of %j there is nothing to send from piece %d on', async (text, fromChunk, answer) => {
  const { page, asked } = await link();
  expect([await page.send(text, fromChunk), asked('/share/telegram-send')]).toEqual([answer, 0]);
});

test('a full disk or a drive that is away: nothing is confirmed before it is stored, and all goes on by itself', async () => {
  let isFull = false;
  const disk = watchedFs(({ name }) => {
    if (isFull && name === 'writeFile') throw systemError('ENOSPC');
  });
  const { page, phone, service, asked } = await link({ disk });
  const waiting = () => service.state.telegram.waiting.length;
  phone.say('Hola');
  await page.pass(3000);
  isFull = true;
  // The id could not be written to vistos, so tgAck answers false and takes the message out of
  // flight. A later poll hands it over again, in the same generation.
  expect(page.heard().map(page.confirm)).toEqual([false]);
  await page.pass(30_000);
  expect([page.heard().map(page.confirm), waiting()]).toEqual([[false], 1]);
  isFull = false;

  dataRoot.isSilent = true;
  const polls = asked('/share/telegram-poll');
  await page.pass(90_000);
  // The settings are read before the relay is asked. While they cannot be read, a poll fails
  // early, sends nothing and is planned again, which is how the bridge recovers by itself below.
  expect([page.heard(), asked('/share/telegram-poll')]).toEqual([[], polls]);
  expect(page.call('tg:out-load')).toEqual({ ok: false, error: 'telegram_out_unavailable' });
  expect(page.call('tg:out-save', [])).toBe(false);
  // An unreadable store is an error and not an empty one; otherwise a new key would be made and
  // the links lost.
  await expect(page.get()).rejects.toThrow('telegram_store_unavailable');
  dataRoot.isSilent = false;
  await page.pass(30_000);
  expect(page.heard().map(page.confirm)).toEqual([true]);
  await page.pass(0);
  expect(waiting()).toBe(0);
});

test('a new link key replaces the old one only once the relay has let go of that', async () => {
  const { page, phone, service } = await link();
  const before = (await page.get()) as { apiKey: string };
  const end = service.fail('silent', { route: '/share/telegram-unlink' });
  phone.say('Hola');
  await page.pass(3000);
  const [message] = page.heard() as [TelegramIncoming];
  // The relay is asked to unlink before anything is saved. When that fails, the old key and its
  // chats stay as they were.
  expect(await page.set({ nuevaClave: true })).toEqual({
    ...before,
    botName: undefined,
    ok: false,
    error: 'http_0',
    listo: false,
  });
  expect([await page.get(), page.events]).toEqual([before, []]);
  end();

  const { apiKey, ...after } = (await page.set({ nuevaClave: true, enabled: true })) as { apiKey: string };
  // 18 random bytes give 24 signs in base64, and those that are neither letter nor digit are
  // dropped, so the part before ZUV can be shorter than 24.
  expect(apiKey).toMatch(/^[A-Za-z0-9]{10,24}ZUV$/);
  expect(apiKey).not.toBe(before.apiKey);
  expect(after).toMatchObject({ ok: true, enabled: true, allowed: [] });
  // The key changed, so one generation ended, and the unconfirmed message belongs to the old one.
  expect(page.events).toEqual([['tg:invalidate', { gen: message.gen + 1 }]]);
  expect(await page.send('Hecho')).toMatchObject({ permanent: true, error: 'not_allowed' });
  await page.pass(3000);
  expect(page.heard()).toEqual([]);
  // The relay is only ever given a hash of the key.
  expect(service.requests.some(({ text }) => text.includes(before.apiKey) || text.includes(apiKey))).toBe(false);
});

test('a file that names no installation starts nothing until the user says so, and loses the token that it held', async () => {
  const service = await startShareService();
  const world = createWorld();
  // An empty installation matches no one, so the bridge counts as being on elsewhere, even though
  // enabled is true.
  const old = { token: '123:abc', offset: 7, enabled: true, apiKey: 'oldZUV', allowed: [42], installation: '' };
  put(world.root, { '.zuv/telegram.json': JSON.stringify(old), '.zuv/telegram-out.json': '[]' });
  const page = await start(service.join('ana@example.org'), { world });
  await page.pass(60_000);
  expect(service.requests).toEqual([]);
  expect(await page.get()).toMatchObject({ enabled: false, elsewhere: true, apiKey: 'oldZUV', allowed: [CHAT] });
  expect(await page.set({ enabled: true })).toMatchObject({ ok: true, enabled: true, apiKey: 'oldZUV' });
  // Both copies have to be free of the token, as the second one would otherwise keep it.
  const { '.zuv/telegram.json': file = '', '.zuv/telegram.json.bak': twin } = filesIn(world.root);
  expect([file.includes('123:abc'), twin]).toEqual([false, file]);
  // The mask leaves the permission bits: the owner may read and write, and nobody else may do
  // anything.
  expect(fs.statSync(join(world.root, '.zuv/telegram.json')).mode & 0o777).toBe(0o600);
});

test('without its keys or its account the bridge rests, and says what the user has to mend', async () => {
  const { page, phone, person, service } = await link();
  const file = join(page.world.root, '.zuv/vault-keys.json');
  fs.renameSync(file, `${file}.away`);
  const next = await start(person, { world: page.world });
  phone.say('Hola');
  await next.pass(200);
  // The bridge counts as reached until a poll fails, so the first failure is a change and is told
  // to the page.
  expect(next.events).toEqual([['tg:changed']]);
  expect(await next.get()).toMatchObject({
    listo: false,
    missing: expect.stringContaining('Restaura vault-keys.json'),
  });
  fs.renameSync(`${file}.away`, file);
  await next.pass(8000);
  expect([next.heard().length, await next.get()]).toMatchObject([1, { listo: true, missing: '' }]);

  const end = service.fail({ status: 401 });
  await next.pass(30_000);
  // One event for the whole stretch: the page is told when the state changes, not at each poll
  // that fails.
  expect(next.events).toEqual([['tg:changed']]);
  expect(await next.get()).toMatchObject({ listo: false, missing: expect.stringContaining('ZUV_SHARE_KEY') });
  end();
  await next.pass(30_000);
  expect(await next.get()).toMatchObject({ listo: true, missing: '' });
});
