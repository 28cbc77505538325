// A small page that is mirrored into a browser: the real mirror and the real browser's side, without the application,
// and with a line as slow as the test wants it.
import { mkdtempSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text as readText } from 'node:stream/consumers';
import type { Browser, Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { createQueue } from '../src/base/queue.ts';
import { createBridgeHost } from '../src/web/main/bridge-host.ts';
import type { Desk } from '../src/web/main/ports.ts';
import { createSanitizer } from '../src/web/protocol/sanitizer.ts';
import type { WebCommand } from '../src/web/records.ts';
import { bundleForPage } from '../tools/build.ts';
import { currentKit } from './kit.ts';
import { takeFiles } from './uploaded.ts';

/**
 * The main element comes without `aria-busy`, so the wait at the end of `openMirrored` can't
 * succeed before a script has set it.
 */
const FIXED_PAGE = `<!doctype html><html lang="es"><body><main id="web-root"></main><script src="/client.js"></script>`;
const CONTEXT = 'here';

/**
 * Keeps the promise and not its result, so that tests which ask at the same time share one build.
 * A failed build is kept as well.
 */
let scripts: Promise<{ client: string; mirror: string }> | undefined;

async function buildScripts() {
  const folder = mkdtempSync(join(currentKit().folder, 'mirrored'));
  await bundleForPage({ client: 'src/web/client/index.ts', mirror: 'src/web/page/mirror/entry.ts' }, folder);
  const read = (name: string) => readFileSync(join(folder, `${name}.js`), 'utf8');
  return { client: read('client'), mirror: read('mirror') };
}

export const webScripts = () => {
  scripts ??= buildScripts();
  return scripts;
};

/**
 * The fields of all requests in one type. A request brings those that its path reads, such as `id`
 * for a receipt or `operationId` for an action beside the page, and nothing checks them.
 */
interface Body {
  [field: string]: unknown;
  client: string;
  id: string;
  operationId: string;
  context?: string;
  commands: WebCommand[];
}

export interface Mirrored {
  /** What runs on the server. */
  worker: Page;
  /** What its user has in front of him. */
  page: Page;
  /** All inputs that have arrived. */
  inputs: WebCommand[];
  /** `delay`: ms for each input. `isDeaf`: whatever is asked gets there, and no answer comes back. */
  line: { delay: number; isUp: boolean; isDeaf: boolean };
}

/**
 * For pages with nothing beside them: it shows nothing and agrees to everything.
 */
const NO_DESK: Desk = {
  state: () => ({ native: null, links: [], menu: [] }),
  validate: async () => {},
  perform: async () => ({ ok: true }),
  dismiss() {},
};

/** `desk`: what the server shows beside its page. */
export async function openMirrored(browser: Browser, markup: string, desk: Desk = NO_DESK): Promise<Mirrored> {
  const { client, mirror } = await webScripts();
  const worker = await browser.newPage();
  await worker.setContent(markup);
  const bridge = createBridgeHost({ evaluate: (script) => worker.evaluate(script) }, mirror);
  await bridge.install();
  const { sanitizeTree } = createSanitizer(Buffer.from);
  // Snapshots and inputs share this queue, so that no snapshot reads the page halfway through an
  // input.
  const inTurn = createQueue();
  const inputs: WebCommand[] = [];
  const line = { delay: 0, isUp: true, isDeaf: false };
  // What was done, by the id of the command, upload or action. It answers repeats, and its size
  // gives the next number.
  const receipts = new Map<string, { status: string; result: unknown; seq: number }>();
  const streams = new Set<ServerResponse>();
  const control = { epoch: 'one', fence: 'fence', controlVersion: 1 };
  // The client that asked for control last; a later one takes it over without a question.
  let controller = '';
  let last = '';

  // The whole state as one text, which `tell` can compare. The later spreads win, so control and
  // desk replace fields of the same name from the bridge. The sanitizer's output is JSON in
  // pieces, parsed here to be nested in the rest.
  async function snapshot(): Promise<string> {
    const { tree, inline: _, ...state } = await bridge.snapshot(CONTEXT, []);
    const rest = { ...control, controller, auth: null, ...desk.state(), pending: [], recovery: [] };
    const shown = Buffer.concat(sanitizeTree(tree, () => undefined)).toString();
    return JSON.stringify({ ...state, ...rest, tree: JSON.parse(shown) });
  }

  /** Does an input. A browser sends a request once more by itself when its connection closes without an answer. */
  async function act(command: WebCommand): Promise<unknown> {
    // Looked up before anything else: a repeated command gets its first result, doesn't act again
    // and doesn't show in `inputs`.
    const before = receipts.get(command.id);
    if (before) return before.result;
    // Noted before the validation, so a refused input is listed too, though it gets no receipt and
    // uses up no number.
    inputs.push(command);
    await bridge.validate(command, CONTEXT);
    const done = await bridge.dispatch(command, CONTEXT, () => {});
    const result = { state: 'persisted', ...done, ...(await bridge.mark(CONTEXT)) };
    receipts.set(command.id, { status: 'committed', result, seq: command.seq });
    return result;
  }

  // The number that the next input should carry: with two receipts it is 3. Repeats and refused
  // inputs leave it as it is.
  const next = () => receipts.size + 1;
  const takeFile = takeFiles(worker, bridge, CONTEXT);

  /** A file that came already is not put in once more. */
  async function upload(request: IncomingMessage): Promise<unknown> {
    if (receipts.has(String(request.headers['x-zuv-id']))) throw new Error('command conflict');
    const { id, seq, answer } = await takeFile(request);
    // Without a `seq` in the answer nothing is recorded, and `next` stays the same.
    if (seq) receipts.set(id, { status: 'committed', result: answer, seq });
    return { ...answer, next: next() };
  }

  // Listing changes nothing and so gets no receipt. Any other action takes the next number itself:
  // after two receipts it is stored as 3, and the answer names 4.
  async function actBeside({ operationId, context = '', ...action }: Body) {
    if (action.action === 'list') return desk.perform(action);
    await desk.validate(action, { context } as WebCommand, CONTEXT);
    const result = { ...(await desk.perform(action)), ...(await bridge.mark(CONTEXT)) };
    receipts.set(operationId, { status: 'committed', result, seq: next() });
    return { ...result, next: next() };
  }

  // Paths that only have an effect, such as `/control`, `/stop` and `/viewport`, fall through to
  // the common answer with the control fields and the next number.
  async function answer(path: string, body: Body): Promise<unknown> {
    if (path === '/session') return { uid: '1', csrf: 'csrf', ...control };
    if (path === '/control') controller = body.client;
    // Tells a client that lost an answer whether its input has acted; null means that no receipt
    // exists.
    if (path === '/receipt') return { receipt: receipts.get(body.id) ?? null, ...control, next: next() };
    if (path === '/native') return actBeside(body);
    if (path === '/stop') desk.dismiss();
    if (path === '/viewport') await worker.setViewportSize({ width: Number(body.width), height: Number(body.height) });
    if (path !== '/command') return { ...control, next: next() };
    const results = [];
    // One by one, in their order. If one throws, those after it don't run, while those before it
    // keep their receipts.
    for (const command of body.commands) results.push(await act(command));
    return { ok: true, results, next: next() };
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url ?? '';
    if (!line.isUp) return void request.socket.destroy();
    if (path === '/') return void response.setHeader('Content-Type', 'text/html; charset=utf-8').end(FIXED_PAGE);
    if (path === '/client.js') return void response.setHeader('Content-Type', 'text/javascript').end(client);
    if (path === '/snapshot') return void response.end(await inTurn(snapshot));
    // The response stays open as a stream. Clearing `last` makes the next `tell` send the state
    // even if it hasn't changed, since the new stream hasn't had it.
    if (path === '/events') {
      response.writeHead(200, { 'Content-Type': 'text/event-stream' }).write(': connected\n\n');
      streams.add(response);
      last = '';
      return;
    }
    // An upload's body stays unread here, because `takeFile` needs the request itself. Below, a
    // missing body stands for an upload.
    const body = path === '/upload' ? undefined : JSON.parse((await readText(request)) || '{}');
    try {
      // The wait lies outside the queue, so that a slow line doesn't hold up snapshots.
      if (path === '/command' || !body) await new Promise((done) => setTimeout(done, line.delay));
      // A listing goes past the queue and is answered even while an input is still at work.
      const isListing = path === '/native' && body?.action === 'list';
      const act = () => (body ? answer(path, body) : upload(request));
      const answered = await (isListing ? act() : inTurn(act));
      // The input has acted, and nobody hears of it.
      if (line.isDeaf || !line.isUp) request.socket.destroy();
      response.end(JSON.stringify(answered));
    } catch (failure) {
      response.writeHead(409).end(JSON.stringify({ error: (failure as Error).message }));
    }
  }

  async function tell(): Promise<void> {
    const state = await inTurn(snapshot);
    // One data line is enough, since JSON text has its line breaks escaped.
    if (state !== last) for (const stream of streams) stream.write(`event: state\ndata: ${state}\n\n`);
    last = state;
  }

  const server = createServer((request, response) => void serve(request, response));
  // Port 0 lets the system choose a free one, so that tests running side by side don't collide.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const timer = setInterval(() => void tell().catch(() => {}), 50);
  const page = await browser.newPage();
  // Registered before the page loads, so that a failed start is cleared away too. The event
  // streams stay open by themselves, and the server couldn't finish closing without ending its
  // connections.
  onTestFinished(async () => {
    clearInterval(timer);
    server.close();
    server.closeAllConnections();
    // A request that a test holds up may still be on its way.
    await page.unrouteAll({ behavior: 'ignoreErrors' });
    await Promise.all([worker.close(), page.close()]);
  });
  await page.goto(`http://localhost:${(server.address() as AddressInfo).port}`);
  await page.locator('#web-root[aria-busy="false"]').waitFor({ state: 'attached' });
  return { worker, page, inputs, line };
}
