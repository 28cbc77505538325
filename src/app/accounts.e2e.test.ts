import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { filesIn, put } from '../../test/files.ts';
import { isRunning } from '../../test/processes.ts';
import { errorLog } from '../../test/profile.ts';
import { startAccountsService } from '../../test/standins/accounts.ts';
import { DEFAULT_EMAIL } from '../../test/standins/index.ts';

test('ChatGPT alone opens the application, also after a restart, until its session is lost or ended', async () => {
  const first = await startApp();
  const { world } = first;
  world.codex.scriptCommand('login', [{ do: 'gate', name: 'browser' }]);
  await first.page.getByRole('button', { name: 'Iniciar sesión con ChatGPT' }).click();
  await first.page.getByText('Opening your browser to sign in to ChatGPT…').first().waitFor({ state: 'attached' });
  world.codex.open('browser');
  await first.page.locator('#chat').waitFor();
  await first.control.choose('Telvano', 'Salir de Telvano');
  await first.exitCode;

  const { page, control, main } = await startApp({ world });
  const menu = async () => JSON.stringify(await control.menu());
  expect(await page.locator('#chat').isVisible()).toBe(true);
  await expect.poll(menu).toContain(`ChatGPT: ${DEFAULT_EMAIL}`);

  const ended = page.evaluate(() => new Promise((heard) => window.api.onCodexSessionEnded(() => heard(true))));
  await page.evaluate(() => 'listening');
  const result = await main(({ context }) => context.agents.codexExec({ prompt: 'standin:lostSession' }));
  expect([result.error, await ended]).toEqual([expect.stringContaining('reconnect ChatGPT'), true]);
  await expect.poll(menu).toContain('ChatGPT: sin sesión');

  expect(await page.evaluate(() => window.api.codexLogout())).toBe(true);
  await page.reload();
  await page.locator('#gptOauthBtn').waitFor();
  expect(errorLog(world)).toEqual([]);
});

test('the page sets up the accounts service and reads usage and models, and never sees a secret', async () => {
  const service = await startAccountsService();
  const { page, world, control, exitCode } = await startApp({
    signedIn: true,
    env: { QOR_MODELOS_LOCAL: service.origin },
  });
  put(world.profile, { 'zuv-codex/models_cache.json': JSON.stringify({ models: [{ slug: 'gpt-new' }] }) });
  const wrongKey = `zuv_${'x'.repeat(20)}`;
  const answers = await page.evaluate(
    async ([wrong, key]) => {
      const { api } = window;
      return {
        refused: await api.subscriptionsSetKey(wrong),
        accepted: await api.subscriptionsSetKey(key),
        listing: await api.subscriptionsConnect(),
        trial: await api.subscriptionsCredential('codex'),
        off: await api.subscriptionsSetEnabled(false),
        usage: await api.usageGet(),
        models: [await api.claudeModels(), await api.codexModels(), await api.modelsFresh('claude')],
        latency: await api.latenciaUltimas(),
      };
    },
    [wrongKey, service.key] as const,
  );
  expect(answers).toMatchObject({
    refused: { ok: false, error: expect.stringContaining('HTTP 401') },
    accepted: { ok: true, enabled: true, configured: true },
    listing: { ok: true, providers: { claude: { connected: 1 }, codex: { connected: 1 } } },
    trial: { ok: true, credential: { accountId: '2', available: true } },
    off: { enabled: false, configured: true },
    usage: { claude: null, openai: null, savings: { pct: 0 } },
    models: [[], [{ id: 'gpt-new' }], { ok: false }],
    latency: { turnos: [] },
  });
  await control.choose('Telvano', 'Salir de Telvano');
  await exitCode;
  const seen = JSON.stringify([answers, filesIn(world.profile), filesIn(world.root)]);
  const secrets = [wrongKey, service.key, ...service.leases.map(({ token }) => token)];
  expect(secrets.filter((secret) => seen.includes(secret))).toEqual([]);
});

test.each(['a quit', 'a crash', 'a bare exit'])(
  '%s leaves no agent behind and starts none that waited',
  async (ending) => {
    const app = await startApp({ signedIn: true });
    const { claude, codex } = app.world;
    await app.main(({ context: { agents } }) => {
      const prompt = 'standin:stubborn';
      for (const n of [1, 2, 3]) {
        void agents.claudePrompt({ reqId: `claude${n}`, prompt, model: 'claude-opus-5' });
        void agents.codexExec({ reqId: `codex${n}`, prompt });
      }
    });
    const runs = () => [...claude.runs('turn'), ...codex.runs('turn')];
    await expect.poll(() => runs().map(({ waitingAt }) => waitingAt)).toEqual(['hang', 'hang', 'hang']);
    expect(await app.page.evaluate(() => window.api.liveReqs())).toHaveLength(6);

    if (ending === 'a quit') await app.control.choose('Telvano', 'Salir de Telvano');
    else if (ending === 'a crash') await app.main(() => void setImmediate(() => JSON.parse('broken')));
    else await app.main(({ context }) => void setImmediate(() => context.shell.lifecycle.exit(1)));
    await app.exitCode;
    if (ending === 'a crash') await app.relaunched();
    const processes = () => runs().flatMap(({ pid, grandchildren }) => [pid, ...grandchildren]);
    await expect.poll(() => processes().filter(isRunning)).toEqual([]);
    expect(runs()).toHaveLength(3);
  },
);
