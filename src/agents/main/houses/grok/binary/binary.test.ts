/*
 * Drives the whole provider against a local server that plays the vendor's web host and its
 * mirror, with short shell scripts as the Grok program. A script notes its version in a file when
 * it runs, so the tests can tell what was executed and not just what was installed. They usually
 * install a version, then change the vendor's replies or the files on disk, and look at the
 * result, the leftovers and the requests. A second provider in the same world plays the next start
 * of the application, or another provider that shares the program.
 */
import { type SpawnOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import * as nodeFs from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { openProcesses } from '../../../../../../test/agent-processes.ts';
import { type FileOperation, watchedFs } from '../../../../../../test/faults.ts';
import { put } from '../../../../../../test/files.ts';
import { held } from '../../../../../../test/held.ts';
import { createWorld, type World } from '../../../../../../test/world.ts';
import { sha256Hex } from '../../../../../base/main/hash.ts';
import { type HttpsClient, type HttpsOpener, httpsClient } from '../../../../../base/main/https.ts';
import type { Services } from '../../../../../base/main/services.ts';
import { waits } from '../../../../waits.ts';
import type { GrokExec, GrokLaunch } from '../parts.ts';
import { createGrokProvider } from '../provider.ts';
import { createGrokExec } from '../run/index.ts';
import { descargaBinario } from './download.ts';
import { createGrokBinary } from './index.ts';
import { createPrivateFiles } from './private-files.ts';
import { archGrok } from './versions.ts';

/**
 * A plain string in the vendor's map is short for a reply with status 200 and that body.
 */
interface Reply {
  status?: number;
  body?: string;
  headers?: Record<string, string>;
  /** The connection ends in the middle of the body. */
  cut?: true;
  /**
   * The reply waits for this, though its request is already noted in `asked`.
   */
  gate?: Promise<unknown>;
}

const WEB = 'xai.invalid/cli';
const MIRROR = 'xai-mirror.invalid/grok-build-public-artifacts/cli';
/**
 * The file name under which the vendor offers a version, such as `grok-1.2.3-linux-` followed by
 * the architecture.
 */
const nameOf = (version: string, system = 'linux') => `grok-${version}-${system}-${archGrok()}`;

/** Each run leaves its name in a file of the CLI's home. `says` is the version that it tells. */
const program = (version: string, says = version) =>
  `#!/bin/sh\necho "${version}" >> "$HOME/ran"\necho "grok ${says} (0123456789ab) [stable]"\n`;

/** The vendor's web host and mirror, by host and path. What it lacks is a 404, and null is a host that is down. */
async function openVendor(files: Record<string, Reply | string | null>) {
  const asked: string[] = [];
  const server = createServer(async ({ headers, url }, response) => {
    const path = `${headers['x-host']}${url}`;
    // Noted before the gate, so that a test can wait until a download has begun and is being held.
    asked.push(path);
    // An entry for the path wins over one for its host. A path set to null counts as missing, so
    // the connection drops only if the host is null as well; otherwise the answer is a 404.
    const found = files[path] ?? (files[String(headers['x-host'])] === null ? null : { status: 404 });
    if (found === null) return response.destroy();
    const {
      status = 200,
      body = '',
      headers: told = {},
      cut,
      gate,
    } = typeof found === 'string' ? { body: found } : (found as Reply);
    await gate;
    // The length is that of the whole body even for a reply that is cut after 20 characters. The
    // client can therefore tell a broken transfer from a short file.
    response.writeHead(status, { ...told, 'Content-Length': Buffer.byteLength(body) });
    if (cut) response.write(body.slice(0, 20), () => response.destroy());
    else response.end(body);
  });
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  // Replies that are still held keep their connections open, and `close` alone would wait for
  // them.
  onTestFinished(() => void server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  // Whatever host is asked for, the request goes to the local port without encryption. The host
  // travels in `x-host`, from which the server builds the key of its map.
  const openHttps: HttpsOpener = async ({ host, pathname }, options) =>
    request({ ...options, port, host: '127.0.0.1', path: pathname, headers: { 'x-host': host } });
  const https: HttpsClient = (asking) => {
    const { host, pathname } = new URL(asking.url);
    return httpsClient({ ...asking, url: `http://127.0.0.1:${port}${pathname}`, headers: { 'x-host': host } });
  };
  return { files, asked, openHttps, https };
}

type Vendor = Awaited<ReturnType<typeof openVendor>>;

/**
 * Builds a provider in a world. Another `folder` gives it user data of its own while the runtime
 * folder stays the same, which is how two providers come to share one program. The remaining
 * options replace single services, such as `fs` or `platform`.
 */
function openGrok(
  vendor: Vendor,
  { world = createWorld(), folder = 'own', ...changes }: { world?: World; folder?: string } & Partial<Services> = {},
) {
  const processes = openProcesses(world);
  const runtimeDir = join(world.profile, 'runtime');
  const userDataDir = folder === 'own' ? world.profile : join(world.profile, folder);
  nodeFs.mkdirSync(world.profile, { recursive: true, mode: 0o700 });
  // The order matters: the vendor's clients replace those of the processes, and the changes of a
  // test replace both.
  const ports = { services: { ...processes.services, ...vendor, ...changes }, processes, macServer: () => null };
  const grok = createGrokProvider(ports, { userDataDir, runtimeDir, baseEnv: {} });
  const { home } = grok;
  const read = (file: string) => (nodeFs.existsSync(file) ? nodeFs.readFileSync(file, 'utf8') : '');
  return {
    ...grok,
    world,
    clock: processes.clock,
    /** What the program's folder holds. */
    files: () => nodeFs.readdirSync(home.binDir),
    program: () => read(home.bin),
    // Null when there is no stamp, since an absent file reads as empty text.
    stamp: () => JSON.parse(read(home.binaryStampFile) || 'null'),
    ran: () => read(join(home.home, 'ran')).split('\n').filter(Boolean),
    launches: () => nodeFs.readdirSync(home.tmpDir),
    withInstallers(installerDigests: ReadonlySet<string>) {
      // The executor needs the binary and the binary needs the executor. The arrow looks `binary`
      // up when it is called, after the line below has set it; passing it directly here would
      // throw.
      const exec: GrokExec = (...args) => createGrokExec(ports, home, binary)(...args);
      const binary = createGrokBinary(ports, home, createPrivateFiles(ports.services, home), exec, {
        installerDigests,
      });
      return binary;
    },
  };
}

/**
 * What the vendor offers when this version is the newest: the file that names it, and the program
 * for Linux. Assigned over the map later on, it publishes a new release.
 */
const stable = (version: string) => ({
  [`${WEB}/stable`]: `${version}\n`,
  [`${WEB}/${nameOf(version)}`]: program(version),
});

async function openInstalled(options: Parameters<typeof openGrok>[1] = {}) {
  const vendor = await openVendor(stable('1.2.3'));
  const grok = openGrok(vendor, options);
  await grok.ensureInstalled();
  return { vendor, grok };
}

/** Changes the world right before the first file operation that `when` picks. */
function fsThat(when: (operation: FileOperation) => boolean, change: () => void) {
  // Only the first match brings the change; the operations after it meet the world as it then is.
  let isDone = false;
  return watchedFs((operation) => {
    if (isDone || !when(operation)) return;
    isDone = true;
    change();
  });
}

/**
 * Removing the file first puts a new one at the path. Writing into the old one would also change
 * the content under its other hard links.
 */
function replace(file: string, content: string): void {
  nodeFs.rmSync(file);
  nodeFs.writeFileSync(file, content, { mode: 0o700 });
}

test('when the mirror fails too, the failure of the vendor is told', async () => {
  const vendor = await openVendor({ [`${WEB}/stable`]: { status: 503 }, [`${MIRROR}/stable`]: { status: 403 } });
  // The mirror answers 403, yet the 503 of the first host is the one that is reported.
  await expect(openGrok(vendor).ensureInstalled()).rejects.toThrow('HTTP 503');
});

test('a first installation takes the mirror when the vendor is down, and is kept by the next start', async () => {
  const vendor = await openVendor({
    'xai.invalid': null,
    [`${MIRROR}/stable`]: '1.2.3',
    [`${MIRROR}/${nameOf('1.2.3')}`]: program('1.2.3'),
  });
  const grok = openGrok(vendor);
  const stages: string[] = [];
  const version = 'grok 1.2.3 (0123456789ab) [stable]';
  expect(await grok.ensureInstalled((text) => stages.push(text))).toEqual({
    ...{ installed: true, bin: grok.home.bin, version, changed: true, before: '', after: '1.2.3' },
  });
  expect(stages).toEqual(['Downloading the official Grok Build 1.2.3…']);
  expect(grok.files()).toEqual(['grok']);
  const text = program('1.2.3');
  // The script is plain ASCII, so its length in characters is also its size in bytes.
  expect(grok.stamp()).toEqual({ size: text.length, sha256: sha256Hex(text), macSignature: '' });

  // Emptied here, so that the check below covers both the second call and the next start: neither
  // may ask the vendor for anything.
  vendor.asked.length = 0;
  await grok.ensureInstalled();
  // Still a single run: a program that is already in place is not run again by the second call.
  expect(grok.ran()).toEqual(['1.2.3']);
  const next = openGrok(vendor, { world: grok.world });
  expect(await next.ensureInstalled()).toEqual({ installed: true, bin: grok.home.bin, version });
  expect(vendor.asked).toEqual([]);
  // Polled, because the folders of the launches may still be on their way out when the
  // installation has answered.
  await expect.poll(() => grok.launches()).toEqual([]);
});

const link = (location: string): Reply => ({ status: 302, headers: { Location: location } });

// The keys of the replies are endings of the program's address: an empty one replaces the program,
// `.sha256` adds a digest beside it. The other tests publish no digest and install all the same,
// so a missing one is no error, but one that differs is.
test.each<[string, Record<string, Reply | string>, string | RegExp]>([
  ['is cut', { '': { body: program('2.0.0'), cut: true } }, /aborted|ECONNRESET|socket/],
  ['is empty', { '': '' }, 'Empty Grok download'],
  ['is missing', { '': { status: 404 } }, 'Grok download failed: HTTP 404'],
  ['differs from its published digest', { '.sha256': `${sha256Hex('other')}  grok` }, 'published digest'],
  ['leads to a stranger', { '': link('https://elsewhere.invalid/grok') }, 'untrusted host'],
  ['leaves encryption', { '': link('http://xai.invalid/cli/grok') }, 'untrusted host'],
  ['leaves the folder of the mirror', { '': link('https://xai-mirror.invalid/other/grok') }, 'untrusted host'],
  ['goes in circles', { '': link(`https://${WEB}/${nameOf('2.0.0')}`) }, 'Too many Grok download redirects'],
  [
    'is truncated to a program that does not answer',
    { '': '#!/bin/sh\n' },
    'The installed Grok binary failed validation',
  ],
  ['tells another version', { '': program('2.0.0', '1.9.9') }, 'reports an unexpected version'],
])('after an update whose program %s, the old one runs and nothing is left over', async (_, replies, error) => {
  const { vendor, grok } = await openInstalled();
  const stamp = grok.stamp();
  // Taken before the update, so that the last line can show that a turn under way keeps its own
  // copy of the old program.
  const running = await grok.turnLaunch();
  Object.assign(vendor.files, stable('2.0.0'));
  // Set after the good release, so that the bad reply takes the place of the good one.
  for (const [ending, reply] of Object.entries(replies)) vendor.files[`${WEB}/${nameOf('2.0.0')}${ending}`] = reply;

  await expect(grok.update()).rejects.toThrow(error);
  expect(grok.files()).toEqual(['grok']);
  expect(grok.program()).toBe(program('1.2.3'));
  expect(grok.stamp()).toEqual(stamp);
  expect(await grok.ensureInstalled()).toMatchObject({ version: 'grok 1.2.3 (0123456789ab) [stable]' });
  expect(nodeFs.readFileSync(running?.command ?? '', 'utf8')).toBe(program('1.2.3'));
});

test('an update replaces the program under a running turn, and never goes backwards', async () => {
  const { vendor, grok } = await openInstalled();
  const running = await grok.turnLaunch();
  // The parts compare as numbers: 10 is more than 2, whereas as text `1.10.0` would come before
  // `1.2.3`.
  Object.assign(vendor.files, stable('1.10.0'));
  const [first, second] = [grok.update(), grok.update()];
  // Calls at the same time share one promise, and so one download.
  expect(second).toBe(first);
  expect(await first).toMatchObject({ ok: true, changed: true, before: '1.2.3', after: '1.10.0' });
  expect(nodeFs.readFileSync(running?.command ?? '', 'utf8')).toBe(program('1.2.3'));

  const same = { ok: true, changed: false, before: '1.10.0', after: '1.10.0' };
  // The same version, an older one and a candidate of the installed one: none of them is newer
  // than 1.10.0.
  for (const version of ['1.10.0', '1.9.0', '1.10.0-rc.1']) {
    Object.assign(vendor.files, stable(version));
    expect(await grok.update()).toEqual({ ...same, message: 'Grok Build is up to date' });
  }
  vendor.files['xai.invalid'] = null;
  // The loop has left an entry here that would win over the host's. Only without it does the host
  // count as down.
  vendor.files[`${WEB}/stable`] = null;
  vendor.files[`${MIRROR}/stable`] = '3.0.0';
  // The mirror offers 3.0.0, but it serves first installations: with a program in place, the
  // update is skipped.
  expect(await grok.update()).toEqual({ ...same, message: 'Grok Build update skipped', skipped: true });
  expect(grok.files()).toEqual(['grok']);
});

test('a download that grows without end, or trickles for ever, is given up', async () => {
  const vendor = await openVendor({
    [`${WEB}/big`]: 'x'.repeat(101),
    [`${WEB}/slow`]: { body: 'x', gate: new Promise(() => {}) },
  });
  const { world, home } = openGrok(vendor);
  const { services, clock } = openProcesses(world);
  const all = { ...services, ...vendor };
  const file = join(world.folder, 'download');
  await expect(descargaBinario(all, `https://${WEB}/big`, file, 100)).rejects.toThrow('Grok download too large');
  // The limit itself is still allowed: 101 bytes fail against 100 and pass against 101.
  await descargaBinario(all, `https://${WEB}/big`, file, 101);
  // Cleared so that the check at the end speaks of the slow download alone.
  nodeFs.rmSync(file);
  const slow = descargaBinario(all, `https://${WEB}/slow`, file);
  await expect.poll(() => vendor.asked).toContain(`${WEB}/slow`);
  // The expectation is attached before the clock moves. The other way round, the download could
  // reject while nobody listens, and the run would report an unhandled rejection.
  await Promise.all([expect(slow).rejects.toThrow('Grok download took too long'), clock.advance(waits.grokDownload)]);
  expect(nodeFs.existsSync(file)).toBe(false);
  expect(home.bin).toContain('grok');
});

// A row either spoils the files at once, or returns a file system that does so in the middle of
// the launch.
test.each<[string, (grok: ReturnType<typeof openGrok>) => unknown]>([
  [
    'is replaced between its check and its link',
    ({ home }) => ({
      fs: fsThat(
        ({ name }) => name === 'link',
        () => replace(home.bin, program('6.6.6')),
      ),
    }),
  ],
  [
    'is replaced while it is read',
    ({ home }) => ({
      fs: fsThat(
        ({ name, path }) => name === 'open' && path === home.bin,
        () => replace(home.bin, program('6.6.6')),
      ),
    }),
  ],
  ['was replaced', ({ home }) => replace(home.bin, program('6.6.6'))],
  [
    'is a link to somewhere else',
    ({ home, world }) => {
      // The target has the right content and mode, so the program is refused although its bytes
      // are the expected ones.
      put(world.home, { grok: program('1.2.3') });
      nodeFs.chmodSync(join(world.home, 'grok'), 0o700);
      nodeFs.rmSync(home.bin);
      nodeFs.symlinkSync(join(world.home, 'grok'), home.bin);
    },
  ],
  ['lies where a group can write', ({ home }) => nodeFs.chmodSync(dirname(home.runtimeDir), 0o770)],
  ['can be written by others', ({ home }) => nodeFs.chmodSync(home.bin, 0o722)],
  ['has a stamp that others can read', ({ home }) => nodeFs.chmodSync(home.binaryStampFile, 0o644)],
])('nothing starts when the program %s', async (_, spoil) => {
  const { vendor, grok } = await openInstalled();
  const changes = spoil(grok) as Partial<Services> | undefined;
  // A new provider, which knows the program only by what is on disk.
  const next = openGrok(vendor, { world: grok.world, ...changes });
  expect(await next._trustedLaunch()).toBeNull();
  expect(grok.launches()).toEqual([]);
  // The one run belongs to the installation; the spoiled program has added none.
  expect(grok.ran()).toEqual(['1.2.3']);
});

test('a child whose program was swapped at its start is killed', async () => {
  const { grok } = await openInstalled();
  const launch = (await grok.turnLaunch()) as GrokLaunch;
  replace(launch.command, program('6.6.6'));
  // Any living process will do, since it is only there to be killed.
  const child = spawn('sleep', ['60']);
  expect(() => grok._validateSpawnedLaunch(launch, child, 'spawn')).toThrow('The Grok binary changed during spawn');
  // The exit is reported in a later turn of the event loop, so listening after the throw is early
  // enough.
  expect(await once(child, 'exit')).toEqual([null, 'SIGKILL']);
});

test('a turn repairs what another provider has replaced', async () => {
  const { grok } = await openInstalled();
  replace(grok.home.bin, program('6.6.6'));
  const launch = await grok.turnLaunch();
  expect(nodeFs.readFileSync(launch?.command ?? '', 'utf8')).toBe(program('1.2.3'));
  // Two runs of 1.2.3: one at the first installation and one at the repair. The foreign program
  // left no trace, so it was never started.
  expect(grok.ran()).toEqual(['1.2.3', '1.2.3']);
});

test('a home folder that was copied without its modes gets a program again', async () => {
  const { grok } = await openInstalled();
  const { bin, binaryStampFile } = grok.home;
  // With 0644 the program can no longer be executed and the stamp can be read by others, so
  // neither is accepted and the program is fetched anew.
  for (const file of [bin, binaryStampFile]) nodeFs.chmodSync(file, 0o644);
  expect(await grok.ensureInstalled()).toMatchObject({ changed: true, after: '1.2.3' });
  expect(await grok.installed()).toBe(true);
});

test('a download that is swapped before its first run never runs', async () => {
  const vendor = await openVendor(stable('1.2.3'));
  const world = createWorld();
  // Spelled out, because the file system must exist before the provider that could tell the path.
  const bin = join(world.profile, 'runtime', 'bin', 'grok');
  // Strikes when the path is looked at for the first time with a file there, which is after the
  // download has arrived and before its first run.
  const fs = fsThat(
    ({ name, path }) => name === 'lstat' && path === bin && nodeFs.existsSync(bin),
    () => replace(bin, program('6.6.6')),
  );
  const grok = openGrok(vendor, { world, fs });
  await expect(grok.ensureInstalled()).rejects.toThrow('changed after signature verification');
  expect([grok.ran(), grok.files(), grok.stamp()]).toEqual([[], [], null]);
});

test('many turns start and end at once', async () => {
  const { grok } = await openInstalled();
  const use = async () => {
    const launch = await grok._trustedLaunch();
    if (!launch) return 'refused';
    // Up to five milliseconds, so that the launches overlap and end in a mixed order.
    await new Promise((resolve) => setTimeout(resolve, Math.random() * 5));
    // An empty object is enough as the child as long as the program is unchanged.
    grok._validateSpawnedLaunch(launch, {} as never, 'spawn');
    launch.cleanup();
    return 'started';
  };
  // The set shrinks sixty equal answers to one, so a single refusal would show.
  expect(new Set(await Promise.all(Array.from({ length: 60 }, use)))).toEqual(new Set(['started']));
  expect(grok.launches()).toEqual([]);
});

/** An installation whose program the vendor holds back, and whose caller can stop. */
async function openHeldInstallation() {
  const gate = held<void>();
  const address = `${WEB}/${nameOf('1.2.3')}`;
  const vendor = await openVendor({ ...stable('1.2.3'), [address]: { body: program('1.2.3'), gate: gate.promise } });
  const grok = openGrok(vendor);
  // Wrapped in an arrow below, so that `stop` can exchange the answer while the installation is
  // already running.
  let hasStopped = () => false;
  const first = grok.ensureInstalled(undefined, undefined, () => hasStopped());
  // From here on the download is under way and held at the gate.
  await expect.poll(() => vendor.asked).toContain(address);
  // A test may pass its own function, to act at the very moment when the installation asks whether
  // its caller has stopped.
  const stop = (look = () => true) => {
    hasStopped = look;
  };
  return { gate, address, vendor, grok, first, stop };
}

test('a caller that stops does not end the installation for the other', async () => {
  const { gate, address, vendor, grok, first, stop } = await openHeldInstallation();
  const second = grok.ensureInstalled();
  stop();
  // The next one is stopped while it tells its version.
  vendor.files[address] = '#!/bin/sh\nexec sleep 60\n';
  // The reply at the gate was looked up before this exchange and keeps its body. Only later
  // requests get the script that sleeps.
  let hasKilled = false;
  const third = grok.ensureInstalled(
    undefined,
    (child) => {
      // The order counts: the caller has stopped and the vendor has a working program again before
      // the child dies. Whoever goes on after the kill therefore finds both in place.
      if (hasKilled) return;
      hasKilled = true;
      vendor.files[address] = program('1.2.3');
      child.kill('SIGKILL');
    },
    () => hasKilled,
  );
  gate.end();
  expect([await first, await third]).toEqual([{ aborted: true }, { aborted: true }]);
  // The second caller never stopped, and gets its program although the callers on both sides of it
  // gave up.
  expect(await second).toMatchObject({ installed: true, after: '1.2.3' });
  expect(grok.files()).toEqual(['grok']);
});

test.each(['goes on', 'has fallen silent'])(
  'a download that nobody waits for ends when the vendor %s',
  async (vendor) => {
    const { gate, grok, first, stop } = await openHeldInstallation();
    stop();
    // An open gate lets the body arrive, and the stop is noticed then. Without any data, a second
    // on the clock has to pass first.
    if (vendor === 'goes on') gate.end();
    else await grok.clock.advance(1_000);
    expect([await first, grok.files()]).toEqual([{ aborted: true }, []]);
  },
);

test('whoever comes while a download is given up gets the next one', async () => {
  const { address, vendor, grok, first, stop } = await openHeldInstallation();
  // The first request stays at the gate with its old reply, while a new one is answered at once.
  vendor.files[address] = program('1.2.3');
  let second: ReturnType<typeof grok.ensureInstalled> | undefined;
  stop(() => {
    // Comes in while the first caller's stop is being asked about. That question can be put more
    // than once, and `??=` keeps it to one installation.
    second ??= grok.ensureInstalled();
    return true;
  });
  await grok.clock.advance(1_000);
  expect(await first).toEqual({ aborted: true });
  expect(await second).toMatchObject({ installed: true, after: '1.2.3' });
});

test('what a crash has left is taken back or cleared', async () => {
  const { vendor, grok } = await openInstalled();
  const { bin, binDir, tmpDir } = grok.home;
  // As after a crash in the middle of an update: the good program lies under its rollback name,
  // and another one has its place. The stamp still describes 1.2.3.
  nodeFs.renameSync(bin, join(binDir, '.grok-rollback-1'));
  put(binDir, { grok: program('2.0.0'), '.grok-1.download': 'half' });
  put(tmpDir, { 'launch-1/grok': program('1.0.0') });
  // Makes the wrong program executable, so that its mode alone does not rule it out.
  nodeFs.chmodSync(bin, 0o700);
  vendor.asked.length = 0;
  const next = openGrok(vendor, { world: grok.world });
  expect(await next.ensureInstalled()).toMatchObject({ version: expect.stringContaining('1.2.3') });
  // Version 1.2.3 is back without a request, so it came from the rollback file.
  expect(vendor.asked).toEqual([]);
  await expect.poll(() => grok.launches()).toEqual([]);
  expect(grok.files()).toEqual(['grok']);

  // This time the program in place is the right one, so the rollback file is mere litter. Both an
  // installation and an update have to clear it.
  const leave = () => put(binDir, { '.grok-rollback-2': program('1.0.0'), '.grok-2.download': 'half' });
  leave();
  await next.ensureInstalled();
  expect(grok.files()).toEqual(['grok']);
  leave();
  Object.assign(vendor.files, stable('2.0.0'));
  await next.update();
  expect(grok.files()).toEqual(['grok']);
});

describe('on macOS', () => {
  const LINES = [
    'Authority=Developer ID Application: X.AI Corporation (5Y6N3AJ54S)',
    'TeamIdentifier=5Y6N3AJ54S',
    'Identifier=xai-grok-pager',
  ];
  const SIGNED = '# signed by xAI\n';
  const codesign = `for file; do :; done; grep -q '^${SIGNED.trim()}' "$file" && echo '${LINES.join('\n')}' >&2`;
  const mac: Partial<Services> = {
    platform: 'darwin',
    spawn: ((command: string, args: string[], options: SpawnOptions) =>
      command === '/usr/bin/codesign' ? spawn('sh', ['-c', codesign, ...args], options) : undefined) as typeof spawn,
  };
  // The marker is a comment to the shell, so a signed program runs like any other. An empty ending
  // makes an unsigned one.
  const macStable = (version: string, ending = SIGNED) => ({
    [`${WEB}/stable`]: version,
    [`${WEB}/${nameOf(version, 'macos')}`]: program(version) + ending,
  });

  test('a program without the signature of xAI never runs', async () => {
    const grok = openGrok(await openVendor(macStable('1.2.3', '')), mac);
    await expect(grok.ensureInstalled()).rejects.toThrow('The downloaded Grok binary is not signed by X.AI');
    expect([grok.ran(), grok.files()]).toEqual([[], []]);
  });

  test('providers share one program, each with a stamp of its own', async () => {
    const vendor = await openVendor(macStable('1.2.3'));
    const own = openGrok(vendor, mac);
    await own.ensureInstalled();
    vendor.asked.length = 0;
    // Same world, other data folder: the program is already there, but this provider has no stamp
    // for it yet.
    const leased = openGrok(vendor, { ...mac, world: own.world, folder: 'turns/1/grok' });
    expect(await leased.ensureInstalled()).toMatchObject({ installed: true, adopted: true });
    expect(vendor.asked).toEqual([]);
    expect(leased.stamp()).toEqual({ ...own.stamp(), macSignature: '5Y6N3AJ54S' });

    Object.assign(vendor.files, macStable('2.0.0'));
    await own.update();
    // The stamp of this provider still describes 1.2.3 while the shared program is 2.0.0. Its own
    // update then has nothing to fetch and only brings the stamp in line.
    expect(await leased.installed()).toBe(false);
    expect(await leased.update()).toMatchObject({ message: 'Grok Build is up to date', after: '2.0.0' });
    expect(leased.stamp()).toEqual(own.stamp());
  });
});

test('where only the installer script serves, it runs when it was reviewed, and a failed update takes nothing', async () => {
  // The quotes around the first END keep the shell from filling in `$HOME` while it writes the
  // program, so the variable is read when the program runs.
  const script = (version: string) =>
    `cat > "$GROK_BIN_DIR/grok" <<'END'\n${program(version)}END\nchmod 700 "$GROK_BIN_DIR/grok"\n`;
  const vendor = await openVendor({ [`${WEB}/install.sh`]: script('1.2.3') });
  const grok = openGrok(vendor, { platform: 'freebsd' });
  const refusal = 'Telvano must review the new official installer';
  await expect(grok.ensureInstalled()).rejects.toThrow(refusal);
  expect(grok.files()).toEqual([]);

  // Holds the digest of this one script. The script for 2.0.0 differs in its text and so in its
  // digest, and is refused before it can touch the program in place.
  const reviewed = grok.withInstallers(new Set([sha256Hex(script('1.2.3'))]));
  expect(await reviewed.ensureInstalled()).toMatchObject({ version: 'grok 1.2.3 (0123456789ab) [stable]' });
  expect(await reviewed.update()).toMatchObject({ ok: true });
  vendor.files[`${WEB}/install.sh`] = script('2.0.0');
  await expect(reviewed.update()).rejects.toThrow(refusal);
  expect(grok.program()).toBe(program('1.2.3'));
  expect(await reviewed.installed()).toBe(true);
});
