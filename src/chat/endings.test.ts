/*
 * Checks that the interruption note counts as a wanted stop only at the beginning and with a known
 * cause.
 */
import { expect, test } from 'vitest';
import { wasStopped } from './endings.ts';

test.each([
  ['⚠ Interrumpido — se detuvo antes de terminar (lo detuviste tú).', true],
  ['⚠ Interrumpido — se detuvo antes de terminar (el proceso no informó del motivo).', false],
  ['⚠ El servidor dijo: ⚠ Interrumpido — ', false],
])('%s', (reply, stopped) => expect(wasStopped(reply)).toBe(stopped));
