// The real launcher: its web server is a small program, and its engine and window are the test's.
import { createPublicKey, X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { installLocalServer, type ServerScripts, serverNotes } from '../../../../test/local-server.ts';
import { isRunning } from '../../../../test/processes.ts';
import { useRoot } from '../../../../test/profile.ts';
import { createWorld } from '../../../../test/world.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';
import type { EngineLink } from '../link/index.ts';
import { createLocalPlatform } from './index.ts';
import { makeServerKey } from './key.ts';
import { huerfanos } from './orphans.ts';
import { socketPathFor } from './places.ts';

const PERMISSIONS = ['notifications'] as const;

function open({ world = createWorld(), scripts = {} as ServerScripts, table = '' } = {}) {
  const context = testContext({ world, modes: { ZUV_LOCAL: true, ZUV_ENGINE_RELAY: true } });
  useRoot(context);
  const program = installLocalServer(context.services.folders.application, scripts);
  const { spawn } = context.services;
  context.services.spawn = ((name: string, ...rest: []) =>
    name === '/bin/ps' ? spawn('printf', ['%s', table]) : spawn(name, ...rest)) as typeof spawn;
  const key = makeServerKey();
  const startRelay = vi.fn(async ({ socketPath }: EngineLink) => writeFileSync(socketPath, ''));
  const platform = createLocalPlatform(context, { key, permissions: PERMISSIONS, startRelay });
  const quit = async () => {
    await context.shell.emit('before-quit');
    await context.shell.emit('will-quit');
  };
  onTestFinished(quit);
  const servers = () => serverNotes(context.profile).filter(({ started }) => started);
  return {
    ...context,
    program,
    key,
    startRelay,
    platform,
    quit,
    servers,
    places: (name: string) => join(context.profile, name),
  };
}

test('the web server gets all that it needs and nothing else, and nobody else can read it', async () => {
  const first = open();
  const { platform, profile, places, key, startRelay, shell, servers } = first;
  first.services.env.ANTHROPIC_API_KEY = 'of the user';
  put(profile, { 'run/tls-killed/k.pem': 'of a start that was killed' });
  platform.showUi();
  expect(shell.sites).toEqual([]);
  await platform.start();

  const [{ env, cwd, started }] = servers() as [{ env: Record<string, string>; cwd: string; started: number }];
  const port = readFileSync(places('local-port'), 'utf8');
  const secret = { QOR_LOCAL_CAP: expect.stringMatching(/^[0-9a-f]{64}$/), QOR_TLS_KEY_PEM: key.pem };
  const { PWD: _, QOR_TLS_CERT_PEM: certificate = '', ...told } = env;
  expect(told).toEqual({
    HOME: first.world.home,
    PATH: '/usr/bin:/bin:/usr/sbin:/sbin',
    LANG: 'C.UTF-8',
    TMPDIR: first.world.env.TMPDIR,
    NODE_ENV: 'production',
    QOR_LOCAL: '1',
    QOR_DATA_ROOT: places('root'),
    PORT: port,
    QOR_ZUV_ROOT: first.world.root,
    QOR_SKILLS_DIR: dataRoot.zuvSkillsDir,
    ZUV_ENGINE_SOCKET: places('run/e.sock'),
    ZUV_ENGINE_TOKEN_FILE: places('run/relay.token'),
    ...secret,
  });
  expect(cwd).toBe(places('root'));
  const token = readFileSync(places('run/relay.token'), 'utf8');
  expect(readFileSync(places('run/relay.token.sha256'), 'utf8')).toBe(sha256Hex(token));
  expect(startRelay.mock.calls).toEqual([
    [{ socketPath: places('run/e.sock'), tokenFile: places('run/relay.token.sha256') }],
  ]);
  const { publicKey, subjectAltName } = new X509Certificate(certificate);
  expect([publicKey.equals(createPublicKey(key.pem)), subjectAltName]).toEqual([true, 'IP Address:127.0.0.1']);
  const modeOf = (name: string) => (statSync(places(name)).mode & 0o777).toString(8);
  expect(['', 'run', 'root', 'root/secrets'].map(modeOf)).toEqual(['700', '700', '700', '700']);
  expect(
    ['run/relay.token', 'run/relay.token.sha256', 'run/e.sock', 'local-port', 'local-server.log'].map(modeOf),
  ).toEqual(Array(5).fill('600'));
  expect(readdirSync(places('run')).sort()).toEqual(['e.sock', 'relay.token', 'relay.token.sha256']);

  const [site] = shell.sites;
  expect(site?.options).toMatchObject({ url: `https://127.0.0.1:${port}/`, permissions: PERMISSIONS });
  expect(site?.options.header).toEqual({ name: 'x-qor-local', value: env.QOR_LOCAL_CAP });
  expect(site?.options.isServed()).toBe(true);
  expect(site?.options.whileAbsent).toContain(places('local-server.log'));
  Object.assign(site?.window.state ?? {}, { crashed: true });
  platform.showUi();
  expect([site?.window.show, site?.window.focus, site?.window.reload].map((spy) => spy?.mock.calls.length)).toEqual([
    1, 1, 1,
  ]);
  Object.assign(site?.window.state ?? {}, { destroyed: true });
  platform.showUi();
  expect(shell.sites).toHaveLength(2);

  await first.quit();
  await expect.poll(() => site?.options.isServed()).toBe(false);
  expect(serverNotes(profile).at(-1)).toEqual({ ended: started });
  expect([existsSync(places('run/e.sock')), isRunning(started)]).toEqual([false, false]);

  const second = open({ world: first.world });
  await second.platform.start();
  const next = second.servers().at(-1)?.env as Record<string, string>;
  expect(next.PORT).toBe(port);
  expect(next.QOR_LOCAL_CAP).not.toBe(env.QOR_LOCAL_CAP);
  expect(readFileSync(places('run/relay.token'), 'utf8')).not.toBe(token);
});

test('a server that ends comes back, and its window shows it anew', async () => {
  const { platform, servers, shell, clock } = open();
  await platform.start();
  process.kill(Number(servers()[0]?.started), 'SIGKILL');
  const [site] = shell.sites;
  await expect.poll(() => site?.options.isServed()).toBe(false);
  await expect
    .poll(async () => {
      await clock.advance(500);
      return site?.window.reload.mock.calls.length;
    })
    .toBe(1);
  expect([servers().length, site?.options.isServed(), shell.sites.length]).toEqual([2, true, 1]);
});

const USED = /local-port\) falta o no es válido en un perfil ya creado: no se cambia el origen$/;

test.each<[string, RegExp, (t: ReturnType<typeof open>) => void, ServerScripts?]>([
  [
    'there is no web server program',
    /is missing: there is no .*server\.js\. Start with ZUV_LOCAL=0/,
    (t) => rmSync(t.program.server),
  ],
  ['there is no runtime', /is missing: there is no .*vendor\/node\/node\./, (t) => rmSync(t.program.runtime)],
  [
    'others can change the runtime',
    /^bundled Node is missing or not trustworthy: /,
    (t) => chmodSync(t.program.runtime, 0o775),
  ],
  [
    'the port was forgotten',
    USED,
    (t) => {
      mkdirSync(t.places('root'));
      writeFileSync(t.places('root/.seeded'), '');
    },
  ],
  ...['1024', '65536', 'x', ''].map((record): [string, RegExp, (t: ReturnType<typeof open>) => void] => [
    `the port is noted as "${record}"`,
    USED,
    (t) => writeFileSync(t.places('local-port'), record),
  ]),
  ['the engine cannot listen', /^no socket$/, (t) => t.startRelay.mockRejectedValue(new Error('no socket'))],
  [
    'the server cannot be prepared',
    /^seed failed: .*no room/s,
    () => {},
    { seed: 'console.error("no room"); process.exit(1)' },
  ],
  [
    'the server ends at once',
    /^the local server stopped before it was ready \(port \d+ in use\?\)$/,
    () => {},
    { server: 'process.exit(1)' },
  ],
])('a start says why it fails when %s', async (_, sentence, spoil, scripts) => {
  const t = open({ scripts });
  spoil(t);
  await expect(t.platform.start()).rejects.toThrow(sentence);
  t.platform.showUi();
  expect(t.shell.sites).toEqual([]);
});

test('a port that another program holds is waited for, then told', async () => {
  const t = open();
  const other = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => void other.close());
  await once(other, 'listening');
  writeFileSync(t.places('local-port'), String((other.address() as AddressInfo).port));
  let outcome = '';
  void t.platform.start().catch(({ message }) => {
    outcome = message;
  });
  await expect
    .poll(async () => {
      await t.clock.advance(250);
      return outcome;
    })
    .toMatch(/^el puerto local \d+ lo está usando otro programa: ciérralo y vuelve a abrir Telvano$/);
});

test('a quit ends the preparation of the server, and nothing starts after it', async () => {
  const seed = `require('node:fs').writeFileSync(process.env.QOR_DATA_ROOT + '/pid', String(process.pid)); setTimeout(() => {}, 60000)`;
  const t = open({ scripts: { seed } });
  const started = t.platform.start();
  await expect.poll(() => existsSync(t.places('root/pid')) && readFileSync(t.places('root/pid'), 'utf8')).toMatch(/\d/);
  await t.quit();
  await started;
  await expect.poll(() => isRunning(Number(readFileSync(t.places('root/pid'), 'utf8')))).toBe(false);
  expect([t.servers(), t.shell.sites]).toEqual([[], []]);
});

const PROGRAM = { runtime: '/a/node', seed: '/a/local-seed.js', server: '/a/server.js' };

test('only what an earlier start of this profile has left is ended', () => {
  const uid = process.getuid?.();
  const row = (pid: number, line: string, parent = 1, owner = uid) => `${pid} ${owner} ${parent} ${line}`;
  const table = [
    row(10, '/a/node /a/server.js QOR_LOCAL=1 QOR_DATA_ROOT=/p q/root PORT=1'),
    row(11, '/a/node /a/local-seed.js QOR_DATA_ROOT=/p q/root'),
    row(12, '/a/node /a/server.js QOR_DATA_ROOT=/p q/root 2 PORT=1'),
    row(13, '/a/node /a/server.js QOR_DATA_ROOT=/p q/rooted PORT=1'),
    row(14, '/a/node /a/server.js QOR_DATA_ROOT=/p q/root PORT=1', 7),
    row(15, '/a/node /a/server.js QOR_DATA_ROOT=/p q/root PORT=1', 1, 99_999),
    row(16, 'vi /a/node /a/server.js QOR_DATA_ROOT=/p q/root PORT=1'),
    row(17, '/a/node /a/server.json QOR_DATA_ROOT=/p q/root PORT=1'),
  ];
  expect(huerfanos(table.join('\n'), PROGRAM, '/p q/root')).toEqual([10, 11]);
});

test('an earlier server that still saves is waited for, however long, and never killed', async () => {
  const world = createWorld();
  const root = join(world.profile, 'root');
  const { runtime, server } = open({ world }).program;
  const t = open({ world, table: `77 ${process.getuid?.()} 1 ${runtime} ${server} QOR_DATA_ROOT=${root} PORT=1\n` });
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => error.mockRestore());
  let isSaving = true;
  const kill = vi.spyOn(t.services.machine, 'kill').mockImplementation(() => {
    if (!isSaving) throw Object.assign(new Error('gone'), { code: 'ESRCH' });
  });
  const started = t.platform.start();
  await expect.poll(() => kill.mock.calls[0]).toEqual([77, 'SIGTERM']);
  await t.clock.advance(10 * 60_000);
  expect([t.servers(), error.mock.calls.length]).toEqual([[], 10]);
  expect(error.mock.calls[0]?.[0]).toMatch(/still saving its work: waiting \(pids 77\)$/);
  isSaving = false;
  await t.clock.advance(250);
  await started;
  expect(t.servers()).toHaveLength(1);
  expect(kill.mock.calls.filter(([, signal]) => signal)).toEqual([[77, 'SIGTERM']]);
});

test('a socket whose path is too long for a Mac lies in a private folder of the temporary one', () => {
  const { services } = testContext();
  const profile = (length: number) => `/${'p'.repeat(length - '//run/e.sock'.length)}`;
  expect(socketPathFor(services, profile(100))).toBe(`${profile(100)}/run/e.sock`);
  services.folders.temp = '/tmp';
  const short = socketPathFor(services, profile(101));
  onTestFinished(() => rmSync(join(short, '..'), { recursive: true }));
  expect(short).toMatch(/^\/tmp\/qor-[0-9a-f]{12}\/e\.sock$/);
  expect(statSync(join(short, '..')).mode & 0o777).toBe(0o700);
  rmSync(join(short, '..'), { recursive: true });
  writeFileSync(join(short, '..'), '');
  expect(() => socketPathFor(services, profile(101))).toThrow('unsafe socket folder /tmp/qor-');
});
