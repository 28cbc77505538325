/*
 * Drives the vault's view in a real page, with the answers of the main process replaced by ones
 * that each test sets. openVault sets the first answers, starts the modules `ui` and `vault` on
 * one context, and draws the list. A test then changes an answer and either renders again, emits
 * an event or acts as the user, and reads the result from the page. An answer given with `always`
 * stays in force until it is replaced, so it has to be set before the action that asks for it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageBench, startPageBench } from '../../../../test/page.ts';
import { vaultEntry as entry } from '../../../../test/vault-entry.ts';
import type * as ui from '../../../ui/page/index.ts';
import type { VaultShareEntry } from '../../channels.ts';
import { KEPT_PROJECT } from '../../kept.ts';
import type * as vault from '../index.ts';

/**
 * Shared by the tests; each gets a page of its own from `bench.open()`.
 */
let bench: PageBench<{ ui: typeof ui; vault: typeof vault }>;

beforeAll(async () => {
  bench = await startPageBench(['ui', 'vault']);
});
// The `?.` covers a bench that failed to start, so that the first error is not hidden by a second
// one.
afterAll(() => bench?.close());

/**
 * With an empty name this is the share of a whole project, because the view takes a falsy `entry`
 * for that. The id is 's1' unless a test overrides it.
 */
const share = (project: string, name: string): VaultShareEntry => ({
  shareId: 's1',
  label: name,
  owner: true,
  withEmail: 'ana@ejemplo.es',
  awaitingPeer: false,
  project,
  entry: name,
  scope: null,
});

/** The vault alone, in a window that shows a part of it. */
async function openVault(surface: unknown, shares: unknown = []) {
  // The answers must stand before `vault.start` and the first render, which may ask for them.
  const { page, api, inside } = await bench.open();
  await api.always('vaultSyncNow', { ok: true });
  await api.always('vaultShares', shares);
  await api.always('vaultSurface', surface);
  await api.always('shareService', { name: 'servicio.example', missing: '' });
  await inside.evaluate(({ ui, vault, context }) => {
    ui.start(context);
    vault.start(context);
    const view = document.getElementById('zuvVault') as HTMLElement;
    view.classList.remove('hidden');
    // A low, fixed height makes a long list scroll, which the test of the scroll position depends
    // on.
    view.style.height = '300px';
    // Only the vault, the toast and the confirmation remain in the body, so text selectors cannot
    // hit other parts of the window.
    document.body.replaceChildren(view, ...document.querySelectorAll('#toast, #confirmClose'));
  });
  const render = () => inside.evaluate(({ vault }) => vault.renderVault());
  await render();
  return { page, api, render, list: page.locator('#zuvVaultList') };
}

// The repaint brings one entry more, while the scroll position, the focus and the single open row
// have to be the same as before.
test('Whatever the user has open, in view and focused stays so over a repaint, and a name is only text', async () => {
  // If this were parsed as markup, an image element would appear in the list. It serves as project
  // and as entry name, so both places are tried.
  const hostile = '<img src=x onerror="document.title=1">';
  const entries = Array.from({ length: 40 }, (_, index) => entry('web', `Clave ${index}`));
  const { page, api, render } = await openVault([...entries, entry(hostile, hostile)]);
  await page.click('summary >> text="Clave 30"');
  const place = () =>
    page.evaluate(() => [
      document.querySelector('#zuvVaultList')?.scrollTop,
      document.activeElement?.textContent?.trim().startsWith('Clave 30'),
      document.querySelectorAll('details[open]').length,
    ]);
  const before = await place();
  expect(before).toEqual([expect.any(Number), true, 1]);
  // A list that had not scrolled would keep its position trivially, so the test insists on a real
  // offset first.
  expect(before[0]).toBeGreaterThan(100);
  await api.always('vaultSurface', [...entries, entry('web', 'Nueva'), entry(hostile, hostile)]);
  await render();
  // 40 numbered entries, the new one and the hostile one make 42 rows.
  expect([await place(), await page.locator('summary').count()]).toEqual([before, 42]);
  expect(await page.locator('#zuvVaultList img').count()).toBe(0);
  // Projects are sorted by code unit and "<" comes before "w", so the hostile project stands
  // first.
  expect(await page.locator('summary').first().textContent()).toContain(hostile);
});

// Three presses with two entries have to end on the last one.
test('The keyboard goes from the search to a row and on, and what is stored meanwhile comes in', async () => {
  const { page, api } = await openVault([entry('web', 'Clave 1'), entry('web', 'Clave 2')]);
  const focused = () => page.evaluate(() => document.activeElement?.querySelector('.vault-name')?.textContent);
  await page.fill('#zuvVaultSearch', 'clave');
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown']) await page.keyboard.press(key);
  expect(await focused()).toBe('Clave 2');
  await api.always(
    'vaultSurface',
    ['1', '2', '3'].map((name) => entry('web', `Clave ${name}`)),
  );
  // No render is called here: the event alone has to make the view read the entries again.
  await api.emit('onDashChanged');
  await page.waitForSelector('text="Clave 3"');
  // Exactly one element of the list can be reached with Tab. That is why a single Shift+Tab below
  // leads out of the list to the search.
  expect([await focused(), await page.locator('#zuvVaultList [tabindex="0"]').count()]).toEqual(['Clave 2', 1]);
  await page.keyboard.press('Shift+Tab');
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('zuvVaultSearch');
});

// The surface is either a list or an object that tells of a failure. The failure has to show its
// reason and hide the search; an empty list afterwards gives the other sentence in the same page.
test('A vault that does not open never looks empty, and says which file opens it', async () => {
  const { page, api, render, list } = await openVault({ ok: false, error: 'x', locked: 'Falta /a/.zuv-keyseed' });
  expect(await list.textContent()).toMatch(/^La bóveda no se pudo leer .*Falta \/a\/\.zuv-keyseed$/);
  expect(await page.isVisible('#zuvVaultSearch')).toBe(false);
  await api.always('vaultSurface', []);
  await render();
  expect(await list.textContent()).toMatch(/^Aún no hay credenciales guardadas/);
});

test('An entry is shared and unshared from its menu', async () => {
  const { page, api, list } = await openVault([entry('web', 'Clave')]);
  await api.always('vaultShare', { ok: false, error: 'self_share' });
  await page.click('summary', { button: 'right' });
  await page.click('text="Compartir esta credencial…"');
  await page.fill('#vshEmail', 'ana');
  await page.press('#vshEmail', 'Enter');
  // "ana" is no address, so it is refused in the page and the main process is not called.
  expect([await page.textContent('#vshErr'), await api.calls('vaultShare')]).toEqual([
    expect.stringMatching('válido'),
    [],
  ]);
  // The blanks around the address must be gone by the time it is sent, as the last call below
  // shows.
  await page.fill('#vshEmail', ' ana@ejemplo.es ');
  await page.press('#vshEmail', 'Enter');
  await page.waitForSelector('text="Ese eres tú."');
  // `to` is empty, so the toast has to name the typed address.
  await api.always('vaultShare', { ok: true, shareId: 's1', to: '', awaitingPeer: false });
  // Set before the click, because the pill depends on the list of shares and not on the answer to
  // sharing.
  await api.always('vaultShares', [share('web', 'Clave')]);
  await page.click('#vshGo');
  await page.waitForSelector('text="compartida"');
  expect(await page.textContent('#toast')).toBe('Credenciales compartidas con ana@ejemplo.es');
  const scope = { kind: 'entry', project: 'web', name: 'Clave' };
  expect((await api.calls('vaultShare')).at(-1)).toEqual(['ana@ejemplo.es', scope]);

  // The refusal comes first, since the share has to survive it for the second round. The code 'x'
  // is unknown, so the sentence stands without a reason.
  for (const [answer, told, pills] of [
    [{ ok: false, error: 'x' }, 'No se pudo dejar de compartir', 1],
    [{ ok: true }, 'Ya no se comparte', 0],
  ] as const) {
    await api.always('vaultUnshare', answer);
    await api.always('vaultShares', pills ? [share('web', 'Clave')] : []);
    // This time the menu is opened from the keyboard, on the focused row.
    await page.focus('summary');
    await page.keyboard.press('Shift+F10');
    await page.click('text="Dejar de compartir"');
    await page.click('#confirmYes');
    await page.waitForSelector(`#toast >> text="${told}"`);
    // Polled, because the toast is shown before vaultUnshare returns, and the list can change only
    // later.
    await expect.poll(() => list.locator('.h-share').count()).toBe(pills);
  }
});

// "old" and "mail" hold no entries, so only their shares keep them on the list. "web" still has
// one; its project share is too large and its entry share rests for another account, which gives
// the two notices.
test('A share without an entry stays on the list to be ended, and one whose changes do not arrive says so', async () => {
  const shares = [
    { ...share('web', ''), label: 'web', tooLarge: true },
    { ...share('old', ''), shareId: 's2', label: 'old' },
    { ...share('web', 'Clave'), restsFor: 'otra@ejemplo.es' },
    { ...share('mail', ''), shareId: 's3', owner: false },
  ];
  const { page, api, list, render } = await openVault([entry('web', 'Clave')], shares);
  expect(await list.locator('.vault-notice').allTextContents()).toEqual([
    expect.stringMatching(/^Pesa demasiado .*ana@ejemplo.es/),
    expect.stringContaining('otra@ejemplo.es'),
  ]);
  // For an owner, http_0 means that the share goes on, and the toast says that it is still listed.
  await api.always('vaultUnshare', { ok: false, error: 'http_0' });
  await page.click('header >> text="old"', { button: 'right' });
  await page.click('text="Dejar de compartir"');
  await page.click('#confirmYes');
  await page.waitForSelector(
    '#toast >> text="No se pudo dejar de compartir: el servicio no responde. Sigue en la lista"',
  );
  // The id is that of "old", which proves that the menu ended the share of the clicked header.
  expect(await api.calls('vaultUnshare')).toEqual([['s2']]);
  expect(await list.locator('header >> text="old"').count()).toBe(1);

  // Who leaves need not try again.
  await api.always('vaultShares', [{ ...shares[3], leaving: true }]);
  // http_0 is still the answer, but "mail" has another owner, so endFailure promises that the
  // share will end. The notice has the same sentence from the `leaving` flag.
  await page.click('header >> text="mail"', { button: 'right' });
  await page.click('text="Dejar de compartir"');
  await page.click('#confirmYes');
  for (const place of ['#toast', '.vault-notice']) {
    await page.waitForSelector(`${place} >> text="Se dejará de compartir en cuanto responda el servicio."`);
  }

  // The sync succeeds as a call and still reports a problem, which the view has to tell with the
  // name of the service.
  await api.always('vaultSyncNow', { ok: true, problem: 'http_401' });
  await render();
  await page.waitForSelector('#toast >> text=/^servicio.example ya no acepta tu cuenta/');
});

test('Of “general” the view marks what is shared, and says before that nothing else will be', async () => {
  const entries = ['equipo', 'banco'].map((name) => entry('general', name));
  // The kept project holds an entry too, so its header is there to be clicked at the end.
  const { page, api, list, render } = await openVault([...entries, entry(KEPT_PROJECT, 'general / banco')]);
  await page.click('header >> text="general"', { button: 'right' });
  await page.click('text="Compartir estas credenciales…"');
  const question = page.locator('#zuvVShareModal');
  await expect.poll(() => question.textContent()).toContain('Lo que guardes despues en «general» no se comparte');
  expect(await question.textContent()).toContain('su agente las lee en texto claro');
  await page.click('#vshClose');

  // A project share with a list of entries marks just those: "equipo" is in it, "banco" is not.
  await api.always('vaultShares', [{ ...share('general', ''), entries: ['equipo'] }]);
  await render();
  expect(await list.locator('summary:has(.h-share) .vault-name').allTextContents()).toEqual(['equipo']);
  // Credentials in the kept project are not shared, so its menu must not offer it.
  await page.click(`header >> text="${KEPT_PROJECT}"`, { button: 'right' });
  expect(await page.locator('text="Compartir estas credenciales…"').count()).toBe(0);
});
