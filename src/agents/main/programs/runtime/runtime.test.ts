/*
 * Drives the installation of the private runtime, Claude and Codex from end to end, against a
 * local HTTP server that offers a tiny Node release whose npm is a shell script. `computer` builds
 * that world; a test then spoils one part of it, calls the programs' methods, and judges by the
 * requests the server got, the npm runs in the log and the files left in the runtime folder. Two
 * module-wide objects are shared between tests: `nodeRelease`, whose Linux digest is replaced and
 * restored afterwards, and `cliPaths`, which `computer` loads again. The last test needs no server
 * and calls `prepareClaude` directly.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import * as fs from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../../test/faults.ts';
import { cliPaths, loadCliPaths } from '../../../../accounts/main/cli-paths.ts';
import { NOT_PREPARED } from '../../../../accounts/missing-programs.ts';
import { MINUTE } from '../../../../base/durations.ts';
import { httpsClient, openHttps } from '../../../../base/main/https.ts';
import { createProcesses } from '../../processes/index.ts';
import { createPrograms } from '../index.ts';
import { prepareClaude } from './claude-package.ts';
import { architecture, archiveName, nodeRelease } from './node-release.ts';
import { trustedRuntimeNode } from './trusted-node.ts';

const NATIVE = `@anthropic-ai/claude-code-linux-${architecture()}`;
const NATIVE_CODEX = `@openai/codex-linux-${architecture()}`;
const sha256 = (file: string) => createHash('sha256').update(fs.readFileSync(file)).digest('hex');

/**
 * Writes a file with its folders. The mode counts only when the file is created, so writing over
 * the npm script later keeps its right to run.
 */
function put(file: string, text: string): string {
  fs.mkdirSync(dirname(file), { recursive: true });
  fs.writeFileSync(file, text, { mode: 0o755 });
  return file;
}

/** Claude's package as npm leaves it without its install script. */
function installClaude(runtime: string, { native = '2.0.0', nested = true } = {}): void {
  const version = '2.0.0';
  const modules = join(runtime, 'lib/node_modules');
  const main = join(modules, '@anthropic-ai/claude-code');
  // npm may put the platform's package inside the main one or beside it; `nested` chooses between
  // the two layouts.
  const platform = join(nested ? join(main, 'node_modules') : modules, NATIVE);
  const manifest = { version, bin: { claude: 'bin/claude.exe' }, optionalDependencies: { [NATIVE]: version } };
  put(join(main, 'package.json'), JSON.stringify(manifest));
  put(join(platform, 'package.json'), JSON.stringify({ version: native }));
  // Any real program that tells a version of three numbers.
  fs.copyFileSync('/bin/bash', join(platform, 'claude'));
  // The launcher starts out as a script that fails. Running `claude --version` therefore succeeds
  // only once the real program has taken its place, which is how the tests tell a prepared Claude
  // from a merely copied one.
  put(join(main, 'bin/claude.exe'), 'echo the program is missing >&2; exit 1');
  fs.mkdirSync(join(runtime, 'bin'), { recursive: true });
  // The link is relative so that it still resolves after the npm script has copied the tree from
  // `packages` to the runtime.
  fs.symlinkSync('../lib/node_modules/@anthropic-ai/claude-code/bin/claude.exe', join(runtime, 'bin/claude'));
}

/**
 * Must run after `installClaude`, which makes the `bin` folder that the link goes into.
 */
function installCodex(runtime: string): void {
  const folder = join(runtime, 'lib/node_modules/@openai/codex');
  const optionalDependencies = { [NATIVE_CODEX]: 'npm:@openai/codex@1.0.0-linux' };
  put(join(folder, 'package.json'), JSON.stringify({ optionalDependencies }));
  put(join(folder, 'node_modules', NATIVE_CODEX, 'package.json'), '{}');
  put(join(folder, 'bin/codex.js'), '');
  fs.symlinkSync('../lib/node_modules/@openai/codex/bin/codex.js', join(runtime, 'bin/codex'));
}

/** A computer without programs, and a site with a tiny release whose npm installs what the folder `packages` holds. */
async function computer() {
  const context = testContext();
  const { world, profile } = context;
  const name = archiveName(context.services);
  const site = join(world.folder, 'site');
  const packages = join(world.folder, 'packages');
  const log = join(world.folder, 'log');
  const node = put(join(world.folder, name, 'bin/node'), 'the program of this release');
  // This npm appends its arguments to the log, notes the fetch timeout it was given (300000 if
  // none), and copies `packages` over the runtime. `--remove-destination` replaces existing files
  // instead of writing into them, which matters for a program that is running or a link. If the
  // copy fails, as when `packages` is gone, it says so on stderr and exits with 1.
  put(
    join(world.folder, name, 'bin/npm'),
    `#!/bin/sh\necho "$*" >> '${log}'\necho "\${npm_config_fetch_timeout:-300000}" > '${log}.silence'\ncp -a --remove-destination '${packages}/.' '${profile}/runtime/' && exit 0\necho no packages >&2; exit 1`,
  );
  installClaude(packages);
  installCodex(packages);
  fs.mkdirSync(site);
  const archive = join(site, `${name}.tar.gz`);
  // The list begins with the digest of another archive, so the right line has to be found by its
  // file name and not by its place.
  const list = (digest: string, file = `${name}.tar.gz`) =>
    put(join(site, 'SHASUMS256.txt'), `${'0'.repeat(64)}  other.tar.gz\n${digest}  ${file}\n`);
  // Packs the release folder as it is now and lists the new digest. A test that changes a file of
  // the release must call this again, or the server goes on offering the earlier archive.
  const publish = () => {
    execFileSync('tar', ['-czf', archive, '-C', world.folder, name]);
    list(sha256(archive));
  };
  publish();

  const asked: string[] = [];
  let isStalled = false;
  // Once stalled, an archive request gets a few bytes and then nothing: the response is never
  // ended, so only a timeout on the other side can finish it.
  const server = createServer(({ url = '' }, response) => {
    asked.push(url);
    const file = join(site, url.replace('/dist/v22.14.0/', ''));
    if (isStalled && url.endsWith('.gz')) response.write('the first bytes');
    else if (fs.existsSync(file)) fs.createReadStream(file).pipe(response);
    else response.writeHead(404).end();
  });
  // Port 0 lets the system choose a free port, which is known only after listening has begun; the
  // address below depends on this wait.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { NODE_BOOT_LINUX_SHA256 } = nodeRelease;
  // The pin is computed once, from the `node` written above. A test that later changes that file
  // and publishes again gets an archive that matches its list but not this pin.
  nodeRelease.NODE_BOOT_LINUX_SHA256 = { [architecture()]: sha256(node) };
  onTestFinished(() => {
    server.close();
    // A stalled response keeps its connection open, and `close` alone would wait for it.
    server.closeAllConnections();
    nodeRelease.NODE_BOOT_LINUX_SHA256 = NODE_BOOT_LINUX_SHA256;
  });
  const tools = join(world.folder, 'tools');
  fs.mkdirSync(tools);
  for (const tool of ['cp', 'gzip']) fs.symlinkSync(`/bin/${tool}`, join(tools, tool));
  // The services' PATH leads to these two tools and to no node, claude or codex, whatever the real
  // machine has installed. It has to be set before `loadCliPaths` looks for programs.
  context.services.env.PATH = tools;
  context.services.endpoints.nodeReleases = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  Object.assign(context.services, { https: httpsClient, openHttps });
  await loadCliPaths(context);
  const processes = createProcesses(context, { entornoFinalCompat: (env) => env });
  const programs = createPrograms(context, {
    processes,
    choice: () => ({ eligeClaudeMasNuevo: async () => {}, esperaEleccionClaude: async () => {} }),
    updateGrok: async () => ({ ok: true, message: '' }),
  });
  const runtime = join(profile, 'runtime');
  const stall = () => {
    isStalled = true;
  };
  // One entry for each run of npm, holding its arguments; an empty list as long as npm has not
  // run.
  const npmRuns = () => (fs.existsSync(log) ? fs.readFileSync(log, 'utf8').trim().split('\n') : []);
  return { ...context, ...programs, name, node, archive, asked, stall, list, publish, packages, runtime, npmRuns };
}

test('a computer without any program gets its own, once, whatever its umask', async () => {
  const own = await computer();
  fs.mkdirSync(join(own.runtime, 'bin'), { recursive: true });
  // Set by chmod because the mode given to mkdir is cut by the umask. 0o775 & 0o022 is 0o020, so
  // these folders are not trusted until the group's bit is cleared, which gives 0o755.
  for (const folder of [own.profile, own.runtime, join(own.runtime, 'bin')]) fs.chmodSync(folder, 0o775);
  const [heard, unheard]: [string[], string[]] = [[], []];
  const ensured = [own.ensureRuntime((text) => heard.push(text)), own.ensureCodex((text) => unheard.push(text))];
  // A turn that begins meanwhile.
  await own.esperaActualizacion('claude');
  expect(fs.existsSync(cliPaths.CLAUDE_BIN)).toBe(true);
  await Promise.all(ensured);
  // The first caller hears three texts and then '', which clears the line; the caller that came
  // second without being told anything stays at an empty list.
  expect([heard.length, heard[3], unheard]).toEqual([4, '', []]);
  expect(own.npmRuns()).toEqual([
    `install -g --prefix ${own.runtime} --ignore-scripts @anthropic-ai/claude-code @openai/codex`,
  ]);
  // Without a timeout of its own npm would have logged 300000 milliseconds, five minutes, and
  // failed here.
  expect(Number(fs.readFileSync(join(own.world.folder, 'log.silence'), 'utf8'))).toBeLessThanOrEqual(MINUTE);
  const program = join(own.runtime, own.name, 'bin/node');
  expect([await trustedRuntimeNode(own), fs.readlinkSync(join(own.runtime, 'bin/node'))]).toEqual([program, program]);
  // The exact listing also shows that neither the archive nor a half-unpacked folder is left
  // behind.
  expect(fs.readdirSync(own.runtime).sort()).toEqual(['bin', 'claude-elegido', 'lib', own.name]);
  expect(cliPaths.CLAUDE_BIN).toBe(join(own.runtime, 'bin/claude'));
  execFileSync(cliPaths.CLAUDE_BIN, ['--version']);

  // When all is in place a second call says nothing, requests nothing beyond the first two files
  // (the list and the archive) and does not run npm again.
  await own.ensureRuntime((text) => heard.push(text));
  expect([heard.length, own.asked.length, own.npmRuns().length]).toEqual([4, 2, 1]);
});

test.each(['claude', 'codex'] as const)(
  'a %s that the start could not install is there for the next turn',
  async (house) => {
    const own = await computer();
    // A digest that no archive can have makes the preparation at the start fail. `warmRuntime`
    // still resolves, and the last thing it tells is the empty text.
    own.list('0');
    const line = vi.fn();
    await own.upkeep.warmRuntime(line);
    await own.esperaActualizacion(house);
    expect([fs.existsSync(join(own.runtime, 'bin/claude')), line.mock.lastCall]).toEqual([false, ['']]);

    own.publish();
    const turn = own.esperaActualizacion(house);
    await expect.poll(() => own.npmRuns().length).toBe(1);
    await turn;
    expect(fs.existsSync(cliPaths[house === 'claude' ? 'CLAUDE_BIN' : 'CODEX_BIN'])).toBe(true);
  },
);

test('a turn that begins in the last moments of an installation gets a Claude that works', async () => {
  const own = await computer();
  const busy = put(join(own.world.folder, 'busy'), '');
  const npm = join(own.world.folder, own.name, 'bin/npm');
  // Holds npm after the copy and before its end: the launcher is already there but is still the
  // script that fails. A turn let through at this moment would run that script.
  put(
    npm,
    fs.readFileSync(npm, 'utf8').replace('&& exit 0', `&& while [ -e '${busy}' ]; do /bin/sleep 0.02; done && exit 0`),
  );
  own.publish();
  const installed = own.ensureRuntime();
  await expect.poll(() => fs.existsSync(join(own.runtime, 'bin/codex'))).toBe(true);
  const turn = own.esperaActualizacion('claude').then(() => execFileSync(cliPaths.CLAUDE_BIN, ['--version']));
  // Gives the turn 100 ms to come back too early. The file is removed in either case, since npm
  // would otherwise wait forever.
  await Promise.race([turn, new Promise((later) => setTimeout(later, 100))]).finally(() => fs.rmSync(busy));
  await Promise.all([turn, installed]);
});

test('the preparation that a turn began leaves no line behind', async () => {
  const own = await computer();
  const { https } = own.services;
  const line = vi.fn();
  const asked = vi.fn();
  // Holds the first request until the line has been written to once, so `warmRuntime` surely joins
  // while the turn's preparation is still going on.
  own.services.https = async (request) => {
    asked();
    await expect.poll(() => line.mock.calls.length).toBe(1);
    return https(request);
  };
  const turn = own.esperaActualizacion('claude');
  await expect.poll(() => asked.mock.calls.length).toBe(1);
  await Promise.all([turn, own.upkeep.warmRuntime(line)]);
  expect(line.mock.calls).toEqual([[expect.stringContaining('descargando')], ['']]);
});

test('an update by an npm that runs no install scripts leaves a Claude that works', async () => {
  const own = await computer();
  await own.ensureRuntime();
  // The update copies the failing launcher over the prepared one. It can only report success if
  // the program is put in place again afterwards.
  expect(await own.actualizaCli('claude')).toMatchObject({ ok: true, changed: false });
  expect(own.npmRuns().at(-1)).toBe(
    `install -g --prefix ${own.runtime} --prefer-offline @anthropic-ai/claude-code@latest`,
  );
});

test('who waits for another npm before an installation is told of it, and so is who joins', async () => {
  const own = await computer();
  await own.ensureRuntime();
  const busy = put(join(own.world.folder, 'busy'), '');
  const npm = join(own.runtime, own.name, 'bin/npm');
  const text = fs.readFileSync(npm, 'utf8');
  // Only an installation holds up another one, not what asks for a version or downloads it before.
  const wait = `case "$*" in install*) while [ -e '${busy}' ]; do /bin/sleep 0.02; done;; esac`;
  put(npm, text.replace('cp -a', `${wait}\ncp -a`));
  const update = own.actualizaCli('claude');
  await expect.poll(() => own.npmRuns().at(-1)).toMatch(/^install .*@latest$/);
  const runs = own.npmRuns();
  // Without its launcher Codex counts as missing, so `ensureCodex` has to install while the update
  // still holds npm.
  fs.rmSync(join(own.runtime, 'bin/codex'));
  const heard = vi.fn();
  const installed = own.ensureCodex(heard);
  await expect.poll(() => heard.mock.calls.length).toBe(1);
  // The text arrives although no further npm has started: the waiting itself is announced.
  expect([heard.mock.lastCall?.[0], own.npmRuns()]).toEqual([expect.stringContaining('instalando'), runs]);
  const joining = vi.fn();
  const joined = own.ensureRuntime(joining);
  // Checked without waiting first: who joins is told the current text within the call itself.
  expect(joining.mock.calls).toEqual(heard.mock.calls);
  fs.rmSync(busy);
  await Promise.all([update, installed, joined]);
  expect(heard.mock.lastCall).toEqual(['']);
});

const UNVERIFIED = 'Runtime download failed verification — check your connection and try again.';

test.each<[string, string, (own: Awaited<ReturnType<typeof computer>>) => void]>([
  ['another digest', UNVERIFIED, ({ list }) => list('1'.repeat(64))],
  ['no digest of its own', UNVERIFIED, ({ list, archive }) => list(sha256(archive), 'another.tar.gz')],
  ['a cut archive', UNVERIFIED, ({ archive }) => fs.truncateSync(archive, 100)],
  [
    'a cut archive in the list too',
    'unpack failed',
    ({ archive, list }) => {
      // Cut to 100 bytes and then listed with the digest of what remains, so the check of the
      // digest passes and the failure comes from unpacking.
      fs.truncateSync(archive, 100);
      list(sha256(archive));
    },
  ],
  [
    'another program',
    'Downloaded Node runtime failed pinned verification',
    ({ node, publish }) => {
      // Published again, the archive agrees with the list. Only the pinned digest of the unpacked
      // `node` can still refuse it.
      fs.writeFileSync(node, 'a program of somebody else');
      publish();
    },
  ],
  ['no archive', 'HTTP 404 for ', ({ archive }) => fs.rmSync(archive)],
])('of a site with %s nothing is ever run', async (_, message, spoil) => {
  const own = await computer();
  spoil(own);
  await expect(own.ensureRuntime()).rejects.toThrow(message);
  // The `bin` folder exists but is empty: no link to a refused program was made and npm never ran.
  expect([fs.readdirSync(join(own.runtime, 'bin')), own.npmRuns()]).toEqual([[], []]);
  expect(fs.readdirSync(own.runtime).filter((entry) => entry.startsWith(own.name))).toEqual([]);
});

test.each<[string, (own: Awaited<ReturnType<typeof computer>>) => void]>([
  [
    'for a processor without a digest',
    () => {
      // `computer` puts the real digests back when the test ends.
      nodeRelease.NODE_BOOT_LINUX_SHA256 = {};
    },
  ],
  ['into a folder that is a link', ({ runtime, world }) => fs.symlinkSync(world.folder, runtime)],
])('%s, where no program is ever trusted, nothing is downloaded', async (_, spoil) => {
  const own = await computer();
  spoil(own);
  await expect(own.ensureRuntime()).rejects.toThrow('Downloaded Node runtime failed pinned verification');
  expect(own.asked).toEqual([]);
});

test('a preparation that was told of also tells that it failed, and one that never began says nothing', async () => {
  const own = await computer();
  fs.rmSync(own.archive);
  const heard = vi.fn();
  await own.upkeep.warmRuntime(heard);
  expect(heard.mock.calls).toEqual([[expect.stringContaining('descargando')], [NOT_PREPARED], ['']]);

  // Without a pinned digest the preparation stops before it has announced anything, so there is no
  // failure to tell, only the empty text.
  nodeRelease.NODE_BOOT_LINUX_SHA256 = {};
  heard.mockClear();
  await own.upkeep.warmRuntime(heard);
  expect(heard.mock.calls).toEqual([['']]);
});

test('who has both programs from elsewhere hears of no failed preparation', async () => {
  const own = await computer();
  fs.rmSync(own.archive);
  const install = (name: string) => put(join(own.world.home, '.local/node/bin', name), '#!/bin/sh\necho 1.0.0');
  const lastWords = async () => {
    const heard = vi.fn();
    await own.upkeep.warmRuntime(heard);
    // Drops the first text, the announcement, and keeps what was said about the outcome.
    return heard.mock.calls.slice(1);
  };
  install('claude');
  // With Claude alone Codex is still missing, so the failure concerns the user; with both it does
  // not.
  expect(await lastWords()).toEqual([[NOT_PREPARED], ['']]);
  install('codex');
  expect(await lastWords()).toEqual([['']]);
});

test('a Codex that an update left broken is installed again, and nothing touches the Claude that agents run', async () => {
  const own = await computer();
  await own.ensureRuntime();
  // Removes only the platform's package. The launcher and the main package stay, so finding the
  // launcher is not enough to call Codex whole.
  fs.rmSync(join(own.runtime, 'lib/node_modules/@openai/codex/node_modules'), { recursive: true });
  await own.ensureRuntime();
  // Only the arguments tell the difference here, because the npm script copies both packages
  // whatever it is asked for.
  expect(own.npmRuns().at(-1)).toBe(`install -g --prefix ${own.runtime} --ignore-scripts @openai/codex`);
});

test('a profile that was moved to another disk, with a link in its place, gets its programs', async () => {
  const own = await computer();
  const disk = join(own.world.folder, 'disk');
  fs.renameSync(own.profile, disk);
  fs.symlinkSync(disk, own.profile);
  await own.ensureRuntime();
  // The answer is the real path on the other disk. The folder check resolves the profile's link
  // first, since `lstat` of the link itself would not show a directory.
  expect(await trustedRuntimeNode(own)).toBe(join(disk, 'runtime', own.name, 'bin/node'));
});

test('an installation of Node that ended before npm had its name is done again', async () => {
  const own = await computer();
  // The disk is full just when npm gets its link. `trustedRuntimeNode` looks at `node` alone, so
  // its answer cannot show that npm is missing.
  own.services.fs = watchedFs(({ name, to }) => {
    if (name === 'symlink' && to === join(own.runtime, 'bin/npm')) throw systemError('ENOSPC');
  });
  await expect(own.ensureRuntime()).rejects.toThrow();
  own.services.fs = fs;
  await own.ensureRuntime();
  expect(fs.existsSync(join(own.runtime, 'bin/npm'))).toBe(true);
});

test('a Codex that the user has installed meanwhile needs no download', async () => {
  const own = await computer();
  // Put there after `computer` has loaded the paths, so `ensureCodex` must search again before it
  // decides to download.
  put(join(own.world.home, '.local/node/bin/codex'), '');
  await own.ensureCodex();
  expect([own.asked, cliPaths.CODEX_BIN]).toEqual([[], join(own.world.home, '.local/node/bin/codex')]);
});

test('an archive without a published digest is not downloaded', async () => {
  const own = await computer();
  own.list(sha256(own.archive), 'another.tar.gz');
  await expect(own.ensureRuntime()).rejects.toThrow(UNVERIFIED);
  expect(own.asked).toEqual([expect.stringContaining('SHASUMS256.txt')]);
});

test('a download that falls silent ends, and says so', async () => {
  const own = await computer();
  own.stall();
  // The expectation is attached before the clock moves, so the rejection finds a handler. The
  // clock may advance only after the second request, the archive's, has begun.
  const outcome = expect(own.ensureRuntime()).rejects.toThrow(/conexión: download timeout/);
  await expect.poll(() => own.asked.length).toBe(2);
  await own.clock.advance(MINUTE);
  await outcome;
});

test('an installation that a full disk cut short is made whole by the next one', async () => {
  const own = await computer();
  // A folder with a name such as npm gives to a package it is moving aside. Lying in `packages`,
  // it reaches the runtime with the first copy.
  const half = join(own.packages, 'lib/node_modules/@anthropic-ai/.claude-code-aB3dE6gH');
  fs.mkdirSync(half);
  const elsewhere = join(own.world.folder, 'elsewhere');
  // First failure: npm succeeds, but no launchers arrive.
  fs.renameSync(join(own.packages, 'bin'), elsewhere);
  await expect(own.ensureCodex()).rejects.toThrow('The AI engines could not be installed automatically.');
  // Second failure: nothing is left to copy, so npm itself exits with 1 and its words must end the
  // error.
  fs.renameSync(own.packages, `${elsewhere}2`);
  await expect(own.ensureRuntime()).rejects.toThrow(/^Engine install failed\. .*no packages\n$/s);

  // `packages` has to be back before its `bin` can be moved into it.
  fs.renameSync(`${elsewhere}2`, own.packages);
  fs.renameSync(elsewhere, join(own.packages, 'bin'));
  fs.rmSync(half, { recursive: true });
  await own.ensureCodex();
  // Three npm runs but still two requests: the Node that the first attempt unpacked is used again.
  expect([own.asked.length, own.npmRuns().length]).toEqual([2, 3]);
  // The half folder was taken out of `packages` before the last run, so the runtime's copy of it
  // must have been cleared away.
  expect(fs.readdirSync(join(own.runtime, 'lib/node_modules/@anthropic-ai'))).toEqual(['claude-code']);
});

test.each([
  ['Claude', `@anthropic-ai/claude-code/node_modules/${NATIVE}`, false],
  ['Codex', `@openai/codex/node_modules/${NATIVE_CODEX}`, true],
])(
  'a %s whose program did not arrive is installed again, though npm called it a success',
  async (_, name, hasClaude) => {
    const own = await computer();
    const program = join(own.packages, 'lib/node_modules', name);
    const late = join(own.world.folder, 'late');
    fs.renameSync(program, late);
    await expect(own.ensureCodex()).rejects.toThrow('The AI engines could not be installed automatically.');
    // Codex missing its program does not hold back Claude. Claude missing its own must not be
    // offered, although its failing launcher was copied.
    expect(fs.existsSync(cliPaths.CLAUDE_BIN)).toBe(hasClaude);

    fs.renameSync(late, program);
    await own.ensureRuntime();
    await own.ensureCodex();
    // One run failed and one repaired; `ensureCodex` after `ensureRuntime` finds nothing more to
    // do.
    expect([fs.existsSync(cliPaths.CLAUDE_BIN), own.npmRuns().length]).toEqual([true, 2]);
  },
);

test('a Claude that npm left without its launcher is installed again, also beside a Codex of the user', async () => {
  const own = await computer();
  // With the user's own Codex present only Claude is lacking, and that alone must be enough to
  // start an installation.
  put(join(own.world.home, '.local/node/bin/codex'), '');
  const [launchers, late] = [join(own.packages, 'bin'), join(own.world.folder, 'late')];
  fs.renameSync(launchers, late);
  await expect(own.ensureRuntime()).rejects.toThrow('The AI engines could not be installed automatically.');

  fs.renameSync(late, launchers);
  await own.ensureRuntime();
  expect([fs.existsSync(cliPaths.CLAUDE_BIN), own.npmRuns().length]).toEqual([true, 2]);
});

test.each<[string, (node: string, own: Awaited<ReturnType<typeof computer>>) => void]>([
  ['was changed', (node) => fs.appendFileSync(node, ' ')],
  ['others can write', (node) => fs.chmodSync(node, 0o775)],
  ['cannot run', (node) => fs.chmodSync(node, 0o644)],
  [
    'lies elsewhere',
    (node, { runtime, world }) => {
      // The content still has the pinned digest and the link still resolves, but the real path is
      // no longer below the runtime folder.
      fs.renameSync(node, join(world.folder, 'node'));
      fs.rmSync(join(runtime, 'bin/node'));
      fs.symlinkSync(join(world.folder, 'node'), join(runtime, 'bin/node'));
    },
  ],
  ['lies in a folder where others can write', (_, { runtime }) => fs.chmodSync(join(runtime, 'bin'), 0o777)],
])('a private node that %s is not trusted', async (_, spoil) => {
  const own = await computer();
  await own.ensureRuntime();
  const node = await trustedRuntimeNode(own);
  // Trusted before it is spoiled; otherwise the last expectation could hold for some other reason.
  expect(node).toBeTruthy();
  spoil(String(node), own);
  expect(await trustedRuntimeNode(own)).toBeUndefined();
});

test.each<[string, boolean, Parameters<typeof installClaude>[1], string?]>([
  ['inside the package', true, {}],
  ['beside the package', true, { nested: false }],
  ['of another version', false, { native: '1.9.0' }],
  ['for another processor', false, {}, 'arm64'],
])('a Claude program %s is put in place: %s', (_, expected, packages, arch = 'x64') => {
  const { world } = testContext();
  const runtime = join(world.folder, 'runtime');
  installClaude(runtime, packages);
  // Called twice because preparing must be repeatable: the second call meets the result of the
  // first and has to give the same answer.
  expect([1, 2].map(() => prepareClaude(fs, runtime, arch, 'linux'))).toEqual([expected, expected]);
  // Holds for refused programs as well: no temporary copy stays beside the launcher.
  expect(fs.readdirSync(join(runtime, 'lib/node_modules/@anthropic-ai/claude-code/bin'))).toEqual(['claude.exe']);
});
