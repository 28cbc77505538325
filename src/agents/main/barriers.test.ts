import { expect, test, vi } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { _barreraCli, raiseBarrier, raiseEarlyBarrier } from './barriers.ts';

const MINUTE = 60_000;

test('the barrier of npm takes the place of the early one and outlives its expiry', async () => {
  const clock = manualClock();
  const early = raiseEarlyBarrier(clock, 'codex');
  expect([..._barreraCli.keys()]).toEqual(['codex']);
  const wakes = vi.fn();
  void _barreraCli.get('codex')?.then(wakes);

  await clock.advance(14 * MINUTE);
  const npm = raiseBarrier('codex');
  await clock.advance(0);
  expect([early.expired, wakes.mock.calls.length]).toEqual([false, 0]);

  await clock.advance(MINUTE);
  expect([early.expired, wakes.mock.calls.length]).toEqual([true, 1]);
  early.release();
  const standsAtWake = _barreraCli.get('codex')?.then(() => _barreraCli.has('codex'));
  npm.release();
  expect(await standsAtWake).toBe(false);
});

test('an early barrier released in time never counts as expired', async () => {
  const clock = manualClock();
  const early = raiseEarlyBarrier(clock, 'claude');
  early.release();
  expect(_barreraCli.size).toBe(0);
  await clock.advance(20 * MINUTE);
  expect(early.expired).toBe(false);
});
