import { expect, test } from 'vitest';
import { heldAt, openSignIn, shownBy } from '../../../../test/sign-in.ts';
import { DEFAULT_EMAIL, SETUP_TOKEN } from '../../../../test/standins/index.ts';
import { createWorld } from '../../../../test/world.ts';

async function openOnServer(world = createWorld()) {
  const opened = await openSignIn({ world, modes: { ZUV_WEB_MODE: true } });
  return { ...opened, shown: () => shownBy(opened.broker) };
}

test('Claude gives its link and takes the code, and the new sign-in takes over from the own token', async () => {
  const world = createWorld();
  world.env.ANTHROPIC_API_KEY = 'sk-of-a-project';
  const { invoke, signIn, claude, broker, shown } = await openOnServer(world);
  await invoke('claude:tokenSet', SETUP_TOKEN);
  claude.signIn('ana@example.com');
  const answer = invoke('auth:oauth');
  const { id, url } = await shown();
  expect(url).toMatch(/^https:\/\/claude\.ai\/oauth\/authorize\?z-[\w-]+$/);
  await broker.input(id, 'half');
  await expect.poll(() => broker.state()?.complaint).toContain('the full code');
  await broker.input(id, 'code#state');
  expect(await answer).toEqual({ ok: true });
  expect([signIn.sessionType(), signIn.zuvClaudeToken()]).toEqual(['cli', '']);
  expect(signIn.authInfo().claude.email).toBe('ana@example.com');
  expect(claude.runs('login').map(({ env }) => [env.ANTHROPIC_API_KEY, env.BROWSER])).toEqual([
    [undefined, '/bin/true'],
  ]);
});

test('ChatGPT gives a device code, and a lost session is over', async () => {
  const { invoke, signIn, codex, shown, broker } = await openOnServer();
  codex.signIn('lost@example.com');
  signIn.markCodexSignedOut();
  codex.scriptCommand('login', [{ do: 'gate', name: 'allowed' }]);
  const answer = invoke('auth:codex-login');
  expect((await shown()).url).toBe('https://auth.openai.com/codex/device');
  await expect.poll(() => broker.state()?.code).toBe('ABCD-12345');
  codex.open('allowed');
  expect(await answer).toEqual({ ok: true, email: DEFAULT_EMAIL });
  expect([signIn.sessionType(), signIn.codexAuthGen(), signIn.authInfo().codex.loggedIn]).toEqual(['codex', 1, true]);
});

test.each([
  ['auth:oauth', 'claude'],
  ['auth:codex-login', 'codex'],
] as const)('%s takes no success that leaves the old credentials', async (channel, program) => {
  const { invoke, signIn, [program]: standin } = await openOnServer();
  standin.signIn();
  standin.scriptCommand('login', 'empty');
  expect(await invoke(channel)).toEqual({ ok: false, error: 'No se completó la conexión con el proveedor.' });
  expect(signIn.isLoggedIn()).toBe(false);
});

test("the page's own cancel ends the ChatGPT sign-in", async () => {
  const { invoke, codex } = await openOnServer();
  codex.scriptCommand('login', 'hang');
  const answer = invoke('auth:codex-login');
  await heldAt(codex, 'login', 'hang');
  expect(await invoke('auth:codex-login-cancel')).toEqual({ ok: true });
  expect(await answer).toEqual({ ok: false, error: 'Conexión cancelada.' });
});
