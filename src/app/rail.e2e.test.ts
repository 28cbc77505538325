import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { put } from '../../test/files.ts';
import { pointAtRoot } from '../../test/profile.ts';
import { startAccountsService } from '../../test/standins/accounts.ts';
import { createWorld } from '../../test/world.ts';

test("the rail shows the stored usage, and a pasted key brings the service's accounts", async () => {
  const service = await startAccountsService();
  const world = createWorld();
  pointAtRoot(world);
  world.claude.signIn();
  const reset = new Date(Date.now() + 3_600_000).toISOString();
  const claude = { session: 40, weekly: 75, sessionReset: reset, weeklyReset: reset, capped: [] };
  put(world.profile, { 'usage-cache.json': JSON.stringify({ at: Date.now(), claude }) });
  const { page } = await startApp({ world, env: { QOR_MODELOS_LOCAL: service.origin } });
  await page.setViewportSize({ width: 1440, height: 900 });
  await page.click('.brandlabel');
  await expect.poll(() => page.locator('.rail-window-head').allTextContents()).toEqual(['Sesión40%', 'Semanal75%']);
  await page.click('#railService summary');
  await page.fill('#railKey', service.key);
  await page.press('#railKey', 'Enter');
  await expect.poll(() => page.textContent('#railConnection')).toBe('Conexión correcta');
  expect(await page.locator('#railAccounts').textContent()).toBe('Claude1 disponibleCodex1 disponible');
  expect([await page.locator('.rail-house').count(), await page.inputValue('#railKey')]).toEqual([0, '']);
});
