// A provider's program runs on the server, and its user signs in from a browser elsewhere.
import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { startWeb } from '../../test/web.ts';

/**
 * The part behind "#" belongs to the code: the test pastes the whole, and at the end looks for the
 * whole in the files.
 */
const CODE = 'hunter2hunter2#state';
const DEVICE_CODE = 'ABCD-12345';

test('a first visit signs in to Claude, also after the tab was closed, and then to ChatGPT', async () => {
  const web = await startWeb();
  const { claude, codex, folder } = web.world;
  const first = await web.open();
  await first.getByRole('button', { name: 'Iniciar sesión con Claude' }).click();
  // The address is read before the tab closes, since its query is one of the secrets looked for at
  // the end.
  const link = await first.getByRole('link', { name: 'Abrir autorización' }).getAttribute('href');
  await first.close();

  const page = await web.open();
  const dialog = page.getByRole('dialog', { name: 'Conectar' });
  const field = dialog.getByLabel('Código de autorización');
  // An empty field is sent first. The complaint has to stand in one place only, not in the dialog
  // and once more elsewhere on the page.
  await field.press('Enter');
  await dialog.getByText('Código inválido').waitFor();
  expect(await page.getByText('Código inválido').count()).toBe(1);
  await field.fill('half');
  await page.keyboard.press('Enter');
  await dialog.getByText('the full code').waitFor();
  await field.fill(CODE);
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
  await page.locator('.panel textarea').first().waitFor();
  // One run for the whole sign-in: neither the closed tab nor the two refused codes have started
  // the program again.
  expect(claude.runs('login')).toHaveLength(1);

  // The gate holds each login of this program until `open('allowed')`, so the first can be
  // cancelled while it still waits. It has to be set before the click that starts the program.
  codex.always([{ do: 'gate', name: 'allowed' }], 'login');
  await page.click('.brandlabel');
  const connect = page.getByRole('button', { name: 'Iniciar sesión con ChatGPT' });
  await connect.click();
  await dialog.getByText(DEVICE_CODE).waitFor();
  await page.keyboard.press('Escape');
  await page.getByText('Conexión cancelada.').waitFor();
  await dialog.waitFor({ state: 'detached' });

  await connect.click();
  await dialog.getByText(DEVICE_CODE).waitFor();
  codex.open('allowed');
  await page.getByText(/^ChatGPT connected/).waitFor();
  await dialog.waitFor({ state: 'detached' });
  // Each secret becomes a pair for grep, "-e" and the text itself, and "-F" takes it literally.
  // Without a link `new URL` throws here, so the search never runs with a secret left out.
  const secrets = [CODE, new URL(link ?? '').search, DEVICE_CODE].flatMap((secret) => ['-e', secret]);
  // "-l" prints the names of files that hold any of the secrets, so an empty output means that
  // none was found under the folder.
  expect(spawnSync('grep', ['-rlF', ...secrets, folder]).stdout.toString()).toBe('');
});
