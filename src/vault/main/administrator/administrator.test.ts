/*
 * Tests how a privileged command is run: through the system's dialog, or through sudo with a
 * password from the vault. Real child processes are started, but Node scripts play the two
 * programs and run what they are handed without raising any rights. `open` builds the setting for
 * a test: `run` sends a request over the channel, `started` records what was spawned, and `left`
 * lists the temporary folder, which shows whether a command has left anything behind.
 */
import { type SpawnOptions, spawn } from 'node:child_process';
import * as fs from 'node:fs';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { endWithTest, gone } from '../../../../test/agent-processes.ts';
import { testContext } from '../../../../test/context.ts';
import { filesIn } from '../../../../test/files.ts';
import { createWorld } from '../../../../test/world.ts';
import { createProcesses } from '../../../agents/main/processes/index.ts';
import { killRegisteredRuns, killRunsOf, registerRun, removeRun } from '../../../agents/main/running-turns.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { PrivilegedOutcome, PrivilegedRequest } from '../../channels.ts';
import { KEPT_PROJECT } from '../../kept.ts';
import type { Vault } from '../../records.ts';
import { registerAdministratorCommands } from './index.ts';

/** Each runs the script that it is given, as the system's own program does once the user is let in. */
const PROGRAMS: Record<string, string> = {
  osascript: `
    const [, line] = /^do shell script "(.*)" with administrator privileges$/s.exec(process.argv[2]);
    const { status, signal, stderr } = spawnSync(line.replace(/\\\\(.)/gs, '$1'), { shell: '/bin/sh' });
    if (status === 0) process.exit(0);
    process.stderr.write('0:9: execution error: ' + (stderr + '' || 'non-zero status') + ' (' + status + ')');
    process.exit(1);`,
  sudo: `
    const args = process.argv.slice(1);
    const password = require('fs').readFileSync(0, 'utf8');
    if (args.slice(0, 4).join() !== '-S,-k,-p,') process.exit(3);
    if (password !== 's3cret\\n') { process.stderr.write('Password:Sorry, try again.'); process.exit(1); }
    process.exit(spawnSync(args[4], args.slice(5), { input: password }).status);`,
};

interface Setting {
  /**
   * A function, so that a test can also let the reading itself fail.
   */
  vault?: () => Vault;
  /** In place of the system's programs. */
  program?: string;
  platform?: NodeJS.Platform;
  /**
   * The executable that plays the programs. A path that does not exist makes the spawn itself
   * fail.
   */
  node?: string;
}

function open({ vault = () => new Map(), program, platform = 'darwin', node = process.execPath }: Setting = {}) {
  const world = createWorld();
  const started: { command: string; args: readonly string[]; pid?: number }[] = [];
  function start(command: string, args: readonly string[], options: SpawnOptions) {
    // Found by the last part of the path: '/usr/bin/osascript' gives the script for 'osascript'.
    const code = program ?? PROGRAMS[basename(command)];
    const whole = `const { spawnSync } = require('child_process'); ${code}`;
    // The `--` ends Node's own options, so that sudo's `-S` and `-k` reach the script. There
    // `process.argv[0]` is Node and the arguments follow from 1 on.
    const child = spawn(node, ['-e', whole, '--', ...args], options);
    started.push({ command, args, pid: child.pid });
    return child;
  }
  const context = testContext({ world, services: { platform, spawn: start as typeof spawn } });
  const { temp } = context.services.folders;
  fs.mkdirSync(temp, { recursive: true });
  fs.mkdirSync(world.root, { recursive: true });
  const processes = createProcesses(context, { entornoFinalCompat: (env) => env });
  // Commands that a failed test leaves running end with it.
  onTestFinished(() => processes.killAllRuns());
  // `registerRun` and `removeRun` are the real ones, so `killRunsOf` and `killRegisteredRuns`
  // reach the commands started here.
  const ports = { dataRoot: () => world.root, processes, registerRun, removeRun };
  registerAdministratorCommands(context, { loadVault: vault }, ports);
  return {
    ...context,
    temp,
    started,
    run: (request: Partial<PrivilegedRequest>) =>
      context.invoke('privileged:run', request) as Promise<PrivilegedOutcome>,
    left: () => fs.readdirSync(temp),
  };
}

const vaultOf = (...entries: [string, string][]): Vault =>
  new Map([['general', new Map(entries.map(([name, data]) => [name, { data }]))]]);

test('a command runs as it is written, in its folder, and all that it prints comes back', async () => {
  const { run, world, started, left } = open();
  // Both kinds of quotes, a backslash, a dollar sign and spaces: the folder is wrong as soon as
  // one step on the way to the shell fails to escape them.
  const folder = join(world.folder, `it's "here" \\ $HOME`);
  fs.mkdirSync(folder);
  // Each part shows one rule: files are private to their owner, the PATH is fixed, `cat` finds an
  // empty input and ends, and errors come back in order among the rest. The `#` would swallow
  // anything put behind the command on its line.
  const command = 'umask; echo "$PATH"; cat; pwd; echo oops >&2; echo "it\'s done" # really';
  const printed = (cwd: string) => `0077\n/usr/bin:/bin:/usr/sbin:/sbin\n${cwd}\noops\nit's done\n`;
  expect(await run({ command, cwd: folder })).toEqual({ ok: true, output: printed(folder) });
  // A folder that does not exist is no failure: the command runs in the data root.
  expect(await run({ command, cwd: '/not/there' })).toEqual({ ok: true, output: printed(world.root) });
  // 'oops' stands in the command itself. Arguments show in the system's list of processes, so the
  // command's text must not be among them.
  expect(JSON.stringify(started)).not.toContain('oops');
  expect(left()).toEqual([]);
});

test('of a long output the beginning comes back', async () => {
  const { run } = open();
  // Three numbers padded to 10,000 digits each and two euro signs are printed. The answer ends
  // with the second number, after 20,000 characters.
  const answer = await run({ command: 'for i in 1 2 3; do printf "%010000d" $i; done; printf "€%.0s" 1 2' });
  expect(answer).toEqual({ ok: true, output: expect.stringMatching(/^0{9999}10{9999}2$/) });
});

/**
 * Only the third entry serves. The blank one has to be passed over, and the spaces around the
 * password have to go, since the played sudo accepts just 's3cret' and a line break.
 */
const STORED: [string, string][] = [
  ['web', 'x'],
  ['macOS admin', ' \n'],
  ['Contraseña de admin', ' s3cret \n'],
];

// Without a usable entry "auto" turns to the dialog, while "unattended" fails and starts no
// program. An entry called just 'admin' does not count as the password. A rejected password is
// reported, and no dialog follows.
test.each<[mode: string, entries: [string, string][], program: string | undefined, answer: object]>([
  ['prompt', STORED, 'osascript', { ok: true, output: 'hi' }],
  ['auto', STORED, 'sudo', { ok: true, output: 'hi' }],
  ['auto', [['admin', 'x']], 'osascript', { ok: true, output: 'hi' }],
  ['unattended', STORED, 'sudo', { ok: true, output: 'hi' }],
  ['unattended', [], undefined, { ok: false, error: expect.stringContaining('none found') }],
  ['unattended', [['sudo password', 'old']], 'sudo', { ok: false, error: 'the stored admin password was rejected' }],
])('in mode "%s" with the entries %j it runs through %s', async (mode, entries, program, answer) => {
  const { run, started, logError, left } = open({ vault: () => vaultOf(...entries) });
  // Where sudo asks for no password, the command would find it in its input.
  const request = { command: 'cat; printf hi', mode } as PrivilegedRequest;
  expect(await run(request)).toEqual(answer);
  expect(started.map(({ command }) => basename(command))).toEqual(program ? [program] : []);
  // The password may reach sudo through its input alone, so neither the arguments nor the log may
  // show it.
  expect(JSON.stringify([started, logError.mock.calls])).not.toContain('s3cret');
  expect(left()).toEqual([]);
});

test.each<[string, () => Vault]>([
  [
    'a vault that does not open',
    () => {
      // In mode "auto" a vault that fails to open counts as one without a password, and the dialog
      // still comes.
      throw new Error('locked');
    },
  ],
  ['what another person shares', () => new Map([['↔ Obra #1a2b3c', new Map([['sudo password', { data: 'x' }]])]])],
  ['what was replaced', () => new Map([[KEPT_PROJECT, new Map([['general / sudo password', { data: 'x' }]])]])],
])('%s has no password for this computer', async (_, vault) => {
  const { run, started } = open({ vault });
  await run({ command: 'true', mode: 'auto' });
  expect(started[0]?.command).toBe('/usr/bin/osascript');
});

/** It may have done something before it failed. */
const BEGUN = { hasBegun: true };

/**
 * Sets `exitCode` and lets the process end by itself, because `process.exit()` could cut off what
 * is still being written to a pipe.
 */
const dies = (stderr: string) => `process.stderr.write(${JSON.stringify(stderr)}); process.exitCode = 1;`;

// `hasBegun` belongs to the failures after which the command may have run. It is missing where
// nothing can have happened: an empty command, a dismissed dialog, a program that does not start,
// another system. Of a long message 500 characters come back.
test.each<[what: string, setting: Setting, command: string, answer: object]>([
  ['nothing is asked for', {}, ' \n', { error: 'empty command' }],
  ['the command fails and says why', {}, 'echo why >&2; exit 4', { ...BEGUN, error: 'why' }],
  ['the command fails', {}, 'exit 4', { ...BEGUN, error: '0:9: execution error: non-zero status (4)' }],
  ['it is no command', {}, ')', { ...BEGUN, error: expect.stringMatching(/run\.sh.*yntax error/) }],
  [
    'the user cancels the dialog',
    { program: dies('execution error: El usuario ha cancelado. (-128)') },
    'true',
    { cancelled: true, error: 'authorization was cancelled' },
  ],
  ['its program is not there', { node: '/not/there' }, 'true', { error: expect.stringContaining('ENOENT') }],
  ['nobody says why', { program: dies(' ') }, 'true', { ...BEGUN, error: 'administrator command failed' }],
  ['much is said', { program: dies('x'.repeat(900)) }, 'true', { ...BEGUN, error: 'x'.repeat(500) }],
  [
    'the system is another one',
    { platform: 'linux' },
    'true',
    { unavailable: true, error: expect.stringContaining('not available on this system') },
  ],
])('when %s, the answer says so and nothing is left', async (_what, setting, command, answer) => {
  const { run, left } = open(setting);
  // An answer with `hasBegun: false` would fail as well: the field has to be left out when it does
  // not apply.
  expect(await run({ command })).toEqual({ ok: false, ...answer });
  expect(left()).toEqual([]);
});

test.each<[what: string, end: (opened: ReturnType<typeof open>) => unknown, error: string]>([
  ['ten minutes', ({ clock }) => clock.advance(10 * MINUTE), 'administrator command timed out'],
  ['a stop of its turn', () => killRunsOf('r1'), 'administrator command stopped'],
  ['a quit', () => killRegisteredRuns(), 'administrator command stopped'],
])('%s ends a command with all that it has started', async (_what, end, error) => {
  const opened = open();
  const { run, temp, left } = opened;
  // The shell prints the id of a `sleep` in the background and waits for it. Ending the shell
  // alone would leave that `sleep` running, which is what this test is after.
  const answer = run({ command: 'sleep 600 & echo $!; wait', reqId: 'r1' });
  const pid = await vi.waitFor(() => {
    // The output goes to a file in the temporary folder, so the id can be read while the command
    // still runs. The line break that is asked for below shows that the number is complete.
    const [printed] = Object.entries(filesIn(temp)).flatMap(([name, text]) => (name.endsWith('out.log') ? text : []));
    expect(printed).toMatch(/^\d+\n$/);
    return Number(printed);
  });
  endWithTest(pid);
  await end(opened);
  expect(await answer).toEqual({ ok: false, ...BEGUN, error });
  // The answer alone does not prove it: the `sleep`, a child of the shell, has to be gone too.
  await gone(pid);
  expect(left()).toEqual([]);
});

test('what a crash has left goes, and what another application runs stays', async () => {
  const { temp, clock, left } = open();
  for (const [name, age] of [
    ['zuv-priv-old', 12],
    ['zuv-priv-new', 1],
    ['other', 99],
  ] as const) {
    fs.mkdirSync(join(temp, name));
    // Ages are meant for the moment after the clock has moved 12 minutes: age 12 gives a folder
    // dated now, age 1 one dated 11 minutes ahead. `utimesSync` takes seconds, hence the division.
    const time = (clock.now() + (12 - age) * MINUTE) / 1000;
    fs.utimesSync(join(temp, name), time, time);
  }
  // By then 'zuv-priv-old' is older than the ten minutes that a command may last. 'zuv-priv-new'
  // may still be in use, and 'other' stays at any age because of its name.
  await clock.advance(12 * MINUTE);
  expect(left()).toEqual(['other', 'zuv-priv-new']);
});
