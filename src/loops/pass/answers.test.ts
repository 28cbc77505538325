import { expect, test } from 'vitest';
import { agentPlanIn, reviewSummary, verdictIn } from './answers.ts';

test.each([
  ['{"workers":9,"reviewers":0,"why":"mucho"}', 4, 1, 'mucho'],
  ['Equipo: {"why":"","workers":"3","reviewers":2.9} y {"workers":1}', 3, 2, ''],
  ['{"team":{"workers":-2,"reviewers":7}}', 1, 3, ''],
  [`{"workers":2,"why":"${'x'.repeat(90)}"}`, 2, 1, 'x'.repeat(80)],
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
  ['Mi VEREDICTO: BIEN', undefined],
  ['VEREDICTO: MALÍSIMO', undefined],
  ['VEREDICTO: pendiente\nMAL', undefined],
  ['', undefined],
])('%j says %s', (text, verdict) => {
  expect(verdictIn(text)).toBe(verdict);
});

test.each([
  [['BIEN', 'MAL'], 'MAL (1/2)'],
  [['MAL', undefined, 'MAL'], 'MAL (2/3) · 1 sin veredicto'],
  [['BIEN', undefined, undefined], 'BIEN (1/3) · 2 sin veredicto'],
  [[undefined, undefined, undefined], 'SIN VEREDICTO (0/3) · 3 sin veredicto'],
] as const)('%j is told as %s', (verdicts, summary) => {
  expect(reviewSummary(verdicts)).toBe(summary);
});
