/*
 * Drives the queue through simulated hours, with fake children and a pressure level that the test
 * sets. `rushHour` brings in seeded random bursts of turns for an hour, then lowers the level to
 * normal for a second hour so that the queue can drain. The table test checks the order of entry,
 * the longest waits and what is left over. The last test makes the monotonic clock jump, as after
 * a sleep, and checks that the jump is not counted as waiting.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { randomFrom } from '../../../../test/random.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import { waits } from '../../waits.ts';
import { _reqsPrioritarios } from '../running-turns.ts';
import type { PressureLevel } from './levels.ts';
import { createQueue } from './queue.ts';

interface Turn {
  isPersons: boolean;
  asked: number;
  /** How many of its priority were waiting when it came. */
  ahead: number;
  entered?: number;
}

/** More turns than there is ever room for: one every 20 s on average, in bursts, each with 1 to 10 minutes of work. */
async function rushHour(level: PressureLevel, seed: number) {
  const { clock, services } = testContext();
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  onTestFinished(() => {
    log.mockRestore();
    _reqsPrioritarios.clear();
  });
  const living = new Set<number>();
  // Throws for a pid that is gone, as `process.kill` does, so a pid must be in `living` before its
  // child is counted.
  services.machine.kill = (pid) => {
    if (!living.has(pid)) throw new Error('ESRCH');
  };
  let current = level;
  // The level is read through a closure, so a later change of `current` takes effect. The drop
  // listener is never called, so no notice of that change reaches the queue.
  const queue = createQueue(services, { pressure: { presionMemoria: () => current, onPressureDrop: () => () => {} } });
  const turns: Turn[] = [];
  const order: Turn[] = [];
  const { below } = randomFrom(seed);

  async function ask(isPersons: boolean): Promise<void> {
    const pid = turns.length + 1;
    const reqId = `t${pid}`;
    // Counted before the turn is added to `turns`, so it does not include itself.
    const ahead = turns.filter((turn) => turn.isPersons === isPersons && turn.entered === undefined).length;
    const turn: Turn = { isPersons, ahead, asked: clock.monotonic() };
    turns.push(turn);
    if (isPersons) _reqsPrioritarios.add(reqId);
    const place = queue.join(queue.ticket(reqId));
    await place.granted;
    turn.entered = clock.monotonic();
    order.push(turn);
    const child = Object.assign(new EventEmitter(), { pid }) as ChildProcess;
    living.add(pid);
    // Counted before the place is left, so the slot passes from the reservation to the child
    // without looking free in between.
    queue.countChild(child);
    place.leave();
    clock.after(MINUTE + below(9 * MINUTE), () => {
      living.delete(pid);
      child.emit('exit');
      queue.releaseEarlyEntry(reqId);
    });
  }

  const begun = clock.monotonic();
  while (clock.monotonic() - begun < HOUR) {
    // One to four turns, 2.5 on average, with a mean pause of about 50 s, make one turn every 20
    // s.
    for (let count = 1 + below(4); count > 0; count--) void ask(below(2) === 0);
    await clock.advance(below(100) * 1_000);
  }
  const enteredWithinTheHour = order.length;
  current = 1;
  await clock.advance(HOUR);
  return { turns, order, enteredWithinTheHour, counts: queue.counts() };
}

test.each([1, 2, 4].flatMap((level) => [1, 2, 3].map((seed) => [level as PressureLevel, seed] as const)))(
  'an hour of too many turns at level %i: first come, first served, and nobody waits for ever (seed %i)',
  async (level, seed) => {
    const { turns, order, enteredWithinTheHour, counts } = await rushHour(level, seed);
    for (const isPersons of [true, false]) {
      const ofPriority = (turn: Turn) => turn.isPersons === isPersons;
      // Both lists hold the same objects, so equality also proves that each turn got in.
      expect(order.filter(ofPriority)).toEqual(turns.filter(ofPriority));
    }
    expect(counts).toEqual({ live: 0, reserved: 0, waiting: 0 });
    if (level === 4) return expect(enteredWithinTheHour).toBe(0);
    // When memory is short, those that have waited long enough still enter one by one.
    const paced = (turn: Turn) => (level === 2 ? (turn.ahead + 1) * waits.raisedLevelLife : 0);
    const late = turns.filter((turn) => {
      // A turn that never entered counts as an endless wait and so ends up in `late`.
      const waited = (turn.entered ?? Number.POSITIVE_INFINITY) - turn.asked;
      return waited > waits.CLI_ESPERA_MAX_MS + waits.queueLook + paced(turn);
    });
    expect(late).toEqual([]);
  },
);

test('the hours that the machine slept are no wait, so its turns do not all enter when it wakes', async () => {
  const { clock, services } = testContext();
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const awake = clock.monotonic;
  let slept = 0;
  services.clock.monotonic = () => awake() + slept;
  services.machine.kill = () => {};
  const queue = createQueue(services, { pressure: { presionMemoria: () => 2, onPressureDrop: () => () => {} } });
  queue.countChild(Object.assign(new EventEmitter(), { pid: 1 }) as ChildProcess);
  const place = queue.join(queue.ticket('t'));
  await clock.advance(MINUTE);
  // Moves the reading of the clock by an hour without the time being advanced in steps.
  slept = HOUR;
  await clock.advance(MINUTE);
  expect(queue.counts().waiting).toBe(1);
  await clock.advance(waits.CLI_ESPERA_MAX_MS);
  expect(queue.counts().waiting).toBe(0);
  place.leave();
});
