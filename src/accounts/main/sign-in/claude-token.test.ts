import { spawn } from 'node:child_process';
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openSignIn } from '../../../../test/sign-in.ts';
import { SETUP_TOKEN, type Step } from '../../../../test/standins/index.ts';
import { createWorld } from '../../../../test/world.ts';
import type { Services } from '../../../base/main/services.ts';
import type { ProviderCredential } from '../../records.ts';
import { createTurnScope, inTurnScope } from '../turn-scope.ts';

const TOKEN = 'T'.repeat(40);
const tokenFile = (profile: string) => join(profile, 'claude-oauth.enc');

test.each<[string, unknown, boolean]>([
  ['a line break after it', `${'a'.repeat(40)}\n`, true],
  ['4096 characters and padding', `${'._~+/-aZ'.repeat(512)}==`, true],
  ['39 characters', 'a'.repeat(39), false],
  ['4097 characters', 'a'.repeat(4097), false],
  ['three signs of padding', `${TOKEN}===`, false],
  ['two lines', `${TOKEN}\n${TOKEN}`, false],
  ['no text', [TOKEN], false],
])('a token with %s', async (_case, token, accepted) => {
  const { invoke, signIn } = await openSignIn();
  await invoke('claude:tokenSet', TOKEN);
  const refusal = { ok: false, error: 'Ese token no tiene el formato esperado.' };
  expect(await invoke('claude:tokenSet', token)).toEqual(accepted ? { ok: true } : refusal);
  expect(signIn.zuvClaudeToken()).toBe(accepted ? String(token).trim() : TOKEN);
});

test('the token is stored encrypted, and outlives a start until it is forgotten', async () => {
  const { invoke, world, profile } = await openSignIn();
  await invoke('claude:tokenSet', TOKEN);
  expect(readFileSync(tokenFile(profile), 'latin1')).not.toContain(TOKEN);
  expect(statSync(tokenFile(profile)).mode & 0o777).toBe(0o600);

  const second = await openSignIn({ world });
  expect(await second.invoke('claude:tokenState')).toEqual({ ok: true, own: true });
  expect(await second.invoke('claude:tokenForget')).toEqual({ ok: true });
  expect(await second.invoke('claude:tokenForget')).toEqual({ ok: true });
  expect(await (await openSignIn({ world })).invoke('claude:tokenState')).toEqual({ ok: true, own: false });
});

test('a damaged file is no token, and stays', async () => {
  const { signIn, profile } = await openSignIn();
  writeFileSync(tokenFile(profile), 'damaged');
  expect(signIn.zuvClaudeToken()).toBe('');
  expect(readFileSync(tokenFile(profile), 'utf8')).toBe('damaged');
});

test('a failing disk is reported: the old token stays in use after a store, and not after a forget', async () => {
  const { invoke, signIn, refused } = await openSignIn();
  const failure = { ok: false, error: expect.stringContaining('EIO') };
  await invoke('claude:tokenSet', TOKEN);
  refused.add('rename').add('unlink');
  expect(await invoke('claude:tokenSet', SETUP_TOKEN)).toEqual(failure);
  expect(signIn.zuvClaudeToken()).toBe(TOKEN);
  expect(await invoke('claude:tokenForget')).toEqual(failure);
  expect(signIn.zuvClaudeToken()).toBe('');
});

test('children get the token in place of an API key, except those that act on the global sign-in', async () => {
  const world = createWorld();
  Object.assign(world.env, { ANTHROPIC_API_KEY: 'key', CLAUDE_CODE_OAUTH_TOKEN: "the user's" });
  const { invoke, signIn, claude } = await openSignIn({ world });
  expect(signIn.claudeSpawnEnv().ANTHROPIC_API_KEY).toBe('key');
  expect(signIn.codexRunEnv().CLAUDE_CODE_OAUTH_TOKEN).toBeUndefined();
  await invoke('claude:tokenSet', TOKEN);
  const env = signIn.claudeSpawnEnv({ ANTHROPIC_API_KEY: 'other', CLAUDE_CODE_OAUTH_TOKEN: 'other', EXTRA: '1' });
  expect(env).toMatchObject({ CLAUDE_CODE_OAUTH_TOKEN: TOKEN, EXTRA: '1' });
  expect(env).not.toHaveProperty('ANTHROPIC_API_KEY');

  await signIn.claudeLoggedIn();
  await signIn.claudeLogin();
  await signIn.claudeLogout();
  expect(await invoke('claude:tokenSetup')).toEqual({ ok: true });
  expect(claude.runs().map((run) => [run.command, run.env.CLAUDE_CODE_OAUTH_TOKEN, run.env.ANTHROPIC_API_KEY])).toEqual(
    [
      ['status', TOKEN, undefined],
      ['login', "the user's", 'key'],
      ['logout', "the user's", 'key'],
      ['setup-token', "the user's", 'key'],
    ],
  );
  for (const env of [signIn.codexEnv(), signIn.codexRunEnv()]) expect(env.CLAUDE_CODE_OAUTH_TOKEN).toBe(SETUP_TOKEN);
});

test("only a Codex turn that holds a lease leaves the application's own Codex home", async () => {
  const { signIn, profile } = await openSignIn();
  const own = join(profile, 'zuv-codex');
  const scope = createTurnScope(profile, 'codex', 'leased');
  const homes = () => inTurnScope(scope, () => [signIn.codexEnv().CODEX_HOME, signIn.codexRunEnv().CODEX_HOME]);
  expect(homes()).toEqual([own, own]);
  scope.cred = {} as ProviderCredential;
  expect(homes()).toEqual([own, join(scope.dir, 'codex')]);
});

const stdout = (text: string): Step => ({ do: 'stdout', text });

test.each<[string, Step[], string]>([
  ['two tokens', [stdout(`${SETUP_TOKEN}\r\n  ${TOKEN}\r\nBye`)], TOKEN],
  ['a token after a flood', [stdout('noise \n'.repeat(30_000)), stdout(TOKEN)], TOKEN],
  ['a line so long that only its end is kept', [stdout(`${'a'.repeat(32_838)}${' '.repeat(32_700)}`)], ''],
  ['a token inside a sentence', [stdout(`Request ${TOKEN} failed\n`)], ''],
  ['a token on standard error', [{ do: 'stderr', text: `${TOKEN}\n` }], ''],
])('the set-up prints %s', async (_case, steps, token) => {
  const { invoke, signIn, claude, logError } = await openSignIn();
  claude.scriptCommand('setup-token', [...steps, { do: 'exit', code: 1 }]);
  const refusal = { ok: false, error: 'La sesión de Claude no devolvió ningún token. Vuelve a intentarlo.' };
  expect(await invoke('claude:tokenSetup')).toEqual(token ? { ok: true } : refusal);
  expect(signIn.zuvClaudeToken()).toBe(token);
  expect(logError).not.toHaveBeenCalled();

  rmSync(claude.path);
  expect(await invoke('claude:tokenSetup')).toEqual(refusal);
});

/** The system's keychain tool is played by a shell script. */
async function withKeychain(script: string, platform: NodeJS.Platform = 'darwin') {
  const start = vi.fn((_tool, _args, options) => spawn('/bin/sh', ['-c', script], options));
  const opened = await openSignIn({ services: { platform, spawn: start as unknown as Services['spawn'] } });
  return { ...opened, start };
}

const ENTRY = `echo '{"claudeAiOauth":{"accessToken":"from-keychain"}}'`;

test.each<[NodeJS.Platform, string, string, number]>([
  ['darwin', ENTRY, 'from-keychain', 1],
  ['darwin', 'echo nonsense', '', 1],
  ['darwin', 'exit 44', '', 1],
  ['linux', ENTRY, '', 0],
])('the keychain on %s, for %s', async (platform, script, token, starts) => {
  const { signIn, start } = await withKeychain(script, platform);
  expect(await Promise.all([signIn.claudeOAuthToken(), signIn.claudeOAuthToken()])).toEqual([token, token]);
  expect(start).toHaveBeenCalledTimes(starts);
});

test('a keychain question that nobody answers ends', async () => {
  const { signIn, clock, start } = await withKeychain('exec sleep 600');
  const token = signIn.claudeOAuthToken();
  await clock.advance(30_000);
  expect(await token).toBe('');
  expect(start.mock.results[0]?.value.killed).toBe(true);
});
