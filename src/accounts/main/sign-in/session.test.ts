import { readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { heldAt, openSignIn } from '../../../../test/sign-in.ts';
import { DEFAULT_EMAIL, type Scenario, SETUP_TOKEN } from '../../../../test/standins/index.ts';
import type { HttpsClient } from '../../../base/main/https.ts';
import type { OAuthSession } from './index.ts';

const OAUTH: OAuthSession = { type: 'oauth', access_token: 'old-access', refresh_token: 'old-refresh', expires_at: 1 };

test.each<[string[], string | undefined]>([
  [['claude', 'codex', 'grok'], 'cli'],
  [['codex', 'grok'], 'codex'],
  [['grok'], 'grok'],
  [[], undefined],
])('with %j signed in, an obsolete session heals to %s', async (providers, type) => {
  const { invoke, signIn, secrets, claude, codex, grok } = await openSignIn();
  secrets.writeEncStore(secrets.files().sessionFile, '{"type":"password"}');
  if (providers.includes('claude')) claude.signIn();
  if (providers.includes('codex')) codex.signIn();
  grok.loggedIn = providers.includes('grok');
  expect(await invoke('auth:has')).toBe(type !== undefined);
  expect(signIn.sessionType()).toBe(type);
});

test('a session opens the next start without asking any program, until the sign-out', async () => {
  const { signIn, world } = await openSignIn();
  signIn.saveSession(OAUTH);
  const { invoke, claude, refused } = await openSignIn({ world });
  expect(await invoke('auth:has')).toBe(true);
  expect(claude.runs()).toEqual([]);

  refused.add('unlink');
  expect(await invoke('auth:logout')).toBe(false);
  refused.clear();
  expect([await invoke('auth:logout'), await invoke('auth:logout')]).toEqual([true, true]);
  expect(await invoke('auth:has')).toBe(false);
});

test('the file is private and encrypted, and is replaced whole or not at all', async () => {
  const { signIn, secrets, refused } = await openSignIn();
  const file = secrets.files().sessionFile;
  secrets.storeKey();
  writeFileSync(file, 'damaged', { mode: 0o644 });
  expect(signIn.loadSession()).toBeNull();
  signIn.saveSession(OAUTH);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readFileSync(file, 'latin1')).not.toContain('old-');

  refused.add('fsync');
  expect(() => signIn.saveSession({ type: 'cli' })).toThrow('EIO');
  expect(signIn.loadSession()).toEqual(OAUTH);
});

test('healing does not replace a session that was made while it waited', async () => {
  const { invoke, signIn, claude, codex } = await openSignIn();
  codex.signIn();
  claude.scriptCommand('status', [{ do: 'gate', name: 'late' }]);
  const has = invoke('auth:has');
  await heldAt(claude, 'status', 'late');
  signIn.saveSession({ type: 'cli' });
  claude.open('late');
  expect([await has, signIn.sessionType()]).toEqual([true, 'cli']);
});

test('without the key seed no sign-in claims a session, and the user and the log are told once', async () => {
  const { signIn, secrets, world } = await openSignIn();
  signIn.saveSession({ type: 'cli' });
  rmSync(secrets.files().seed);
  const { invoke, logError, claude, shell } = await openSignIn({ world });
  shell.dialogs.error.mockReturnValue(new Promise(() => {}));
  claude.signIn();
  const refusal = {
    ok: false,
    error: expect.stringMatching(/^\.zuv-keyseed is missing .* Restore the original seed\.$/),
  };
  expect([await invoke('auth:has'), await invoke('auth:has')]).toEqual([false, false]);
  expect(shell.dialogs.error.mock.calls).toEqual([['Telvano', expect.stringContaining('Restore the original seed.')]]);
  expect(await invoke('auth:oauth')).toEqual(refusal);
  expect(await invoke('auth:codex-login')).toEqual(refusal);
  expect(await invoke('claude:tokenSet', SETUP_TOKEN)).toEqual(refusal);
  expect(logError).toHaveBeenCalledOnce();

  const server = await openSignIn({ world, modes: { ZUV_WEB_MODE: true } });
  expect(await server.invoke('auth:has')).toBe(false);
  expect(server.shell.dialogs.error).not.toHaveBeenCalled();
});

test('two presses install what is missing and open the browser once, in place of another session', async () => {
  const { invoke, signIn, claude, clis, window } = await openSignIn();
  signIn.saveSession({ type: 'codex' });
  renameSync(claude.path, `${claude.path}.away`);
  let installed = () => {};
  const installation = new Promise<void>((resolve) => {
    installed = resolve;
  });
  clis.ensureRuntime.mockImplementation((onStage) => {
    onStage?.('Installing…');
    return installation;
  });
  const presses = Promise.all([invoke('auth:oauth'), invoke('auth:oauth')]);
  await expect.poll(() => clis.ensureRuntime.mock.calls.length).toBe(2);
  renameSync(`${claude.path}.away`, claude.path);
  installed();
  expect([...(await presses), await invoke('auth:oauth')]).toEqual([{ ok: true }, { ok: true }, { ok: true }]);
  const told = ['codex:stage', 'Installing…'];
  expect(window.send.mock.calls).toEqual([told, told]);
  expect(claude.runs('login')).toHaveLength(1);
  expect(signIn.sessionType()).toBe('cli');
  await expect.poll(() => signIn.authInfo().claude.email, { timeout: 20_000 }).toBe(DEFAULT_EMAIL);
});

test('a Claude that was installed by hand is enough where nothing can be downloaded', async () => {
  const { invoke, claude, clis, window } = await openSignIn();
  renameSync(claude.path, `${claude.path}.away`);
  clis.ensureRuntime.mockImplementation(async (onStage) => {
    onStage?.('Installing…');
    renameSync(`${claude.path}.away`, claude.path);
    throw new Error('No network.');
  });
  expect(await invoke('auth:oauth')).toEqual({ ok: true });
  expect(window.send.mock.calls).toEqual([
    ['codex:stage', 'Installing…'],
    ['codex:stage', ''],
  ]);
});

test('where a program can neither be found nor downloaded, both sign-ins say how to install it', async () => {
  const { invoke, claude, clis } = await openSignIn();
  rmSync(claude.path);
  for (const install of [clis.ensureRuntime, clis.ensureCodex]) install.mockRejectedValue(new Error('No network.'));
  for (const [channel, program, command] of [
    ['auth:oauth', 'claude', 'npm install -g @anthropic-ai/claude-code'],
    ['auth:codex-login', 'codex', 'npm install -g @openai/codex'],
  ] as const) {
    const error = `No se pudo iniciar sesión. Falta el programa «${program}»: vuelve a intentarlo, o instálalo tú con «${command}». (No network.)`;
    expect(await invoke(channel)).toEqual({ ok: false, error });
  }
});

test.each<[Scenario, string]>([
  ['empty', 'Sign-in was not completed.'],
  [
    'crash',
    'No se pudo iniciar sesión. Si el navegador no se abrió, vuelve a intentarlo desde el menú Cuentas. (login exited 1)',
  ],
])('a Claude sign-in that ends as "%s" makes no session', async (scenario, error) => {
  const { invoke, signIn, claude } = await openSignIn();
  claude.scriptCommand('login', scenario);
  expect(await invoke('auth:oauth')).toEqual({ ok: false, error });
  expect(signIn.isLoggedIn()).toBe(false);
});

test('a Claude sign-in whose browser tab was closed does not hold the next press', async () => {
  const { invoke, claude } = await openSignIn();
  claude.scriptCommand('login', 'hang');
  void invoke('auth:oauth');
  await heldAt(claude, 'login', 'hang');
  expect(await invoke('auth:oauth')).toEqual({ ok: true });
});

async function withTokenEndpoint(status: number, body: string) {
  const https = vi.fn<HttpsClient>(async () => ({ status, headers: {}, body: Buffer.from(body) }));
  const opened = await openSignIn({ services: { https } });
  opened.signIn.saveSession(OAUTH);
  return { ...opened, https };
}

test.each([
  ['{"access_token":"new","refresh_token":"next","expires_in":60}', 'next', 60_000],
  ['{"access_token":"new"}', 'old-refresh', 3_600_000],
])('two callers share one refresh, answered by %s', async (body, refresh_token, life) => {
  const { signIn, https, clock } = await withTokenEndpoint(200, body);
  const session = { type: 'oauth', access_token: 'new', refresh_token, expires_at: clock.now() + life };
  expect(await Promise.all([signIn.refreshOAuth(OAUTH), signIn.refreshOAuth(OAUTH)])).toEqual([session, session]);
  expect(signIn.loadSession()).toEqual(session);
  expect(https.mock.calls).toMatchObject([
    [{ method: 'POST', url: 'https://anthropic-console.invalid/v1/oauth/token' }],
  ]);
  expect(JSON.parse(String(https.mock.calls[0]?.[0].body))).toEqual({
    grant_type: 'refresh_token',
    refresh_token: 'old-refresh',
    client_id: expect.stringMatching(/^[\da-f-]{36}$/),
  });
});

test.each([
  [400, '{"error":"invalid_grant","error_description":"old-refresh has expired"}', '•••••• has expired'],
  [400, '{"error":"invalid_grant"}', 'invalid_grant'],
  [502, '<html>', 'refresh 502'],
  [200, '{}', 'refresh 200'],
])('a refresh answered by %i %s leaves the session as it was', async (status, body, message) => {
  const { signIn, https } = await withTokenEndpoint(status, body);
  await expect(signIn.refreshOAuth(OAUTH)).rejects.toThrow(new Error(message));
  await expect(signIn.refreshOAuth(OAUTH)).rejects.toThrow();
  expect(https).toHaveBeenCalledTimes(2);
  expect(signIn.loadSession()).toEqual(OAUTH);
});

test('a refresh does not replace a sign-in that came while it ran', async () => {
  const { signIn } = await withTokenEndpoint(200, '{"access_token":"new"}');
  const refreshed = signIn.refreshOAuth(OAUTH);
  signIn.saveSession({ type: 'cli' });
  await refreshed;
  expect(signIn.sessionType()).toBe('cli');
});

test('a refresh does not undo a sign-out that came while it ran', async () => {
  const { signIn } = await withTokenEndpoint(200, '{"access_token":"new"}');
  const refreshed = signIn.refreshOAuth(OAUTH);
  signIn.clearLogin();
  await refreshed;
  expect(signIn.isLoggedIn()).toBe(false);
});
