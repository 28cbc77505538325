// The engine's line to the web server: the real socket and the page's real script, without a window.
import { EventEmitter } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { eventually } from '../../test/attach.ts';
import { testContext } from '../../test/context.ts';
import { systemError, watchedFs } from '../../test/faults.ts';
import { randomFrom } from '../../test/random.ts';
import { engineLinkOf, openLine, startWebServer, TOKEN } from '../../test/relay.ts';
import { createWorld } from '../../test/world.ts';
import type { Services } from '../base/main/services.ts';
import { MiB } from '../base/sizes.ts';
import { createSecrets } from '../vault/main/index.ts';
import { backlog } from './main/link/connections.ts';
import { registerPage, startEngineRelay } from './main/link/index.ts';
import { startRelayPage } from './page/index.ts';

/** What a test's handlers are: the features are not here. */
type Handlers = Record<string, (...args: never[]) => unknown>;

/**
 * Puts the relay together as in the application, with a real socket in front and the page's real
 * script behind, but an event emitter in place of the window. The page is not loaded yet, so a
 * test can watch what happens before it is there. A given world makes this the next engine on the
 * same profile, and a given fs lets writes fail or wait.
 */
async function startEngine(
  handlers: Handlers = {},
  { world = createWorld(), fs }: { world?: ReturnType<typeof createWorld>; fs?: Services['fs'] } = {},
) {
  const context = testContext({ world, modes: { ZUV_ENGINE_RELAY: true }, services: fs ? { fs } : {} });
  const relayPage = registerPage(context);
  for (const [channel, handler] of Object.entries(handlers))
    context.registry.handle(channel as never, handler as never);
  const events = new EventEmitter();
  // Delivery is put off to a later round of the event loop, as messages to a window do not arrive
  // within the call that sends them. The order of sending is kept.
  context.window.send = vi.fn((channel, ...value) => void setImmediate(() => events.emit(channel, ...value)));
  const work = { filesEnHilo: vi.fn(), pon: vi.fn((_, answer: unknown) => answer), traeDelMac: vi.fn() };
  const link = engineLinkOf(world);
  const secrets = createSecrets(context, { vaultFile: () => null, rootIsThere: () => true });
  let page = {};
  /** Nobody hears what it still says. */
  function losePage(): void {
    // The new object makes the comparison in send fail for the earlier script, so what that one
    // still sends goes nowhere. Removing the listeners makes it deaf too.
    page = {};
    events.removeAllListeners();
  }
  function loadPage(): void {
    // The old page goes first, because two scripts listening at once would both take up the same
    // message.
    losePage();
    const own = page;
    startRelayPage({
      arguments: [],
      // An answer takes the same way as the events before it.
      invoke: (channel, args) => context.invoke(channel, ...args).finally(() => new Promise(setImmediate)),
      send: (channel, args) => void (own === page && context.send(channel, ...args)),
      call: () => {},
      listen: (channel, listener) => void events.on(channel, listener),
    });
  }
  const { epoch } = await startEngineRelay(context, relayPage, link, { secrets, ...work });
  const web = startWebServer(link.socketPath);
  return { ...context, ...link, ...work, losePage, loadPage, epoch, web, held: join(context.profile, 'relay-unacked') };
}

/** Starts an engine with its page loaded and its web server there. */
async function openEngine(...given: Parameters<typeof startEngine>) {
  const engine = await startEngine(...given);
  engine.loadPage();
  return { ...engine, hello: await engine.web.connect() };
}

/** A handler whose calls the test answers, by their first argument's `reqId`. */
function slowHandler() {
  const begun: string[] = [];
  const answers = new Map<string, (value: unknown) => void>();
  return {
    begun,
    // An id whose handler has not begun has no entry, and answering it does nothing, so tests wait
    // for begun first. That list keeps repeats, which is how a second run of a call would show.
    answer: (reqId: string, value: unknown = { ok: true, text: reqId }) => answers.get(reqId)?.(value),
    handler: ({ reqId }: { reqId: string }) => {
      begun.push(reqId);
      return new Promise((resolve) => answers.set(reqId, resolve));
    },
  };
}

const HELLO = JSON.stringify({ t: 'hello', token: TOKEN });

// The limit for the first line is 4096 characters without its line break. The padding is blanks,
// which JSON allows after a value, so length alone decides between the cases with 4096 and 4097.
// The one without a line break shows that the engine gives up as soon as the limit is passed and
// does not wait for the end of the line.
test.each([
  ['a wrong token', `${JSON.stringify({ t: 'hello', token: 'guess' })}\n`, true],
  ['another frame with the right token', `${JSON.stringify({ t: 'ping', id: '1', token: TOKEN })}\n`, true],
  ['an empty line', '\n', true],
  ['no JSON', 'GET / HTTP/1.1\n', true],
  ['a long first line', `${HELLO.padEnd(4096)}\n`, false],
  ['a longer one', `${HELLO.padEnd(4097)}\n`, true],
  ['the beginning of a longer one', HELLO.padEnd(4097), true],
  ['the right token', `${HELLO}\n`, false],
])('a stranger with %s', async (_, text, isRefused) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { socketPath } = await startEngine();
  const { socket, frames, state } = openLine(socketPath);
  socket.write(text);
  await expect.poll(() => state.isClosed || frames.length > 0).toBe(true);
  // A refused stranger gets no frame and thus no reason; an accepted one gets exactly the answer
  // to its hello.
  expect([state.isClosed, frames.length]).toEqual([isRefused, isRefused ? 0 : 1]);
});

test('who runs the engine is told once of a web server with another token', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { socketPath, tokenFile } = await startEngine();
  for (let tries = 0; tries < 2; tries++) {
    const { say, state } = openLine(socketPath);
    // A line break at the end, as many editors leave in a file, makes it another token, since
    // nothing is trimmed. Two tries must give one message in the log, or a web server that keeps
    // trying would fill it.
    say({ t: 'hello', token: `${TOKEN}\n` });
    await expect.poll(() => state.isClosed).toBe(true);
  }
  expect(told.mock.calls.filter(([line]) => line.includes(`its token is not the one of ${tokenFile}`))).toHaveLength(1);
});

test('eight silent strangers keep others out for two seconds, and no longer', async () => {
  const { socketPath, clock } = await startEngine();
  const strangers = Array.from({ length: 9 }, () => openLine(socketPath));
  // The ninth connection is one too many. Waiting for that refusal also makes sure that the others
  // have arrived before the clock moves; otherwise their two seconds might start after the leap.
  await expect.poll(() => strangers.filter(({ state }) => state.isClosed).length).toBe(1);
  await clock.advance(2_000);
  await expect.poll(() => strangers.every(({ state }) => state.isClosed)).toBe(true);
  expect(strangers.flatMap(({ frames }) => frames)).toEqual([]);
  await startWebServer(socketPath).connect();
});

test('the newest web server alone is served', async () => {
  const { web, socketPath } = await openEngine({ 'zuv:live-reqs': () => ['r'] });
  const [before, next] = [openLine(socketPath), startWebServer(socketPath)];
  before.say({ t: 'hello', token: TOKEN });
  // The raw line must have its answer before the next server says hello, or it would not be
  // settled which of the two is the newest.
  await expect.poll(() => before.frames.length).toBe(1);
  await next.connect();
  await expect.poll(() => before.state.isClosed).toBe(true);
  expect(await next.call('zuv:live-reqs', [])).toMatchObject({ ok: true, value: ['r'] });
  expect(web.events).toEqual([]);
});

test('a call runs once, however often it comes and whenever the line is cut', async () => {
  const { begun, answer, handler } = slowHandler();
  const { web, epoch } = await openEngine({ 'chat:send': handler });
  const turn = web.call('chat:send', [{ reqId: 'a' }], 'one');
  await expect.poll(() => begun).toEqual(['a']);
  // The same id while its call is still running adds no second run. Further down a new id with the
  // same reqId is refused, so a turn is protected both by the call's id and by its own.
  web.say({ t: 'invoke', id: 'one', ch: 'chat:send', args: [{ reqId: 'a' }] });
  web.cut();
  await web.connect();
  expect(await web.call('chat:send', [{ reqId: 'a' }])).toMatchObject({ error: 'ese turno ya está en marcha' });

  web.rules.confirms = false;
  web.cut();
  // The turn ends while the line is down. Its answer is kept and reaches the promise from before
  // the cut once the web server is back.
  answer('a');
  expect(await web.connect()).toMatchObject({ epoch, salidaLimpia: false, caps: ['ping'] });
  expect(await turn).toMatchObject({ ok: true, value: { text: 'a' } });
  web.say({ t: 'reconcile', ids: ['one', 'two'] });
  await expect.poll(() => web.frames()).toContainEqual({ t: 'reconcile', states: { one: 'done', two: 'unknown' } });

  web.cut();
  // The answer has arrived but was not confirmed, so the engine still lists it as held and sends
  // it again on each new line.
  expect(await web.connect()).toMatchObject({ held: expect.arrayContaining(['one']) });
  await expect.poll(() => web.arrivals.one).toBeGreaterThan(1);
  web.rules.confirms = true;
  // What is held is told in the answer to a hello and nowhere else, so every look needs a new
  // connection.
  const heldAfterCut = async () => {
    web.cut();
    return (await web.connect()).held;
  };
  await expect.poll(heldAfterCut).toEqual([]);
  expect(begun).toEqual(['a']);
});

test('an answer outlives its engine, and nobody can read it on the disk', async () => {
  const secret = 'SECRET-of-the-vault';
  const first = await openEngine({ 'chat:send': () => ({ ok: true, text: secret }), 'vault:surface': () => secret });
  first.web.rules.confirms = false;
  // Ids that differ only in what no file name takes.
  for (const id of ['a/b', 'a:b']) await first.web.call('chat:send', [{ reqId: id }], id);
  await first.web.call('vault:surface', [], 'plain');
  const files = readdirSync(first.held);
  // Three calls leave three files. If the two ids were merely cleaned up for use as file names,
  // they could meet in one name, and one answer would overwrite the other.
  expect(files).toHaveLength(3);
  // Read as latin1 every byte becomes one character, so the search works on content that is not
  // text.
  for (const name of files) expect(readFileSync(join(first.held, name), 'latin1')).not.toContain('SECRET');
  // As an older version left them.
  writeFileSync(join(first.held, 'old_one.json'), '{"t":"result","id":"old one","ok":true,"value":"SECRET"}');
  // This form is one list for all answers. Its entry that is no result is passed over, and the id
  // "older" is taken up with the rest.
  writeFileSync(`${first.held}.json`, '[{"t":"result","id":"older","ok":true,"value":"SECRET"},{"t":"event"}]');
  writeFileSync(join(first.held, 'torn.json'), 'ZUVENC1\u0001torn');

  const next = await openEngine({}, { world: first.world });
  const ids = ['a/b', 'a:b', 'old one', 'older', 'plain'];
  expect([...(next.hello.held as string[])].sort()).toEqual(ids);
  expect(next.epoch).not.toBe(first.epoch);
  await expect.poll(() => Object.keys(next.web.arrivals).sort()).toEqual(ids);
  // Answers that were confirmed lose their files. The torn one cannot be read, yet it neither
  // stops the start nor is it thrown away.
  await expect.poll(() => readdirSync(next.held)).toEqual(['torn.json']);
});

test('what the web server may not ask is answered, and never reaches the main process', async () => {
  const quit = vi.fn();
  // Both channels share one handler, so a single check at the end covers the forbidden channel and
  // the allowed one whose id is too long, at 101 characters.
  const { web, socketPath } = await openEngine({ 'app:quit': quit, 'zuv:live-reqs': quit });
  const refused = async (ch: string, id?: string) => (await web.call(ch, [], id)).error;
  expect([
    await refused('app:quit'),
    await refused('relay:call'),
    await refused('zuv:live-reqs', 'x'.repeat(101)),
  ]).toEqual(['app:quit', 'relay:call', 'zuv:live-reqs'].map((ch) => `canal no permitido en el motor: ${ch}`));
  // No field of a frame may end the engine and its agents.
  const odd = { toString: 1 };
  web.say({ t: 'reconcile', ids: [odd] }, { t: 'invoke', id: 'odd', ch: odd, args: [] }, { t: odd }, odd, [odd]);
  // Arguments that are no list are refused with an answer, which also proves that the engine
  // outlived the frames before it.
  expect(await web.call('zuv:live-reqs', odd as never, 'last')).toMatchObject({ ok: false });
  const { socket, frames } = openLine(socketPath);
  // A million nested lists are valid JSON, but code that walks through them by recursion runs out
  // of stack. The plain question behind them on the same line must still be answered.
  const deep = '['.repeat(1_000_000) + ']'.repeat(1_000_000);
  socket.write(`${HELLO}\n`);
  await expect.poll(() => frames.length).toBeGreaterThan(0);
  socket.write(`{"t":"invoke","id":"deep","ch":${deep}}\n{"t":"reconcile","ids":[]}\n`);
  await expect.poll(() => frames.at(-1)).toEqual({ t: 'reconcile', states: {} });
  expect(quit).not.toHaveBeenCalled();
});

// JSON has no undefined, so an empty result travels as null. A result that refers to itself cannot
// be written as JSON at all; the caller must get an error for it, or it would wait without end.
test.each<[string, (...args: never[]) => unknown, object]>([
  ['nothing', () => undefined, { ok: true, value: null }],
  ['a failure', () => Promise.reject(new Error('no disk')), { ok: false, error: 'no disk' }],
  [
    'a circle',
    () => {
      const circle = { self: {} };
      circle.self = circle;
      return circle;
    },
    { ok: false, error: expect.stringMatching(/^respuesta del motor no serializable: .*circular/) },
  ],
])('a handler that gives %s is answered', async (_, handler, result) => {
  const { web } = await openEngine({ 'meta:models': handler });
  expect(await web.call('meta:models', [])).toMatchObject(result);
});

test('what a turn tells comes before its answer, and what came before the page was there waits for it', async () => {
  const engine = await startEngine({
    'chat:send': () => {
      // The handler tells all this before it returns, so the result has to come last on the line.
      // An answer that overtook its events would end the turn before its progress was shown.
      for (const tokens of [1, 2]) engine.sendToPage('chat:progress', { reqId: 'a', tokens });
      engine.sendToPage('dash:changed');
      return 'done';
    },
  });
  const { web, loadPage } = engine;
  await web.connect();
  const answer = web.call('chat:send', [{ reqId: 'a' }]);
  web.say({ t: 'ping', id: 'p' });
  // So far the line has carried just the answer to the hello. The ping and the call are there
  // already but wait for the page, and slice below leaves that first frame out.
  await eventually('the frames', () => web.frames().length === 1);
  loadPage();
  await answer;
  expect(
    web
      .frames()
      .slice(1)
      .map(({ t, ch, args }) => [t, ch, args]),
  ).toEqual([
    ['pong', undefined, undefined],
    ['event', 'chat:progress', [{ reqId: 'a', tokens: 1 }]],
    ['event', 'chat:progress', [{ reqId: 'a', tokens: 2 }]],
    ['event', 'dash:changed', []],
    ['result', undefined, undefined],
  ]);
});

test('a chat of 100 MB reaches its turn while others are heard and pings are answered', async () => {
  const { begun, answer, handler } = slowHandler();
  const taken: number[] = [];
  const send = (turn: { reqId: string; messages: string[] }) => {
    // The total length is noted as the turn arrives: 100 messages of 1,000,000 characters must
    // give 100,000,000, so nothing was lost on the way.
    taken.push(turn.messages.join('').length);
    return handler(turn);
  };
  const { web, sendToPage, window } = await openEngine({ 'chat:send': send });
  // Eight agents report every 10 milliseconds for the whole time, so the long call has to share
  // the line with a steady flow of events.
  const tell = setInterval(() => {
    for (let agent = 0; agent < 8; agent++) sendToPage('chat:progress', { reqId: `r${agent}`, tokens: 1 });
  }, 10);
  onTestFinished(() => clearInterval(tell));
  const turn = web.call('chat:send', [{ reqId: 'long', messages: Array(100).fill('x'.repeat(1_000_000)) }]);
  web.say({ t: 'ping', id: 'behind it' });
  await expect.poll(() => begun).toEqual(['long']);
  // The count is taken once the turn has begun and is still open. More events after that show that
  // the others are heard while the long turn runs.
  const heard = web.events.length;
  await expect.poll(() => web.events.length).toBeGreaterThan(heard);
  answer('long');
  expect(await turn).toMatchObject({ ok: true });
  expect(web.frames()).toContainEqual({ t: 'pong', id: 'behind it' });
  expect(taken).toEqual([100_000_000]);
  // The page would be silent for seconds over it.
  expect(Math.max(...window.send.mock.calls.map((call) => JSON.stringify(call).length))).toBeLessThan(1000);
}, 120_000);

test('an order acts once, and a question waits for its answer until nobody waits for that', async () => {
  const { begun, answer, handler } = slowHandler();
  const { web, registry, sendToPage } = await openEngine({ 'chat:send': handler });
  const heard: unknown[] = [];
  registry.on('chat:abort', (...args) => heard.push(args));
  registry.on('run:decision:q1' as 'chat:abort', (...args) => heard.push(args));
  // Both orders carry the same sid, so the second counts as a repeat and the turn hears of one
  // abort.
  for (const sid of ['s', 's']) await web.order('chat:abort', ['r', 'why'], sid);
  expect(heard).toEqual([['r', 'why']]);

  const turn = web.call('chat:send', [{ reqId: 'a' }]);
  await expect.poll(() => begun).toEqual(['a']);
  // The three questions end differently: q1 is answered, q2 is withdrawn, and q3 stays open. A new
  // connection may therefore repeat q3 alone.
  for (const id of ['q1', 'q2', 'q3']) sendToPage('run:ask', { id, command: 'ls', cwd: '/' });
  await expect.poll(() => web.events.length).toBe(3);
  await web.order('run:decision:q1', ['once']);
  await web.order('run:decision:unknown', ['once']);
  sendToPage('run:withdrawn', { id: 'q2' });
  expect(heard).toEqual([['r', 'why'], ['once']]);

  const askedAgain = async () => {
    web.events.length = 0;
    web.cut();
    await web.connect();
    // The engine repeats open questions when a line is new. The answer to this empty question
    // comes behind them, so once it is here the list is complete, even where it is empty.
    web.say({ t: 'reconcile', ids: [] });
    await expect.poll(() => web.frames().some(({ t }) => t === 'reconcile')).toBe(true);
    return web.events.map(({ args }) => (args as { id: string }[])[0]?.id);
  };
  expect(await askedAgain()).toEqual(['q3']);
  // With the turn answered nobody waits for q3 any longer, though no decision ever came, and it is
  // not asked again.
  answer('a');
  await turn;
  expect(await askedAgain()).toEqual([]);
});

test('the next page takes up what a lost one was told', async () => {
  const { begun, answer, handler } = slowHandler();
  const handlers = { 'meta:models': () => 'here', 'chat:send': handler };
  const { web, losePage, loadPage, registry } = await openEngine(handlers);
  const heard: unknown[] = [];
  registry.on('chat:abort', (reqId) => heard.push(reqId));
  const turns = ['a', 'b'].map((reqId) => web.call('chat:send', [{ reqId }]));
  await expect.poll(() => begun).toEqual(['a', 'b']);
  losePage();
  // A call and an order arrive while there is no page. The call waits for the next page and is
  // answered there.
  const [models, order] = [web.call('meta:models', []), web.order('chat:abort', ['r', ''])];
  // This answer falls into the gap between two pages and must reach the caller nevertheless. The
  // turn "b" is answered after the change, and neither of them is run a second time.
  answer('a');
  web.say({ t: 'reconcile', ids: [] });
  await expect.poll(() => web.frames().some(({ t }) => t === 'reconcile')).toBe(true);
  loadPage();
  answer('b');
  const answers = [{ value: { text: 'a' } }, { value: { text: 'b' } }, { value: 'here' }];
  expect(await Promise.all([...turns, models])).toMatchObject(answers);
  // The order has not been carried out yet, although the new page is there. It goes out again with
  // the next connection, and then it acts once.
  expect([heard, begun]).toEqual([[], ['a', 'b']]);
  web.cut();
  await web.connect();
  await order;
  expect(heard).toEqual(['r']);
});

test('a turn is forgotten once the disk has its answer, and a quit waits for that', async () => {
  let isFull = true;
  let isWriting = false;
  // Answers are first written to a file ending in tmp, and only those writes are touched. On a
  // full disk they fail; later they take 300 milliseconds, long enough for the quit to begin in
  // the middle of one.
  const fs = watchedFs((operation) => {
    if (!/relay-unacked.*tmp$/.test(operation.path) || operation.name !== 'writeFile') return;
    if (isFull) throw systemError('ENOSPC');
    isWriting = true;
    operation.until = new Promise((resolve) => setTimeout(resolve, 300));
  });
  const { web, registry, shell, held } = await openEngine({ 'chat:send': () => ({ ok: true }) }, { fs });
  const stored: unknown[] = [];
  registry.on('chat:stored', (reqId) => stored.push(reqId));
  web.rules.confirms = false;
  // The answer cannot be stored, yet the web server gets it. No chat:stored follows for "a", so
  // the turn is not forgotten on the strength of an answer that the disk does not have.
  await web.call('chat:send', [{ reqId: 'a' }]);
  isFull = false;
  void web.call('chat:send', [{ reqId: 'b' }], 'two');
  await expect.poll(() => isWriting).toBe(true);
  // Reset so that the next wait sees the write for "three" and not the one for "two" that is still
  // going on.
  isWriting = false;
  // Not awaited yet, because the third call has to come in while the quit is already waiting. Its
  // answer must be on the disk as well before the quit goes on.
  const quit = shell.emit('will-quit');
  // Its agent was done just before.
  void web.call('chat:send', [{ reqId: 'c' }], 'three');
  await expect.poll(() => isWriting).toBe(true);
  await quit;
  expect(readdirSync(held).sort()).toEqual(['three.json', 'two.json']);
  expect(stored.sort()).toEqual(['b', 'c']);
});

test('the explorer and copies from the Mac run once, and only a long text is not kept', async () => {
  const { web, filesEnHilo, pon, traeDelMac } = await openEngine();
  web.rules.confirms = false;
  filesEnHilo.mockImplementation(async ({ size }) => ({ ok: true, b64: 'x'.repeat(size) }));
  pon.mockRejectedValueOnce(new Error('no sizes'));
  // A text of 262,144 characters is still kept and its call is known as done. One more character
  // and the answer is sent but not kept, so the id is unknown afterwards.
  for (const size of [262_144, 262_145]) await web.call('files:op', [{ size }], String(size));
  web.say({ t: 'reconcile', ids: ['262144', '262145'] });
  await expect.poll(() => web.frames().at(-1)?.states).toEqual({ 262144: 'done', 262145: 'unknown' });

  traeDelMac.mockRejectedValueOnce(new Error('no Mac'));
  const failed = { ok: false, error: 'no se pudo copiar el adjunto del Mac' };
  // The failed copy is a result like any other: the call is ok, and the failure stands in its
  // value in the form an attachment's answer has.
  expect(await web.call('attach:from-mac', ['/a'])).toMatchObject({ ok: true, value: failed });
  traeDelMac.mockReturnValue(new Promise(() => {}));
  // These copies never end, so 256 are under way at once. A repeat of "copy 1" joins the one that
  // runs, and the next new copy is refused. With the failed one before them that makes 257 calls.
  for (let copy = 0; copy < 256; copy++) void web.call('attach:from-mac', ['/a'], `copy ${copy}`);
  web.say({ t: 'invoke', id: 'copy 1', ch: 'attach:from-mac', args: ['/a'] });
  expect(await web.call('attach:from-mac', ['/a'])).toMatchObject({ value: { error: /demasiadas copias/ } });
  expect(traeDelMac).toHaveBeenCalledTimes(257);
});

test('an attachment arrives as bytes, and the web server can read its file', async () => {
  let isReadOnly = false;
  const world = createWorld();
  const folder = join(world.root, '.zuv/attachments');
  // The folder and the handler's file are closed to other users at first. The mode 644 below is
  // thus the relay's work and not the handler's.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const saved: unknown[] = [];
  const save = ({ name, data }: { name: string; data: Uint8Array }) => {
    saved.push(data);
    writeFileSync(join(folder, name), data, { mode: 0o600 });
    return { ok: true, path: join(folder, name), name };
  };
  const fs = watchedFs(({ name }) => {
    if (isReadOnly && name === 'chmod') throw systemError('EPERM');
  });
  const handlers = { 'attach:save': save, 'attach:from-path': (path: string) => ({ ok: true, path }) };
  const { web } = await openEngine(handlers, { world, fs });
  const b64 = Buffer.from('año').toString('base64');
  expect(await web.call('attach:save', [{ name: 'a.txt', data: { b64 } }])).toMatchObject({ ok: true });
  // String gives "año" just for a Buffer, which decodes UTF-8; another byte array would give
  // numbers with commas. The letter ñ takes two bytes, so damage from a wrong decoding would show.
  expect([saved.map(String), statSync(join(folder, 'a.txt')).mode & 0o777]).toEqual([['año'], 0o644]);
  expect(await web.call('attach:save', [{ name: 'b', data: { b64: 'a*b' } }])).toMatchObject({
    error: 'adjunto ilegible',
  });

  isReadOnly = true;
  const error = 'no se pudo dejar el adjunto legible para la web: EPERM';
  expect(await web.call('attach:save', [{ name: 'c.txt', data: { b64 } }])).toMatchObject({ ok: false, error });
  // Nothing was copied, so nothing is opened.
  expect(await web.call('attach:from-path', [join(folder, 'a.txt')])).toMatchObject({ ok: true });
  // The handler ran for a.txt and c.txt, but not for the text that is no base64. The file c.txt
  // was written and then removed, since the web server could not have read it.
  expect([readdirSync(folder), saved.length]).toEqual([['a.txt'], 2]);
});

test('a web server that reads nothing more misses events, then loses its line, and gets each answer', async () => {
  // The limits live in an object that the whole module shares, so they are put back even if the
  // test fails halfway.
  const usual = { ...backlog };
  const restore = () => void Object.assign(backlog, usual);
  onTestFinished(restore);
  Object.assign(backlog, { events: 2 * MiB, all: 8 * MiB });
  const { web, sendToPage, filesEnHilo, logError } = await openEngine({ 'meta:models': () => 'x'.repeat(MiB) });
  const ask = (channel: string) => Promise.all(Array.from({ length: 20 }, () => web.call(channel, [{}])));
  const moment = () => new Promise((resolve) => setTimeout(resolve, 300));
  web.hang();
  // A hundred events of 64 KiB make 6.25 MiB, while 2 MiB may wait, which is 32 of them. The
  // bounds of 30 and 50 below leave room for what the socket itself has taken in.
  for (let event = 0; event < 100; event++) sendToPage('codex:stage', 'x'.repeat(MiB / 16));
  await moment();
  // Twenty answers of 1 MiB exceed the 8 MiB for the line as well, yet the line stays: these
  // answers are held and need not all wait on it.
  const answers = ask('meta:models');
  await moment();
  web.wake();
  await answers;
  expect(web.events.length).toBeGreaterThan(30);
  expect(web.events.length).toBeLessThan(50);
  expect(web.isCut()).toBe(false);

  // What is read of a file is not held, so all of it waits on the line.
  filesEnHilo.mockResolvedValue({ ok: true, b64: 'x'.repeat(MiB) });
  web.hang();
  const reads = ask('files:op');
  await moment();
  web.wake();
  await expect.poll(web.isCut).toBe(true);
  expect(logError.mock.calls).toEqual([[expect.stringContaining('does not read')]]);
  // The usual limits come back before the new connection, so the repeated reads fit on the line.
  // All twenty calls must still get their answers after the cut.
  restore();
  await web.connect();
  await reads;
});

test('an engine that nobody could reach does not start', async () => {
  const world = createWorld();
  const { socketPath, tokenFile } = engineLinkOf(world);
  writeFileSync(socketPath, 'a file of the user');
  // A plain file in the socket's place may belong to the user, so the engine refuses to start and
  // leaves it as it is.
  await expect(startEngine({}, { world })).rejects.toThrow(`cannot listen on ${socketPath}: something else`);
  expect(readFileSync(socketPath, 'utf8')).toBe('a file of the user');
  rmSync(socketPath);

  const context = testContext({ world });
  const secrets = createSecrets(context, { vaultFile: () => null, rootIsThere: () => true });
  const ports = { secrets, filesEnHilo: vi.fn(), pon: vi.fn(), traeDelMac: vi.fn() };
  const start = (link: object) =>
    startEngineRelay(context, { send() {}, serve() {} }, { socketPath, tokenFile, ...link }, ports);
  await expect(start({ socketPath: join(world.folder, 'none/engine.sock') })).rejects.toThrow('cannot listen');
  // The path has 108 characters. Linux has 108 bytes for a socket's path including the closing
  // zero, so this is one too many.
  await expect(start({ socketPath: `/${'a'.repeat(107)}` })).rejects.toThrow('too long for a socket');
  await expect(start({ tokenFile: join(world.folder, 'none') })).rejects.toThrow(/token file .*\/none: .*no such file/);
  // The file is meant to hold the hash of the token. The token itself is refused at the start,
  // before any web server could fail on it.
  writeFileSync(tokenFile, TOKEN);
  await expect(start({})).rejects.toThrow('engine token hash must be a sha256 hex');
});

test.each([1, 2, 3])(
  'on a line that breaks all the time, each call runs once and each answer arrives (%i)',
  async (seed) => {
    // The steps follow from the seed, so a failing run can be repeated with the same number, apart
    // from the timing of the real socket.
    const random = randomFrom(seed);
    const runs: Record<string, number> = {};
    const handler = async ({ reqId }: { reqId: string }) => {
      runs[reqId] = (runs[reqId] ?? 0) + 1;
      await new Promise((resolve) => setTimeout(resolve, random.below(20)));
      return reqId;
    };
    const { web } = await openEngine({ 'chat:send': handler });
    const answers: Promise<unknown>[] = [];
    for (let step = 0; step < 120; step++) {
      // Of ten equal results six send a new call, one switches the confirmations on or off, and
      // three cut the line and connect again.
      const dice = random.below(10);
      if (dice < 6) answers.push(web.call('chat:send', [{ reqId: `r${step}` }]).then(({ value }) => value));
      else if (dice < 7) web.rules.confirms = !web.rules.confirms;
      else {
        web.cut();
        await web.connect();
      }
      if (random.below(10) < 3) await new Promise((resolve) => setTimeout(resolve, random.below(10)));
    }
    // The last switch may have left confirmations off. With them on and a new line, the engine
    // sends what it still holds and may then let go of it.
    web.rules.confirms = true;
    web.cut();
    await web.connect();
    // The handler returns its own reqId, so the answers must be the very ids that ran. Both lists
    // are sorted because the answers arrive in another order than the runs began.
    expect((await Promise.all(answers)).sort()).toEqual(Object.keys(runs).sort());
    expect(Object.values(runs).every((times) => times === 1)).toBe(true);
    await expect
      .poll(async () => {
        web.cut();
        return (await web.connect()).held;
      })
      .toEqual([]);
  },
);
