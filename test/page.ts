import { cpSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { chromium, type JSHandle, type Page } from 'playwright-core';
import { isFault } from '../src/base/faults.ts';
import type { Api } from '../src/bridge/api.ts';
import type { PageContext } from '../src/bridge/page/index.ts';
import { bundleForPage } from '../tools/build.ts';
import { applicationOf, currentKit, type Kit } from './kit.ts';
import { failFor } from './told-faults.ts';
import { createWorld } from './world.ts';

/** The other end of the page's `api`: every call waits until the test settles it, the oldest first. */
export interface ScriptedApi {
  /** The arguments of each call so far. */
  calls(member: keyof Api): Promise<unknown[][]>;
  answer(member: keyof Api, value?: unknown): Promise<void>;
  fail(member: keyof Api, message: string): Promise<void>;
  /** From now on every call is answered at once with this value. */
  always(member: keyof Api, value?: unknown): Promise<void>;
  /** From now on every call waits for the test again. */
  hold(member: keyof Api): Promise<void>;
  /** Sends an event to those who subscribed through `member`. */
  emit(member: keyof Api, value?: unknown): Promise<void>;
}

export interface OpenPage<Features> {
  page: Page;
  api: ScriptedApi;
  /** `inside.evaluate(({ ui, context }) => ui.start(context))`: nothing is started until the test does it. */
  inside: JSHandle<Features & { context: PageContext }>;
}

export interface PageBench<Features> {
  /** A fresh page with empty storage; the one before it is closed. */
  open(options?: { webMode?: boolean }): Promise<OpenPage<Features>>;
  close(): Promise<void>;
}

interface Call {
  member: string;
  args: unknown[];
  outcome?: PromiseWithResolvers<unknown>;
}

interface Globals {
  fakeApi: unknown;
  fakeCalls: Call[];
  fakeAnswers: Map<string, unknown>;
  underTest: unknown;
}

function installFakeApi(webMode: boolean): void {
  const fakeCalls: Call[] = [];
  const fakeAnswers = new Map<string, unknown>();
  const record = (member: string) => {
    return (...args: unknown[]) => {
      // It remembers no list of messages, so a test sees every save and every request with all of them.
      if (!Reflect.get(window, 'fakeListsAreKnown')) {
        if (Reflect.get(Object(args[0]), 'changes')) return Promise.resolve({ ok: false, error: 'unknown_history' });
        if (member === 'convGet') args.length = 1;
      }
      const outcome = Promise.withResolvers();
      const atOnce = fakeAnswers.has(member);
      // Copies them as they were when they left: the page goes on changing its lists.
      const sent = args.map((arg) => (typeof arg === 'function' ? arg : structuredClone(arg)));
      fakeCalls.push({ member, args: sent, outcome: atOnce ? undefined : outcome });
      if (atOnce) outcome.resolve(structuredClone(fakeAnswers.get(member)));
      return outcome.promise;
    };
  };
  // These two answer without a promise.
  const atHand = { webMode, webExecutionBlocked: () => false };
  const fakeApi = new Proxy(atHand, { get: (known, member: string) => Reflect.get(known, member) ?? record(member) });
  Object.assign(window, { fakeApi, fakeCalls, fakeAnswers });
}

function drive([action, member, value]: [keyof ScriptedApi, string, unknown]): unknown[][] | undefined {
  if (action === 'always') return void (window as unknown as Globals).fakeAnswers.set(member, value);
  if (action === 'hold') return void (window as unknown as Globals).fakeAnswers.delete(member);
  const calls = (window as unknown as Globals).fakeCalls.filter((call) => call.member === member);
  if (action === 'calls') return calls.map((call) => call.args);
  if (action === 'emit') {
    for (const { args } of calls) (args[0] as (value: unknown) => void)(value);
    return;
  }
  const call = calls.find(({ outcome }) => outcome);
  if (!call?.outcome) throw new Error(`No call of ${member} is waiting.`);
  if (action === 'answer') call.outcome.resolve(value);
  else call.outcome.reject(new Error(String(value)));
  call.outcome = undefined;
}

function scriptedApi(page: Page): ScriptedApi {
  const send = (...order: Parameters<typeof drive>[0]) => page.evaluate(drive, order);
  return {
    calls: async (member) => (await send('calls', member, undefined)) ?? [],
    answer: async (member, value) => void (await send('answer', member, value)),
    fail: async (member, message) => void (await send('fail', member, message)),
    always: async (member, value) => void (await send('always', member, value)),
    hold: async (member) => void (await send('hold', member, undefined)),
    emit: async (member, value) => void (await send('emit', member, value)),
  };
}

/**
 * Starting a process costs Chromium more than a page does. Left alone, it starts three for each page: another storage,
 * another site than "about:blank", and one to spare.
 */
const ONE_PROCESS = ['--renderer-process-limit=1', '--disable-site-isolation-trials'];

async function emptyStorage(page: Page): Promise<void> {
  // The page before it may still write for a moment after its close. When their common process answers, it has ended.
  await page.evaluate(() => {});
  const session = await page.context().newCDPSession(page);
  await session.send('Storage.clearDataForOrigin', { origin: 'file://', storageTypes: 'all' });
  await session.detach();
}

/** A clock that a test has installed stays for every later page of the context. */
const hasOwnClock = (page: Page) =>
  page.evaluate(() => !String(window.setTimeout).includes('[native code]')).catch(() => true);

async function buildPage(kit: Kit, folder: string, features: string[]): Promise<void> {
  const others = new Map([
    ['app', 'app/page.ts'],
    ['find', 'chat/page/find/index.ts'],
  ]);
  const doorOf = (name: string) => others.get(name) ?? `${name}/page/index.ts`;
  const source = (file: string) => JSON.stringify(resolve('src', file));
  const entries = { head: join(folder, 'head.ts'), page: join(folder, 'page.ts') };
  writeFileSync(entries.head, `import { startMotion } from ${source('ui/page/index.ts')}; startMotion(fakeApi);`);
  writeFileSync(
    entries.page,
    `${features.map((name) => `import * as ${name} from ${source(doorOf(name))};`).join('\n')}
    import { hearFaults } from ${source('base/faults.ts')};
    import { systemClock as clock } from ${source('base/clock.ts')};
    hearFaults(reportError);
    window.underTest = { ${features.join()}, context: { api: fakeApi, storage: localStorage, clock } };`,
  );
  await bundleForPage(entries, folder);
  for (const name of ['index.html', 'fonts']) {
    cpSync(join(applicationOf(kit), name), join(folder, name), { recursive: true });
  }
}

/** The whole markup with the code of some page features alone, in a bare Chromium: no main process, no shell. */
export async function startPageBench<Features>(
  features: (keyof Features & string)[],
  kit: Kit = currentKit(),
): Promise<PageBench<Features>> {
  const { folder, env } = createWorld(kit);
  await buildPage(kit, folder, features);
  // Chromium puts a socket below its temporary folder, and a socket's path must be short.
  const browser = await chromium.launch({
    executablePath: kit.chromium,
    args: ONE_PROCESS,
    env: { ...env, TMPDIR: '/tmp' },
  });
  const openContext = () => browser.newContext({ viewport: { width: 1000, height: 700 } });
  let context = await openContext();
  let page: Page | undefined;
  return {
    async open({ webMode = false } = {}) {
      const previous = page;
      if (previous && (await hasOwnClock(previous))) {
        await context.close();
        context = await openContext();
      }
      page = await context.newPage();
      page.on('pageerror', (failure) => isFault(failure) && failFor(failure));
      // The old page closes only now, because the process ends with its last page.
      await previous?.close();
      await emptyStorage(page);
      await page.addInitScript(installFakeApi, webMode);
      await page.goto(pathToFileURL(join(folder, 'index.html')).href);
      const inside: JSHandle = await page.evaluateHandle(() => (window as unknown as Globals).underTest);
      return { page, api: scriptedApi(page), inside };
    },
    close: () => browser.close(),
  };
}
