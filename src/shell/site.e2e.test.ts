// A window that shows a server of this computer: who may speak to it, and with what.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer as createPlainServer } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo, Server } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { startDisplay } from '../../test/display.ts';
import { currentKit } from '../../test/kit.ts';
import { startShell } from '../../test/shell/harness.ts';
import { makeServerKey } from '../relay/main/local/key.ts';

/**
 * Port 0 lets the system pick a free port, which is known only once the server listens. The server
 * closes when the test that asked for it ends.
 */
async function portOf(server: Server): Promise<number> {
  server.listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

/** `asked` holds the header that came with each address, `orders` what the page has still to do. */
async function startSite(page = '') {
  // Each site has a key of its own, so a browser told to accept one site's key still refuses
  // another's.
  const key = makeServerKey();
  const file = join(mkdtempSync(join(currentKit().folder, 'site')), 'key');
  writeFileSync(file, key.pem);
  const name = ['-subj', '/CN=127.0.0.1', '-addext', 'subjectAltName=IP:127.0.0.1'];
  // Without `-out`, openssl prints the certificate, so the call's result is the PEM itself.
  const cert = execFileSync('openssl', ['req', '-x509', '-new', '-key', file, ...name]);
  const asked: Record<string, string | undefined> = {};
  const orders: string[] = [];
  let [ticks, posted] = [0, ''];
  const frame = `<script>fetch('/from-frame', { headers: { 'X-Qor-Local': 'forged' } })</script>`;
  const server = createServer({ key: key.pem, cert }, async (request, response) => {
    const { headers, method } = request;
    const { pathname, searchParams } = new URL(request.url ?? '', 'https://site.invalid');
    // The page evaluates what this answers. With no order left, `shift` gives undefined, the
    // answer is empty and nothing happens. Returning here also keeps ticks out of `asked`.
    if (pathname === '/tick') {
      ticks++;
      response.end(orders.shift());
      return;
    }
    // A request without the header is recorded as the text 'undefined', which tells it from an
    // address that was never asked for.
    asked[pathname] = String(headers['x-qor-local']);
    if (method === 'POST') posted = `${await text(request)} with ${headers.cookie}`;
    const location = searchParams.get('to');
    response.writeHead(location ? 302 : 200, {
      'content-type': pathname === '/events' ? 'text/event-stream' : 'text/html',
      'set-cookie': 'session=1; Secure; HttpOnly',
      ...(location && { location }),
    });
    response.end(pathname === '/' ? page : pathname === '/frame' ? frame : '');
  });
  const url = `https://127.0.0.1:${await portOf(server)}/`;
  return { server, key, asked, orders, ticks: () => ticks, posted: () => posted, url };
}

// The page tries each way out at once: fetches, a redirect, an event stream, frames, new windows
// and a navigation. Both servers write down which header reached them, and `openElsewhere` notes
// the addresses that were handed over instead of loaded.
test("only the window's own page has the site's header, and only our server gets anything", async () => {
  const elsewhere: Record<string, string> = {};
  const other = createPlainServer(({ url = '', headers }, response) => {
    elsewhere[url] = String(headers['x-qor-local']);
    response.end();
  });
  const otherUrl = `http://127.0.0.1:${await portOf(other)}`;
  const site = await startSite(`<!doctype html><body>
    <iframe src="/frame"></iframe><iframe src="${otherUrl}/embedded"></iframe>
    <a id="beside" href="/beside" target="_blank"></a><a id="out" href="https://out.invalid/window" target="_blank"></a>
    <a id="tab" href="https://out.invalid/tab"></a><a id="away" href="https://out.invalid/here"></a>
    <script>
      fetch('/fetch', { method: 'POST', body: 'all of it', headers: { 'X-Qor-Local': 'forged' } });
      fetch('/away?to=${otherUrl}/redirected', { mode: 'no-cors' });
      new EventSource('/events');
      setInterval(() => fetch('/tick').then((answer) => answer.text()).then(eval).catch(() => {}), 20);
      onload = () => {
        beside.click();
        out.click();
        tab.dispatchEvent(new MouseEvent('click', { ctrlKey: true }));
        away.click();
      };
    </script>`);
  const foreign = await startSite();
  const display = await startDisplay();
  onTestFinished(display.stop);
  // The browser accepts a certificate it cannot verify only for this one key. The foreign site's
  // key is not on the list.
  const shell = await startShell({
    env: { DISPLAY: display.name, ZUV_BROWSER_ARGS: `--ignore-certificate-errors-spki-list=${site.key.digest}` },
  });
  // Leaves `serve` and `reload` in `handlers` for later calls. Opening a second site replaces
  // both, so the first window can no longer be steered through them.
  const open = (url: string) =>
    shell.main(({ shell: { windows }, handlers, note }, address) => {
      let isServed = true;
      const window = windows.openSite({
        url: address,
        backgroundColor: '#1f2230',
        permissions: [],
        isServed: () => isServed,
        whileAbsent: '<script>location = "https://out.invalid/absent"</script>',
        header: { name: 'x-qor-local', value: 'secret' },
        openElsewhere: (to) => note('elsewhere', to),
      });
      handlers.serve = (value) => {
        isServed = value;
      };
      handlers.reload = window.reload;
    }, url);
  await open(site.url);
  // The page and its frame both send 'forged'. For the page it is replaced by 'secret'; for the
  // frame it is taken out, hence 'undefined'. '/beside' is on the same server but in another
  // window, and gets no header either.
  await expect
    .poll(() => site.asked)
    .toMatchObject({
      '/': 'secret',
      '/fetch': 'secret',
      '/events': 'secret',
      '/frame': 'undefined',
      '/from-frame': 'undefined',
      '/beside': 'undefined',
    });
  await expect.poll(() => elsewhere).toMatchObject({ '/embedded': 'undefined', '/redirected': 'undefined' });
  expect(site.posted()).toBe('all of it with session=1');
  await expect
    .poll(() => shell.valuesOf('elsewhere').sort())
    .toEqual(['https://out.invalid/here', 'https://out.invalid/tab', 'https://out.invalid/window']);

  // With the old record deleted, only a new request can satisfy the poll. The order sends the page
  // to about:blank, and the site must then be loaded again with its header.
  delete site.asked['/'];
  site.orders.push("location = 'about:blank'");
  await expect.poll(() => site.asked['/']).toBe('secret');

  // Shows that the page is still ticking. Otherwise the standstill expected below would prove
  // nothing.
  const before = site.ticks();
  await expect.poll(site.ticks).toBeGreaterThan(before + 2);
  await shell.main(({ handlers }) => handlers.serve?.(false));
  // Ticks come every 20 ms. This lets those already under way arrive before the count that must no
  // longer change.
  await new Promise((later) => setTimeout(later, 200));
  const last = site.ticks();
  delete site.asked['/'];
  await shell.main(({ handlers }) => handlers.reload?.());
  // This address stands only in the script of `whileAbsent`, so its arrival shows that the
  // substitute page ran.
  await expect.poll(() => shell.valuesOf('elsewhere')).toContain('https://out.invalid/absent');
  expect([site.ticks(), site.asked['/']]).toEqual([last, undefined]);
  await shell.main(({ handlers }) => [handlers.serve?.(true), handlers.reload?.()]);
  await expect.poll(() => site.asked['/']).toBe('secret');

  // Listening starts before the window opens, since the handshake may fail before `open` returns.
  // As it fails, no request and no header reach the foreign server.
  const refused = once(foreign.server, 'tlsClientError');
  await open(foreign.url);
  await refused;
  expect(foreign.asked).toEqual({});
});
