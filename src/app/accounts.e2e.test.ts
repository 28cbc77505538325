import { expect, test } from 'vitest';
import { launchApp, startApp } from '../../test/app.ts';
import { atDesk, onDisk, panelAt, write } from '../../test/at-desk.ts';
import { filesIn, put } from '../../test/files.ts';
import { isRunning } from '../../test/processes.ts';
import { errorLog } from '../../test/profile.ts';
import { heldAt } from '../../test/sign-in.ts';
import { startAccountsService } from '../../test/standins/accounts.ts';
import { DEFAULT_EMAIL } from '../../test/standins/index.ts';

test('ChatGPT alone opens the application, also after a restart, until its session is lost or ended', async () => {
  const first = await startApp();
  const { world } = first;
  // The gate holds the login open, so that the text about the browser can be seen before the
  // sign-in completes.
  world.codex.scriptCommand('login', [{ do: 'gate', name: 'browser' }]);
  await first.page.getByRole('button', { name: 'Iniciar sesión con ChatGPT' }).click();
  await first.page.getByText('Opening your browser to sign in to ChatGPT…').first().waitFor({ state: 'attached' });
  world.codex.open('browser');
  await first.page.locator('#chat').waitFor();
  await first.control.choose('Telvano', 'Salir de Telvano');
  await first.exitCode;

  // The same world brings back the profile of the first start, so the session must come from what
  // was stored there.
  const { page, control, main } = await startApp({ world });
  const menu = async () => JSON.stringify(await control.menu());
  expect(await page.locator('#chat').isVisible()).toBe(true);
  await expect.poll(menu).toContain(`ChatGPT: ${DEFAULT_EMAIL}`);

  // Not awaited here: the promise settles only when the session ends. The next `evaluate` is a
  // round trip to the page, after which the listener is in place; without it the run below could
  // end the session unheard.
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

test('the menu signs in to and out of both providers, and its lines follow', async () => {
  const { page, world, control } = await startApp();
  const menu = async () => JSON.stringify(await control.menu());
  const toast = () => page.textContent('#toast');
  async function choose(label: string): Promise<void> {
    // The menu names an entry by the state of the session, so the label may appear only some time
    // after the step before.
    await expect.poll(menu).toContain(label);
    await control.choose('Cuentas', label);
  }

  world.codex.scriptCommand('login', [{ do: 'gate', name: 'browser' }]);
  await choose('Iniciar sesión con ChatGPT');
  // Cancelling before the login process has reached its gate would not show that a running one is
  // ended.
  await heldAt(world.codex, 'login', 'browser');
  await expect.poll(() => page.textContent('#busyText')).toBe('Opening your browser to sign in to ChatGPT…');
  await page.click('#busyCancel');
  await expect.poll(toast).toBe('Sign-in cancelled — you can retry whenever you want.');
  expect(world.codex.runs('login').filter(({ pid }) => isRunning(pid))).toEqual([]);
  expect(await page.isVisible('#login')).toBe(true);

  // Nothing opens a gate this time, so the test gets on only because the script held just the
  // first login.
  await choose('Iniciar sesión con ChatGPT');
  await page.waitForSelector('.panel');
  expect(await toast()).toBe(`ChatGPT connected: ${DEFAULT_EMAIL}`);
  await choose('Iniciar sesión con Claude');
  await expect.poll(menu).toContain(`Claude: ${DEFAULT_EMAIL}`);
  await page.locator('#busyOverlay').waitFor({ state: 'hidden' });

  await choose('Cerrar sesión de ChatGPT');
  await expect.poll(toast).toBe('Logged out of ChatGPT.');
  expect(await menu()).toContain('ChatGPT: sin sesión');

  await choose('Cerrar sesión de Claude');
  await page.locator('#oauthBtn').waitFor();
  expect(await menu()).toContain('Claude: sin sesión');
  expect(errorLog(world)).toEqual([]);
});

test('signing out of Claude costs neither a draft nor the answer of an agent at work', async () => {
  const { page, world, control, holdNextTurn, gatedRun } = await atDesk({ uno: ['a', 'b'] });
  holdNextTurn();
  await write(page, 0, 'Trabaja');
  await gatedRun();
  await panelAt(page, 1).locator('textarea').fill('a medias');
  await expect.poll(async () => JSON.stringify(await control.menu())).toContain('Cerrar sesión de Claude');
  // The answer is laid ready first, because the menu choice itself brings up the dialog.
  await control.answerNextDialog(0);
  await control.choose('Cuentas', 'Cerrar sesión de Claude');
  await page.locator('#oauthBtn').waitFor();
  // The agent may finish only now, with the sign-in page already showing. Its answer is therefore
  // looked for on disk, where it must arrive without an open chat.
  world.claude.open('work');
  await expect.poll(() => onDisk(world, 'a')?.at(-1)).toBe('Listo.');

  await page.click('#oauthBtn');
  // After the new sign-in the draft is back in its panel, and that text field has the focus.
  expect(await page.locator('.panel textarea:focus').inputValue()).toBe('a medias');
});

test('the session passes to Claude after the sign-out of ChatGPT, through which the user came in', async () => {
  const { page, world, control, main } = await startApp();
  await page.click('#gptOauthBtn');
  await page.waitForSelector('.panel');
  // Claude gets its session behind the page's back, so ChatGPT is still the way by which the user
  // came in when it is signed out.
  world.claude.signIn();
  await control.choose('Cuentas', 'Cerrar sesión de ChatGPT');
  await expect.poll(() => main(({ context }) => context.accounts.signIn.sessionType())).toBe('cli');
});

test('the page sets up the accounts service and reads usage and models, and never sees a secret', async () => {
  const service = await startAccountsService();
  const { page, world, control, exitCode } = await startApp({
    signedIn: true,
    env: { QOR_MODELOS_LOCAL: service.origin },
  });
  // Written after the start: the list of Codex models must be read when the page asks for it, and
  // `gpt-new` shows that it came from this file.
  put(world.profile, { 'zuv-codex/models_cache.json': JSON.stringify({ models: [{ slug: 'gpt-new' }] }) });
  const wrongKey = `zuv_${'x'.repeat(20)}`;
  const answers = await page.evaluate(
    async ([wrong, key]) => {
      const { api } = window;
      // The properties are evaluated from top to bottom, each `await` before the next. The order
      // matters: the good key replaces the refused one, the listing and the trial need it, and the
      // service is switched off only after them.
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
  // The application quits before its files are read, so that what it writes on its way out is
  // searched too.
  await control.choose('Telvano', 'Salir de Telvano');
  await exitCode;
  const seen = JSON.stringify([answers, filesIn(world.profile), filesIn(world.root)]);
  // The page itself hands in both keys, yet neither they nor the leased tokens may come back in an
  // answer or stand in a file. The filter keeps those that were found, so a failure names them.
  const secrets = [wrongKey, service.key, ...service.leases.map(({ token }) => token)];
  expect(secrets.filter((secret) => seen.includes(secret))).toEqual([]);
});

test.each(['a quit', 'a crash', 'a bare exit', 'a hard kill and the next start'])(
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
    // Three of the six requests get a process and hang, and the other three wait for a slot. The
    // page counts all six as live.
    await expect.poll(() => runs().map(({ waitingAt }) => waitingAt)).toEqual(['hang', 'hang', 'hang']);
    expect(await app.page.evaluate(() => window.api.liveReqs())).toHaveLength(6);

    // `setImmediate` lets the call from the test return first, and has the parse error thrown
    // outside it, as an uncaught exception.
    if (ending === 'a quit') await app.control.choose('Telvano', 'Salir de Telvano');
    else if (ending === 'a crash') await app.main(() => void setImmediate(() => JSON.parse('broken')));
    else if (ending === 'a bare exit')
      await app.main(({ context }) => void setImmediate(() => context.shell.lifecycle.exit(1)));
    else await app.kill();
    await app.exitCode;
    // A hard kill leaves the application no chance to end its agents, so the next start has to.
    // After a crash it starts again by itself, and the test waits for that.
    if (ending === 'a hard kill and the next start') await launchApp({ world: app.world });
    if (ending === 'a crash') await app.relaunched();
    // Grandchildren count as well: ending only the CLI's own process would leave them running.
    const processes = () => runs().flatMap(({ pid, grandchildren }) => [pid, ...grandchildren]);
    await expect.poll(() => processes().filter(isRunning)).toEqual([]);
    // Still three, also after a new start: the requests that waited were dropped and not taken up
    // again.
    expect(runs()).toHaveLength(3);
  },
);
