/*
 * Takes a shared project through the real view, a test service and a second installation without a
 * page, then back. Each side sees the other's change only after a sync, so the order of the steps
 * matters.
 */
import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { startShareService } from '../../test/share-service.ts';
import { openVaultShares } from '../../test/vault-shares.ts';

test('A project that is shared in the view reaches the other person, and what he adds comes back into the view', async () => {
  const service = await startShareService();
  const [ana, eva] = [service.join('ana@example.org'), service.join('eva@example.org')];
  const atEva = openVaultShares(eva);
  await atEva.sync();
  const { page } = await startApp({ ...ana.app, signedIn: true });
  await page.evaluate(() => window.api.vaultSet('acme', 'db', 'hunter2'));
  await page.click('#tbVault');
  await page.click('header >> text="acme"', { button: 'right' });
  await page.click('text="Compartir estas credenciales…"');
  await page.fill('#vshEmail', 'eva@example.org');
  await page.keyboard.press('Enter');
  // Eva's next sync has to find the share, so it waits until the view shows this word.
  await page.waitForSelector('text="compartido"');

  await atEva.sync();
  const [share] = await atEva.shares();
  // The mirror's name ends in part of the share's id, so it is read here, not written out.
  const mirror = share?.project ?? '';
  expect(atEva.values()).toEqual({ [mirror]: { db: 'hunter2' } });
  await atEva.set('mail', 'of eva', mirror);
  await atEva.sync();
  await page.evaluate(() => window.api.vaultSyncNow());
  await page.waitForSelector('summary >> text="mail"');
});
