/*
 * Checks the accounts menu both as data and as behaviour: which labels a sign-in state gives, and
 * what a click does to the ports, the page and the notices. Each test calls setUp, which builds
 * the items once from fake ports, then reads their labels or runs a click through choose. Dialog
 * answers must be queued before the click, for they are used up in order.
 */
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import type { GrokStatus, GrokUsage } from '../../accounts/records.ts';
import { type AccountPorts, accountsMenu } from './accounts-menu.ts';

const GROK: GrokStatus = { installed: true, loggedIn: true, email: 'g@x.ai', userId: '', authMode: 'oidc' };
/**
 * 37.5 lies halfway between two whole percents, so the expected '38% restante' also pins the
 * rounding: Math.round(37.5) is 38.
 */
const USAGE: GrokUsage = { available: true, usedPercent: 62.5, remainingPercent: 37.5, tier: 'Heavy', periodEnd: '' };
/**
 * The leftover address shows that a signed-out account reads 'sin sesión' even when an email is
 * known.
 */
const SIGNED_OUT = { loggedIn: false, email: 'old@x' };
const failing = () => Promise.reject(new Error('failed'));

function setUp(grok: GrokStatus | undefined, changes: Partial<AccountPorts> = {}) {
  const context = testContext();
  const ports = {
    authInfo: () => ({ claude: { loggedIn: true, email: '' }, codex: SIGNED_OUT, grok }),
    refreshAuthInfo: vi.fn(async () => {}),
    sessionType: () => 'grok',
    clearLogin: vi.fn(),
    claudeAtWork: () => 0,
    codexAtWork: () => 0,
    claudeLogout: failing,
    grokUsage: () => USAGE,
    grokLogout: async () => ({ loggedIn: false }),
    grokUpdate: async () => ({ ok: true }),
    refreshUsage: async () => {},
    ...changes,
  };
  // The labels are settled here, so a test has to pass its state to setUp; a change made
  // afterwards would not reach these items.
  const items = accountsMenu(context, ports);
  return {
    context,
    ports,
    items,
    // Hands back the promise of the click, so the checks after it see finished work. A label that
    // is not in the menu gives undefined without an error, so it must match exactly, above all
    // where a test expects no call.
    choose: async (label: string) => items.find((item) => item.label === label)?.click?.(),
  };
}

// In the last case the usage port throws, as JSON.parse gets no JSON: the tier and the percentage
// drop out, and the account stays.
test.each<[GrokStatus | undefined, () => GrokUsage, string]>([
  [undefined, () => USAGE, 'Grok: no instalado'],
  [{ ...GROK, loggedIn: false }, () => USAGE, 'Grok: sin sesión'],
  [GROK, () => USAGE, 'Grok: g@x.ai · Heavy · 38% restante'],
  [GROK, () => JSON.parse('unreadable'), 'Grok: g@x.ai'],
])('the lines of the accounts, case %#', (grok, grokUsage, line) => {
  const lines = setUp(grok, { grokUsage }).items.filter((item) => item.enabled === false);
  expect(lines.map((item) => item.label)).toEqual(['Claude: con sesión', 'ChatGPT: sin sesión', line]);
});

test('where only a key pays, the menu says so and offers the sign-in', () => {
  // loggedIn is true here, yet paidByKey outranks it in the line and in the choice of items. The
  // third label is undefined because a separator has none.
  const authInfo = () => ({ claude: { loggedIn: true, email: '', paidByKey: true as const }, codex: SIGNED_OUT });
  const labels = setUp(undefined, { authInfo }).items.map(({ label }) => label);
  expect(labels.slice(0, 3)).toEqual([
    'Claude: sin suscripción, paga la clave de tu entorno',
    'Iniciar sesión con Claude',
    undefined,
  ]);
});

test('the page is signed out of Claude even when the CLI fails', async () => {
  // claudeLogout rejects by default in setUp, which makes this the failing CLI.
  const { context, ports, choose } = setUp(GROK);
  await choose('Cerrar sesión de Claude');
  expect(ports.clearLogin).toHaveBeenCalledOnce();
  expect(context.window.send).toHaveBeenCalledWith('logout');
});

test('signing out of Claude while its agents work says so first, and takes a no', async () => {
  const { context, ports, choose } = setUp(GROK, { claudeAtWork: () => 2 });
  const { message } = context.shell.dialogs;
  // The answers are button indexes: 1 is 'Cancelar' and 0 is 'Cerrar sesión', so the first click
  // must change nothing and the second must go through.
  message.mockResolvedValueOnce(1).mockResolvedValueOnce(0);
  await choose('Cerrar sesión de Claude');
  expect(message).toHaveBeenCalledWith(expect.objectContaining({ message: expect.stringContaining('2 agentes') }));
  expect(ports.clearLogin).not.toHaveBeenCalled();
  await choose('Cerrar sesión de Claude');
  expect(ports.clearLogin).toHaveBeenCalledOnce();
});

test('so does signing out of ChatGPT', async () => {
  const codex = { loggedIn: true, email: '' };
  // By default ChatGPT is signed out in setUp and the menu would hold no sign-out to click, hence
  // a state of its own.
  const { context, choose } = setUp(GROK, { codexAtWork: () => 1, authInfo: () => ({ claude: codex, codex }) });
  context.shell.dialogs.message.mockResolvedValueOnce(1).mockResolvedValueOnce(0);
  await choose('Cerrar sesión de ChatGPT');
  expect(context.window.send).not.toHaveBeenCalled();
  await choose('Cerrar sesión de ChatGPT');
  expect(context.window.send.mock.calls).toEqual([['logout-chatgpt']]);
});

test('signing out of Grok lets the page look for whoever is still signed in', async () => {
  const { context, choose } = setUp(GROK);
  await choose('Cerrar sesión de Grok');
  expect(context.window.send).toHaveBeenCalledWith('zuv:auth-changed');
});

// The number counts the calls of clearLogin. It is 1 just where Grok's logout succeeds and
// sessionType gives 'grok'; with 'cli', or with Grok still signed in, the application's own login
// stays.
test.each<[string, Partial<AccountPorts>, string[], number]>([
  ['Cerrar sesión de Grok', {}, [], 1],
  ['Cerrar sesión de Grok', { sessionType: () => 'cli' }, [], 0],
  [
    'Cerrar sesión de Grok',
    { grokLogout: async () => ({ loggedIn: true }) },
    ['No se pudo cerrar la sesión de Grok.'],
    0,
  ],
  ['Actualizar Grok Build', {}, ['Grok Build está actualizado.'], 0],
  ['Actualizar Grok Build', { grokUpdate: failing }, ['No se pudo actualizar Grok.'], 0],
  [
    'Actualizar Grok Build',
    { grokUpdate: async () => ({ ok: true, skipped: true }) },
    ['No se pudo actualizar Grok.'],
    0,
  ],
])('%s, case %#', async (label, changes, notifications, sessionsCleared) => {
  const { context, ports, choose } = setUp(GROK, changes);
  await choose(label);
  expect(context.shell.notifications.show.mock.calls.map(([{ body }]) => body)).toEqual(notifications);
  expect(ports.clearLogin).toHaveBeenCalledTimes(sessionsCleared);
});

test('without a browser the menu tells the address of the xAI Console', async () => {
  const { context, choose } = setUp(GROK);
  vi.spyOn(context.shell.opener, 'openExternal').mockImplementation(failing);
  await choose('Abrir xAI Console');
  const { xaiConsole } = context.services.endpoints;
  expect(context.shell.notifications.show.mock.calls).toEqual([
    [expect.objectContaining({ body: `No se pudo abrir ${xaiConsole}` })],
  ]);
});
