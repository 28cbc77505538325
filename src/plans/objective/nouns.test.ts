import { expect, test } from 'vitest';
import measures from './cases/measures.json';
import resources from './cases/resources.json';
import { esRecurso, mide1 } from './nouns.ts';

type Measure = [noun: string, atributivo: boolean, primero: boolean, isMeasure: boolean];

test.each<Measure>([
  ...(measures as Measure[]),
  ['INCH', true, true, true],
  ['INCH', false, false, false],
  ['EURO', true, true, true],
  ['SECOND-long', true, true, true],
  ['quilómetros', false, false, true],
  ['kiloreglas', false, true, false],
  ['quectorecomendacionecitecitecitas', false, false, true],
])('%s (before another noun: %s, first: %s) is a measure: %s', (noun, atributivo, primero, isMeasure) => {
  expect(mide1(noun, atributivo, primero)).toBe(isMeasure);
});

test.each(resources as [string, boolean][])('%s is a resource: %s', (noun, isResource) => {
  expect(esRecurso(noun)).toBe(isResource);
});
