// The web gateway alone, with a page that the test plays, asked over real sockets.
import * as fs from 'node:fs';
import { request as ask, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { createBrotliDecompress } from 'node:zlib';
import { onTestFinished, vi } from 'vitest';
import { createGateway } from '../src/web/main/gateway/index.ts';
import type { Backups, GatewayHost, WorkerState } from '../src/web/main/ports.ts';
import type { ElementRecord, PageSnapshot, WebCommand } from '../src/web/records.ts';
import { manualClock } from './clock.ts';
import { createWorld } from './world.ts';

export const ORIGIN = 'https://agents.example';
const LOGIN = { login: 'ana', password: 'secret' };
const OWNER = '1000';

export const div = (id: string, more: Partial<ElementRecord> = {}): ElementRecord => ({
  id,
  tag: 'div',
  attrs: {},
  props: {},
  children: [],
  ...more,
});

export interface Reply {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  text: string;
  bytes: Buffer;
  // biome-ignore lint/suspicious/noExplicitAny: each test knows its route
  json: any;
}

interface Question {
  headers?: Record<string, string | string[] | undefined>;
  body?: unknown;
}

/** `prepare` gets the gateway's own folder before it starts. */
export async function startGateway(prepare: (directory: string) => void = () => {}) {
  const world = createWorld();
  fs.mkdirSync(world.root, { recursive: true });
  const clock = manualClock();
  const page: WorkerState = {
    revision: 1,
    context: 'here',
    focus: null,
    inline: {},
    document: { attrs: {} },
    tree: div('n1', { tag: 'body' }),
    native: null,
    auth: null,
    links: [],
    menu: [],
  };
  const host = {
    ready: vi.fn(() => true),
    authenticate: vi.fn<GatewayHost['authenticate']>(async (login, password) =>
      login === LOGIN.login && password === LOGIN.password
        ? { uid: OWNER, exp: Math.floor(clock.now() / 1000) + 60 }
        : null,
    ),
    snapshot: vi.fn<GatewayHost['snapshot']>(async () => page),
    validateTarget: vi.fn<GatewayHost['validateTarget']>(async () => {}),
    dispatch: vi.fn<GatewayHost['dispatch']>(async () => ({ state: 'persisted', revision: ++page.revision })),
    save: vi.fn<GatewayHost['save']>(async () => ({})),
    validateNative: vi.fn(async () => {}),
    native: vi.fn<GatewayHost['native']>(async () => ({ ok: true })),
    validateUpload: vi.fn(async () => {}),
    upload: vi.fn<GatewayHost['upload']>(async () => ({ ok: true })),
    viewport: vi.fn(async () => ({ ok: true })),
    cancelGestures: vi.fn(async () => {}),
    stop: vi.fn(async () => ({ stopped: 1 })),
    onEffectTimeout: vi.fn(),
    recovery: vi.fn<GatewayHost['recovery']>(() => []),
    prepareRecovery: vi.fn(async () => {}),
    authorizeRecovery: vi.fn(async () => {}),
    restartRecovery: vi.fn(),
  } satisfies GatewayHost;
  const backups = { open: vi.fn<Backups['open']>(), close: vi.fn() };
  const directory = join(world.profile, 'web');
  fs.mkdirSync(directory, { recursive: true, mode: 0o700 });
  prepare(directory);
  const begin = () =>
    createGateway({
      services: {
        fs,
        clock,
        platform: 'linux',
        folders: { ...world, application: '' } as never,
      },
      origin: ORIGIN,
      ownerUid: OWNER,
      directory,
      roots: [world.root],
      trustedLoopbackProxy: true,
      backups,
      host,
      logError: () => {},
    });
  const gateway = begin();
  onTestFinished(gateway.close);
  await new Promise<void>((listening) => gateway.server.listen(0, '127.0.0.1', listening));
  const { port } = gateway.server.address() as AddressInfo;

  function send(method: string, path: string, { headers, body }: Question = {}): Promise<Reply> {
    const bytes = body === undefined || Buffer.isBuffer(body) ? body : Buffer.from(JSON.stringify(body));
    const type = Buffer.isBuffer(body) ? {} : { 'content-type': 'application/json' };
    const given = { host: 'agents.example', ...(method === 'POST' && { origin: ORIGIN, ...type }), ...headers };
    const kept = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
    return new Promise((resolve, reject) => {
      const sent = ask({ port, host: '127.0.0.1', method, path, headers: kept as never, agent: false }, (response) => {
        const pieces: Buffer[] = [];
        response.on('data', (piece) => pieces.push(piece));
        response.on('error', reject);
        response.on('end', () => {
          const all = Buffer.concat(pieces);
          const text = all.toString();
          const json = text.startsWith('{') ? JSON.parse(text) : undefined;
          resolve({ status: response.statusCode ?? 0, headers: response.headers, text, bytes: all, json });
        });
      });
      sent.on('error', reject);
      sent.end(bytes);
    });
  }

  /** A browser that has signed in. */
  async function signIn(headers: Question['headers'] = {}) {
    const reply = await send('POST', '/login', { body: LOGIN, headers });
    const [cookie = ''] = String(reply.headers['set-cookie']).split(';');
    const csrf: string = reply.json?.csrf;
    return {
      reply,
      cookie,
      get: (path: string, headers: Question['headers'] = {}) => send('GET', path, { headers: { cookie, ...headers } }),
      post: (path: string, body: unknown = {}, headers: Question['headers'] = {}) =>
        send('POST', path, { body, headers: { cookie, 'x-csrf-token': csrf, ...headers } }),
    };
  }

  /** One that has control, with its inputs numbered. */
  async function openTab(client = 'tab-number-one') {
    const browser = await signIn();
    const state = { fence: '', seq: 1, epoch: gateway.epoch };
    const post = (path: string, body: object = {}, headers: Question['headers'] = {}) =>
      browser.post(path, Buffer.isBuffer(body) ? body : { client, ...body }, {
        'x-zuv-fence': state.fence,
        ...headers,
      });
    async function control(body: object = {}) {
      state.fence = (await browser.get('/session')).json.fence;
      const reply = await post('/control', body);
      if (reply.status === 200) Object.assign(state, { fence: reply.json.fence, seq: reply.json.next });
      return reply;
    }
    const commandOf = (more: Partial<WebCommand> = {}): WebCommand => ({
      id: `input-${client}-${state.seq}`,
      seq: state.seq,
      epoch: state.epoch,
      node: 'n1',
      event: 'click',
      data: {},
      context: 'here',
      ...more,
    });
    return {
      ...browser,
      state,
      post,
      control,
      commandOf,
      async act(command = commandOf()) {
        const reply = await post('/command', { command });
        if (reply.status === 200) state.seq = reply.json.next;
        return reply;
      },
    };
  }

  /** What a browser hears that watches, by a line that can be held. */
  function watch(cookie: string, encoding = 'gzip, br') {
    let [bytes, text, isOver] = [0, '', false];
    let line: IncomingMessage | undefined;
    const headers = { host: 'agents.example', cookie, 'accept-encoding': encoding };
    const asked = ask({ port, host: '127.0.0.1', path: '/events', headers, agent: false }, (response) => {
      line = response;
      const isPacked = response.headers['content-encoding'] === 'br';
      response.on('data', (piece) => (bytes += piece.length));
      response.on('close', () => (isOver = true)).on('error', () => {});
      const heard: Readable = isPacked ? response.pipe(createBrotliDecompress()) : response;
      heard.on('data', (piece) => (text += piece)).on('error', () => {});
    });
    asked.on('error', () => {}).end();
    onTestFinished(() => void asked.destroy());
    return {
      bytes: () => bytes,
      isOver: () => isOver,
      hold: () => line?.pause(),
      goOn: () => line?.resume(),
      states: (): PageSnapshot[] =>
        [...text.matchAll(/event: state\ndata: (.*)\n\n/g)].map(([, state = '']) => JSON.parse(state)),
    };
  }

  return { world, clock, page, host, backups, gateway, directory, begin, port, send, signIn, openTab, watch };
}
