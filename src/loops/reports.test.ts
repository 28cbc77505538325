import { expect, test } from 'vitest';
import { openLoops, storedLoop } from '../../test/loops.ts';
import { HOUR, MINUTE } from '../base/durations.ts';
import type { Loop, LoopRun } from './records.ts';
import { fmtAgo, fmtAgoEs, fmtSched } from './times.ts';

const IN_VAIN = 'Si sigue así, conviene pararlo y dedicar el tiempo a otra cosa.';

test('each pass is one line, and quiet passes are counted until one finds something', async () => {
  const { LOOPS, loopReport, clock, reports } = await openLoops({ stored: [storedLoop()] });
  const [loop] = LOOPS as [Loop];
  const line = (state: LoopRun['state'], note = '') => {
    loopReport(loop, state, note);
    return reports.at(-1)?.replace('**Docs** — ', '');
  };
  const quiet = (passes: number, since: string) =>
    `sin hallazgos (${passes} pasadas seguidas, nada nuevo desde hace ${since}). ${IN_VAIN}`;

  expect([line('vigilando'), line('vacía')]).toEqual([quiet(1, '1 pasadas'), quiet(2, '2 pasadas')]);
  expect(line('interrumpida')).toMatch(/^pasada interrumpida antes de terminar \(.*siguiente vuelta\.$/);
  expect(line('vacía')).toBe(quiet(3, '3 pasadas'));
  const words = Array.from({ length: 50 }, (_, at) => `w${at}`);
  expect(line('ok', words.join(' \n'))).toBe(`${words.slice(0, 30).join(' ')}…`);
  await clock.advance(3 * MINUTE);
  expect(line('vigilando')).toBe(quiet(1, '3 min'));
  expect(line('error', words.join(' '))).toBe(
    `falló la pasada: ${words.slice(0, 12).join(' ')}…. Revisa el objetivo o el modelo antes de dejarlo corriendo.`,
  );
  const type = '(bucle de tipo Sin estado (repetir hasta lograrlo), ';
  expect(line('ok', 'Tres textos corregidos hoy')).toBe(`Tres textos corregidos hoy ${type}cada 30 min).`);
  expect(line('ok', 'x'.repeat(1_000_000))).toBe('x'.repeat(500));
  loop.mode = 'inf';
  expect(line('ok', 'Nada')).toBe(`Nada ${type}infinito).`);
});

test('a report that cannot be shown does not stop the pass', async () => {
  const report = () => {
    throw new Error('no chat');
  };
  const { LOOPS, loopReport } = await openLoops({ stored: [storedLoop()], ports: { report } });
  expect(() => loopReport(LOOPS[0] as Loop, 'ok', 'x')).not.toThrow();
  expect(LOOPS[0]?._dry).toBe(0);
});

test('times and schedules', () => {
  const now = 10 * HOUR;
  const ages = [undefined, now + 5000, now - 59_000, now - 90_000, now - 2 * HOUR];
  expect(ages.map((at) => fmtAgoEs(at, now))).toEqual(['nunca', '0 s', '59 s', '2 min', '2 h']);
  expect(ages.map((at) => fmtAgo(at, now))).toEqual(['never', '0s ago', '59s ago', '2m ago', '2h ago']);
  const every = [120, 90].map((intervalMin) => fmtSched({ mode: 'every', intervalMin }));
  expect([...every, fmtSched({ mode: 'inf', intervalMin: 5 })]).toEqual(['cada 2 h', 'cada 90 min', '∞ infinito']);
});
