import { existsSync, openSync, readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { get, request } from 'node:http';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { brotliDecompressSync } from 'node:zlib';
import { describe, expect, test, vi } from 'vitest';
import { systemError } from '../../../../test/faults.ts';
import { put } from '../../../../test/files.ts';
import { held } from '../../../../test/held.ts';
import { div, ORIGIN, startGateway } from '../../../../test/web-gateway.ts';
import { DAY, HOUR, MINUTE } from '../../../base/durations.ts';
import { fileUrl } from '../../../base/paths.ts';
import { MiB } from '../../../base/sizes.ts';
import type { CommandResult } from '../../records.ts';
import { waits } from '../waits.ts';
import { HttpFailure } from './failure.ts';

const PIXELS = 'iVBORw0KGgo'.padEnd(9000, 'A');
const picture = `data:image/png;base64,${PIXELS}`;

test.each<[string, string, string, Record<string, string | undefined>, number, string]>([
  ['another host', 'GET', '/health', { host: 'evil.example' }, 403, 'Invalid host'],
  ['a query', 'GET', '/health?x', {}, 400, 'Invalid URL'],
  ['another place', 'GET', '//evil.example/', {}, 400, 'Invalid URL'],
  ['dots', 'GET', '/blob/../health', {}, 404, 'Ruta no encontrada'],
  ['hidden dots', 'GET', '/blob/%2e%2e/health', {}, 404, 'Ruta no encontrada'],
  ['an empty query', 'GET', '/health?', {}, 404, 'Ruta no encontrada'],
  ['another method', 'PUT', '/health', {}, 405, 'Method not allowed'],
  ['a page of somebody else', 'GET', '/health', { origin: 'https://evil.example' }, 403, 'Origin rejected'],
  ['a post from nowhere', 'POST', '/login', { origin: undefined }, 403, 'Origin rejected'],
  ['a form', 'POST', '/login', { 'content-type': 'text/plain' }, 415, 'JSON required'],
  ['nobody', 'GET', '/snapshot', {}, 401, 'Inicia sesión'],
  ['nobody, before the application is built', 'GET', '/client.js', {}, 503, 'Web client is being prepared'],
  ['nobody, for a font that is not there', 'GET', `/fonts/${'0'.repeat(20)}.ttf`, {}, 404, 'Font not found'],
  ['nobody, for what is not there', 'POST', '/health', {}, 401, 'Inicia sesión'],
])('a request from or with %s is refused', async (_, method, path, headers, status, error) => {
  const { send } = await startGateway();
  expect(await send(method, path, { headers })).toMatchObject({ status, json: { error } });
});

test.each([
  ['POST', '/login'],
  ['POST', '/command'],
  ['GET', '/health'],
])('a stranger who never stops sending is heard no longer: %s %s', async (method, path) => {
  const { port } = await startGateway();
  const headers = { host: 'agents.example', origin: ORIGIN, 'content-type': 'application/json' };
  const asked = request({ port, host: '127.0.0.1', method, path, headers });
  function* endless() {
    for (;;) yield Buffer.alloc(65_536);
  }
  await expect(pipeline(endless, asked)).rejects.toThrow();
});

describe('signing in', () => {
  test('opens a session that a restart keeps, and only for the one cookie and its own page', async () => {
    const { signIn, send, directory, begin } = await startGateway();
    const { reply, cookie, get, post } = await signIn();
    expect(String(reply.headers['set-cookie'])).toMatch(
      /^__Host-zuv=[\w-]{43}; Path=\/; Secure; HttpOnly; SameSite=Strict; Max-Age=86400$/,
    );
    expect((await get('/session')).json).toMatchObject({ uid: '1000', csrf: reply.json.csrf, controller: null });
    expect((await get('/nothing')).status).toBe(404);
    expect((await send('GET', '/session', { headers: { cookie: `${cookie}; ${cookie}` } })).status).toBe(401);
    expect((await post('/stop', {}, { 'x-csrf-token': 'other' })).json).toEqual({ error: 'CSRF rejected' });
    const stored = readFileSync(join(directory, 'sessions', 'sessions.json'), 'utf8');
    expect(stored).not.toContain(cookie?.split('=')[1]);
    begin().close();
    expect((await post('/logout')).json).toEqual({ ok: true });
    expect((await get('/session')).status).toBe(401);
  });

  test('ends after a day, and everybody signs in anew where the list of sessions is damaged', async () => {
    const { signIn, clock, directory, begin } = await startGateway();
    const { get } = await signIn();
    clock.setNow(clock.now() + DAY);
    expect((await get('/session')).status).toBe(401);
    const file = join(directory, 'sessions', 'sessions.json');
    for (const damaged of ['{"a":null}', '{"a":{"uid":"10']) {
      writeFileSync(file, damaged);
      begin().close();
      expect(existsSync(file)).toBe(false);
    }
  });

  test('out again waits for no page', async () => {
    const { openTab, host } = await startGateway();
    const tab = await openTab();
    await tab.control();
    host.cancelGestures.mockReturnValue(new Promise(() => {}));
    expect((await tab.post('/logout')).json).toEqual({ ok: true });
  });

  test('says so when the server cannot keep the session, and whoever is in gets out all the same', async () => {
    const { signIn, directory } = await startGateway();
    const { get, post } = await signIn();
    const file = join(directory, 'sessions', 'sessions.json');
    rmSync(file);
    put(file, { 'in the way': '' });
    expect((await signIn()).reply).toMatchObject({ status: 500, json: { error: /disco/ } });
    expect([(await post('/logout')).status, (await get('/session')).status]).toEqual([200, 401]);
  });

  test('twelve wrong passwords close the door for a minute, whatever the clock says', async () => {
    const { send, host, clock } = await startGateway();
    const attempt = (login = ' Ana', from = '10.0.0.1') =>
      send('POST', '/login', { body: { login, password: 'wrong' }, headers: { 'x-forwarded-for': from } });
    for (let tried = 0; tried < 12; tried++) expect((await attempt()).status).toBe(401);
    host.authenticate.mockClear();
    clock.setNow(clock.now() + DAY);
    expect((await attempt('ana')).json).toEqual({ error: 'Demasiados intentos; espera un minuto.' });
    expect(host.authenticate).not.toHaveBeenCalled();
    expect([(await attempt('ana', '10.0.0.2')).status, (await attempt('eva')).status]).toEqual([401, 401]);
    await clock.advance(MINUTE);
    expect((await attempt()).status).toBe(401);
  });

  test('strangers whose attempts take long lock out nobody who has not been wrong', async () => {
    const { send, host } = await startGateway();
    const check = host.authenticate.getMockImplementation();
    let end = () => {};
    const isOver = new Promise<void>((settle) => {
      end = settle;
    });
    const attempt = async (login: string, from: number) => {
      const headers = { 'x-forwarded-for': `10.0.0.${from}` };
      return (await send('POST', '/login', { body: { login, password: 'secret' }, headers })).status;
    };
    const strangers = [1, 2, 3, 4, 5];
    for (const from of strangers) expect(await attempt('eva', from)).toBe(401);
    host.authenticate.mockImplementation(async (login, password) => {
      if (login === 'eva') await isOver;
      return check?.(login, password) ?? null;
    });
    const waiting = strangers.map((from) => attempt('eva', from));
    expect(await Promise.race(waiting)).toBe(429);
    const owner = attempt('ana', 9);
    expect(await Promise.race([owner, new Promise((pass) => setTimeout(pass, 50, 'waits'))])).toBe('waits');
    end();
    expect(await owner).toBe(200);
    expect((await Promise.all(waiting)).sort()).toEqual([401, 401, 401, 401, 429]);
  });

  test.each<[who: string, addressOf: (tried: number) => string, last: number]>([
    ['a visitor who names addresses of his own is still one visitor', (tried) => `10.0.0.${tried}, 10.9.9.9`, 429],
    ['one who has an IPv6 network to himself is, too', (tried) => `2001:db8::7:${tried}:0:0:1`, 429],
    [
      'neighbours in IPv4 are several, also where the proxy writes them as IPv6',
      (tried) => `::ffff:10.0.0.${tried}`,
      401,
    ],
    ['and so are two IPv6 networks', (tried) => `2001:db8:0:${tried}::1`, 401],
  ])('%s', async (_who, addressOf, last) => {
    const { send } = await startGateway();
    const statuses: number[] = [];
    for (let tried = 0; tried < 13; tried++) {
      const headers = { 'x-forwarded-for': addressOf(tried) };
      const { status } = await send('POST', '/login', { body: { login: 'ana', password: 'wrong' }, headers });
      statuses.push(status);
    }
    expect([statuses[11], statuses[12]]).toEqual([401, last]);
  });
});

describe('control', () => {
  test('is held by one tab, goes to whoever takes it, and what was sent before acts no more', async () => {
    const { openTab, host } = await startGateway();
    const [one, two] = [await openTab('tab-number-one'), await openTab('tab-number-two')];
    expect((await one.act()).json).toEqual({ error: 'Esta pestaña no tiene el control' });
    await one.control();
    expect((await one.act()).json).toEqual({ ok: true, result: { state: 'persisted', revision: 2 }, next: 2 });
    expect((await two.control()).json).toEqual({ error: 'Otra pestaña tiene el control' });
    expect((await two.control({ activate: true })).status).toBe(200);
    expect((await one.act()).json).toEqual({ error: 'Esta pestaña no tiene el control' });
    await one.control({ activate: true });
    await two.post('/stop');
    expect((await one.act()).status).toBe(409);
    expect((await one.control()).status).toBe(200);
    expect(host.dispatch).toHaveBeenCalledOnce();
  });

  test('ends without a word from its tab, which then cannot just renew it, whatever the clock says', async () => {
    const { openTab, clock, host } = await startGateway();
    const tab = await openTab();
    await tab.control();
    clock.setNow(clock.now() + HOUR);
    await clock.advance(waits.lease - 1);
    host.cancelGestures.mockClear();
    expect((await tab.control({ renew: true })).status).toBe(200);
    expect(host.cancelGestures).not.toHaveBeenCalled();
    expect((await tab.control()).status).toBe(200);
    expect(host.cancelGestures).toHaveBeenCalledOnce();
    host.cancelGestures.mockClear();
    await clock.advance(waits.lease + waits.heartbeat);
    expect(host.cancelGestures).toHaveBeenCalledOnce();
    expect((await tab.control({ renew: true })).json).toEqual({ error: 'El control terminó' });
  });

  test('stays where it is, and the sign-in too, when the clock is set forth or back', async () => {
    const { openTab, clock } = await startGateway();
    const tab = await openTab();
    await tab.control();
    for (const jump of [HOUR, -3 * HOUR]) {
      clock.setNow(clock.now() + jump);
      expect([(await tab.act()).status, (await tab.control({ renew: true })).status]).toEqual([200, 200]);
    }
  });

  test('asked for before all was stopped is not given afterwards', async () => {
    const { openTab, host } = await startGateway();
    const tab = await openTab();
    await tab.control();
    const ending = held<void>();
    host.cancelGestures.mockClear().mockReturnValueOnce(ending.promise);
    const asked = tab.control();
    await expect.poll(() => host.cancelGestures.mock.calls.length).toBe(1);
    await tab.post('/stop');
    ending.end();
    expect((await asked).json).toEqual({ error: 'El control terminó' });
    expect((await tab.get('/session')).json.controller).toBeNull();
  });

  test('ends with the server: what waits behind the last input reaches no page that is closing', async () => {
    const { openTab, host, gateway } = await startGateway();
    const [one, two] = [await openTab('tab-number-one'), await openTab('tab-number-two')];
    await one.control();
    const acting = held<CommandResult>();
    host.dispatch.mockReturnValueOnce(acting.promise);
    const last = one.act().catch(() => {});
    await expect.poll(() => host.dispatch.mock.calls.length).toBe(1);
    await two.control({ activate: true });
    const closed = gateway.journal.observe(gateway.close);
    const late = two.act().catch(() => {});
    await two.get('/session');
    acting.end({ state: 'persisted', revision: 2 });
    await Promise.all([last, closed, late]);
    await gateway.journal.observe(() => {});
    expect([host.dispatch.mock.calls.length, gateway.journal.hasPending()]).toEqual([1, false]);
  });

  test("is nobody's after the epoch has changed, and inputs of the earlier one act no more", async () => {
    const { openTab, gateway } = await startGateway();
    const tab = await openTab();
    await tab.control();
    expect(gateway.resetEpoch()).not.toBe(tab.state.epoch);
    expect((await tab.act()).json).toEqual({ error: 'Esta pestaña no tiene el control' });
    await tab.control();
    expect((await tab.act()).json).toEqual({ error: 'stale epoch' });
  });

  test('an input whose answer was lost is told of once, and a copy that is still on its way is too late', async () => {
    const { openTab, host } = await startGateway();
    const tab = await openTab();
    await tab.control();
    const command = tab.commandOf();
    await tab.post('/command', { command });
    const { json } = await tab.post('/receipt', { id: command.id });
    expect(json).toMatchObject({ receipt: { status: 'committed', seq: 1 }, next: 2, fence: tab.state.fence });
    const late = tab.commandOf({ id: 'never-arrived-yet', seq: 2 });
    expect((await tab.post('/receipt', { id: late.id })).json.receipt).toBeNull();
    expect((await tab.post('/command', { command: late })).json).toEqual({
      error: 'La acción fue cancelada por Detener todo',
    });
    expect(host.dispatch).toHaveBeenCalledOnce();
  });
});

test.each([
  ['/command', { command: { id: 'short' } }, 400, 'Invalid command'],
  ['/viewport', { width: 99, height: 800 }, 400, 'Invalid viewport'],
  ['/native', { action: 'open' }, 409, 'invalid command'],
  ['/reconcile', { key: 'x' }, 400, 'Confirma que has revisado el resultado antes de continuar'],
  ['/execution-recovery', { ids: ['x'] }, 400, 'Confirma explícitamente los intentos que autorizas reintentar'],
])('%s refuses what is malformed, but first a tab without control', async (path, body, status, error) => {
  const tab = await (await startGateway()).openTab();
  expect((await tab.post(path, body)).json).toEqual({ error: 'Esta pestaña no tiene el control' });
  await tab.control();
  expect(await tab.post(path, body)).toMatchObject({ status, json: { error } });
});

test('an answer to a dialog keeps the id of the dialog, and looking into a folder takes no number', async () => {
  const { openTab, host } = await startGateway();
  const tab = await openTab();
  await tab.control();
  const { seq, epoch } = tab.state;
  expect((await tab.post('/native', { action: 'list', id: 'dialog' })).json).toEqual({ ok: true });
  const operation = { operationId: 'an-operation-of-its-own', seq, epoch, context: 'here' };
  expect((await tab.post('/native', { id: 'dialog', action: 'pick', ...operation })).json).toEqual({
    ok: true,
    next: 2,
  });
  expect(host.native.mock.calls.at(-1)?.[0]).toEqual({ action: 'pick', id: 'dialog' });
});

test('an input that fails in the page holds up the next ones until the user has looked', async () => {
  const { openTab, host } = await startGateway();
  const tab = await openTab();
  await tab.control();
  host.validateTarget.mockRejectedValueOnce(new Error('stale node'));
  expect(await tab.act()).toMatchObject({ status: 409, json: { error: 'stale node' } });
  host.dispatch.mockRejectedValueOnce(new Error('No se pudo guardar el estado'));
  expect((await tab.act()).json).toEqual({ error: 'No se pudo guardar el estado' });
  expect((await tab.act(tab.commandOf({ id: 'another-input-now' }))).status).toBe(409);
  const { pending } = (await tab.get('/snapshot')).json;
  expect(pending).toMatchObject([{ event: 'click' }]);
  const [{ key }] = pending;
  expect((await tab.post('/reconcile', { key })).status).toBe(400);
  expect((await tab.post('/reconcile', { key, reviewed: true })).json).toEqual({ ok: true });
  tab.state.seq = 2;
  expect((await tab.act()).status).toBe(200);
});

test('what the user does in one go comes in one request, is seen before it is saved, and ends at a refusal', async () => {
  const { openTab, host, watch } = await startGateway();
  const tab = await openTab();
  await tab.control();
  const stream = watch(tab.cookie);
  await expect.poll(stream.states).toHaveLength(1);
  const saving = held<Partial<CommandResult>>();
  host.save.mockReturnValueOnce(saving.promise);
  host.validateTarget.mockImplementation(async ({ node }) => {
    if (node === 'n9') throw new Error('stale node');
  });
  const inputs = ['n1', 'n2', 'n9'].map((node, at) =>
    tab.commandOf({ id: `input-of-a-press-${at}`, seq: 1 + at, node }),
  );
  const answer = tab.post('/command', { commands: inputs });
  await expect.poll(() => stream.states().at(-1)?.revision).toBe(3);
  saving.end({ state: 'persisted', revision: 4 });
  expect((await answer).json).toMatchObject({ results: [{ revision: 2 }, { revision: 4 }], next: 3 });
  expect((await tab.post('/command', { commands: [{ ...inputs[2], seq: 3 }] })).json).toEqual({ error: 'stale node' });
  expect((await tab.post('/command', { commands: [] })).json).toEqual({ error: 'Invalid command' });
});

test('interrupted tasks go on only when all of them are named, and then the server begins anew', async () => {
  const { openTab, host } = await startGateway();
  host.recovery.mockReturnValue(['a', 'b'].map((reqId) => ({ reqId, convId: 'c', owners: [], at: 1 })));
  const tab = await openTab();
  await tab.control();
  const retry = (ids: unknown) => tab.post('/execution-recovery', { decision: 'retry', ids });
  expect([(await retry([])).status, (await retry(['a', 'a'])).status]).toEqual([400, 400]);
  expect((await retry(['a'])).json).toEqual({ error: 'La lista de intentos pendientes cambió' });
  host.prepareRecovery.mockRejectedValueOnce(new HttpFailure(409, 'Espera'));
  expect((await retry(['b', 'a'])).json).toEqual({ error: 'Espera' });
  host.authorizeRecovery.mockRejectedValueOnce(systemError('ENOSPC'));
  expect((await retry(['b', 'a'])).json.error).toContain('no puede escribir en su disco');
  expect((await retry(['b', 'a'])).json).toEqual({ ok: true, restarting: true });
  expect(host.authorizeRecovery).toHaveBeenLastCalledWith(['b', 'a']);
  expect((await tab.get('/session')).json).toEqual({ error: 'El trabajador se está reiniciando' });
});

describe('the view', () => {
  test('holds no large picture, but its address, under which it stays the same', async () => {
    const { signIn, page, host } = await startGateway();
    const { get } = await signIn();
    const token = 'zuv-inline:1';
    const show = (...sources: string[]) => {
      page.tree = div('n1', { children: sources.map((src, at) => div(`n${at + 2}`, { tag: 'img', attrs: { src } })) });
    };
    const huge = `data:image/png;base64,${'A'.repeat(8 * MiB)}`;
    show(token, picture, 'https://evil.example/spy.png', 'data:image/png;base64,AAAA', huge);
    page.inline = { [token]: picture };
    const { children } = (await get('/snapshot')).json.tree;
    const [first, second] = children.map(({ attrs }: { attrs: { src?: string } }) => attrs.src);
    expect(children.slice(2).map(({ attrs }: { attrs: object }) => attrs)).toEqual([
      {},
      { src: 'data:image/png;base64,AAAA' },
      { src: expect.stringContaining('demasiado%20grande') },
    ]);
    const image = await get(first);
    expect(image.headers).toMatchObject({ 'content-type': 'image/png', 'cache-control': /immutable/ });
    expect(image.bytes.equals(Buffer.from(PIXELS, 'base64'))).toBe(true);

    page.inline = {};
    show(token, picture, 'https://evil.example/other.png');
    const again = (await get('/snapshot')).json.tree.children;
    expect([again[0].attrs.src, again[1].attrs.src]).toEqual([first, second]);
    expect(host.snapshot).toHaveBeenLastCalledWith([token]);
  });

  test('shows without those large pictures that find no room, and with them as soon as there is some', async () => {
    const { signIn, page, host } = await startGateway();
    const { get } = await signIn();
    const sent: number[] = [];
    host.snapshot.mockImplementation(async (held) => {
      const missing = page.tree.children.flatMap((one) => ('attrs' in one ? (one.attrs.src ?? []) : []));
      const inline = Object.fromEntries(missing.filter((one) => !held.includes(one)).map((one) => [one, picture]));
      sent.push(Object.keys(inline).length);
      return { ...page, inline };
    });
    const tokens = Array.from({ length: 515 }, (_, at) => `zuv-inline:${at}`);
    const look = async (shown: string[]) => {
      page.tree = div('n1', { children: shown.map((src, at) => div(`n${at + 2}`, { tag: 'img', attrs: { src } })) });
      const { children } = (await get('/snapshot')).json.tree;
      return children.filter(({ attrs }: { attrs: { src: string } }) => !attrs.src.startsWith('/blob/'));
    };
    const leftOut = await look(tokens);
    expect(leftOut).toHaveLength(3);
    expect(decodeURIComponent(leftOut[0].attrs.src)).toContain('Hay demasiadas imágenes');
    expect(await look(tokens)).toEqual(leftOut);
    await look(tokens.slice(1));
    expect(await look(tokens.slice(1))).toHaveLength(2);
    await look(tokens.slice(3));
    expect(await look(tokens.slice(3))).toEqual([]);
    expect(sent).toEqual([515, 0, 0, 3, 0, 2]);
  });

  test('comes at each change in a few bytes, and not at all when nothing has changed', async () => {
    const { signIn, page, clock, openTab, watch } = await startGateway();
    const { cookie, get } = await signIn();
    const texts = Array.from({ length: 3000 }, (_, at) => div(`n${at + 2}`, { attrs: { title: `card ${at * 7919}` } }));
    page.tree = div('n1', { children: texts });
    const whole = await get('/snapshot', { 'accept-encoding': 'br' });
    expect(JSON.parse(brotliDecompressSync(whole.bytes).toString()).tree.children).toHaveLength(3000);
    const line = watch(cookie);
    const count = () => line.states().length;
    await expect.poll(count).toBe(1);
    const first = line.bytes();
    await clock.advance(waits.snapshot);
    page.tree = div('n1', { children: [div('n9999', { attrs: { title: 'new' } }), ...texts.slice(1)] });
    page.revision++;
    await clock.advance(waits.snapshot);
    await expect.poll(count).toBe(2);
    expect([whole.bytes.length < 60_000, first < 60_000, line.bytes() - first < 1024]).toEqual([true, true, true]);

    const tab = await openTab();
    await tab.control();
    await tab.act();
    await expect.poll(count).toBe(3);
    expect(line.states().at(-1)?.controller).toBe('tab-number-one');
  });

  test('waits for a line that stands still, which then gets the newest state, however large it is', async () => {
    const { signIn, page, clock, host, watch } = await startGateway();
    const line = watch((await signIn()).cookie, 'identity');
    await expect.poll(() => line.states().length).toBe(1);
    line.hold();
    page.tree = div('n1', { children: [{ id: 'n2', text: 'x'.repeat(12 * MiB) }] });
    for (let look = 0; look < 5; look++) {
      const looks = host.snapshot.mock.calls.length;
      page.revision++;
      await clock.advance(waits.snapshot);
      await expect.poll(() => host.snapshot.mock.calls.length).toBe(looks + 1);
    }
    line.goOn();
    await expect.poll(() => line.states().at(-1)?.revision).toBe(page.revision);
    expect(line.states().length).toBeLessThan(4);
  });

  test('ends with its session, and goes on for everybody else', async () => {
    const { signIn, page, clock, watch } = await startGateway();
    const [one, two] = [await signIn(), await signIn()];
    const lines = [watch(one.cookie), watch(one.cookie, 'identity'), watch(two.cookie)] as const;
    for (const line of lines) await expect.poll(() => line.states().length).toBe(1);
    expect((await one.post('/logout')).status).toBe(200);
    page.revision++;
    await clock.advance(waits.heartbeat);
    await expect.poll(() => lines.map((line) => line.isOver())).toEqual([true, true, false]);
    await expect.poll(() => lines[2].states().length).toBe(2);
  });
});

describe('files', () => {
  test.each([
    [undefined, 200, 'hello', undefined],
    ['bytes=1-2', 206, 'el', 'bytes 1-2/5'],
    ['bytes=3-', 206, 'lo', 'bytes 3-4/5'],
    ['bytes=5-', 416, '', 'bytes */5'],
    ['bytes=-2', 416, '', undefined],
  ])('range %s answers %i', async (range, status, text, contentRange) => {
    const { gateway, world, signIn } = await startGateway();
    put(world.root, { 'año.txt': 'hello' });
    const { get } = await signIn();
    const reply = await get(gateway.resourceFor(join(world.root, 'año.txt')), { range });
    expect([reply.status, reply.headers['content-range']]).toEqual([status, contentRange]);
    if (status < 300) expect(reply.text).toBe(text);
    if (status === 200) expect(reply.headers['content-disposition']).toBe("attachment; filename*=UTF-8''a%C3%B1o.txt");
  });

  test.each(['.git/config', 'credentials.json', 'Auth.txt', '.zuv/loops.json', 'link.txt'])(
    '%s is never served, nor anything outside the data root',
    async (name) => {
      const { gateway, world } = await startGateway();
      put(world.root, { '.git/config': '', 'credentials.json': '', 'Auth.txt': '', '.zuv/loops.json': '' });
      put(world.home, { 'secret.txt': '' });
      symlinkSync(join(world.home, 'secret.txt'), join(world.root, 'link.txt'));
      expect(() => gateway.resourceFor(join(world.root, name))).toThrow(/private|outside/);
    },
  );

  test('a file that is cut while it is on its way never looks whole', async () => {
    const { gateway, world, signIn, port } = await startGateway();
    const file = join(world.root, 'log.txt');
    put(world.root, { 'log.txt': '' });
    truncateSync(file, 64 * MiB);
    const headers = { host: 'agents.example', cookie: (await signIn()).cookie };
    const outcome = new Promise((resolve) => {
      get({ port, host: '127.0.0.1', path: gateway.resourceFor(file), headers }, (response) => {
        truncateSync(file, 0);
        response.on('end', () => resolve('whole')).on('error', () => resolve('cut'));
        response.resume();
      });
    });
    expect(await outcome).toBe('cut');
  });

  test('a picture crosses once while it stays the same, and is gone when a link has taken its place', async () => {
    const { world, signIn, page } = await startGateway();
    put(world.root, { '.zuv/attachments/a #1?.png': 'picture' });
    const file = join(world.root, '.zuv/attachments/a #1?.png');
    page.tree = div('n1', { children: [div('n2', { tag: 'img', attrs: { src: fileUrl(file) } })] });
    const { get } = await signIn();
    const { src } = (await get('/snapshot')).json.tree.children[0].attrs;
    const { status, text, headers } = await get(src);
    expect([status, text, headers['content-type']]).toEqual([200, 'picture', 'image/png']);
    const again = { 'if-none-match': String(headers.etag) };
    expect(await get(src, again)).toMatchObject({ status: 304, text: '' });
    writeFileSync(file, 'another picture');
    expect(await get(src, again)).toMatchObject({ status: 200, text: 'another picture' });
    put(world.home, { 'secret.txt': '' });
    rmSync(file);
    symlinkSync(join(world.home, 'secret.txt'), file);
    expect((await get(src)).json).toEqual({ error: 'Archivo no disponible' });
  });
});

test('a backup whose line breaks is taken up where it broke, and is never taken for whole', async () => {
  const { backups, signIn, send, world } = await startGateway();
  const file = join(world.folder, 'archive');
  put(world.folder, { archive: 'the whole archive' });
  const release = vi.fn();
  backups.open.mockImplementation((id) => {
    return id === 'known'
      ? { fd: openSync(file, 'r'), size: 17, name: 'Telvano-2026-01-01.tar.gz', release }
      : undefined;
  });
  const { get } = await signIn();
  const whole = await get('/backup/known');
  expect(whole).toMatchObject({ status: 200, text: 'the whole archive' });
  expect(whole.headers).toMatchObject({
    'content-type': 'application/gzip',
    'content-length': '17',
    'accept-ranges': 'bytes',
    'content-disposition': "attachment; filename*=UTF-8''Telvano-2026-01-01.tar.gz",
  });
  const { etag } = whole.headers;
  expect(await get('/backup/known', { range: 'bytes=10-', 'if-range': String(etag) })).toMatchObject({
    status: 206,
    text: 'archive',
  });
  expect((await get('/backup/known', { range: 'bytes=10-', 'if-range': '"another"' })).status).toBe(200);
  expect((await get('/backup/known', { range: 'bytes=17-' })).status).toBe(416);
  await expect.poll(() => release.mock.calls.length).toBe(4);
  expect(await get('/backup/gone')).toMatchObject({ status: 409, json: { error: /vuelve a exportar/ } });
  expect((await send('GET', '/backup/known')).status).toBe(401);
});

test('an upload reaches the page whole, and one that is too large or badly named does not begin', async () => {
  const { openTab, host } = await startGateway();
  const tab = await openTab();
  await tab.control();
  const upload = (name: string, bytes = Buffer.from('bytes')) =>
    tab.post('/upload', bytes, {
      'x-zuv-client': 'tab-number-one',
      'x-zuv-node': 'n5',
      'x-zuv-filename': encodeURIComponent(name),
      'x-zuv-id': 'upload-with-a-long-id',
      'x-zuv-seq': '1',
      'x-zuv-epoch': tab.state.epoch,
    });
  expect((await upload('a/b')).json).toEqual({ error: 'Invalid upload target' });
  expect((await upload('a.png', Buffer.alloc(64 * MiB + 1))).status).toBe(413);
  expect((await upload('ñ.png')).status).toBe(200);
  expect(host.upload.mock.calls[0]?.[0]).toMatchObject({ name: 'ñ.png', node: 'n5', bytes: Buffer.from('bytes') });
});

test('a file that comes in pieces is whole, whatever comes twice, and holds up no other input', async () => {
  const { openTab, host, clock } = await startGateway();
  const tab = await openTab();
  await tab.control();
  const ask = (ahead: number, piece: string, more = {}) =>
    tab.post('/upload', Buffer.from(piece), {
      'x-zuv-client': 'tab-number-one',
      'x-zuv-node': 'n5',
      'x-zuv-filename': 'a.txt',
      'x-zuv-id': 'upload-with-a-long-id',
      'x-zuv-ahead': String(ahead),
      ...more,
    });
  const hand = (ahead: number) =>
    ask(ahead, '', { 'x-zuv-seq': String(tab.state.seq), 'x-zuv-epoch': tab.state.epoch });
  expect((await ask(0, 'uno ')).json.received).toBe(4);
  expect((await tab.act()).status).toBe(200);
  for (const [ahead, piece] of [
    [4, 'dos'],
    [4, 'dos'],
    [0, 'uno '],
  ] as const) {
    expect((await ask(ahead, piece)).json.received).toBe(7);
  }
  expect([(await ask(9, 'x')).status, (await hand(4)).status]).toEqual([409, 409]);
  const answer = await hand(7);
  expect(answer.status).toBe(200);
  expect(host.upload.mock.calls.map(([{ bytes }]) => String(bytes))).toEqual(['uno dos']);

  host.validateUpload.mockRejectedValueOnce(new Error('target does not accept files'));
  expect((await ask(0, 'tres')).json).toEqual({ error: 'target does not accept files' });
  await ask(0, 'tres');
  await clock.advance(waits.upload);
  expect((await ask(4, ' y cuatro')).json.error).toContain('Adjúntalo otra vez');
});
