/*
 * Pins the titles that a card's phase yields at a fixed moment, and the rule for when a wait for
 * the user counts. A title depends on the phase, the reason and whether the retry time still lies
 * ahead of that moment.
 */
import { expect, test } from 'vitest';
import { MINUTE } from '../../base/durations.ts';
import type { CardPhase, KanbanCard } from '../records.ts';
import { kbFaseTitulo, kbTeEspera } from './phase.ts';

/**
 * Built from local parts, because the title reads local hours and days; so the expected texts hold
 * in any time zone. Months count from zero: 2 is March.
 */
const NOON = new Date(2026, 2, 7, 12, 5).getTime();
const TOMORROW = new Date(2026, 2, 8, 9, 3).getTime();

// A coming retry is appended to "parado" and "sinagente", is the whole text of "descanso", and is
// ignored by "turno" and "tuya". A time of 0 or one already past is left out.
test.each<[CardPhase['fase'], CardPhase['motivo'], number, string]>([
  ['trabaja', '', 0, 'Trabajando…'],
  ['cola', '', 0, 'En cola'],
  ['ninguna', '', 0, 'En cola'],
  ['espera', 'parado', 0, 'En espera: el agente se detuvo'],
  ['espera', 'parado', NOON + MINUTE, 'En espera: el agente se detuvo · reintento hacia las 12:06'],
  ['espera', 'sinagente', TOMORROW, 'En espera: su agente no está abierto · reintento hacia las 08/03 09:03'],
  ['espera', 'sinagente', NOON - MINUTE, 'En espera: su agente no está abierto'],
  ['espera', 'descanso', NOON + MINUTE, 'En espera: reintento hacia las 12:06'],
  ['espera', 'descanso', 0, 'En espera: reintento más tarde'],
  ['espera', 'turno', 0, 'En espera: su agente espera su turno'],
  ['espera', 'tuya', NOON + MINUTE, 'En espera: esperando tu respuesta'],
  ['espera', '', NOON + MINUTE, 'En espera: nadie la está empujando'],
])('%s %s until %i reads "%s"', (fase, motivo, hasta, title) => {
  expect(kbFaseTitulo({ fase, motivo, hasta }, NOON)).toBe(title);
});

test('a wait counts in its own execution, and always when it names none', () => {
  const waits = (waitingForUser: KanbanCard['waitingForUser'], executionId?: string) =>
    kbTeEspera({ waitingForUser, executionId } as KanbanCard);
  // A wait without the key `executionId` counts in any execution. One that has the key must match,
  // and null matches a card without an execution.
  expect([
    waits(undefined, 'e1'),
    waits({ reason: '' }, 'e1'),
    waits({ reason: '', executionId: 'e1' }, 'e1'),
    waits({ reason: '', executionId: 'e1' }, 'e2'),
    waits({ reason: '', executionId: null }),
  ]).toEqual([false, true, true, false, true]);
});
