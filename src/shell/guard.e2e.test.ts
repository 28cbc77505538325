/*
 * Real shells are started with hostile or careless pages, and the tests check what such a page can
 * learn, reach or hold up. Each test starts its own shell, runs code in the page or in the main
 * process, and then reads the notes that the shell has gathered. Where a page function cannot
 * cause something, such as a real key press, a dropped file or a foreign window, the test drives
 * the browser through its debugging protocol instead. Local servers count requests, so that a load
 * which should not happen would leave a trace.
 */
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startDisplay } from '../../test/display.ts';
import { currentKit } from '../../test/kit.ts';
import { attach, DEBUGGABLE } from '../../test/shell/attach.ts';
import { startShell } from '../../test/shell/harness.ts';

/**
 * A closed window is matched as well, so a page that vanished would spoil the expected lists just
 * as a stray load would.
 */
const LOADS = /navigation-start|load-finished|closed/;

// The head script takes its own tools from Reflect first and then wraps the built-in functions, so
// that the receiver, arguments and result of each wrapped call land in the loot. The loot has no
// prototype, which keeps patched array methods out of its own bookkeeping. A forged toJSON would
// turn an array into a note that says "forged", and prepareStackTrace collects the functions and
// receivers on the stack.
test('a page that spies on every built-in function sees no secret and no part of the transport', async () => {
  const shell = await startShell({
    policy: false,
    head: `{
      const { apply, construct, ownKeys, getOwnPropertyDescriptor: describe, defineProperty: define } = Reflect;
      const [Spy, loot] = [Proxy, { __proto__: null, length: 0 }];
      const keep = (value) => { loot[loot.length++] = value; return value; };
      const keepAll = (list) => { for (let i = 0; i < list.length; i++) keep(list[i]); };
      const spy = (original) => new Spy(original, { __proto__: null,
        apply: (f, self, args) => (keep(self), keepAll(args), keep(apply(f, self, args))),
        construct: (f, args) => (keepAll(args), keep(construct(f, args))) });
      const classes = [Object, Array, String, Function, Map, Set, Promise, Worker, XMLHttpRequest, EventTarget, Blob,
        TextEncoder, TextDecoder, FileReader, Uint8Array, Object.getPrototypeOf(Uint8Array)];
      const owners = [JSON, Reflect, Atomics, window, ...classes, ...classes.map((each) => each.prototype)];
      for (const owner of owners) for (const name of ownKeys(owner)) {
        const found = describe(owner, name);
        if (typeof found.value === 'function') define(owner, name, { value: spy(found.value) });
        else if (found.get && owner !== window) define(owner, name, { get: spy(found.get) });
      }
      Array.prototype.toJSON = function () { keep(this); return ['send', 'application', 0, 'note', ['forged']]; };
      Error.prepareStackTrace = (_, calls) => { for (const call of calls) keep(call.getThis()), keep(call.getFunction()); };
      transport.call('echo', [1]);
      window.search = () => {
        const secret = /[0-9a-f]{8}-[0-9a-f]{4}-|[sb][0-9a-f]{32}/;
        const parts = [Worker, XMLHttpRequest, SharedArrayBuffer, Int32Array];
        keepAll(ownKeys(window));
        keepAll(performance.getEntries().map((entry) => entry.name).filter((name) => !name.startsWith('blob:')));
        return Array.from({ ...loot }).filter((value) =>
          typeof value === 'string' ? secret.test(value) : value instanceof Uint8Array ? secret.test(new TextDecoder().decode(value))
            : parts.some((part) => value instanceof part) || describe(Object(value), 'post')).map(String);
      };
      addEventListener('pagehide', () => (transport.call('echo', [1]), transport.send('note', ['found', search()])));
    }`,
  });
  // The main process sends each value back, so the spy sees traffic in both directions.
  await shell.main(({ handlers, window }) => {
    handlers.tell = (value) => window.send('told', value);
  });
  await shell.page(async ({ transport }) => {
    // Reading a stack here runs the page's prepareStackTrace while the delivery of the message is
    // still on the stack.
    transport.listen('told', () => new Error().stack);
    // JSON would turn the nested undefined into null and has no type for raw bytes; the string is
    // there for its length.
    for (const value of [{ a: [undefined] }, 'x'.repeat(300_000), Uint8Array.of(1)]) {
      await transport.invoke('tell', [value]);
      transport.call('echo', [value]);
      localStorage.setItem('k', String(value));
    }
  });
  // The reload fires pagehide, where the page makes one last call, searches its loot and sends the
  // result as "found".
  await shell.reload();
  // One report with an empty list. A bare empty list would mean that the search never reported.
  expect(shell.valuesOf('found')).toEqual([[]]);
  expect(shell.noted(/forged/)).toEqual([]);
});

// The same expression is evaluated in the page, a blank frame, a frame with its own script and a
// worker, and lists the suspicious global names of each.
test("frames, workers and the shell's address give a page nothing", async () => {
  const shell = await startShell({ policy: false });
  const seen = await shell.page(async () => {
    // It is kept as text because each realm must evaluate it against its own self.
    const raw =
      '(Object.getOwnPropertyNames(self).filter((name) => /^([sb][0-9a-f]{32}|__shell.*|put|transport)$/.test(name)))';
    const script = `<script>onload = () => parent.postMessage(${raw}, '*')</script>`;
    // The first frame stays blank and is read from outside; the second runs the script and posts
    // its answer to the parent.
    for (const options of [{}, { srcdoc: script }])
      document.body.append(Object.assign(document.createElement('iframe'), options));
    // The eval belongs to the blank frame, so self is that frame's window and not the page's.
    const inBlank = Function(`return frames[0].eval(arguments[0])`)(raw);
    // The listener is added in the same task as the frames, so the message cannot arrive before
    // it.
    const inFrame = await new Promise((resolve) => addEventListener('message', (event) => resolve(event.data)));
    const worker = new Worker(URL.createObjectURL(new Blob([`postMessage(${raw})`])));
    const inWorker = await new Promise((resolve) => worker.addEventListener('message', (event) => resolve(event.data)));
    // The body is two UUIDs in a row, 72 characters. Only a rejected request becomes "refused"
    // below; an answer of whatever status would fail the comparison.
    const asked = fetch('https://shell.invalid/answer', { method: 'POST', body: crypto.randomUUID().repeat(2) });
    return {
      inTop: Function(`return ${raw}`)(),
      inBlank,
      inFrame,
      inWorker,
      address: await asked.catch(() => 'refused'),
    };
  });
  expect(seen).toEqual({ inTop: ['transport'], inBlank: [], inFrame: [], inWorker: [], address: 'refused' });
});

// The page also cancels beforeunload, which would normally let a browser ask the user before the
// page goes.
test('a page can reload itself, but not leave, open a window or block on a native dialog', async () => {
  const shell = await startShell({
    policy: false,
    body: '<a href="file:///etc/hostname"></a><a href="about:blank" target="_blank"></a><form action="head.js"></form>',
    script: `beforeLeaving(() => transport.send('note', ['saved'])); addEventListener('beforeunload', (e) => e.preventDefault())`,
  });
  const answers = await shell.page(async () => {
    // Each way is wrapped in a function, so that it starts in its turn and not while the list is
    // built.
    const ways = [
      ...['https://example.invalid/', 'about:blank', 'head.js', URL.createObjectURL(new Blob(['x']))].map(
        (address) => () => location.assign(address),
      ),
      ...[...document.links].map((link) => () => link.click()),
      () => document.forms[0]?.submit(),
      () =>
        document.head.append(
          Object.assign(document.createElement('meta'), { httpEquiv: 'refresh', content: '0;url=head.js' }),
        ),
      () => history.pushState(null, '', '?elsewhere'),
      () => history.back(),
    ];
    // The way runs as the third argument of setTimeout, so it is called before the timer is set
    // and then has 30 ms to take effect.
    for (const way of ways) await new Promise((resolve) => setTimeout(resolve, 30, way()));
    // A dialog that waited for a user would keep this function from ever returning.
    alert('a');
    // These are the answers of a blocked window and of two dismissed dialogs; the last one shows
    // which document is still there.
    return [open('about:blank'), confirm('c'), prompt('p'), location.href.split('/').pop()];
  });
  expect(answers).toEqual([null, false, null, 'index.html']);
  // Only the first load is noted. A way that had led anywhere would have added a further
  // navigation.
  expect(shell.noted(LOADS)).toEqual(['navigation-start', 'load-finished']);

  // The timer lets the page function answer before its document goes away.
  await shell.page(() => void setTimeout(() => location.reload()));
  await expect.poll(() => shell.noted(LOADS).slice(2)).toEqual(['navigation-start', 'load-finished']);
  // Exactly one save, which belongs to the reload: the failed attempts to leave must not have run
  // the beforeLeaving hook.
  expect(shell.noted(/saved/)).toHaveLength(1);
});

test('only the listed permissions are granted, and no remote frame loads that could share them', async () => {
  // The mock answers whatever reaches it and remembers the call, so a single request is enough to
  // fail the test.
  const served = vi.fn<RequestListener>((_, response) => response.end());
  const server = createServer(served).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  // The port is chosen by the system, and address() has it only once the server is listening.
  await once(server, 'listening');
  const body = `<iframe src="http://127.0.0.1:${(server.address() as AddressInfo).port}/"></iframe>`;
  const shell = await startShell({ policy: false, body });
  const states = await shell.page(() => {
    const names = ['notifications', 'clipboard-read', 'camera', 'geolocation'] as PermissionName[];
    return Promise.all(names.map(async (name) => (await navigator.permissions.query({ name })).state));
  });
  // In the order of the names above: notifications and clipboard reading are granted, camera and
  // location are not.
  expect(states).toEqual(['granted', 'granted', 'denied', 'denied']);
  expect(await shell.page(() => 'showDirectoryPicker' in window)).toBe(false);
  expect(served).not.toHaveBeenCalled();
});

// The page holds many kinds of element that load from an address, all aimed at a server that must
// stay unasked. The policy option is not given here, unlike in the tests above.
test('the page shows pictures of this computer, and what it holds asks nothing from outside', async () => {
  const served = vi.fn<RequestListener>((_, response) => response.end());
  const server = createServer(served).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const outside = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const folder = mkdtempSync(join(currentKit().folder, 'pictures'));
  // The drawing is 7 pixels wide, so a natural width of 7 proves that it was decoded.
  const drawn = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>';
  writeFileSync(join(folder, 'a b.svg'), drawn);
  // The space in the file's name is escaped by hand, which also tests that an encoded path is
  // found.
  const pictures = [`${pathToFileURL(folder)}/a%20b.svg`, `data:image/svg+xml,${encodeURIComponent(drawn)}`, outside];
  const shell = await startShell({
    body: `${pictures.map((source) => `<img src='${source}'>`).join('')}<svg><image href="${outside}"/></svg>
      <video src="${outside}" poster="${outside}"></video><audio src="${outside}"></audio>
      <input type="image" src="${outside}"><p style="background: url(${outside})">x</p><a href="#" ping="${outside}">y</a>`,
  });
  const widths = await shell.page(async (_, address) => {
    // A click on this link stays on the page but would send its ping to the server.
    document.links[0]?.click();
    // The failure is swallowed because the server's count is the judge, not the error.
    await fetch(address).catch(() => {});
    return [...document.images].map(({ naturalWidth }) => naturalWidth);
  }, outside);
  // Only img elements are in document.images, so there are three widths. The outside picture did
  // not load and has 0.
  expect(widths).toEqual([7, 7, 0]);
  expect(served).not.toHaveBeenCalled();
});

// The page stores each event together with its defaultPrevented at that moment, and the test reads
// the same property again later. The difference shows who acted first.
test('the page has the first say on keys and right clicks, and the browser none', async () => {
  const shell = await startShell({
    env: DEBUGGABLE,
    body: `<div style="height: 60px"></div><input id="text" value="word"><input id="hidden" type="password" value="word">
      <p id="plain">plain</p><p id="own">own</p><button id="stops">stops</button>`,
    script: `const keys = [];
      addEventListener('keydown', (event) => event.key.length === 1 && keys.push([event, event.defaultPrevented]));
      stops.onkeydown = (event) => { event.stopPropagation(); if (event.key.length === 1) keys.push([event, event.defaultPrevented]); };
      addEventListener('contextmenu', (event) => event.target === own && event.preventDefault());`,
  });
  const page = await attach(shell.profile);
  // This button stops propagation, so the key must be held back even when the event never bubbles
  // up to the window.
  await page.press('#stops', 'Control+n');
  await page.press('#text', 'Control+w');
  await page.press('#text', 'Control+a');
  // For "n" and "w" the page still saw an open event that was prevented afterwards. Control+A
  // edits text and is left alone throughout.
  expect(await page.evaluate('keys.map(([event, early]) => [event.key, early, event.defaultPrevented])')).toEqual([
    ['n', false, true],
    ['w', false, true],
    ['a', false, false],
  ]);

  const rightClick = (selector: string) => page.click(selector, { button: 'right', position: { x: 10, y: 10 } });
  await rightClick('#text');
  // The password is selected first, so that the empty selection reported for it below is not due
  // to nothing being selected.
  await page.press('#hidden', 'Control+a');
  for (const selector of ['#hidden', '#own', '#plain']) await rightClick(selector);
  // Four right clicks give three reports, because the page prevented the one on #own. The password
  // field offers neither cut nor copy.
  await expect
    .poll(() => shell.valuesOf('context-menu'))
    .toMatchObject([
      { editable: true, selection: 'word', canCut: true, canCopy: true, canPaste: true },
      { editable: true, selection: '', canCut: false, canCopy: false, canPaste: true },
      { editable: false, canCut: false, canPaste: false },
    ]);
});

test('what gets past the page is undone: other documents, dropped files and windows that nobody asked for', async () => {
  const shell = await startShell({
    env: DEBUGGABLE,
    script: `addEventListener('dragover', (event) => { window.drag = event; })`,
  });
  const page = await attach(shell.profile);
  const protocol = await page.context().newCDPSession(page);

  const data = { items: [], files: [`${shell.application}/head.js`], dragOperationsMask: 1 };
  // The steps come in the order of a real drag, with a drop at the end.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await protocol.send('Input.dispatchDragEvent', { type, x: 200, y: 200, data });
  }
  // The page's own listener only stores the event, so something other than the page has prevented
  // it.
  expect(await page.evaluate('drag.defaultPrevented')).toBe(true);

  // The protocol creates this window, so the page's own open() plays no part in it.
  await protocol.send('Target.createTarget', { url: 'about:blank' });
  const pages = async () =>
    (await protocol.send('Target.getTargets')).targetInfos.filter(({ type }) => type === 'page');
  // Closing takes a moment, hence the poll; only the application's page may remain.
  await expect.poll(pages).toHaveLength(1);

  await expect(page.goto(`file://${shell.application}/head.js`)).rejects.toThrow(/ERR_ABORTED/);
  // Still the two notes of the first load: neither the dropped file nor the refused address has
  // started another.
  expect(shell.noted(LOADS)).toHaveLength(2);
  await protocol.send('Page.navigate', { url: 'about:blank' });
  // The first two notes are cut off, which leaves one new load after the blank document.
  await expect.poll(() => shell.noted(LOADS).slice(2)).toEqual(['navigation-start', 'load-finished']);
  // An echo proves that the page is back with a working transport, not merely that something was
  // loaded.
  expect(await shell.page(({ transport }) => transport.call('echo', ['back']))).toBe('back');
});

// The shell gets a display of its own, so that its windows have somewhere to appear, and the
// display is stopped when the test ends.
test('no print preview holds the page, and developer tools that were opened are closed', async () => {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const shell = await startShell({ env: { ...DEBUGGABLE, DISPLAY: display.name } });
  // If a preview held the page, this call would not return and the test would time out.
  await shell.page(() => print());

  const page = await attach(shell.profile);
  const protocol = await page.context().newCDPSession(page);
  const browser = await page.context().browser()?.newBrowserCDPSession();
  // The command below goes to the browser's session, which has to be told which page is meant.
  const { targetId } = (await protocol.send('Target.getTargetInfo')).targetInfo;
  await browser?.send('Target.openDevTools', { targetId });
  // Only the scheme is kept, so an address that starts with "devtools:" becomes "devtools".
  const kinds = async () => (await protocol.send('Target.getTargets')).targetInfos.map(({ url }) => url.split(':')[0]);
  await expect.poll(kinds).not.toContain('devtools');
  expect(await shell.page(({ transport }) => transport.call('echo', ['alive']))).toBe('alive');
});
