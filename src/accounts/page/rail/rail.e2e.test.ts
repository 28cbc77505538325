/*
 * Drives the rail in a browser page whose api calls get scripted answers. The helper sets the
 * standing answers first, then refreshes the models and announces new usage, so that the rail is
 * drawn from them. Tests change an answer and emit the matching event, or act by mouse and
 * keyboard, and then read the cards, menus, focus and notices. Sign-ins, usage and the service's
 * settings arrive separately, so several tests hold one back or send another in the middle of a
 * gesture.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import type { UsageSnapshot } from '../../records.ts';

const openPage = chatPages();

const IN = { loggedIn: true, email: 'a@b.c' };
const OUT = { loggedIn: false, email: '' };
const EVERYONE = { claude: IN, codex: IN, grok: { ...IN, installed: true } };
const KEY = `zuv_${'a1'.repeat(10)}`;

/**
 * Only Claude's session figure varies, which lets a test see that new figures have arrived. A
 * folded card tells what is left of the tightest limit: with a session of 40 and a week of 75
 * used, Claude has 25% left, and Codex 100 − 92 = 8%.
 */
const usageOf = (session: number): UsageSnapshot => ({
  claude: { session, weekly: 75, sessionReset: null, weeklyReset: null, capped: [] },
  openai: { session: null, weekly: 92, sessionReset: null, weeklyReset: null },
  grok: { available: false },
  burn: false,
  savings: { pct: 43, wouldTokens: 500_000 },
});

async function open(signIns: object = EVERYONE, service = { enabled: true, configured: false }) {
  const opened = await openPage();
  const { page, api, inside } = opened;
  await page.setViewportSize({ width: 1440, height: 900 });
  await api.always('vaultSurface', []);
  await api.always('authInfo', signIns);
  await api.always('subscriptionsState', service);
  await api.always('usageGet', usageOf(40));
  // The page may have read its sign-ins before the answers above were set, so they are asked for
  // again.
  await inside.evaluate(({ accounts }) => accounts.refreshModels());
  await api.emit('onUsageUpdated');
  await page.click('.brandlabel');
  return {
    ...opened,
    /** Each card's lines, without the signs of its buttons. */
    cards: async () => {
      // A line without a letter, digit or underscore is dropped, which leaves out buttons that
      // show only a sign.
      const texts = await page.locator('.rail-house').allInnerTexts();
      return texts.map((text) =>
        text
          .split(/\n+/)
          .filter((line) => /\w/.test(line))
          .join(' | '),
      );
    },
    house: (id: string) => page.locator(`[data-house=${id}]`),
    items: () => page.getByRole('menuitem').allTextContents(),
    mainModel: () => inside.evaluate(({ accounts }) => accounts.appModel()),
    focused: () => page.evaluate(() => document.activeElement?.className),
  };
}

test('each house shows its model and what is left, or its sign-in; the active one first', async () => {
  // Grok is neither signed in nor installed here, so its card offers to install it; once it is
  // installed, further down, the card offers to connect.
  const { page, api, inside, cards } = await open({ claude: IN, codex: IN, grok: { ...OUT, installed: false } });
  expect(await cards()).toEqual([
    'Claude | Opus 5 | Esfuerzo | Alto | Sesión | 40% | Semanal | 75%',
    'Codex | 8% restante',
    'Instalar Grok',
  ]);
  expect(await page.textContent('#railSavings')).toContain('43% de tokens');
  expect(await page.innerText('#railMain')).toMatch(/^Claude\s+Opus 5$/);

  // A refused sign-in counts as none, although it still says that it is logged in.
  await api.always('authInfo', { ...EVERYONE, claude: { ...IN, refused: true } });
  await api.emit('onAuthChanged');
  expect(await cards()).toContain('Iniciar sesión con Claude');

  // Paid by key, the house keeps its model and effort, but a warning and a sign-in button take the
  // place of the limits.
  await api.always('authInfo', { ...EVERYONE, claude: { loggedIn: true, email: '', paidByKey: true } });
  await api.emit('onAuthChanged');
  const paidByKey = 'Sin suscripción: cada uso se cobra a la clave ANTHROPIC_API_KEY de tu entorno.';
  expect(await cards()).toContain(`Claude | Opus 5 | Esfuerzo | Alto | ${paidByKey} | Iniciar sesión con Claude`);

  await api.always('authInfo', { claude: OUT, codex: IN, grok: { ...OUT, installed: true } });
  await api.emit('onAuthChanged');
  expect(await cards()).toEqual([
    'Codex | GPT-5.5 | Esfuerzo | Alto | Semanal | 92%',
    'Iniciar sesión con Claude',
    'Conectar Grok',
  ]);
  await page.click('text=Iniciar sesión con Claude');
  expect(await api.calls('oauth')).toHaveLength(1);

  // The long name becomes the main model's, so it is drawn in the rail; a scroll width above the
  // client width would mean that it pushes the column wider.
  const isTooWide = await inside.evaluate(({ accounts: { MODEL_CATALOG, selectMainModel }, ui }) => {
    MODEL_CATALOG.openai.models.push({ id: 'gpt-9', name: 'GPT 9 Experimental Preview With A Long Name' });
    selectMainModel('gpt-9');
    return ui.$('zuvModels').scrollWidth > ui.$('zuvModels').clientWidth;
  });
  expect(isTooWide).toBe(false);
});

test('a card folds by key and by press, and a drop puts houses in order without folding one', async () => {
  const { page, inside, house, cards, focused, stored, toast } = await open();
  await house('openai').locator('.rail-fold').focus();
  await page.keyboard.press('Enter');
  // The focus must still be on the fold button after the redraw, or the next Enter would not reach
  // it.
  expect([(await cards())[1], await focused()]).toEqual([
    'Codex | GPT-5.5 | Esfuerzo | Alto | Semanal | 92%',
    'rail-fold',
  ]);
  await page.keyboard.press('Enter');
  expect(await house('openai').evaluate((card) => getComputedStyle(card).outlineStyle)).toBe('solid');
  await house('claude').locator('.rail-label').click();
  // A double click unfolds Grok once. Were both halves counted, it would be folded again and show
  // two parts instead of five.
  await house('grok').dblclick({ position: { x: 20, y: 12 } });
  expect((await cards()).map((card) => card.split(' | ').length)).toEqual([2, 2, 5]);
  await house('grok').locator('.rail-label').click();

  const onto = (id: string, y: number) =>
    house('grok')
      .locator('.rail-label')
      .dragTo(house(id), { targetPosition: { x: 20, y } });
  // Three pixels from the top is the upper half of the Codex card, so Grok lands before it.
  await onto('openai', 3);
  expect([await stored('railOrder'), await cards()]).toEqual([
    ['claude', 'grok', 'openai', 'gemini'],
    ['Claude | 25% restante', 'Grok | Grok 4.5', 'Codex | 8% restante'],
  ]);
  // On the active house the height does not matter: the dropped one goes to the front of the
  // stored order.
  await onto('claude', 30);
  expect(await stored('railOrder')).toEqual(['grok', 'claude', 'openai', 'gemini']);

  await inside.evaluate(({ conversations }) => conversations.setPanelModel(conversations.createPanel(), 'gpt-5.4'));
  // The first click resets the one panel that has a model of its own. The second is ignored, or
  // its notice of nothing to reset would replace the count.
  await page.dblclick('#railReset');
  expect(await toast()).toContain('(1)');
});

test("a house's list stays open while figures arrive, and a pick there leaves the main model", async () => {
  const { page, api, inside, house, items, focused, mainModel } = await open();
  await inside.evaluate(({ app }) => {
    app.neighbours.turns.isModelExhausted = (id) => id === 'gpt-5.4';
  });
  // Unfolds the card, as its model button is needed next.
  await house('openai').click();
  const pick = house('openai').locator('.rail-pick');
  await pick.click();
  await api.always('usageGet', usageOf(90));
  await api.emit('onUsageUpdated');
  expect(await items()).toEqual(['GPT-5.5 ✓', 'GPT-5.4 · límite', 'GPT-5.4 Mini']);
  // The press closes the list, and the click that follows it must not open it again.
  await pick.click();
  expect(await items()).toEqual([]);
  // A click made by key has a detail of 0, so it opens the list even though the last press closed
  // this very one.
  await pick.press('Enter');
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  expect([await pick.textContent(), await focused(), await mainModel()]).toEqual([
    'GPT-5.4',
    'rail-pick',
    'claude-opus-5',
  ]);
  await pick.click();
  // The tick has moved to the picked model, so the default one is now named as such. A model at
  // its limit can still be picked and then bears both marks.
  expect(await items()).toEqual(['GPT-5.5 · por defecto', 'GPT-5.4 · límite ✓', 'GPT-5.4 Mini']);
  await page.keyboard.press('Escape');

  await page.click('#railMain');
  await page.click('#railMain');
  expect(await items()).toEqual([]);
  // The first click opens the menu, the second press closes it, and the second click, with a
  // detail of 2, opens it again. The menu therefore ends open.
  await page.dblclick('#railMain');
  await page.click('text=Codex ›');
  await page.click('text=GPT-5.4 Mini');
  // The pick changes the main model, and its house moves to the top.
  expect([await mainModel(), await page.locator('.rail-label').first().textContent()]).toEqual([
    'gpt-5.4-mini',
    'Codex',
  ]);
});

test('a press, an open list and the focus outlive new figures and a new sign-in', async () => {
  const { page, api, house, items, focused } = await open();
  const pick = house('claude').locator('.rail-pick');
  const tell = async (session: number) => {
    await api.always('usageGet', usageOf(session));
    await api.emit('onUsageUpdated');
  };
  // The figures arrive between press and release. A browser sends the click to the button only if
  // the same element gets both, so a redraw must not replace it.
  await pick.hover();
  await page.mouse.down();
  await tell(60);
  await page.mouse.up();
  expect((await items()).length).toBeGreaterThan(3);
  await tell(80);
  await api.emit('onAuthChanged');
  expect(await house('claude').innerText()).toContain('80%');
  // The list still belongs to this button after the redraws, so the press closes it for good.
  await pick.click();
  expect(await items()).toEqual([]);
  await pick.press('Enter');
  await tell(90);
  await api.emit('onAuthChanged');
  await page.keyboard.press('Escape');
  expect(await focused()).toBe('rail-pick');
});

test('whoever saves no key where none is stored is asked for one', async () => {
  const { page, toast } = await open();
  // The service is not in use without a key, so its card starts folded.
  await page.click('#railService summary');
  await page.click('#railSaveKey');
  expect(await toast()).toBe('Aún no hay ninguna clave guardada: pega la tuya.');
});

test('with the accounts service in use its card and the main model are all there is', async () => {
  const { page, api, cards, toast } = await open(EVERYONE, { enabled: true, configured: true });
  const connection = () => page.textContent('#railConnection');
  expect([await cards(), await page.isVisible('#railReset'), await connection()]).toEqual([
    [],
    false,
    'Comprobando conexión…',
  ]);
  // Available accounts are the connected less the paused: Claude has 2 − 1 = 1, in the singular,
  // and Codex 2 − 3, which is raised to 0. Grok is absent from the answer and gets no row.
  const providers = { claude: { connected: 2, total: 2, paused: 1 }, codex: { connected: 2, total: 3, paused: 3 } };
  await api.answer('subscriptionsConnect', { ok: true, connected: true, providers, checkedAt: 1 });
  expect([await connection(), await page.innerText('#railAccounts')]).toEqual([
    'Conexión correcta',
    expect.stringMatching(/^Claude\s+1 disponible\s+Codex\s+0 disponibles$/),
  ]);

  await page.click('#railSaveKey');
  expect(await toast()).toBe('La clave guardada se conserva.');
  // The spaces are trimmed before the key is sent.
  await page.fill('#railKey', ` ${KEY} `);
  // What is being typed outlives a redraw.
  await api.emit('onAuthChanged');
  await page.press('#railKey', 'Enter');
  expect(await api.calls('subscriptionsSetKey')).toEqual([[KEY]]);
  await api.answer('subscriptionsSetKey', { ok: false, error: 'invalid_api_key' });
  // The field is emptied after a refusal too, so the key does not stay on the page.
  expect([await toast(), await page.inputValue('#railKey')]).toEqual([
    'No se pudo guardar la clave: invalid_api_key',
    '',
  ]);

  // The button is disabled during the check and loses the focus, which must come back to it
  // afterwards.
  await page.focus('#railProbe');
  await page.keyboard.press('Enter');
  expect(await connection()).toBe('Comprobando conexión…');
  await api.fail('subscriptionsConnect', 'no handler');
  expect([await connection(), await page.evaluate(() => document.activeElement?.id)]).toEqual([
    'Sin conexión',
    'railProbe',
  ]);
  await page.click('#railServiceSwitch');
  await api.always('subscriptionsState', { enabled: false, configured: true });
  // With the sign-ins held back, the three houses can only come from the redraw that precedes the
  // refresh.
  await api.hold('authInfo');
  await api.answer('subscriptionsSetEnabled', { enabled: false, configured: true });
  // At once, and also while the sign-ins are being read.
  await api.emit('onUsageUpdated');
  expect(await page.isChecked('#railServiceSwitch')).toBe(false);
  expect([await api.calls('subscriptionsSetEnabled'), (await cards()).length]).toEqual([[[false]], 3]);
  expect(await page.textContent('#railServiceState')).toBe('Ahora mismo: sesiones locales');
});

test('a new key shows at once, and a late answer about the old one is none about it', async () => {
  // The service is off but has a key, so drawing its card already starts a check, which stays
  // unanswered for now.
  const { page, api, cards } = await open(EVERYONE, { enabled: false, configured: true });
  await page.click('#railService summary');
  await page.fill('#railKey', KEY);
  await page.press('#railKey', 'Enter');
  await api.hold('authInfo');
  await api.answer('subscriptionsSetKey', { ok: true, enabled: true, configured: true, connectedAt: 1 });
  // This answers the check of the old key. Saving has started another with a higher number, so the
  // result is dropped and the rail goes on waiting.
  await api.answer('subscriptionsConnect', { ok: false, error: 'invalid_api_key' });
  expect([await cards(), await page.textContent('#railConnection')]).toEqual([[], 'Comprobando conexión…']);
});

test('in a narrow window the rail comes over the board when asked', async () => {
  const { page, focused } = await open();
  const isShown = () => page.isVisible('#zuvModels');
  // Where it stands beside the others, a press on it takes no keys from them.
  await page.click('.rail h2');
  expect(await page.evaluate(() => document.activeElement === document.body)).toBe(true);
  await page.setViewportSize({ width: 900, height: 700 });
  expect(await isShown()).toBe(false);
  await page.click('#railToggle');
  await page.click('#railMain');
  await page.click('text=Claude ›');
  await page.click('text=Fable 5.1');
  // A pick from the menu must not count as a press outside, which would close the rail.
  expect([await isShown(), await page.innerText('#railMain')]).toEqual([true, expect.stringContaining('Fable 5.1')]);
  await page.click('.rail h2');
  await page.keyboard.press('Escape');
  // Escape closes the rail and hands the focus to the button that opened it.
  expect([await isShown(), await focused()]).toEqual([false, 'bar-btn']);
  await page.click('#railToggle');
  await page.click('#zuvBoardTitle');
  expect(await isShown()).toBe(false);
  await page.click('#railToggle');
  // Walking backwards, the focus leaves the rail by way of its toggle, and the rail closes once it
  // has reached the board.
  for (const _ of ['SUSCRIPCIONES', 'railToggle', 'a card of the board']) await page.keyboard.press('Shift+Tab');
  expect(await isShown()).toBe(false);
});
