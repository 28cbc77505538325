import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageBench, startPageBench } from '../../../test/page.ts';
import { vaultEntry } from '../../../test/vault-entry.ts';
import { KEPT_PROJECT } from '../kept.ts';
import type * as vault from './index.ts';

let bench: PageBench<{ vault: typeof vault }>;

beforeAll(async () => {
  bench = await startPageBench(['vault']);
});
afterAll(() => bench?.close());

test.each([
  ['a vault that another key opens', { ok: false, error: 'vault_unavailable', locked: 'copia /a/.zuv-keyseed' }, true],
  ['a vault that opens', [], false],
])('%s is told of: %j, %s', async (_, answer, told) => {
  const { page, api, inside } = await bench.open();
  await inside.evaluate(({ vault, context }) => {
    const after = (_: number, act: () => void) => {
      act();
      return () => {};
    };
    vault.start({ ...context, clock: { ...context.clock, after } });
  });
  await api.answer('vaultSurface', answer);
  expect([await page.isVisible('#toast'), (await page.textContent('#toast'))?.includes('.zuv-keyseed')]).toEqual([
    told,
    told,
  ]);
});

test('Values that another person took are told at the top until the user was there, also in the next window', async () => {
  const lost = ['db', 'mail'].map((name) => ({
    ...vaultEntry(KEPT_PROJECT, `acme / ${name} (2026-06-01)`),
    lostWith: 'eva@ejemplo.es',
  }));
  for (const isThere of [false, true]) {
    const { page, api, inside } = await bench.open();
    await api.always('vaultLossesRead', undefined);
    await api.always('vaultSurface', isThere ? [...lost, vaultEntry('acme', 'otra')] : []);
    await inside.evaluate(({ vault, context }) => {
      const after = (ms: number, act: () => void) => {
        setTimeout(act, ms / 50);
        return () => {};
      };
      vault.start({ ...context, clock: { ...context.clock, after } });
    });
    if (!isThere) {
      await api.always('vaultSurface', lost);
      await api.emit('onVaultLost');
    }
    const notice = page.locator('#notices p');
    await expect
      .poll(() => notice.textContent())
      .toMatch(/eva@ejemplo\.es.*«valores anteriores»: acme \/ db \(2026-06-01\), acme \/ mail \(2026-06-01\)\.$/);
    await page.waitForTimeout(600);
    expect([await notice.count(), await api.calls('vaultLossesRead')]).toEqual([1, []]);
    await page.keyboard.press('a');
    await expect.poll(() => notice.count()).toBe(0);
    expect(await api.calls('vaultLossesRead')).toEqual([[lost.map(({ name }) => name)]]);
  }
});
