/*
 * Checks the exact Spanish words that a loop's card shows, by handing stored loops with a few
 * changed fields to the functions that compose them. The first table joins light, result and state
 * into one line, so that it also shows which fact wins over another. The later ones take the
 * alarm, the result beside a finding, the removal of marks and the line of a pass one by one. The
 * time is passed in as a number, so no case depends on the real clock.
 */
import { expect, test } from 'vitest';
import { storedLoop } from '../../../../test/loops.ts';
import type { Loop, LoopRun } from '../../records.ts';
import { hasFailed, lightOf, plainBeginning, resultOf, runTimes, stateOf } from './facts.ts';

const MIN = 60_000;
const run = (state: LoopRun['state'], at: number): LoopRun => ({ at, ms: 1, state, note: '' });

// The two optional values are the reason to wait and the rest in milliseconds that stateOf takes.
// With a rest of 15 minutes the retry is due at 1,000,000 + 900,000, which is 720,000 ms after
// now: "12 min". With a rest of 0 it is already overdue and reads "en unos segundos".
test.each<[Partial<Loop>, string, waits?: string, rest?: number]>([
  [{}, 'on | Aún no se ha ejecutado.'],
  [{ lastResult: 'Hecho', enabled: false }, 'off | Hecho · hace 3 min'],
  [{ lastResult: 'Hecho', lastError: 'sin tokens' }, 'on | ⚠ sin tokens · hace 3 min'],
  [
    { lastResult: '⚠ falta el pie. Su agente decía: listo', lastError: 'falta el pie' },
    'on | ⚠ falta el pie. Su agente decía: listo · hace 3 min',
  ],
  [{ _running: true, enabled: false }, 'running | Aún no se ha ejecutado. · en marcha…'],
  [
    { _running: true, lastResult: 'Hecho' },
    'running | Hecho · espera su turno · Queda poca memoria libre',
    'Queda poca memoria libre',
  ],
  [{ lastResult: 'Hecho', runs: [run('ok', 1_000_000 - 7 * MIN)] }, 'on | Hecho · hace 10 min'],
  [
    { lastResult: 'Hecho', runs: [run('vigilando', 1_000_000), run('ok', 1_000_000 - 7 * MIN)] },
    'on | Hecho · hace 10 min · vigilado hace 3 min',
  ],
  [
    { lastError: 'Sin conexión', runs: [run('error', 1_000_000)] },
    'on | ⚠ Sin conexión · hace 3 min · reintento en 12 min',
    undefined,
    15 * MIN,
  ],
  [
    { lastResult: 'Hecho', runs: [run('interrumpida', 1_000_000)] },
    'on | Pasada interrumpida · hace 3 min · reintento en unos segundos',
    undefined,
    0,
  ],
  [{ _paused: true }, 'on | Aún no se ha ejecutado. · en pausa — su agente está trabajando'],
  [{ _paused: true, enabled: false }, 'off | Aún no se ha ejecutado.'],
])('a loop that is %o reads "%s"', (more, line, waits, rest) => {
  // The last run lies 180,000 ms before the time given to stateOf, hence "hace 3 min". An "ok" run
  // 7 minutes earlier gives 10.
  const loop = storedLoop({ lastRunAt: 1_000_000, ...more });
  // stateOf answers an empty text for a loop that has not run, and the filter keeps it from
  // leaving a separator at the end.
  const facts = [resultOf(loop), stateOf(loop, 1_180_000, waits, rest)].filter(Boolean);
  expect(`${lightOf(loop)} | ${facts.join(' · ')}`).toBe(line);
});

// Runs stand newest first. Every case has the same lastError, so the runs alone decide:
// "vigilando" is passed over, and the first other state counts. Without one there is no alarm.
test.each<[what: string, runs: LoopRun['state'][], fails: boolean]>([
  ['that has failed', ['error', 'ok'], true],
  ['whose gate has seen nothing since it failed', ['vigilando', 'error', 'ok'], true],
  ['whose gate an older version took for a failure', ['vigilando', 'ok'], false],
  ['whose gate has never seen anything', ['vigilando'], false],
])('the alarm of a loop %s', (_what, states, fails) => {
  const runs = states.map((state) => run(state, 1));
  expect(hasFailed(storedLoop({ lastError: 'exit 1', runs }))).toBe(fails);
});

// The finding is shorter than the stretch that resultOf compares, so it is sought whole, and a
// review note before or after it does not matter.
test.each([
  ['Baja Nora\n\n(revisión: BIEN (1/1))', 'Última pasada'],
  ['(revisión: MAL (1/1) — corregido)\n\nBaja Nora', 'Última pasada'],
  ['Sube Olmo', 'Sube Olmo'],
])('beside the finding "Baja Nora", the result "%s" reads "%s"', (lastResult, shown) => {
  expect(resultOf(storedLoop({ lastResult }), [{ at: 1, text: 'Baja Nora' }])).toBe(shown);
});

// Marks left open at the end go too, but only after a space or at the start, so the asterisks in
// "2**3" stay.
test.each([
  ['## Precios\n- **Nora**: `99` €', 'Precios\n• Nora: 99 €'],
  ['Baja **Nora** a `99` y **Olmo', 'Baja Nora a 99 y Olmo'],
  ['Así: ```js const a = 1', 'Así: const a = 1'],
  ['Está en [la tienda](https://exa', 'Está en la tienda'],
  ['`2**3` son 8, *.ts y [x] quedan', '2**3 son 8, *.ts y [x] quedan'],
])('of the beginning "%s" the card shows "%s"', (text, shown) => {
  expect(plainBeginning(text)).toBe(shown);
});

test.each([
  [0, '1 s'],
  [59_400, '59 s'],
  [60_000, '1 min'],
  [90_000, '2 min'],
])('a pass of %i ms took %s', (ms, length) => {
  // Months count from 0, so 11 is December. The date is made and written in local time, so the
  // time zone does not matter.
  const at = new Date(2026, 11, 5, 9, 7).getTime();
  expect(runTimes({ at, ms })).toBe(` 05 dic, 09:07 · ${length}`);
});
