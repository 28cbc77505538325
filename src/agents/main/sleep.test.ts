/*
 * Runs one sequence of suspends and resumes through the module's shared state, so each expectation
 * depends on the calls before it.
 */
import { expect, test } from 'vitest';
import { dormidoTotal, noteResume, noteSuspend, sleepState } from './sleep.ts';

test('sleeps add up, and a resume without a suspend adds nothing', () => {
  noteSuspend(1_000);
  expect(dormidoTotal(1_400)).toBe(400);
  noteResume(2_000);
  noteResume(5_000);
  noteSuspend(6_000);
  noteResume(6_500);
  expect(sleepState).toEqual({ _dormidoDesde: 0, _dormidoTotal: 1_500 });
  expect(dormidoTotal(9_000)).toBe(1_500);
});
