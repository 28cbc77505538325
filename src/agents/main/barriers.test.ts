import { expect, test } from 'vitest';
import { _barreraCli, raiseBarrier } from './barriers.ts';

test('a barrier that has taken the place of another outlives it', async () => {
  const first = raiseBarrier('codex');
  const wakes = _barreraCli.get('codex')?.then(() => _barreraCli.has('codex'));
  const second = raiseBarrier('codex');
  first.release();
  expect(await wakes).toBe(true);
  const standsAtWake = _barreraCli.get('codex')?.then(() => _barreraCli.has('codex'));
  second.release();
  expect(await standsAtWake).toBe(false);
});
