/*
 * Runs the shipped shell updater for real against an installed bundle and a local web server, and
 * checks which version lies in the applications folder afterwards. A test publishes a signed
 * manifest with its archive, spoils one thing if it wants a refusal, and calls `run`, which
 * installs the updater first and then executes it. What was printed, what was requested and what
 * was found are the three results that the tests compare. Preparations must come before `run`,
 * because it copies the shipped script as it is at that moment.
 */
import { spawn } from 'node:child_process';
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { archiveOf, createPublisher, openInstalled, putBundle, sealBundle } from '../../../../test/bundle.ts';
import { put } from '../../../../test/files.ts';
import { createUpdaterAgent, updaterPaths } from './updater-agent.ts';

type Manifest = ReturnType<ReturnType<typeof createPublisher>['manifest']>;

/**
 * Port 0 lets the system choose a free one, so tests that run side by side do not collide.
 */
const listening = (server: Server) =>
  new Promise<number>((resolve) =>
    server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port)),
  );

/** An installed application of version 1.2.3 that does not run, its updater, and its publisher's server. */
async function openUpdater(name?: string) {
  const installed = openInstalled({ name });
  const { context, cur, world, publisher, base, tools } = installed;
  const files = new Map<string, { status?: number; body: string | Buffer }>();
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(request.url ?? '');
    const file = files.get(request.url ?? '');
    // A path that nobody has published gives 404, a published one 200 unless it names a status.
    // The location header goes out with every answer but matters only with a redirect.
    response.writeHead(file?.status ?? (file ? 200 : 404), { location: '/other' }).end(file?.body);
  });
  const port = await listening(server);
  onTestFinished(() => void server.close());
  const { script, folder } = updaterPaths(context.services, context.profile);
  const applications = dirname(cur);

  return {
    ...installed,
    asked,
    files,
    applications,
    /** Announces the bundle as `version`, and lets somebody change that on the way. */
    publish(bundle: string, change: (signed: Manifest) => object = (signed) => signed, version = '1.3.0') {
      const archive = archiveOf(bundle);
      // Signs first and lets `change` alter the result afterwards, so an altered field no longer
      // fits the signature unless `change` signs anew.
      const signed = publisher.manifest(version, `http://127.0.0.1:${port}/telvano.zip`, archive);
      files.set('/zuv-update-v2.json', { body: JSON.stringify(change(signed)) });
      files.set('/telvano.zip', { body: archive });
    },
    /** Has the Mac distrust the publisher's certificate, as each does that was not told of it. */
    distrust() {
      // The new tool fails when its first argument is --verify and otherwise goes on with the
      // earlier script, so the other questions to codesign are still answered.
      const trusting = readFileSync(tools.redirect('/usr/bin/codesign'), 'utf8');
      tools.replace(
        'codesign',
        `[ "$1" != --verify ] || { echo 'certificate is Not Trusted' >&2; exit 1; }\n${trusting}`,
      );
    },
    /** Changes the script that the application ships. */
    edit(from: string, to: string) {
      const shipped = join(world.folder, 'updater/zuv-updater.sh');
      // Replaces the first occurrence only, and silently does nothing if the shipped script no
      // longer contains `from`.
      writeFileSync(shipped, readFileSync(shipped, 'utf8').replace(from, to));
    },
    newBundle: (version = '1.3.0', parts = {}) => putBundle(join(world.folder, 'built/Telvano.app'), version, parts),
    /** What macOS does every four hours. */
    async run() {
      await createUpdaterAgent(base).ensureUpdaterAgent();
      // Points the installed copy at this test's server. The next run finds that copy different
      // from the shipped one, restores it and replaces the port again.
      writeFileSync(script, readFileSync(script, 'utf8').replaceAll('8080', String(port)));
      // An empty environment keeps variables of the test's own process from deciding what the
      // script does.
      const child = spawn('/bin/sh', [script], { env: {}, stdio: ['ignore', 'pipe', 'pipe'] });
      let printed = '';
      for (const stream of [child.stdout, child.stderr])
        stream.on('data', (text) => {
          printed += text;
        });
      // `close` comes after both streams have ended, so `printed` is complete by then; `exit`
      // could come earlier.
      await new Promise((resolve) => child.on('close', resolve));
      // Holds for every run, refused ones included: the work folder is gone and no application was
      // opened.
      expect(existsSync(join(folder, 'work'))).toBe(false);
      expect(tools.calls().filter((call) => call.startsWith('open '))).toEqual([]);
      return printed;
    },
    /** The versions in the folder of the application. */
    found: () =>
      readdirSync(applications).map((name) => {
        // Hidden names are listed too, so a bundle left behind by a swap would show up, and a
        // leftover plain file would make this read fail.
        const plist = readFileSync(join(applications, name, 'Contents/Info.plist'), 'utf8');
        return `${name} ${/VersionString<\/key><string>([^<]*)/.exec(plist)?.[1]}`;
      }),
  };
}

it('fetches what the publisher has signed and installs it', async () => {
  const { newBundle, publish, run, found, asked } = await openUpdater();
  publish(newBundle());
  expect(await run()).toContain('installed 1.3.0 in the place of 1.2.3');
  expect(found()).toEqual(['Telvano.app 1.3.0']);
  // The installed version is now the published one, so the second run stays silent and asks for
  // the manifest but not for the archive.
  expect(await run()).toBe('');
  expect(asked).toEqual(['/zuv-update-v2.json', '/telvano.zip', '/zuv-update-v2.json']);
});

/**
 * Changes the first character and keeps the length, so that 'Abc' becomes 'Bbc': the digest stays
 * well formed and is merely wrong.
 */
const oneOff = (text: string) => (text.startsWith('A') ? 'B' : 'A') + text.slice(1);

type Opened = Awaited<ReturnType<typeof openUpdater>>;

// Each row gives its name, a part of the expected message and the preparation. An empty message
// means that the run must print nothing at all.
it.each<[string, string, (opened: Opened) => void]>([
  [
    'another version',
    'not from the publisher',
    ({ publish, newBundle }) => publish(newBundle('1.4.0'), (signed) => ({ ...signed, version: '1.4.0' })),
  ],
  [
    'another address',
    'not from the publisher',
    ({ publish, newBundle }) =>
      publish(newBundle(), (signed) => ({ ...signed, url: signed.url.replace('telvano', 'Telvano') })),
  ],
  [
    'another digest',
    'not from the publisher',
    ({ publish, newBundle }) => publish(newBundle(), (signed) => ({ ...signed, sha512: oneOff(signed.sha512) })),
  ],
  [
    'the signature of somebody else',
    'not from the publisher',
    ({ publish, newBundle }) => {
      // The same version, address and archive, signed with the key of a newly made publisher.
      const bundle = newBundle();
      publish(bundle, ({ version, url }) => createPublisher().manifest(version, url, archiveOf(bundle)));
    },
  ],
  [
    'another host',
    'not from the publisher',
    ({ publish, newBundle, publisher }) => {
      // The signature is genuine and localhost means the same machine. Only the host's name
      // differs from the expected one, and that alone must be refused.
      const bundle = newBundle();
      publish(bundle, ({ version, url }) =>
        publisher.manifest(version, url.replace('127.0.0.1', 'localhost'), archiveOf(bundle)),
      );
    },
  ],
  [
    'a redirect',
    'could not be fetched',
    ({ publish, newBundle, files }) => {
      publish(newBundle());
      // The complete archive waits at the target of the redirect, so an updater that followed it
      // would succeed and the test would notice.
      files.set('/other', files.get('/telvano.zip') ?? { body: '' });
      files.set('/telvano.zip', { status: 302, body: '' });
    },
  ],
  [
    'half an archive',
    'is damaged',
    ({ publish, newBundle, files }) => {
      const bundle = newBundle();
      publish(bundle);
      // The manifest still describes the whole archive, while the server delivers its first 5,000
      // bytes.
      files.set('/telvano.zip', { body: archiveOf(bundle).subarray(0, 5_000) });
    },
  ],
  [
    'an archive that is too large',
    'could not be fetched',
    ({ publish, newBundle, edit }) => {
      publish(newBundle());
      // Lowers the limit to 1 KiB instead of building an archive of 600 MiB, which is what 614,400
      // KiB come to.
      edit('_KIB=614400', '_KIB=1');
    },
  ],
  [
    'a server when the disk is full',
    'no room for 1.3.0',
    ({ publish, newBundle, edit }) => {
      publish(newBundle());
      // The fourth column of df -Pk is the available space, here 0.
      edit('/bin/df -Pk "$WORK"', 'echo disk 1024 1024 0');
    },
  ],
  ['a version that is not newer', '', ({ publish, newBundle }) => publish(newBundle('1.2.3'), undefined, '1.2.3')],
  ['a bundle of another version', 'holds something else', ({ publish, newBundle }) => publish(newBundle('1.2.9'))],
  [
    'another application',
    'holds something else',
    ({ publish, newBundle }) => publish(newBundle('1.3.0', { id: 'example.telvano2' })),
  ],
  [
    'another certificate',
    'holds something else',
    ({ publish, newBundle, distrust }) => {
      // With the Mac's trust gone, the certificate itself has to be compared, and this bundle
      // carries another leaf.
      distrust();
      publish(newBundle('1.3.0', { leaf: 'another' }));
    },
  ],
  [
    'a link in the place of its program',
    'holds something else',
    ({ publish, newBundle }) => {
      const bundle = newBundle();
      const program = join(bundle, 'Contents/MacOS/Telvano');
      renameSync(program, join(bundle, 'Contents/other'));
      put(bundle, { 'Contents/MacOS/Telvano': '-> ../other' });
      // Sealed again after the change, so the signature covers the link and only the link itself
      // is left to object to.
      sealBundle(bundle);
      publish(bundle);
    },
  ],
  [
    'a file that was changed after the signing',
    'holds something else',
    ({ publish, newBundle }) => {
      const bundle = newBundle();
      // Not sealed again, unlike the row above: the archive is signed as it is, and only the
      // bundle's own seal can show the change.
      put(bundle, { 'Contents/Resources/app/main.cjs': 'steal()' });
      publish(bundle);
    },
  ],
])('installs nothing from %s', async (_, reason, prepare) => {
  const opened = await openUpdater();
  prepare(opened);
  const printed = await opened.run();
  if (reason) expect(printed).toContain(reason);
  else expect(printed).toBe('');
  expect(opened.found()).toEqual(['Telvano.app 1.2.3']);
});

it('accepts the publisher’s own certificate, which no Mac knows', async () => {
  const { newBundle, publish, run, found, distrust } = await openUpdater();
  distrust();
  publish(newBundle());
  await run();
  expect(found()).toEqual(['Telvano.app 1.3.0']);
});

it('installs what the application had staged, without asking anybody', async () => {
  const { newBundle, context, run, found, asked } = await openUpdater();
  // The staged bundle lies where the application puts its downloads. Nothing is published, so an
  // installation can only come from here.
  cpSync(newBundle(), join(context.profile, 'update-stage/Telvano.app'), { recursive: true });
  await run();
  expect(found()).toEqual(['Telvano.app 1.3.0']);
  expect(asked).toEqual([]);
});

it('brings back an application that an interrupted swap has hidden, but none that was thrown away', async () => {
  const { applications, cur, run, found, publish, newBundle } = await openUpdater();
  // A first run while the application is in its place, so that the updater has been installed and
  // told where it belongs.
  await run();
  // The state after a swap that stopped halfway: the old bundle under its hidden name, a journal,
  // and nothing under the real name.
  renameSync(cur, join(applications, '.ZUV.self-update-old'));
  writeFileSync(join(applications, '.ZUV.self-update-journal'), 'prepared\n');
  await run();
  expect(found()).toEqual(['Telvano.app 1.2.3']);
  // Now no hidden copy is left, which counts as deleted by the user. A newer version is on offer
  // and must still not be installed.
  rmSync(cur, { recursive: true });
  publish(newBundle());
  await run();
  expect(found()).toEqual([]);
});

it('finds an earlier installation that has been given the name of today', async () => {
  const { newBundle, applications, cur, publish, run, found } = await openUpdater('ZUV.app');
  // The bundle no longer lies at `cur`, the place it was opened with, so the updater has to look
  // under today's name as well.
  renameSync(cur, join(applications, 'Telvano.app'));
  publish(newBundle());
  await run();
  expect(found()).toEqual(['Telvano.app 1.3.0']);
});

it('fetches no archive for a place that is taken', async () => {
  const { newBundle, applications, publish, run, found, asked } = await openUpdater('ZUV.app');
  // The update of ZUV.app would have to land on this name. The refusal comes after the manifest
  // and before the archive, as the single request shows.
  putBundle(join(applications, 'Telvano.app'), '1.0.0');
  publish(newBundle());
  expect(await run()).toContain('is there already');
  expect([...found(), ...asked]).toEqual(['Telvano.app 1.0.0', 'ZUV.app 1.2.3', '/zuv-update-v2.json']);
});

it('leaves an application alone that runs', async () => {
  const { cur, run, found, publish, newBundle, asked } = await openUpdater();
  publish(newBundle());
  // The program waits for input on a pipe that stays open, so it keeps running from inside the
  // bundle until the test kills it.
  put(cur, { 'Contents/MacOS/Telvano': 'read -r _\n' });
  const application = spawn('/bin/sh', [join(cur, 'Contents/MacOS/Telvano')]);
  onTestFinished(() => void application.kill());
  await run();
  // No request either: the updater gives up before it asks for the manifest.
  expect([...found(), ...asked]).toEqual(['Telvano.app 1.2.3']);
});
