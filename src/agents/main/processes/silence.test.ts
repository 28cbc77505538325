/*
 * Checks when the silence watch gives up on a run, with a clock that the test moves by hand.
 * `setUp` records the minute of each firing, so an expected list shows both when the watch fired
 * and that it did so once. Sleep is imitated by the same notes that the watch reads its state
 * from.
 */
import type { ChildProcess } from 'node:child_process';
import { expect, test, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import { noteResume, noteSuspend } from '../sleep.ts';
import { type SilenceOptions, watchSilence } from './silence.ts';

/**
 * Both codes null describe a living child; a test overrides one of them to end it.
 */
const child = (fields: object) => ({ exitCode: null, signalCode: null, ...fields }) as ChildProcess;
const exited = child({ exitCode: 0 });

function setUp(proc: SilenceOptions['proc']) {
  const clock = manualClock();
  const firedAtMinute: number[] = [];
  const alMorir = vi.fn(() => firedAtMinute.push(clock.monotonic() / MINUTE));
  return { clock, firedAtMinute, ...watchSilence(clock, { presupuesto: 2 * HOUR, alMorir, proc }) };
}

// Five hours pass the two-hour budget twice. A child that has exited is given 20 minutes. One that
// lives, or cannot be shown to be dead, starts the count again whenever the budget is reached.
test.each<[string, SilenceOptions['proc'], number[]]>([
  ['a child that has exited', exited, [20]],
  ['a child that was killed, behind a getter', () => child({ signalCode: 'SIGKILL' }), [20]],
  ['work without a child', undefined, [120]],
  ['a living child', child({}), []],
  ['a handle that tells nothing', {} as ChildProcess, []],
  ['a child that is still to come', () => undefined, []],
])('five silent hours of %s', async (_, proc, expected) => {
  const { clock, firedAtMinute } = setUp(proc);
  await clock.advance(5 * HOUR);
  expect(firedAtMinute).toEqual(expected);
});

// The two spans make 38 silent minutes, well over the 20 for an exited child, so only the restart
// between them keeps the watch quiet. Without `para` it would fire at minute 39.
test('output starts the count again, and a stopped watch never fires', async () => {
  const { clock, firedAtMinute, vivo, para } = setUp(exited);
  await clock.advance(19 * MINUTE);
  vivo();
  await clock.advance(19 * MINUTE);
  para();
  await clock.advance(HOUR);
  expect(firedAtMinute).toEqual([]);
});

// 15 silent minutes count before the sleep and the 60 asleep do not. After waking at minute 75 one
// tick of half a minute is skipped, then the missing 5 minutes run: 75 + 0.5 + 5 = 80.5.
test('a sleep neither adds to the silence nor clears it', async () => {
  const { clock, firedAtMinute } = setUp(exited);
  await clock.advance(15 * MINUTE);
  noteSuspend(clock.now());
  await clock.advance(HOUR);
  noteResume(clock.now());
  await clock.advance(HOUR);
  // The tick in which the machine woke does not count either.
  expect(firedAtMinute).toEqual([80.5]);
});
