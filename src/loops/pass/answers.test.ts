import { expect, test } from 'vitest';
import { agentPlanIn, isGoalReached, objectionIn, reviewSummary, verdictIn } from './answers.ts';

test.each([
  ['{"workers":9,"reviewers":0,"why":"mucho"}', 4, 1, 'mucho'],
  ['Equipo: {"why":"","workers":"3","reviewers":2.9} y {"workers":1}', 3, 2, ''],
  ['{"team":{"workers":-2,"reviewers":7}}', 1, 3, ''],
  [`{"workers":2,"why":"${'x'.repeat(90)}"}`, 2, 1, 'x'.repeat(80)],
  [`{"workers":2,"why":"${'x'.repeat(79)}🙂"}`, 2, 1, 'x'.repeat(79)],
  ['{"workers":N,"reviewers":M}:\n```json\n{\n "workers": 2,\n "reviewers": 3\n}\n```', 2, 3, ''],
  ['{"workers":2,', 1, 1, ''],
  ['Dos trabajadores', 1, 1, ''],
  ['', 1, 1, ''],
])('%j is a team of %i and %i', (text, workers, reviewers, why) => {
  expect(agentPlanIn(text)).toEqual({ workers, reviewers, why });
});

test.each([
  ['VEREDICTO: BIEN', 'BIEN'],
  ['He mirado todo.\r\n  veredicto:mal — falta el pie\r\n', 'MAL'],
  ['VEREDICTO: BIEN\nVEREDICTO: MAL — no compila', 'MAL'],
  ['**VEREDICTO: BIEN**', 'BIEN'],
  ['- **VEREDICTO:** MAL — falta el pie', 'MAL'],
  ['> ## **Veredicto**: `BIEN`', 'BIEN'],
  ['**OBJETIVO CUMPLIDO** — VEREDICTO: BIEN', 'BIEN'],
  ['OBJETIVO CUMPLIDO: los 12 tests pasan. VEREDICTO: BIEN', 'BIEN'],
  ['OBJETIVO NO CUMPLIDO — VEREDICTO: MAL — faltan 3', 'MAL'],
  ['VEREDICTO: BIEN  o  VEREDICTO: MAL — <qué falla>\nVEREDICTO: BIEN', 'BIEN'],
  ['"VEREDICTO: BIEN" o "VEREDICTO: MAL"', undefined],
  ['Mi VEREDICTO: BIEN', undefined],
  ['VEREDICTO: MALÍSIMO', undefined],
  ['VEREDICTO: pendiente\nMAL', undefined],
  ['', undefined],
])('%j says %s', (text, verdict) => {
  expect(verdictIn(text)).toBe(verdict);
});

test.each([
  ['VEREDICTO: MAL — falta el pie', 'falta el pie'],
  ['He mirado todo.\n- **VEREDICTO:** MAL — `pie.html` no existe**', '`pie.html` no existe'],
  ['OBJETIVO NO CUMPLIDO — VEREDICTO: MAL: faltan 3', 'faltan 3'],
  ['Falta el pie.\nY el menú.\n\n**VEREDICTO: MAL**', 'Falta el pie. Y el menú.'],
  [`VEREDICTO: MAL ${'x'.repeat(300)}`, 'x'.repeat(200)],
  ['VEREDICTO: MAL', ''],
])('%j objects to "%s"', (text, objection) => {
  expect(objectionIn(text)).toBe(objection);
});

test.each([
  [['BIEN', 'MAL'], 'MAL (1/2)'],
  [['MAL', undefined, 'MAL'], 'MAL (2/3) · 1 sin veredicto'],
  [['BIEN', undefined, undefined], 'BIEN (1/3) · 2 sin veredicto'],
  [[undefined, undefined, undefined], 'SIN VEREDICTO (0/3) · 3 sin veredicto'],
] as const)('%j is told as %s', (verdicts, summary) => {
  expect(reviewSummary(verdicts)).toBe(summary);
});

test.each([
  ['**OBJETIVO CUMPLIDO**\n\nNo queda nada.', true],
  ['No hay más fallos: objetivo cumplido', true],
  ['OBJETIVO CUMPLIDO: no queda nada', true],
  ['No queda ningún enlace roto así que OBJETIVO CUMPLIDO', true],
  ['OBJETIVO CUMPLIDO: no `TODO` left, 12 ✅, 0 ❌', true],
  ['OBJETIVO CUMPLIDO — no-op this time', true],
  ['Los 12 tests pasan y doy el objetivo cumplido', true],
  ['Van 4 de 9. La próxima pasada podrá decir OBJETIVO CUMPLIDO', false],
  ["Two links are broken, so I can't say OBJETIVO CUMPLIDO yet", false],
  ['Lo que falta para «OBJETIVO CUMPLIDO»: el pie', false],
  ['OBJETIVO CUMPLIDO: not yet, 3 tests fail', false],
  ['- Objetivo cumplido: ❌', false],
  ['Objetivo cumplido parcialmente', false],
  ['Quedan dos, así que aún no puedo decir «OBJETIVO CUMPLIDO».', false],
  ['Sigo: me pidieron empezar con el texto OBJETIVO CUMPLIDO al acabar', false],
  ['**OBJETIVO CUMPLIDO:** no. Quedan dos', false],
  ['¿OBJETIVO CUMPLIDO? Todavía no\n\n(revisión: BIEN (1/1))', false],
  ['Hecho', false],
  ['Objetivo cumplido en esta pasada: he revisado los 12 correos nuevos', false],
  ['Objetivo cumplido por hoy.', false],
  ['Por ahora, los enlaces van: OBJETIVO CUMPLIDO', false],
  ['OBJETIVO CUMPLIDO. Seguiré vigilando el buzón.', false],
  ["OBJETIVO CUMPLIDO: the inbox is empty, and I'll keep watching it.", false],
  ['Objetivo cumplido para hoy.', false],
  ['OBJETIVO CUMPLIDO en esta ejecución', false],
  ['OBJETIVO CUMPLIDO. Revisaré de nuevo en 30 minutos.', false],
  ['OBJETIVO CUMPLIDO. Quedo a la espera de más correos.', false],
  ['OBJETIVO CUMPLIDO. Si quieres, sigo con otra cosa.', true],
  ["OBJETIVO CUMPLIDO. I'll keep it short: all tests pass.", true],
  ['OBJETIVO CUMPLIDO. Hoy han pasado los 12 tests, y no seguiré trabajando.', true],
  ['En esta pasada he cerrado los dos que faltaban.\n\nOBJETIVO CUMPLIDO', true],
])('%j tells that the goal is reached: %j', (text, isReached) => {
  expect(isGoalReached(text)).toBe(isReached);
});
