import { expect, test } from 'vitest';
import { type ChatPage, chatPages } from '../../../../test/chat-page.ts';

const open = chatPages();

const SERVICE_OFF = { enabled: true, configured: false };

async function signIn({ api, inside }: ChatPage, houses: string[], service = SERVICE_OFF) {
  await api.always('subscriptionsState', service);
  await api.always('authInfo', {
    claude: { loggedIn: houses.includes('claude') },
    codex: { loggedIn: houses.includes('codex') },
  });
  await inside.evaluate(({ accounts }) => accounts.refreshModels());
}

const mainModel = ({ inside }: ChatPage) => inside.evaluate(({ accounts }) => accounts.appModel());
const labels = ({ page }: ChatPage) => page.getByRole('menuitem').allTextContents();
const choose = ({ page }: ChatPage, name: string) => page.getByRole('menuitem', { name, exact: true }).click();

test('with ChatGPT alone the main model is its own before any live list answers, for this run only', async () => {
  const { api, inside } = await open();
  const first = await inside.evaluateHandle(({ accounts }) => {
    void accounts.refreshModels();
    return { model: accounts.appModelSettled().then(accounts.appModel) };
  });
  await api.fail('subscriptionsState', 'no handler');
  await api.answer('authInfo', { claude: { loggedIn: false }, codex: { loggedIn: true } });
  expect(await first.evaluate(({ model }) => model)).toBe('gpt-5.5');
  expect(await api.calls('setModel')).toEqual([['gpt-5.5']]);
  expect(await inside.evaluate(({ context }) => context.storage.getItem('selectedModel'))).toBeNull();
});

test('live lists move the main model up, rename the pills and publish a pick that only they hold', async () => {
  const opened = await open({ stored: { selectedCodexModel: 'gpt-6' } });
  const { api, inside, page } = opened;
  await inside.evaluate(({ conversations }) => conversations.setPanelModel(conversations.createPanel(), 'gpt-6'));
  await signIn(opened, ['claude', 'codex']);
  await api.answer('codexModels', [{ id: 'gpt-6', name: 'GPT Seis' }]);
  await api.fail('grokModels', 'no handler');
  await api.answer('claudeModels', [{ id: 'claude-opus-6', name: 'Opus 6' }]);
  expect(await mainModel(opened)).toBe('claude-opus-6');
  expect(await api.calls('setCodexModel')).toEqual([['gpt-5.5'], ['gpt-6']]);
  expect(await page.textContent('.model-pill.custom')).toBe('Modelo: OpenAI GPT Seis');
});

test('a signed-out house is left only on a real answer, and never while accounts are leased', async () => {
  const opened = await open({ stored: { selectedModel: 'gpt-5.4' } });
  const { api, inside } = opened;
  await signIn(opened, ['claude'], { enabled: true, configured: true });
  await api.always('subscriptionsState', SERVICE_OFF);
  await api.always('authInfo', {});
  await inside.evaluate(({ accounts }) => accounts.refreshModels());
  expect(await mainModel(opened)).toBe('gpt-5.4');

  await api.always('authInfo', { claude: { loggedIn: true }, codex: { loggedIn: false } });
  const overview = await inside.evaluateHandle(({ accounts, manager }) => {
    const shown: string[] = [];
    manager.managerView.scheduleRenderZuvBoard = () => void shown.push(accounts.appModel());
    return shown;
  });
  await api.emit('onCodexSessionEnded');
  expect(await mainModel(opened)).toBe('claude-opus-5');
  expect(await overview.jsonValue()).toContain('claude-opus-5');
});

test('the main chooser offers the houses that are signed in, and a pick wakes the waiting agents', async () => {
  const opened = await open();
  const { inside, page } = opened;
  const log = await inside.evaluateHandle(({ app }) => {
    const log: unknown[] = [];
    app.neighbours.turns.isModelExhausted = (id) => id === 'gpt-5.4';
    app.neighbours.turns.unparkModel = (id) => log.push(id);
    app.neighbours.turns.resumeTokenWaiters = (force) => log.push(force);
    return log;
  });
  const openFor = async (...houses: string[]) => {
    await signIn(opened, houses);
    await inside.evaluate(({ accounts }) => accounts.openMainModelChooser(40, 60));
  };

  await openFor();
  expect(await page.textContent('#toast')).toBe('Inicia sesión en una casa de IA primero');
  await openFor('claude');
  expect((await labels(opened)).slice(0, 3)).toEqual(['Fable 5.1', 'Fable 5', 'Opus 5 ✓']);
  await openFor('claude', 'codex');
  await choose(opened, 'Claude › ✓');
  await choose(opened, '← Casas');
  await choose(opened, 'Codex ›');
  expect(await labels(opened)).toEqual(['← Casas', 'GPT-5.5', 'GPT-5.4 · límite', 'GPT-5.4 Mini']);
  await choose(opened, 'GPT-5.4 · límite');
  expect([await mainModel(opened), await log.jsonValue()]).toEqual(['gpt-5.4', ['gpt-5.4', true]]);

  await inside.evaluate(({ accounts }) => accounts.selectHouseModel('claude', 'claude-fable-5'));
  expect(await mainModel(opened)).toBe('gpt-5.4');
  await inside.evaluate(({ accounts }) => accounts.selectHouseModel('openai', 'gpt-5.5'));
  expect(await mainModel(opened)).toBe('gpt-5.5');
});

test('with the accounts service in use, the models of every house can be chosen', async () => {
  const opened = await open();
  await signIn(opened, [], { enabled: true, configured: true });
  await opened.inside.evaluate(({ accounts }) => accounts.openMainModelChooser(40, 60));
  expect(await labels(opened)).toEqual(['Claude › ✓', 'Codex ›', 'Grok ›']);
  await choose(opened, 'Codex ›');
  await choose(opened, 'GPT-5.4');
  expect(await mainModel(opened)).toBe('gpt-5.4');
});

test('a main model that changes by itself is told until the user has been there, and returns while nobody looks', async () => {
  const opened = await open({ stored: { selectedModel: 'gpt-5.4' } });
  const { api, page } = opened;
  const notices = () => page.locator('#notices').textContent();
  await page.clock.install();
  await signIn(opened, ['claude']);
  const left = 'ChatGPT no tiene sesión: el modelo principal es ahora Opus 5, y volverá a ser GPT-5.4 cuando la tenga.';
  await page.clock.runFor(60_000);
  expect(await notices()).toBe(left);

  await api.always('authInfo', { claude: { loggedIn: true }, codex: { loggedIn: true } });
  await page.clock.runFor(4 * 60_000);
  await expect.poll(notices).toMatch(/^ChatGPT vuelve a estar disponible/);
  expect(await mainModel(opened)).toBe('gpt-5.4');
  await page.keyboard.press('Shift');
  await page.clock.runFor(9_000);
  expect(await notices()).not.toBe('');
  await page.clock.runFor(1_000);
  expect(await notices()).toBe('');
});

test('the next start tells nothing again, whoever asks first for the live lists', async () => {
  const opened = await open({ stored: { selectedModel: 'gpt-5.4', lastMainModel: 'claude-opus-5' } });
  for (const lists of ['codexModels', 'grokModels', 'claudeModels'] as const) await opened.api.always(lists, []);
  await opened.inside.evaluate(({ accounts }) => accounts.refreshModelCatalog());
  await signIn(opened, ['claude']);
  expect([await mainModel(opened), await opened.page.textContent('#notices')]).toEqual(['claude-opus-5', '']);
});

test("the chooser of an own model begins with the application's, and is flat without a choice of houses", async () => {
  const opened = await open();
  const openFor = async (...houses: string[]) => {
    await signIn(opened, houses);
    await opened.inside.evaluate(({ accounts }) => accounts.openLoopModelChooser(40, 60, 'gpt-5.4', () => {}));
    return labels(opened);
  };
  const head = 'Modelo de la app (Claude Opus 5)';
  expect(await openFor('claude', 'codex')).toEqual([head, 'Claude ›', 'GPT › ✓']);
  await choose(opened, 'GPT › ✓');
  expect(await labels(opened)).toEqual([head, '← Casas', 'GPT-5.5', 'GPT-5.4 ✓', 'GPT-5.4 Mini']);
  expect(await openFor('claude')).toHaveLength(8);
  expect(await openFor()).toEqual(expect.arrayContaining(['Claude · Opus 5', 'OpenAI · GPT-5.4 ✓', 'Grok · Grok 4.5']));
});
