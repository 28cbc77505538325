import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { put } from '../../../../test/files.ts';
import { heldAt, openSignIn, SIGNED_OUT } from '../../../../test/sign-in.ts';
import { DEFAULT_EMAIL, type Scenario } from '../../../../test/standins/index.ts';

const SUCCESS = { ok: true, email: DEFAULT_EMAIL };
const CANCELLED = { ok: false, error: 'Sign-in cancelled — you can retry whenever you want.' };
const NAMELESS = { loggedIn: true, email: '' };

const jwt = (claims: unknown) => `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`;

test.each<[string, unknown, unknown]>([
  ['an older layout', { id_token: jwt({ email: 'añ@b.c' }) }, { loggedIn: true, email: 'añ@b.c' }],
  [
    "the address in the vendor's claim",
    { tokens: { id_token: jwt({ 'https://api.openai.com/auth': { email: 'a@b.c' } }) } },
    { loggedIn: true, email: 'a@b.c' },
  ],
  ['a token of two parts', { id_token: jwt({ email: 'a@b.c' }).replace('.signature', '') }, NAMELESS],
  ['undecodable claims', { id_token: 'a.%%%.c' }, NAMELESS],
  ['null', null, SIGNED_OUT],
  ['half a text', '{"tokens":', SIGNED_OUT],
])('a sign-in file with %s', async (_case, content, status) => {
  const { signIn, profile } = await openSignIn();
  put(profile, { 'zuv-codex/auth.json': typeof content === 'string' ? content : JSON.stringify(content) });
  expect(signIn.codexAuthInfo()).toEqual(status);
});

test('a second press joins the attempt, and ChatGPT alone opens the application', async () => {
  const { invoke, signIn, codex, clis, window } = await openSignIn();
  clis.ensureCodex.mockImplementation(async (onStage) => onStage?.('Installing…'));
  codex.scriptCommand('login', [{ do: 'gate', name: 'browser' }]);
  const first = invoke('auth:codex-login');
  await heldAt(codex, 'login', 'browser');
  const second = invoke('auth:codex-login');
  codex.open('browser');

  expect(await Promise.all([first, second])).toEqual([SUCCESS, SUCCESS]);
  expect(codex.runs()).toHaveLength(1);
  expect(window.send.mock.calls).toEqual([
    ['codex:stage', 'Installing…'],
    ['codex:stage', 'Opening your browser to sign in to ChatGPT…'],
    ['codex:stage', 'Installing…'],
  ]);
  expect(signIn.sessionType()).toBe('codex');
  expect(signIn.authInfo().codex).toEqual({ loggedIn: true, email: DEFAULT_EMAIL });
});

test.each<[string, Scenario, unknown]>([
  ['a new file', [{ do: 'finish' }, { do: 'exit', code: 1 }], SUCCESS],
  ['the old file', 'crash', { ok: false, error: 'Sign-in was not completed (codex exited 1).' }],
])('after a revoked session, exit code 1 with %s', async (_case, scenario, answer) => {
  const { invoke, signIn, codex } = await openSignIn();
  codex.signIn('revoked@example.com');
  signIn.markCodexSignedOut();
  codex.scriptCommand('login', scenario);
  expect(await invoke('auth:codex-login')).toEqual(answer);
  expect(signIn.codexAuthInfo().loggedIn).toBe(answer === SUCCESS);
  expect(signIn.codexAuthGen()).toBe(answer === SUCCESS ? 1 : 0);
});

test.each<[string, Scenario, unknown]>([
  ['ends the wait for the browser', 'hang', CANCELLED],
  ['ends a program that ignores it', [{ do: 'ignoreTerm' }, { do: 'hang' }], CANCELLED],
  ['loses against a file that is written', [{ do: 'finish' }, { do: 'hang' }], SUCCESS],
])('a cancel %s', async (_case, scenario, answer) => {
  const { invoke, codex, clock } = await openSignIn();
  codex.scriptCommand('login', scenario);
  const attempt = invoke('auth:codex-login');
  await heldAt(codex, 'login', 'hang');
  expect(await invoke('auth:codex-login-cancel')).toEqual({ ok: true });
  await clock.advance(2_000);
  expect(await attempt).toEqual(answer);
  expect(await invoke('auth:codex-login')).toEqual(SUCCESS);
});

test('no browser opens after a cancel during the installation, a failed installation or a failed start', async () => {
  const { invoke, codex, clis } = await openSignIn();
  clis.ensureCodex.mockImplementationOnce(async () => void (await invoke('auth:codex-login-cancel')));
  expect(await invoke('auth:codex-login')).toEqual(CANCELLED);
  clis.ensureCodex.mockRejectedValueOnce(new Error('No network.'));
  expect(await invoke('auth:codex-login')).toEqual({
    ok: false,
    error: expect.stringContaining('(No network.)'),
  });
  rmSync(codex.path);
  expect(await invoke('auth:codex-login')).toEqual({ ok: false, error: expect.stringContaining('ENOENT') });
  expect(codex.runs()).toEqual([]);
});

test('a lost session is told once, and reads as signed out while its file stays', async () => {
  const { signIn, codex, window, buildAppMenu } = await openSignIn();
  codex.signIn();
  await signIn.refreshAuthInfo();
  signIn.markCodexSignedOut();
  signIn.markCodexSignedOut();
  await expect.poll(() => signIn.authInfo().codex, { timeout: 20_000 }).toEqual(SIGNED_OUT);
  expect(buildAppMenu).toHaveBeenCalledTimes(2);
  expect(window.send.mock.calls).toEqual([['codex:session-ended']]);
  expect(signIn.codexAuthFileOk()).toBe(true);
});

test('a refused session counts again once a later run is served, and no earlier one', async () => {
  const { signIn, codex, window } = await openSignIn();
  codex.signIn();
  signIn.followCodex(Promise.resolve(true));
  signIn.markCodexSignedOut();
  signIn.followCodex(Promise.resolve(false));
  expect(signIn.codexAtWork()).toBe(2);
  await expect.poll(signIn.codexAtWork).toBe(0);
  expect(signIn.codexAuthInfo()).toEqual(SIGNED_OUT);

  signIn.followCodex(Promise.resolve(true));
  await expect.poll(() => signIn.authInfo().codex.loggedIn, { timeout: 20_000 }).toBe(true);
  expect(window.send.mock.calls).toEqual([['codex:session-ended'], ['zuv:auth-changed']]);

  signIn.markCodexSignedOut();
  codex.signIn('renewed@example.com');
  expect(signIn.codexAuthInfo().loggedIn).toBe(true);
});

test('the page hears also of a refused session that the served run itself has renewed', async () => {
  const { signIn, codex, window } = await openSignIn();
  codex.signIn();
  signIn.markCodexSignedOut();
  const renew = () => codex.signIn('renewed@example.com');
  signIn.followCodex(
    Promise.resolve()
      .then(renew)
      .then(() => true),
  );
  await expect.poll(() => window.send.mock.calls).toEqual([['codex:session-ended'], ['zuv:auth-changed']]);
  expect(signIn.authInfo().codex.email).toBe('renewed@example.com');
});

test.each([
  ['cli', 'cli'],
  ['codex', undefined],
] as const)('a sign-in keeps a %s session, and a sign-out leaves %s', async (type, left) => {
  const { invoke, signIn } = await openSignIn();
  signIn.saveSession({ type });
  await invoke('auth:codex-login');
  expect(signIn.sessionType()).toBe(type);
  expect(await invoke('auth:codex-logout')).toBe(true);
  expect(signIn.sessionType()).toBe(left);
  expect(signIn.authInfo().codex).toEqual(SIGNED_OUT);
  expect(signIn.codexAuthGen()).toBe(2);
});

test("a sign-out needs no working program, and leaves the user's own Codex home alone", async () => {
  const { signIn, codex, clock, world, profile } = await openSignIn();
  put(world.home, { '.codex/auth.json': '{}' });
  codex.signIn();
  codex.scriptCommand('logout', 'hang');
  const signedOut = signIn.codexLogout();
  await heldAt(codex, 'logout', 'hang');
  expect(codex.runs('logout')[0]?.env.CODEX_HOME).toBe(join(profile, 'zuv-codex'));
  await clock.advance(10_000);
  expect([await signedOut, signIn.codexAuthFileOk()]).toEqual([true, false]);

  codex.signIn();
  rmSync(codex.path);
  expect([await signIn.codexLogout(), signIn.codexAuthFileOk()]).toEqual([true, false]);
  expect(existsSync(join(world.home, '.codex/auth.json'))).toBe(true);
});

test('a sign-out whose file stays says so, and revives no revoked session', async () => {
  const { invoke, signIn, codex, refused } = await openSignIn();
  codex.signIn();
  codex.always('crash', 'logout');
  signIn.markCodexSignedOut();
  refused.add('unlink');
  expect(await invoke('auth:codex-logout')).toBe(false);
  expect(signIn.codexAuthInfo()).toEqual(SIGNED_OUT);
});
