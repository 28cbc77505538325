import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageBench, startPageBench } from '../../../test/page.ts';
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
