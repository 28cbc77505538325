import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { startHeartbeat } from './heartbeat.ts';
import { waits } from './waits.ts';

/** A page whose thread is held by a blocking call from the start. */
function blockedPage(hungAfter?: number) {
  const clock = manualClock();
  const page = { waiting: true, free() {} };
  const freed = new Promise<void>((resolve) => {
    page.free = resolve;
  });
  const told: string[] = [];
  startHeartbeat(clock, {
    ping: () => freed,
    hungAfter,
    isExcused: () => page.waiting,
    unresponsive: () => told.push('unresponsive'),
    responsive: () => told.push('responsive'),
    hung: () => told.push('hung'),
  });
  return { clock, page, told };
}

test('a page that waits for a slow blocking call is not reported', async () => {
  const { clock, page, told } = blockedPage();
  await clock.advance(waits.blockingCall);
  page.free();
  await clock.advance(waits.blockingCall);
  expect(told).toEqual([]);
});

test('a page that stays silent after its answer is reported', async () => {
  const { clock, page, told } = blockedPage();
  await clock.advance(3 * waits.unresponsive);
  page.waiting = false;
  await clock.advance(waits.unresponsive);
  expect(told).toEqual(['unresponsive']);
});

test('a call that is never answered does not freeze the page for ever', async () => {
  const { clock, told } = blockedPage();
  await clock.advance(waits.heartbeat + waits.blockingCall + waits.unresponsive + waits.hung);
  expect(told).toEqual(['unresponsive', 'hung']);
});

test.each([
  [undefined, waits.hung],
  [80_000, 80_000],
])('a page that may hang for %s ms is ended then', async (hungAfter, ms) => {
  const { clock, page, told } = blockedPage(hungAfter);
  page.waiting = false;
  await clock.advance(waits.heartbeat + waits.unresponsive + ms - 1);
  expect(told).toEqual(['unresponsive']);
  await clock.advance(1);
  expect(told).toEqual(['unresponsive', 'hung']);
});
