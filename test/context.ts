/*
 * Builds what a main process needs for a test, without a browser or a network. One function fills
 * the services from a world's folders. The other joins them with run modes, a fake shell and
 * window, and a registry into a context, then adds functions that put messages into that registry
 * as the page would. Handlers registered on the returned context are reached by those functions,
 * because both hold the same registry. Messages the other way go to the fake window's `send`,
 * where a test can look at them.
 */
import { spawn, spawnSync } from 'node:child_process';
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { vi } from 'vitest';
import type { Endpoints, Services } from '../src/base/main/services.ts';
import type { MainContext, RunModes } from '../src/bridge/main/context.ts';
import { createRegistry } from '../src/bridge/main/registry.ts';
import { manualClock } from './clock.ts';
import { fakeShell, fakeWindow } from './fake-shell.ts';
import { testMachine } from './machine.ts';
import { createWorld, type World } from './world.ts';

/** None of them leads anywhere. */
export const testEndpoints: Endpoints = {
  xaiConsole: 'https://console.invalid/',
  xaiWeb: 'https://xai.invalid',
  xaiAccounts: 'https://xai-accounts.invalid',
  xaiAuth: 'https://xai-auth.invalid',
  xaiApi: 'https://xai-api.invalid',
  xaiMirror: 'https://xai-mirror.invalid',
  nodeReleases: 'https://node.invalid',
  museInstaller: 'https://muse.invalid',
  museInstallerDigests: [],
  anthropicApi: 'https://anthropic.invalid',
  anthropicConsole: 'https://anthropic-console.invalid',
  accountsService: 'https://redezod.invalid',
  website: '',
  shareService: '',
  telegramBot: '',
};

/** The real ones, as the programs print them. Nobody goes there. */
export const authorizationRoutes = {
  claude: ['https://claude.ai/oauth/authorize'],
  codex: ['https://auth.openai.com/codex/device'],
};

/**
 * `changes` are spread last and not merged deeply: a changed `folders` replaces the whole object,
 * so it has to bring every folder.
 */
export function testServices(world: World, changes: Partial<Services> = {}): Services {
  return {
    clock: manualClock(),
    fs,
    spawn,
    spawnSync,
    // Network calls reject instead of reaching out, so a test that needs an answer passes its own
    // function in `changes`.
    https: () => Promise.reject(new Error('This test has no network.')),
    openHttps: () => Promise.reject(new Error('This test has no network.')),
    openUpdates: () => Promise.reject(new Error('This test has no network.')),
    env: world.env,
    platform: 'linux',
    machine: testMachine(world.folder),
    folders: {
      home: world.home,
      appData: dirname(world.profile),
      documents: dirname(world.root),
      temp: join(world.folder, 'tmp'),
      application: join(world.folder, 'app'),
    },
    endpoints: { ...testEndpoints },
    shareSignIn: { email: '', uid: '', key: '' },
    webServer: { origin: '', port: 0, ownerUid: '', ownerFile: '', authorizationRoutes },
    updates: { host: '', key: '', bundleId: '', signingLeaf: '', downloadPage: '', agentLabel: '' },
    packaged: false,
    executable: process.execPath,
    version: '1.2.3',
    ...changes,
  };
}

/** A main process without a browser, in a world of its own. `invoke`, `call` and `send` play the page. */
export function testContext(options: { modes?: Partial<RunModes>; services?: Partial<Services>; world?: World } = {}) {
  const world = options.world ?? createWorld();
  // A world passed in may name a profile that does not exist yet, as `besideWorld` does;
  // `recursive` also lets an existing one pass.
  fs.mkdirSync(world.profile, { recursive: true });
  // Made here so that the returned `clock` is the very one in `services`, unless
  // `options.services` brings another.
  const clock = manualClock();
  const window = fakeWindow();
  const registry = createRegistry({
    trusts: () => true,
    onListenerFailure(_channel, failure) {
      throw failure;
    },
  });
  const context = {
    services: testServices(world, { clock, ...options.services }),
    modes: {
      ZUV_WEB_MODE: false,
      ZUV_LOCAL: false,
      ZUV_ENGINE_RELAY: false,
      PACKAGED_MAIN_SELFTEST: false,
      ...options.modes,
    },
    profile: world.profile,
    shell: fakeShell(),
    registry,
    known: {
      isKnown: () => true,
      isRootKnown: () => true,
      mayRunSettings: () => true,
      mayRunArrivals: () => true,
      mayWorkIn: () => true,
      notePicked() {},
    },
    mainWin: () => window,
    pageLoaded: Promise.resolve(),
    sendToPage: (channel, ...value) => window.send(channel, ...value),
    buildAppMenu: vi.fn(),
    logError: vi.fn(),
  } satisfies MainContext;
  const message = (channel: string, args: unknown[]) => ({
    channel,
    args,
    sender: { window, mainFrame: true, url: window.url },
  });
  return {
    ...context,
    world,
    clock,
    window,
    // Being async, this turns a synchronous throw into a rejection; `call` and `send` let it
    // through to the test.
    invoke: async (channel: string, ...args: unknown[]) => registry.receiver.invoke(message(channel, args)),
    call: (channel: string, ...args: unknown[]) => registry.receiver.call(message(channel, args)),
    send: (channel: string, ...args: unknown[]) => registry.receiver.send(message(channel, args)),
  };
}
