/*
 * Drives the clock of turns with a hand-set time and sleep total, so that each expected number
 * follows from the steps before it.
 */
import { expect, test } from 'vitest';
import { crearRelojDeTurnos } from './worked-time.ts';

function open() {
  const time = { now: 1000, slept: 40 };
  return { time, ...crearRelojDeTurnos({ ahora: () => time.now, dormidoTotal: () => time.slept }) };
}

test('a turn works from its first slot on, whichever sub-turn gets it, and not while the computer sleeps', () => {
  const { time, arranca, trabajo, olvida } = open();
  time.now += 500;
  expect(trabajo('a')).toBe(0);
  arranca('a_g');
  time.now += 300;
  arranca('a');
  // Both sources grow by 3600, so the sleep cancels out and only the 300 from before it remain.
  time.now += 3600;
  time.slept += 3600;
  expect([trabajo('a'), trabajo('a_fin'), trabajo('ab')]).toEqual([300, 300, 0]);
  olvida('a_fin');
  expect(trabajo('a')).toBe(0);
});

test('turns without an id share no clock, a leading "_" separates nothing, and no time is negative', () => {
  const { time, arranca, trabajo } = open();
  for (const reqId of [undefined, '', '_x']) arranca(reqId);
  time.now += 5;
  expect([trabajo(undefined), trabajo('_x'), trabajo('_y')]).toEqual([0, 5, 0]);
  // Now 95 before the start, which comes out as 0.
  time.now -= 100;
  expect(trabajo('_x')).toBe(0);
});
