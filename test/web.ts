// A browser somewhere else, in front of an application that runs on a server: the real application in web mode, a
// reverse proxy that can lose what passes through it, and a second Chromium.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { type IncomingHttpHeaders, request } from 'node:http';
import { constants, createSecureServer } from 'node:http2';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { Transform } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { afterAll, onTestFinished } from 'vitest';
import { OWNER_FILE, saveOwner } from '../src/web/main/owner.ts';
import { type AppOptions, type Launch, launchApp } from './app.ts';
import { eventually } from './attach.ts';
import { held } from './held.ts';
import { currentKit, type Kit } from './kit.ts';
import { pointAtRoot } from './profile.ts';
import { createWorld, type World } from './world.ts';

export const OWNER = { login: 'ana', password: 'una clave larga' };

/** What the proxy does to the next request for a path: nothing reaches the server, or its answer is cut or lost. */
type Loss = 'request' | 'answer' | 'half' | 502;

export interface Line {
  isUp: boolean;
  /** How long each request is held up, in ms. */
  delay: number;
  /** Bytes a second for all browsers together; 0 for as many as there are. */
  rate: number;
}

const PACKET = 1400;
/** A busy machine takes long to start the server anew, and the tab looks for it only every few seconds. */
const PATIENCE = 90_000;

let certificate: { key: Buffer; cert: Buffer } | undefined;

function ownCertificate(kit: Kit) {
  if (certificate) return certificate;
  const folder = mkdtempSync(join(kit.folder, 'certificate'));
  const [key, cert] = [join(folder, 'key.pem'), join(folder, 'cert.pem')];
  const subject = ['-subj', '/CN=localhost', '-days', '2', '-nodes'];
  execFileSync('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-keyout', key, '-out', cert, ...subject], {
    stdio: 'ignore',
  });
  certificate = { key: readFileSync(key), cert: readFileSync(cert) };
  return certificate;
}

/** A port below those that the system gives to whoever asks for any, so that nobody takes it before the server does. */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = 15_000 + Math.floor(Math.random() * 15_000);
    const server = createServer();
    const isFree = await new Promise<boolean>((settle) => {
      server.once('error', () => settle(false));
      server.listen(port, '127.0.0.1', () => settle(true));
    });
    if (!isFree) continue;
    await new Promise((closed) => server.close(closed));
    return port;
  }
}

/** What a stream may carry, but not what belongs to one line only. */
const ofTheLine = ['connection', 'keep-alive', 'transfer-encoding', 'upgrade'];

const withoutLine = (headers: IncomingHttpHeaders) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !name.startsWith(':') && !ofTheLine.includes(name)));

/** Starts a proxy like the one in the guide's sample, with faults on demand. */
export async function startProxy(kit: Kit, target: number) {
  const losses: { path: string; loss: Loss }[] = [];
  const line: Line = { isUp: true, delay: 0, rate: 0 };
  /** How many bytes went out to the browsers, by the path that they asked for. */
  const sent: Record<string, number> = {};
  const server = createSecureServer({ ...ownCertificate(kit), allowHTTP1: true }, (asked, answer) => {
    const at = losses.findIndex(({ path }) => path === asked.url);
    const loss = at >= 0 ? losses.splice(at, 1)[0]?.loss : undefined;
    const { method, url: path, stream } = asked;
    const cut = () => (stream ? stream.close(constants.NGHTTP2_INTERNAL_ERROR) : asked.socket.destroy());
    if (!line.isUp || loss === 502) {
      asked.resume();
      answer.writeHead(502).end('<h1>Bad Gateway</h1>');
      return;
    }
    if (loss === 'request') {
      cut();
      return;
    }
    const visitor = { host: asked.authority || asked.headers.host, 'x-forwarded-for': asked.socket.remoteAddress };
    const headers = { ...withoutLine(asked.headers), ...visitor };
    const forward = () => {
      const passed = request({ port: target, host: '127.0.0.1', method, path, headers }, (got) => {
        got.on('error', cut);
        if (loss === 'answer') {
          got.resume().on('end', cut);
          return;
        }
        answer.writeHead(got.statusCode ?? 502, withoutLine(got.headers));
        got.on('data', (piece) => {
          sent[String(path)] = (sent[String(path)] ?? 0) + piece.length;
        });
        if (loss === 'half') got.once('data', (piece) => answer.write(piece.subarray(0, 5), cut));
        else got.pipe(answer);
        answer.on('close', () => got.destroy());
      });
      passed.on('error', () => {
        // A browser hears of nothing while the rest of what it sends is not taken.
        asked.resume();
        if (answer.headersSent) cut();
        else answer.writeHead(502).end();
      });
      asked.pipe(passed);
    };
    if (line.delay > 0) setTimeout(forward, line.delay);
    else forward();
  });
  server.on('sessionError', () => {});
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const inside = (server.address() as AddressInfo).port;

  const wires = new Set<[Socket, Socket]>();
  /** The time at which the line will have carried all that it has taken. */
  let freeAt = 0;
  function slowly(): Transform {
    return new Transform({
      async transform(all: Buffer, _, done) {
        for (let start = 0; start < all.length; start += PACKET) {
          const packet = all.subarray(start, start + PACKET);
          const now = performance.now();
          freeAt = Math.max(now, freeAt) + (line.rate && (packet.length / line.rate) * 1000);
          if (freeAt > now) await pause(freeAt - now);
          this.push(packet);
        }
        done();
      },
    });
  }
  const outside = createServer((near) => {
    const far = connect(inside, '127.0.0.1');
    const wire: [Socket, Socket] = [near, far];
    wires.add(wire);
    near.pipe(far).pipe(slowly()).pipe(near);
    for (const [end, other] of [wire, [far, near]] as const) {
      end.on('error', () => {});
      end.on('close', () => wires.has(wire) && other.destroy());
    }
  });
  await new Promise<void>((listening) => outside.listen(0, '127.0.0.1', listening));
  const dead: Socket[] = [];
  /** What is connected now never hears another word, as after a night or in another network. */
  function fallSilent(): void {
    for (const [near, far] of wires) {
      near.unpipe(far);
      far.unpipe();
      near.resume();
      dead.push(near);
      far.destroy();
    }
    wires.clear();
  }
  function cut(): void {
    for (const [near] of wires) near.destroy();
  }
  function stop(): void {
    fallSilent();
    for (const end of dead) end.destroy();
    outside.close();
    server.close();
  }
  const { port } = outside.address() as AddressInfo;
  return {
    origin: `https://localhost:${port}`,
    line,
    sent,
    fallSilent,
    cut,
    lose: (path: string, loss: Loss) => void losses.push({ path, loss }),
    stop,
  };
}

export interface Web {
  world: World;
  server: Launch;
  origin: string;
  line: Line;
  lose(path: string, loss: Loss): void;
  fallSilent(): void;
  /** What the supervisor does: a new start on the same profile. */
  restart(): Promise<Launch>;
  open(): Promise<Page>;
  browser: Browser;
}

/** Resolves once the tab may act. */
export const inControl = (page: Page) =>
  page.locator('#web-root[aria-busy="false"]').waitFor({ state: 'attached', timeout: 40_000 });

export async function signIn(page: Page): Promise<void> {
  await page.getByLabel('usuario').fill(OWNER.login);
  await page.getByLabel('contraseña').fill(OWNER.password);
  await page.getByRole('button', { name: 'Entrar' }).click();
  await inControl(page);
}

/** Makes the owner's sign-in, and answers the environment that turns a start in this world into a server. */
export async function prepareServer(world: World, origin: string, port: number): Promise<Record<string, string>> {
  const folder = join(world.profile, 'web');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  await saveOwner({ fs: process.getBuiltinModule('fs') }, join(folder, OWNER_FILE), OWNER.login, OWNER.password);
  return {
    ZUV_WEB_MODE: '1',
    ZUV_WEB_USER_DATA: world.profile,
    ZUV_WEB_ORIGIN: origin,
    ZUV_WEB_PORT: String(port),
    ZUV_WEB_OWNER_UID: '1000',
  };
}

/** One that is somewhere else, with a home of its own. */
export function startBrowser(kit: Kit = currentKit(), ...switches: string[]): Promise<Browser> {
  return chromium.launch({
    executablePath: kit.chromium,
    args: ['--ignore-certificate-errors', ...switches],
    env: { ...createWorld(kit).env, TMPDIR: '/tmp' },
  });
}

/** One browser for all tests of the file that asks. */
export async function sharedBrowser(): Promise<Browser> {
  const browser = await startBrowser();
  afterAll(() => browser.close());
  return browser;
}

/** A tab that has signed in and has control. */
export async function openTab(
  browser: Browser,
  origin: string,
  screen: BrowserContextOptions = { viewport: { width: 1280, height: 800 } },
): Promise<Page> {
  const context = await browser.newContext({ ignoreHTTPSErrors: true, ...screen });
  const page = await context.newPage();
  await eventually('the server', async () => (await context.request.get(`${origin}/health`)).ok(), PATIENCE);
  await page.goto(origin);
  await signIn(page);
  return page;
}

/** Nothing that the user did is on its way any more. */
export const isSettled = (page: Page) => page.evaluate(() => sessionStorage.getItem('zuv-web-inflight') === null);

/**
 * Holds up the answers to a tab's inputs with these words in them, as a server does that takes long to save. What the
 * inputs do is seen meanwhile. Call the answer to let them come.
 */
export async function holdAnswers(page: Page, words: string): Promise<() => void> {
  const { promise: over, end } = held<void>();
  await page.route('**/command', async (route) => {
    if (!route.request().postData()?.includes(words)) return route.fallback();
    const response = await route.fetch();
    await over;
    await route.fulfill({ response });
  });
  return end;
}

/** Resolves once these words stand in the server's first composer, and the tab knows it. */
export async function arrived({ server }: Pick<Web, 'server'>, page: Page, words: string): Promise<void> {
  const typed = () =>
    server.main(({ context }) => context.mainWin()?.evaluate("document.querySelector('.panel textarea').value"));
  await eventually(`"${words}" on the server`, async () => (await typed()) === words && (await isSettled(page)));
}

/**
 * Plays a user who finds his tab after some trouble: he looks at what it asks, and waits until he may act and nothing
 * of his is on its way any more.
 */
export async function recover(web: Pick<Web, 'server' | 'restart'>, page: Page): Promise<void> {
  const tools = page.locator('#web-tools');
  const press = (name: RegExp) => tools.getByRole('button', { name }).first();
  const [review, retry] = [press(/continuar sin repetir/), press(/autorizar reintentos/)];
  // For seconds after the server's end, the tab still takes itself for the one that may act.
  const mayAct = () =>
    page.locator('#web-root').evaluate((root) => root.ariaBusy === 'false' && !root.hasAttribute('data-away'));
  let calm = 0;
  let lastLook = Date.now();
  const look = async () => {
    const isOpen = await tools.isVisible();
    const isFree = (await mayAct()) && (await isSettled(page));
    calm = isFree && !isOpen ? calm + 1 : 0;
    if (await review.isVisible()) await review.click({ timeout: 1000 });
    else if ((await retry.isVisible()) && (await retry.isEnabled())) {
      let hasEnded = false;
      void web.server.exitCode.then(() => {
        hasEnded = true;
      });
      // It may have been pressed although that took too long.
      await retry.click().catch(() => {});
      const isOver = async () => hasEnded || (await retry.isEnabled({ timeout: 1000 }));
      // Where something newer has overtaken it, it may be pressed again.
      await eventually('the end of the server', isOver, PATIENCE);
      if (!hasEnded) return false;
      await web.restart();
      // The look begins anew, because a busy machine has used up most of its time on this alone.
      await recover(web, page);
      return true;
    } else if (isOpen && isFree) {
      // An earlier click would close a question unread that has just come.
      await press(/^Cerrar$/).click();
    } else if (!isOpen && !isFree && Date.now() - lastLook > 5000) {
      await page.keyboard.press('F10');
      lastLook = Date.now();
    }
    return calm > 5;
  };
  await eventually('a tab that may act', look, PATIENCE);
}

export async function startWeb({ env, ...options }: AppOptions = {}): Promise<Web> {
  const world = options.world ?? createWorld();
  if (!options.world) pointAtRoot(world);
  const port = await freePort();
  const { origin, line, lose, fallSilent, stop } = await startProxy(currentKit(), port);
  onTestFinished(stop);
  const given = { ...options, world, env: { ...(await prepareServer(world, origin, port)), ...env } };
  const browser = await startBrowser();
  onTestFinished(() => browser.close());
  const web: Web = {
    world,
    server: await launchApp(given),
    origin,
    line,
    lose,
    fallSilent,
    browser,
    async restart() {
      web.server = await launchApp(given);
      return web.server;
    },
    open: () => openTab(browser, origin),
  };
  return web;
}
