import { execFileSync } from 'node:child_process';
import { chmodSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { describe, expect, test } from 'vitest';
import { put } from '../../../../test/files.ts';
import { isRunning } from '../../../../test/processes.ts';
import { heldAt, openSignIn, SIGNED_OUT } from '../../../../test/sign-in.ts';
import { SETUP_TOKEN, type Step } from '../../../../test/standins/index.ts';
import { createWorld } from '../../../../test/world.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { ProviderCredential } from '../../records.ts';
import { cliPaths } from '../cli-paths.ts';
import { createTurnScope, inTurnScope } from '../turn-scope.ts';

const ANA = { loggedIn: true, email: 'ana@example.com' };

const prints = (text: string, code: number): Step[] => [
  { do: 'stdout', text },
  { do: 'exit', code },
];

/** Says how things stand now, and ends only when the gate "late" opens. */
const LATE: Step[] = [{ do: 'finish' }, { do: 'gate', name: 'late' }];

test('follows the sign-in of the program, and signs it out', async () => {
  const { claude, signIn, invoke } = await openSignIn();
  claude.signIn(ANA.email);
  expect(await invoke('auth:info')).toMatchObject({ claude: ANA });
  await signIn.claudeLogout();
  expect(await invoke('auth:info')).toMatchObject({ claude: SIGNED_OUT });
});

test.each([
  ['Logged in as ana@example.com', 0, true, ANA],
  ['Not logged in', 0, false, SIGNED_OUT],
  ['Segmentation fault', 139, false, SIGNED_OUT],
  ['{"loggedIn":false}', 0, false, SIGNED_OUT],
  ['{"note":"bo@example.com","loggedIn":true,"account":{"email":"ana@example.com"}}', 1, true, ANA],
  ['{"loggedIn":true,"account":"Ana","user":{"email":"bo@example.com"}}', 0, true, { loggedIn: true, email: 'Ana' }],
  ['{"loggedIn":"yes"}', 0, true, SIGNED_OUT],
])('reads %s with exit code %i', async (text, code, loggedIn, status) => {
  const { claude, signIn, invoke } = await openSignIn();
  claude.always(prints(text, code), 'status');
  expect(await signIn.claudeLoggedIn()).toBe(loggedIn);
  expect(await invoke('auth:info')).toMatchObject({ claude: status });
});

test.each([
  ['breaks off', 'Segmentation fault', 139, true],
  ['says that there is none', 'Not logged in', 0, undefined],
])('a refused sign-in, once the program %s', async (_name, text, code, refused) => {
  const { claude, signIn } = await openSignIn();
  claude.signIn();
  signIn.followClaude(Promise.resolve(true));
  const status = () => signIn.authInfo().claude;
  await expect.poll(() => status().refused).toBe(true);
  claude.scriptCommand('status', prints(text, code));
  await signIn.refreshAuthInfo();
  expect(status().loggedIn).toBe(false);
  await signIn.refreshAuthInfo();
  expect([status().loggedIn, status().refused]).toEqual([true, refused]);
});

test('what the program says on standard error counts too', async () => {
  const { claude, signIn } = await openSignIn();
  claude.always(
    [
      { do: 'stderr', text: 'Not logged in' },
      { do: 'exit', code: 0 },
    ],
    'status',
  );
  expect(await signIn.claudeLoggedIn()).toBe(false);
});

test('a program that hangs holds the boot once and is ended; like a missing one it counts as signed out', async () => {
  const { claude, signIn, invoke, clock } = await openSignIn();
  claude.signIn();
  claude.always([{ do: 'finish' }, { do: 'hang' }], 'status');
  const refreshed = signIn.refreshAuthInfo();
  const has = invoke('auth:has');
  await heldAt(claude, 'status', 'hang');
  await clock.advance(10_000);
  await refreshed;
  expect(await has).toBe(false);
  expect(await invoke('auth:info')).toMatchObject({ claude: SIGNED_OUT });
  expect(claude.runs()).toHaveLength(1);
  await expect.poll(() => claude.runs().filter(({ pid }) => isRunning(pid))).toEqual([]);

  rmSync(claude.path);
  expect(await signIn.claudeLoggedIn()).toBe(false);
});

test('a sign-in made by another program shows a second later', async () => {
  const { claude, invoke, clock } = await openSignIn();
  await invoke('auth:info');
  claude.signIn(ANA.email);
  await clock.advance(1_000);
  expect(await invoke('auth:info')).toMatchObject({ claude: ANA });
});

type Opened = Awaited<ReturnType<typeof openSignIn>>;

test.each<[string, boolean, (opened: Opened) => unknown]>([
  ['a sign-in', true, ({ signIn }) => signIn.claudeLogin()],
  ['a sign-out', false, ({ signIn }) => signIn.claudeLogout()],
  ['a new token', true, ({ invoke }) => invoke('claude:tokenSet', SETUP_TOKEN)],
])('a run that began before %s answers nobody after it', async (_change, loggedIn, change) => {
  const opened = await openSignIn();
  const { claude, signIn, invoke } = opened;
  if (!loggedIn) claude.signIn();
  claude.scriptCommand('status', LATE);
  const older = [signIn.refreshAuthInfo(), invoke('auth:has')];
  await heldAt(claude, 'status', 'late');

  await change(opened);
  await signIn.refreshAuthInfo();
  expect(signIn.authInfo().claude.loggedIn).toBe(loggedIn);

  claude.open('late');
  await Promise.all(older);
  expect(signIn.authInfo().claude.loggedIn).toBe(loggedIn);
  expect(signIn.isLoggedIn()).toBe(loggedIn);
});

test.each<[string, boolean[], Step[][], boolean, number]>([
  ['an update that ended meanwhile', [true, false], [prints('', 1)], true, 2],
  ['an update that began meanwhile', [false, true], [prints('', 1)], true, 2],
  ['an update, twice', [true, true, true, true], [prints('', 1), prints('', 1)], false, 2],
  ['no update', [], [prints('', 1)], false, 1],
  ['a plain no during an update', [true, true], [prints('Logged out', 1)], false, 1],
])('a failed question with %s', async (_case, barriers, scenarios, loggedIn, runs) => {
  const { claude, signIn, clis } = await openSignIn();
  claude.signIn();
  claude.scriptCommand('status', ...scenarios);
  for (const isUp of barriers) clis.hasBarrier.mockReturnValueOnce(isUp);
  expect(await signIn.claudeLoggedIn()).toBe(loggedIn);
  expect(claude.runs()).toHaveLength(runs);
  expect(clis.esperaActualizacion).toHaveBeenCalledTimes(runs - 1);
});

test('a program that an update has taken away is asked again only after the update', async () => {
  const { claude, signIn, clis } = await openSignIn();
  claude.signIn();
  renameSync(claude.path, `${claude.path}.away`);
  clis.hasBarrier.mockReturnValue(true);
  clis.esperaActualizacion.mockImplementation(async () => {
    await setImmediate();
    renameSync(`${claude.path}.away`, claude.path);
  });
  expect(await signIn.claudeLoggedIn()).toBe(true);
});

test("a turn's leased account is not taken for the user's sign-in", async () => {
  const { signIn, profile } = await openSignIn();
  const scope = createTurnScope(profile, 'claude', 'leased');
  scope.cred = { cli_env: { CLAUDE_CODE_OAUTH_TOKEN: 'leased' } } as unknown as ProviderCredential;
  expect(await inTurnScope(scope, signIn.claudeLoggedIn)).toBe(false);
});

describe("with a key of a project in the user's environment", () => {
  const KEY = 'sk-of-a-project';

  async function open(env = {}) {
    const world = createWorld();
    Object.assign(world.env, { ANTHROPIC_API_KEY: KEY }, env);
    const opened = await openSignIn({ world });
    const { claude, signIn } = opened;
    return {
      ...opened,
      asked: () => claude.runs('status').map((run) => run.env.ANTHROPIC_API_KEY),
      /** What pays for a run that starts now. */
      async payer() {
        await signIn.claudePayer();
        return signIn.claudeRunEnv().env.ANTHROPIC_API_KEY;
      },
    };
  }

  test('the subscription is asked for without it, and pays', async () => {
    const { claude, invoke, asked, payer, signIn } = await open();
    claude.signIn(ANA.email);
    expect(await payer()).toBeUndefined();
    expect(signIn.claudeRunEnv().projectKey).toBe(KEY);
    expect(await invoke('auth:info')).toMatchObject({ claude: ANA });
    expect(asked()).toEqual([undefined]);
  });

  test('a `claude` that a command asks does without it, too, unless the command has chosen otherwise', async () => {
    const { claude, payer, signIn, world } = await open();
    claude.signIn();
    put(world.home, { '.profile': `PATH=${dirname(claude.path)}:$PATH` });
    await payer();
    const ask = 'claude -p standin:reply > /dev/null';
    const elsewhere = `ANTHROPIC_BASE_URL=https://gateway.invalid ${ask}`;
    const command = `printf %s "$ANTHROPIC_API_KEY"; ${ask}; ANTHROPIC_API_KEY=other ${ask}; ${elsewhere}`;
    expect(execFileSync('/bin/sh', ['-c', command], { env: signIn.codexEnv() }).toString()).toBe(KEY);
    // The shell of Codex, which reads the user's profile.
    expect(execFileSync('/bin/bash', ['-lc', command], { env: signIn.codexRunEnv() }).toString()).toBe(KEY);
    const keys = [undefined, 'other', KEY];
    expect(claude.runs('turn').map((run) => run.env.ANTHROPIC_API_KEY)).toEqual([...keys, ...keys]);
  });

  test("a command's script asks the `claude` that the command has put first", async () => {
    const { claude, payer, signIn, world } = await open();
    claude.signIn();
    await payer();
    put(world.home, { 'own/claude': '#!/bin/sh\necho of the project\n', 'check.sh': 'claude' });
    chmodSync(join(world.home, 'own/claude'), 0o755);
    const command = 'PATH=$HOME/own:$PATH bash "$HOME/check.sh"';
    const said = execFileSync('/bin/bash', ['-lc', command], { env: signIn.codexRunEnv() });
    expect(said.toString()).toBe('of the project\n');
  });

  test("a user's own `claude` in a login shell, which asks the next on the search path, ends at the real one", async () => {
    const { claude, payer, signIn, world } = await open();
    claude.signIn();
    await payer();
    put(world.home, {
      '.profile': 'PATH=$HOME/own:$HOME/real:$PATH',
      'own/claude': '#!/bin/bash -l\nexec "$(which -a claude | grep -v "^$HOME/own/" | head -n 1)"\n',
      'real/claude': '#!/bin/sh\necho real\n',
    });
    for (const each of ['own', 'real']) chmodSync(join(world.home, each, 'claude'), 0o755);
    cliPaths.CLAUDE_BIN = join(world.home, 'own/claude');
    const said = execFileSync('/bin/bash', ['-lc', 'claude'], { env: signIn.codexRunEnv(), timeout: 10_000 });
    expect(said.toString()).toBe('real\n');
  });

  test('it pays where there is no subscription, until somebody signs in', async () => {
    const { claude, invoke, asked, payer, signIn } = await open();
    expect(await payer()).toBe(KEY);
    expect(await invoke('auth:info')).toEqual(
      expect.objectContaining({ claude: { loggedIn: true, email: '', paidByKey: true } }),
    );
    expect(asked()).toEqual([undefined, KEY]);
    claude.scriptCommand('login', 'empty');
    expect(await invoke('auth:oauth')).toEqual({ ok: false, error: 'Sign-in was not completed.' });
    expect(await invoke('auth:oauth')).toEqual({ ok: true });
    expect(claude.runs('login')).toHaveLength(2);
    expect(await payer()).toBeUndefined();
    await signIn.claudeLogout();
    expect(await payer()).toBe(KEY);
  });

  test('another address or provider is asked about as it is', async () => {
    const { claude, invoke, asked, payer } = await open({ ANTHROPIC_BASE_URL: 'https://gateway.invalid' });
    claude.signIn(ANA.email);
    expect([await payer(), await invoke('auth:info')]).toEqual([
      KEY,
      expect.objectContaining({ claude: { loggedIn: true, email: '' } }),
    ]);
    expect(asked()).toEqual([KEY]);
  });

  test('no run waits for a subscription that is known, nor is a sign-out in a terminal overlooked', async () => {
    const { claude, clock, invoke, payer, signIn } = await open();
    claude.signIn();
    await payer();
    signIn.followClaude(Promise.resolve(true));
    await expect.poll(() => signIn.authInfo().claude.refused).toBe(true);
    await clock.advance(MINUTE);
    claude.signOut();
    claude.scriptCommand('status', LATE);
    expect(await payer()).toBeUndefined();
    await heldAt(claude, 'status', 'late');
    claude.open('late');
    await expect.poll(() => signIn.claudeRunEnv().env.ANTHROPIC_API_KEY).toBe(KEY);
    // What was refused is the subscription.
    expect(await invoke('auth:info')).toMatchObject({ claude: { loggedIn: true, email: '', paidByKey: true } });
    expect(signIn.authInfo().claude.refused).toBeUndefined();
  });

  test.each([
    ['a subscription', true, undefined],
    ['the key', false, KEY],
  ])('a program that breaks off does not change that %s pays', async (_who, isSignedIn, expected) => {
    const { claude, payer, signIn } = await open();
    if (isSignedIn) claude.signIn();
    await payer();
    claude.always(prints('Segmentation fault', 139), 'status');
    await signIn.refreshAuthInfo();
    expect(await payer()).toBe(expected);
  });
});
