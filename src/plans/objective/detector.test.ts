/*
 * Checks which orders yield a countable total and which are dropped as doubtful. Most cases are
 * rows of a text and its expected total, where null stands for no objective; one set is read from
 * a JSON file and the others are grouped by what surrounds the number. The remaining tests cover
 * the edge of the reading window, very long input and a value that cannot become text.
 */
import { describe, expect, test } from 'vitest';
import orders from './cases/orders.json';
import { objetivoContable } from './detector.ts';

type Row = [text: string | null, total: number | null];

const totalOf = (text: unknown) => objetivoContable(text)?.total ?? null;
const answers = (rows: Row[]) => test.each(rows)('%j gives %s', (text, total) => expect(totalOf(text)).toBe(total));

describe('orders', () => answers(orders as Row[]));

// Many rows are near twins, so a change to one pattern tends to show in its neighbour: "Tarea de:
// hoy:" keeps the 300 while "Tarea de día:" loses it. The accent written as a separate mark and
// the underscores around 300 are dealt with by `prepared` before any order is sought.
describe('what stands before the number', () =>
  answers([
    ['Por favor,revisa las últimas 300 fichas', 300],
    ['Por favor, debes revisar 300 fichas', null],
    ['Tiene que revisar 300 fichas', null],
    ['pleasereview 300 cards', null],
    ['revisa las\n300 fichas', null],
    ['Kanban:\nrevisa 300 fichas', null],
    ['Hola. Kanban: revisa 300 fichas', null],
    ['Hola!: revisa 300 fichas', null],
    ['Debera\u0301 revisar 300 fichas', 300],
    ['v1.2: Sprint 3: revisa 300 fichas', 300],
    ['Para tarea del di\u0301a 2: revisa 300 fichas', 300],
    ['Tarea de: hoy: revisa 300 fichas', 300],
    ['Tarea de día: revisa 300 fichas', null],
    ['Nota larga: revisa 300 fichas', null],
    ['quick-fix: review 300 cards', null],
    ['fix-ups: review 300 cards', null],
    ['prefix: review 300 cards', 300],
    ['revisa €#300 tickets', null],
    ['revisará300 fichas', null],
    ['revisar€300 del día: revisa 200 fichas', 200],
    ['revisa __300__ fichas', 300],
  ]));

// The last row keeps its number because only the first eight pieces of the following sentence are
// searched for a frequency, and "semanal" is its ninth word.
describe('what follows it', () =>
  answers([
    ['review 500 WORD essays', null],
    ['review 300 built-in words', null],
    ['review 300 cards built-in words', 300],
    ['review 300 new & good cards', null],
    ['revisa 300 fichas y palabras', null],
    ['procesa 300 pedidos cada treinta y dos días', null],
    ['procesa 300 pedidos cada dos lotes', null],
    ['process 300 jobs a\u2011day', null],
    ['process 300 jobs in a day', 300],
    ['process 300 jobs per 1,000 tenants', null],
    ['procesa 300 pedidos lunes-viernes', null],
    ['procesa 300 pedidos durante el mes', null],
    ['procesa 300 pedidos en total todas las noches', null],
    ['revisa 700 palabas', null],
    ['revisa 700 nuevas palabas', 700],
    ['revisa 300 fichas como siempre', 300],
    ['revisa 300 fichas. Hazlo bien y en paralelo', 300],
    ['revisa 300 fichas. Hazlo en paralelo', null],
    ['revisa 300 fichas. Cuando acabes deja una nota en el informe semanal', 300],
  ]));

test('a next sentence that is cut before its first noun is whole leaves a doubt', () => {
  expect(totalOf(`revisa 300 fichas. Las ${'otras '.repeat(100)}notas`)).toBeNull();
  // The window reaches 400 characters past "fichas". The full stop and 394 spaces use 395, so only
  // "Palab" is seen, and a last word that may be cut counts as doubt.
  expect(totalOf(`revisa 300 fichas.${' '.repeat(394)}Palabras`)).toBeNull();
  expect(totalOf(`revisa 300 fichas. Las ${'notas '.repeat(100)}`)).toBe(300);
});

test.each(['-', '1', 'a', ':', 'a:', 'x-', '\u0301\u0323'])(
  'an order is found behind a very long label of %j',
  (unit) => {
    // At this length a scan with quadratic cost would become very slow. The pair of combining
    // marks exercises the joiners that `prepared` inserts before normalising.
    expect(totalOf(`${unit.repeat(100_000)}: revisa 300 fichas`)).toBe(300);
    expect(totalOf(`no es rótulo ${unit.repeat(100_000)}: revisa 300 fichas`)).toBeNull();
  },
);

test('the search gives up on a text that is nothing but orders', () => {
  // With a single such order in front, the 200 is found, as a row above shows; behind ten thousand
  // of them it is not reached.
  expect(totalOf(`${'revisar€300 del día:'.repeat(10_000)} revisa 200 fichas`)).toBeNull();
});

test('a value without a text form holds no objective', () => {
  // An object without a prototype has no `toString`, so a plain conversion would throw instead of
  // giving null.
  expect(totalOf(Object.create(null))).toBeNull();
});
