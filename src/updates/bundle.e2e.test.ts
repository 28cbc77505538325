// A bundle as the README of this folder describes it, whole: only the system's name and its tools are not real.
import { cpSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { launchApp } from '../../test/app.ts';
import { archiveOf, BUNDLE_ID, createPublisher, installMacTools, LEAF_SHA1, putBundle } from '../../test/bundle.ts';
import { chatFile } from '../../test/conversations.ts';
import { startDisplay } from '../../test/display.ts';
import { applicationOf, currentKit } from '../../test/kit.ts';
import { installLocalServer } from '../../test/local-server.ts';
import { errorLog, pointAtRoot } from '../../test/profile.ts';
import { createWorld } from '../../test/world.ts';
import { attempt } from '../base/answer.ts';

/**
 * Each manifest names this address, while the server listens on a port the system picks and hands
 * that port to the bundles through the settings. The path must not end in `.json`, because the
 * server answers that ending with the manifest.
 */
const ARCHIVE = 'http://127.0.0.1:8080/telvano.zip';

/** A Mac with its applications folder, and the publisher whose releases it fetches. */
async function openMac() {
  // The profile is moved to the place a Mac uses, because the application is made to believe it
  // runs on darwin. The copy is what the helpers and the test get, so they look for chats and
  // staged updates in that same folder.
  const created = createWorld();
  const world = { ...created, profile: join(created.home, 'Library/Application Support/Telvano 2') };
  pointAtRoot(world);
  // This must be the folder that as-mac.cjs searches for programs, or the application would start
  // the system's own tools instead of these.
  const tools = installMacTools(join(world.folder, 'mac'));
  const publisher = createPublisher();
  // Manifest and archive sit in one variable, so a release replaces both at once and a new
  // manifest is not served beside an old archive. Until the first release the server answers 404.
  let offered: { manifest: object; archive: Buffer } | undefined;
  const server = createServer(({ url }, response) => {
    if (!offered) response.writeHead(404).end();
    else response.end(url?.endsWith('.json') ? JSON.stringify(offered.manifest) : offered.archive);
  });
  // Port 0 lets the system choose a free port. The wait is needed because address() gives the port
  // for the settings only once the server is listening.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // close() alone would wait for connections kept alive by a client, so these are dropped as well.
  onTestFinished(() => server.close().closeAllConnections());
  const display = await startDisplay();
  onTestFinished(display.stop);

  // Written into the start script of each bundle rather than passed at launch, so a version that
  // the update itself starts gets the same values. The key comes from the same publisher that
  // makes the manifests.
  const settings = {
    ZUV_UPDATE_HOST: '127.0.0.1',
    ZUV_UPDATE_KEY: publisher.key,
    ZUV_BUNDLE_ID: BUNDLE_ID,
    ZUV_SIGNING_LEAF: LEAF_SHA1,
    ZUV_UPDATER_LABEL: 'example.telvano.updater',
    UPDATES_STANDIN: String((server.address() as AddressInfo).port),
  };

  // Builds a complete, runnable bundle for one version and gives back its path. The installed
  // application and the published ones both come from here, so they differ in their version and
  // folder but share settings, tools and updater script.
  function build(bundle: string, version: string): string {
    const contents = join(bundle, 'Contents');
    const application = join(contents, 'Resources/app');
    mkdirSync(join(contents, 'MacOS'), { recursive: true });
    cpSync(applicationOf(currentKit()), application, { recursive: true });
    installLocalServer(application, { isPackaged: true });
    // The bundle runs the Node that runs this test. Node resolves the link when it fills in
    // process.execPath, so as-mac.cjs sets that back to the path inside the bundle.
    symlinkSync(process.execPath, join(contents, 'MacOS/node'));
    const variables = Object.entries({ ...settings, VERSION_STANDIN: version });
    // The script finds its bundle from its own location, so it still works after the bundle has
    // been moved. `exec` keeps one process, so the exit code and signals are those of the
    // application. `--require` loads as-mac.cjs before the driver, which matters because a module
    // that has already taken `spawn` out of child_process would keep the real one.
    const start = `#!/bin/sh
${variables.map(([name, value]) => `export ${name}='${value}'\n`).join('')}
here=$(cd "$(dirname "$0")" && pwd -P)
exec "$here/node" --require "$here/../as-mac.cjs" "$here/../Resources/app/driver.cjs"
`;
    // The replaced spawn goes by the last part of the path: a call for `/usr/bin/open` runs `open`
    // from the tools folder if there is one, and otherwise the program asked for. The updater is
    // the project's own script with its tools redirected, read relative to the working directory,
    // so the test has to run from the project's root.
    return putBundle(bundle, version, {
      files: {
        'Contents/MacOS/Telvano': start,
        'Contents/as-mac.cjs': `
const { existsSync } = require('node:fs');
const { basename, join } = require('node:path');
const processes = require('node:child_process');
const { spawn } = processes;
const standIn = (program) => join(${JSON.stringify(join(world.folder, 'mac'))}, basename(program));
processes.spawn = (program, ...rest) => spawn(existsSync(standIn(program)) ? standIn(program) : program, ...rest);
Object.defineProperty(process, 'platform', { value: 'darwin' });
process.execPath = join(__dirname, 'MacOS/node');
`,
        'Contents/Resources/updater/zuv-updater.sh': tools.redirect(readFileSync('updater/zuv-updater.sh', 'utf8')),
      },
    });
  }

  return {
    world,
    tools,
    env: { DISPLAY: display.name },
    applications: join(world.folder, 'Applications'),
    build,
    // Builds the release in a folder of its own, away from the installed application. The manifest
    // is made from the very bytes that will be served, and the offer changes only when both are
    // ready.
    publish(version: string) {
      const archive = archiveOf(build(join(world.folder, version, 'Telvano.app'), version));
      offered = { archive, manifest: publisher.manifest(version, ARCHIVE, archive) };
    },
  };
}

// Takes one installation through two updates. The first, from 1.9.0 to 1.10.0, must happen with no
// action from the user and keep a chat that arrives at the last moment. The second, to 1.11.0, is
// held back until the application is told to quit. As plain text 1.10.0 sorts before 1.9.0, so the
// first step also needs versions compared by number.
test('an application on a Mac becomes the next version by itself, and with a quit', async () => {
  const { world, tools, env, applications, build, publish } = await openMac();
  // The new version must outlive the process that calls `open`, so it gets its own session, runs
  // in the background and holds none of the caller's streams. `$1` is the path of the bundle to
  // start.
  tools.replace('open', 'setsid "$1/Contents/MacOS/Telvano" </dev/null >/dev/null 2>&1 &');
  const installed = build(join(applications, 'Telvano.app'), '1.9.0');
  // Published before the launch, so that the first check already finds a release.
  publish('1.10.0');
  const first = await launchApp({
    world,
    env,
    program: join(installed, 'Contents/MacOS/Telvano'),
    // Changes the application from inside its own process: short waits let the update finish
    // within the time limit of the test, and the wrapped flush adds a chat just before the chats
    // are written.
    before: ({ context, waits }) => {
      Object.assign(waits.updates, { firstCheck: 500, checks: 500, soon: 100, busy: 200, handshake: 200 });
      const { chats } = context.stores;
      // Taken out before the field is replaced. The wrapper ends by calling this original, and
      // reading the field at that point would make it call itself without end.
      const { convFlushedRef } = chats;
      // A chat is saved at the last moment: it is answered before it is written.
      chats.convFlushedRef = async () => {
        // The chat is sent as a message from the page in the main window. With no window there is
        // no sender, so the chat is left out and the flush runs as usual.
        const window = context.mainWin();
        const chat = { id: 'a', title: 'La última', messages: [{ role: 'user', content: 'Hola' }] };
        const sender = window && { window, mainFrame: true, url: window.url };
        // Awaited, so the save has been answered before the original flush starts. That is the
        // moment at which a chat could be lost if the update did not wait for the flush.
        if (sender) await context.registry.receiver.invoke({ channel: 'conv:upsert', args: [chat], sender });
        return convFlushedRef();
      };
    },
  });
  // Nothing in the test asks the first application to quit, so a clean exit here means that the
  // update ended it.
  expect(await first.exitCode).toBe(0);

  // Read after the process has gone, so the chat can only come from the file and not from memory.
  expect(chatFile(world).chats()).toMatchObject([{ id: 'a', title: 'La última' }]);

  // Picks up the instance started by the replaced `open`, which the test did not launch itself.
  const second = await first.relaunched();
  expect(await second.main(({ context: { services } }) => services.version)).toBe('1.10.0');
  // Lists what an update leaves in the profile. `.update-staged` counts, while names that begin
  // with `.update-autoapply` are passed over.
  const left = () => readdirSync(world.profile).filter((name) => /^update-stage|^.update-(?!autoapply)/.test(name));
  // The leftovers must be gone before the next release is published. Otherwise the later wait for
  // `.update-staged` could be met by the first update's files.
  await expect.poll(left).toEqual([]);

  // Only the quit installs this one.
  await second.main(({ waits }) => void Object.assign(waits.updates, { soon: 600_000 }));
  // Comes after the long wait has been set, so the application cannot apply this release by itself
  // before the quit.
  publish('1.11.0');
  // Quitting earlier would leave nothing ready to install, so the test waits until the release has
  // been staged.
  await expect.poll(left, { timeout: 30_000 }).toContain('.update-staged');
  await second.main(({ context }) => context.shell.lifecycle.quit());
  // The process ends before the installation is complete, which is why the result below is polled
  // and not read once.
  await second.gone;
  // Read afresh at each poll, because the bundle under this path is being exchanged and its plist
  // can be absent for a moment. The pattern needs three parts, so a two-part number such as 1.0
  // elsewhere in the plist does not match.
  const version = () => readFileSync(join(installed, 'Contents/Info.plist'), 'utf8').match(/1\.\d+\.0/)?.[0];
  // The folder listing is part of the expected value, so an old or half-copied bundle left beside
  // the new one fails the test too.
  await expect
    .poll(() => [attempt(version), ...readdirSync(applications)], { timeout: 30_000 })
    .toEqual(['1.11.0', 'Telvano.app']);
  // One `open` belongs to the first update, which restarts the application. The update on quit
  // must not add a second, since the user has just closed it. The error log has to stay empty
  // through both.
  expect([tools.calls().filter((call) => call.startsWith('open ')).length, errorLog(world)]).toEqual([1, []]);
}, 120_000);
