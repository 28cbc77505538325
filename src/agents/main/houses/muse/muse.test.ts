/*
 * Runs the house from end to end, with small shell scripts in the place of Meta's CLI and of its
 * installer. `open` builds a context in a temporary world, fakes the accounts and the slots, and
 * hands back the driver's `run` along with the paths to inspect. The scripts print JSON events or
 * leave files in their home, so the tests can judge both the outcome a caller gets and what stayed
 * on the disk. The later tests cover the installation, the health check and the list of models,
 * which share the state of one `createMuse`.
 */
import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setWaits } from '../../../../../test/attempts.ts';
import { credential } from '../../../../../test/claude-driver.ts';
import { testContext } from '../../../../../test/context.ts';
import { ACCIONES_INCOMPLETAS } from '../../../../accounts/failures/external-kill.ts';
import { cliPaths, loadCliPaths } from '../../../../accounts/main/cli-paths.ts';
import type { Accounts } from '../../../../accounts/main/index.ts';
import { createTurnScopes } from '../../../../accounts/main/service/turns.ts';
import { baseSuscripciones, createTurnScope, inTurnScope, turnsFolder } from '../../../../accounts/main/turn-scope.ts';
import { systemClock } from '../../../../base/clock.ts';
import type { HttpsClient } from '../../../../base/main/https.ts';
import { waits } from '../../../waits.ts';
import { createProcesses } from '../../processes/index.ts';
import { killRunsOf } from '../../running-turns.ts';
import type { Launch } from '../../slots/index.ts';
import type { IsolatedRun } from '../isolated-run.ts';
import { createMuse, createMuseDriver } from './index.ts';

const SESSION = { providers: { meta: { access_token: 'meta-session-token' } } };
const AUTH = '.config/muse/auth.json';
/**
 * Does what the tests need of an installer: it puts a program that exits with 0 into the folder
 * named by `MUSE_INSTALL_DIR`.
 */
const SCRIPT = `#!/bin/sh
mkdir -p "$MUSE_INSTALL_DIR" && printf '#!/bin/sh\\nexit 0\\n' > "$MUSE_INSTALL_DIR/muse" && chmod 700 "$MUSE_INSTALL_DIR/muse"
`;
const digest = (text: string) => createHash('sha256').update(text).digest('hex');

/**
 * One event as a line of JSON on stdout. The shell gets it in single quotes, so a payload must not
 * contain an apostrophe.
 */
const event = (payload_type: string, payload: object) => `echo '${JSON.stringify({ payload_type, payload })}'`;

/** `program` is a shell script in the place of Meta's CLI. */
async function open(program?: string, { https, digests = [] }: { https?: HttpsClient; digests?: string[] } = {}) {
  // The first context only lends its world and its services to the second, which replaces some of
  // them. `fs` is copied, so a spy on it changes this copy alone.
  const first = testContext();
  const endpoints = { ...first.services.endpoints, museInstallerDigests: digests };
  const services = { clock: systemClock, endpoints, fs: { ...first.services.fs }, ...(https && { https }) };
  const context = testContext({ world: first.world, services });
  await loadCliPaths(context);
  const processes = createProcesses(context, { entornoFinalCompat: (env) => env });
  onTestFinished(processes.killAllRuns);
  // Writes the session file when the lease is taken, as `list` in models.ts relies on. `muse` and
  // `cred` are declared further down, which works because nothing calls this before `open` has got
  // there.
  const lease = vi.fn(async () => {
    muse.installer.install(cred, baseSuscripciones(context.profile));
    return cred;
  });
  const leases = {
    ...createTurnScopes(context),
    withProviderLock: (_: string, work: () => unknown) => work(),
    subscriptionsCredential: lease,
  };
  const accounts = { leases, settings: { activeKey: () => 'key' } } as unknown as Accounts;
  const muse = createMuse(context, { processes, accounts: () => accounts });
  muse.register();
  const bin = join(cliPaths.RUNTIME_DIR, 'muse/bin/muse');
  if (program) {
    mkdirSync(dirname(bin), { recursive: true });
    // The wrapper answers `--version` by itself, so the health check passes whatever the script
    // under test does, and leaves no traces of its own.
    writeFileSync(bin, `#!/bin/sh\n[ "$1" = --version ] && exit 0\n${program}\n`, { mode: 0o700 });
  }
  const cred = { ...credential('meta', '4', ''), cli_file: { path: `~/${AUTH}`, contents: SESSION } };
  const driver = createMuseDriver(context, {
    muse,
    processes,
    latency: { marca() {} },
    effort: { esfuerzoDe: () => 'high' },
    slots: {
      async withSlot<T>(_house: string, _run: unknown, launch: Launch<T>, ready?: Promise<unknown>) {
        // Keeps the order of a launch: whatever the driver wants ready, such as an installation,
        // is awaited first, and its failure keeps the run from starting.
        await ready;
        return launch(
          () => {},
          (work) => work,
        );
      },
    },
    macServer: () => ({ command: '/mac', args: ['serve'] }),
  });
  const run = (changes: Partial<IsolatedRun> = {}) =>
    driver.metaRun({
      prompt: 'Hola',
      cwd: context.world.folder,
      model: 'meta:spark',
      onProgress() {},
      readOnly: false,
      ...changes,
    });
  const home = (readOnly = false) => join(muse.metaRoot(), readOnly ? 'muse-ro' : 'muse');
  return { ...context, muse, bin, cred, lease, run, home };
}

test('a run gets its prompt by a file, a home of its own, and nothing of ours in its environment', async () => {
  // `$7` is the path of the prompt file: `exec`, `--json`, `--no-session-log`, `--workspace` and
  // its folder, then `--prompt-file` take the first six places. A change in the order of the
  // arguments breaks this line too.
  const seen = 'echo "$@" > "$HOME/args"; env > "$HOME/env"; cat "$7" > "$HOME/prompt"';
  const t = await open(`${seen}; ${event('run.terminal.completed', { text: 'Buenas' })}`);
  // The installer adds the `meta-home` folder itself, so it gets the parent of `metaRoot()`.
  t.muse.installer.install(t.cred, dirname(t.muse.metaRoot()));
  // Planted in the environment from which that of the run is built, to show that it does not get
  // through.
  cliPaths.CLAUDE_ENV.ANTHROPIC_API_KEY = 'x-secret';
  const flush = vi.spyOn(t.services.fs, 'fsyncSync');
  expect(await t.run()).toEqual({ text: 'Buenas', tokens: 0, model: undefined, actions: [], hadAction: false });
  expect(flush).not.toHaveBeenCalled();

  const read = (file: string) => readFileSync(join(t.home(), file), 'utf8');
  expect(read('args')).toMatch(
    /^exec --json --no-session-log --workspace \S+ --prompt-file \S+ --model spark .* --yolo\n$/,
  );
  expect([read('prompt'), read('env').includes('x-secret')]).toEqual(['Hola', false]);
  expect(JSON.parse(read('.config/muse/settings.json')).mcpServers).toEqual({
    mac: { command: '/mac', args: ['serve'] },
  });
  expect([JSON.parse(read(AUTH)), statSync(join(t.home(), AUTH)).mode & 0o777]).toEqual([SESSION, 0o600]);
  // The prompt file is gone once the run has ended; only the empty file made with the home
  // remains.
  expect(readdirSync(join(t.home(), 'tmp'))).toEqual(['.zuv']);
});

test('an answer that came with a forbidden tool is not used, and has no tools of the Mac', async () => {
  // The tool was denied, yet the attempt alone is enough to discard the answer `Hecho`.
  const tried = event('tool.result', { correlation_facts: { tool_name: 'edit_file', outcome: 'denied' } });
  const t = await open(`echo "$@" > "$HOME/args"; ${tried}; ${event('run.terminal.completed', { text: 'Hecho' })}`);
  const outcome = await t.run({ readOnly: true });
  expect(outcome).toMatchObject({ actions: ['edit_file'], hadAction: true, safeToReplay: false });
  expect(outcome.error).toContain('(edit_file): su respuesta no se usa.');
  expect(readFileSync(join(t.home(true), '.config/muse/settings.json'), 'utf8')).toContain('"mcpServers":{}');
  expect(readFileSync(join(t.home(true), 'args'), 'utf8')).toContain('--disable-write --disable-shell');
});

// Each row holds the text on stderr, how the script ends, and the part of the result that must
// match. In the first row no event is printed and the credentials are missing, which is the one
// case that may be repeated. The last row shows a killed program, whose exit code is not told.
test.each<[string, string, object]>([
  [
    'muse: workspace root /x\\nMissing Meta credentials',
    'exit 1',
    {
      sinSesion: true,
      safeToReplay: true,
      error: 'Session expired — Meta (Muse Code) salió con código 1. Detalle: Missing Meta credentials',
    },
  ],
  [
    `Bearer ${'t'.repeat(50)}`,
    'exit 2',
    { safeToReplay: false, error: expect.stringMatching(/código 2\. Detalle: Bearer <redactado>$/) },
  ],
  [
    '',
    event('run.terminal.failed', { reason: 'quota' }),
    { error: 'Meta (Muse Code) terminó con estado failed (quota)' },
  ],
  ['', event('run.output.delta', { text: 'Voy' }), { error: 'Meta (Muse Code) se cortó antes de terminar' }],
  [
    'ERROR: cache',
    'kill -9 $$',
    { safeToReplay: false, error: 'Meta (Muse Code) se cortó antes de terminar. Detalle: ERROR: cache' },
  ],
])('"%s" and "%s" are told as they are', async (stderr, ending, expected) => {
  // The text serves as the format of `printf`, which turns the `\n` of the first row into a real
  // line break. A percent sign in a row would be interpreted as well.
  const t = await open(`printf '${stderr}' >&2; ${ending}`);
  expect(await t.run()).toMatchObject(expected);
});

const edited = event('tool.result', { correlation_facts: { tool_name: 'edit_file', outcome: 'success' } });

test('a run that the system ends tells what it had done, and is never repeated after that', async () => {
  // The script kills itself after one finished tool, so the event is out but no final one ever
  // comes.
  const t = await open(`${edited}; kill -9 $$`);
  const acted = { actions: ['edit_file'], hadAction: true, safeToReplay: false };
  // A tool that still ran has told nothing.
  const actions = ['edit_file', ACCIONES_INCOMPLETAS];
  expect(await t.run()).toMatchObject({ externalKill: true, ...acted, actions });
  // `toMatchObject` compares arrays in full. The read-only run must therefore list `edit_file`
  // alone, without the note on incomplete actions that the normal run adds.
  expect(await t.run({ readOnly: true })).toMatchObject(acted);
});

test('an answer counts although the program stays', async () => {
  // Cuts the patience after an answer to 300 milliseconds; the script would otherwise stay for ten
  // minutes.
  setWaits(waits, { staysAfterAnswer: 300 });
  const t = await open(`${event('run.terminal.completed', { text: 'Hecho' })}; exec sleep 600`);
  expect(await t.run()).toMatchObject({ text: 'Hecho' });
});

test.each<[string, string, object]>([
  ['an answer', event('run.terminal.completed', { text: 'It is meta-session-token.' }), { text: 'It is [redacted].' }],
  [
    'a failure',
    `echo 'no meta-session-token' >&2; ${event('run.terminal.failed', { reason: 'bad meta-session-token' })}`,
    { error: 'Meta (Muse Code) terminó con estado failed (bad [redacted]). Detalle: no [redacted]' },
  ],
])('%s never shows the token of the session', async (_, program, shown) => {
  const t = await open(program);
  // The credential is part of the turn's scope, and the run happens inside it. Its token is a
  // plain phrase, which may turn up in an answer, a reason or stderr, and all three are covered by
  // the rows above.
  const scope = { ...createTurnScope(t.profile, 'meta', 'r1'), cred: t.cred };
  expect(await inTurnScope(scope, t.run)).toMatchObject(shown);
});

test('a stop ends the run, which tells what it had done, and a bad model starts none', async () => {
  const t = await open(`${edited}; exec sleep 600`);
  const onProgress = vi.fn();
  const running = t.run({ reqId: 'r1', onProgress });
  // Waits for the first progress before stopping. A stop that came sooner could find no finished
  // tool, and the expected `edit_file` would be missing.
  await expect.poll(() => onProgress.mock.calls).not.toEqual([]);
  killRunsOf('r1');
  const actions = ['edit_file', ACCIONES_INCOMPLETAS];
  expect(await running).toMatchObject({ text: '', aborted: true, actions, hadAction: true });
  // An invalid model id is refused before a program starts, so this failure may be repeated,
  // unlike the stopped run above.
  expect(await t.run({ model: 'meta:.x' })).toMatchObject({ error: 'Meta model id is invalid', safeToReplay: true });
  expect(readdirSync(join(t.home(), 'tmp'))).toEqual(['.zuv']);
});

test('nothing is written through a link', async () => {
  const t = await open();
  const outside = join(t.world.folder, 'outside');
  mkdirSync(outside);
  // The root has to exist first, because the link is put exactly where the normal home would be
  // made.
  mkdirSync(t.muse.metaRoot(), { recursive: true });
  symlinkSync(outside, t.home());
  const install = () => t.muse.installer.install(t.cred, dirname(t.muse.metaRoot()));
  expect(install).toThrow('Private home is not a plain directory');
  // Clearing meets the same link, but swallows the error for each home; it must neither throw nor
  // delete through the link.
  t.muse.installer.clear(dirname(t.muse.metaRoot()));
  expect(readdirSync(outside)).toEqual([]);
  // A file under another path yields an empty token although its contents are valid. That check
  // runs before any home is touched, hence the message about the credential and not the one about
  // the folder.
  const bad = { ...t.cred, cli_file: { path: '~/.ssh/id', contents: SESSION } };
  expect(() => t.muse.installer.install(bad, dirname(t.muse.metaRoot()))).toThrow('Meta credential is invalid');
});

test('only a reviewed installer ever runs, once for all who wait', async () => {
  // The first address redirects to a bare path, so the client has to resolve `/v2` against the
  // address it asked.
  const https = vi.fn<HttpsClient>(async ({ url }) =>
    url.endsWith('/install.sh')
      ? { status: 302, headers: { location: '/v2' }, body: Buffer.alloc(0) }
      : { status: 200, headers: {}, body: Buffer.from(SCRIPT) },
  );
  const none = await open(undefined, { https });
  await expect(none.muse.ensureMeta()).rejects.toThrow('autenticidad');
  // With no known digest the installation stops before any request.
  expect(https).not.toHaveBeenCalled();
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => logged.mockRestore());
  // The digest belongs to the same script with one more space at its end. The download succeeds,
  // but the comparison fails and the script is not run, so no program appears.
  const swapped = await open(undefined, { https, digests: [digest(`${SCRIPT} `)] });
  await expect(swapped.muse.ensureMeta()).rejects.toThrow('autenticidad');
  expect([existsSync(swapped.bin), swapped.muse.metaInstalled()]).toEqual([false, false]);
  expect((await swapped.run()).error).toMatch(/^No se pudo instalar Meta \(Muse Code\): el instalador/);

  // The attempts with the wrong digest have also made requests; without the reset they would count
  // below.
  https.mockClear();
  const t = await open(undefined, { https, digests: [digest(SCRIPT)] });
  // The run needs the program while the installation is under way and joins it. Two requests in
  // all: the redirect and the script itself.
  await Promise.all([t.muse.ensureMeta(), t.run()]);
  expect([t.muse.metaInstalled(), t.muse.installFailure(), https.mock.calls.length]).toEqual([true, '', 2]);
});

test('a program that has broken twice in a row counts as missing until it is repaired', async () => {
  const t = await open('exit 0');
  // Overwriting keeps the file executable, but now `--version` ends with 3, so the health check
  // fails.
  writeFileSync(t.bin, '#!/bin/sh\nexit 3\n');
  const now = vi.spyOn(t.services.clock, 'now');
  onTestFinished(() => now.mockRestore());
  // Eleven minutes exceed the ten between two checks, so both questions start one. Each is
  // answered from the failures known so far, at most one, and is still true.
  for (const minutes of [0, 11]) {
    now.mockReturnValue(Date.now() + minutes * 60_000);
    expect(t.muse.metaInstalled()).toBe(true);
  }
  // The clock stands still from here on, so polling starts no third check; it only waits for the
  // second failure to be counted.
  await expect.poll(t.muse.metaInstalled).toBe(false);
  writeFileSync(t.bin, '#!/bin/sh\nexit 0\n');
  chmodSync(t.bin, 0o700);
  // The repaired program passes the check, so nothing is downloaded, although this context knows
  // no digest. Success resets the count of failures.
  await t.muse.ensureMeta();
  expect(t.muse.metaInstalled()).toBe(true);
});

/**
 * One JSON-RPC message as a line on stdout, quoted for the shell in the same way as `event`.
 */
const says = (message: object) => `echo '${JSON.stringify({ jsonrpc: '2.0', ...message })}'`;
/** It also asks something itself, under a number that one of our questions has. */
const serves = (models: object[]) =>
  [
    ...['read line', says({ id: 1, result: {} }), 'read line; read line'],
    ...[says({ id: 2, method: 'roots/list' }), says({ id: 2, result: { models } }), 'sleep 600'],
  ].join('; ');

test('the models of the account are listed once, and leave no session on the disk', async () => {
  const rows = [{ modelId: 'spark-beta-2.1' }, { modelId: 'spark-beta-2.1' }, { modelId: 'x', providerId: 'other' }];
  // The script gives up unless the session file is already in its home, which proves that the
  // lease comes before the launch. Of the three rows, the duplicate and the one of another
  // provider are dropped.
  const t = await open(`[ -e "$HOME/${AUTH}" ] || exit 1; ${serves(rows)}`);
  const listed = [{ id: 'meta:spark-beta-2.1', name: 'Spark Beta 2.1', default: true }];
  // Both calls overlap and share one refresh, hence the single lease.
  expect(await Promise.all([t.invoke('meta:models'), t.invoke('meta:models')])).toEqual([listed, listed]);
  expect(t.lease).toHaveBeenCalledTimes(1);
  // The list ran in a turn of its own, whose folder is removed. The homes used outside of turns
  // were never even made.
  expect([readdirSync(turnsFolder(t.profile)), existsSync(t.muse.metaRoot())]).toEqual([[], false]);
});

test('a list asked for while the program is missing comes as soon as it is installed', async () => {
  const program = `#!/bin/sh\n[ "$1" = --version ] && exit 0\n${serves([{ modelId: 'spark' }])}\n`;
  // The quoted `END` keeps the shell from expanding `$1` and `$HOME` while the installer writes
  // the program.
  const script = `cat > "$MUSE_INSTALL_DIR/muse" <<'END'\n${program}END\nchmod 700 "$MUSE_INSTALL_DIR/muse"\n`;
  const https: HttpsClient = async () => ({ status: 200, headers: {}, body: Buffer.from(script) });
  const t = await open(undefined, { https, digests: [digest(script)] });
  // The empty answer also starts the installation in the background.
  expect(await t.invoke('meta:models')).toEqual([]);
  await t.muse.ensureMeta();
  // Comes well within the two-minute pause that the empty answer set, so it passes only because
  // the installation makes the house forget that pause.
  expect(await t.invoke('meta:models')).toEqual([{ id: 'meta:spark', name: 'Spark', default: true }]);
});
