/*
 * Pins how a long plan is made, moved by reports, pushed, closed and judged complete. Functions
 * that need no clock come from `PLAN_LARGO`, while the four that stamp a time come from a counter
 * built here on a fixed clock. Most cases start from `planWith`, an open plan at 0 of 2000, and
 * override just the fields they are about. Because that plan is frozen, the tests also show that
 * moving a plan answers a new record.
 */
import { expect, test } from 'vitest';
import { createCounter } from './counter.ts';
import { PLAN_LARGO } from './index.ts';
import type { LongPlan } from './records.ts';

const { completionState, empujon, enMarcha, esPlantilla, esperaMs, sigue, texto, valido } = PLAN_LARGO;
const NOW = 5_000;
/**
 * The members of the same names in `PLAN_LARGO` run on the system clock, so their `at` could not
 * be compared with a constant.
 */
const { nuevo, avanza, sinNoticias, cierra } = createCounter({ now: () => NOW });

/** Frozen, so that a member that changed its argument would throw. */
const planWith = (fields: Partial<LongPlan> = {}): LongPlan =>
  Object.freeze({ ...nuevo({ titulo: 'Reglas', total: 2000, nota: 'por la A' }), at: 1, cardId: 'c1', ...fields });

test('no member can be replaced', () => {
  // `Object.assign` throws when a write is refused, so this fails as soon as the object is no
  // longer frozen.
  expect(() => Object.assign(PLAN_LARGO, { completionState: () => true })).toThrow();
});

test('a new plan cleans what it is given', () => {
  // Longer than both limits, so the same text shows the cut at 160 for the note and at 120 for the
  // origin and the title.
  const long = 'x'.repeat(300);
  // The total arrives as text with a fraction and is stored as 2000. It is copied to `cuenta`,
  // which keeps the number first asked for when a later report raises `total`.
  expect(nuevo({ titulo: '  Las \u00a0\n reglas ', total: '2000.5', nota: long, origen: long })).toMatchObject({
    titulo: 'Las reglas',
    total: 2000,
    cuenta: 2000,
    hechos: 0,
    nota: long.slice(0, 160),
    origen: long.slice(0, 120),
    abierto: true,
  });
  expect(nuevo({ titulo: long }).titulo).toHaveLength(120);
  expect(nuevo()).toMatchObject({ titulo: 'tarea larga', total: 0 });
  // A total of 0 means that no total is known, and such a plan is still valid.
  expect(valido(nuevo())).toBe(true);
});

// A row holds its name, the plan fields before, the report, the number of actions in the turn and
// the fields expected after. In the first row 40 units are claimed with 12 actions, so the counter
// moves to min(40, 0 + 12, 2000) = 12. With 0 actions the counter stays, but a claim above every
// earlier one raises `sinAccion`, which allows one more push.
test.each<[string, Partial<LongPlan>, Parameters<typeof avanza>[1], number, Partial<LongPlan>]>([
  ['counts one unit for each action at most', {}, { hechos: 40, total: 2000 }, 12, { hechos: 12, pedidoDicho: 12 }],
  [
    'counts no more than it claims',
    { sinAvance: 2, sinAccion: 1, avisado: true },
    { hechos: 40 },
    100,
    { hechos: 40, sinAvance: 0, sinAccion: 0, avisado: false },
  ],
  [
    'without actions only buys an attempt',
    { hechos: 12 },
    { hechos: 40, total: 2003 },
    0,
    { hechos: 12, total: 2003, cuenta: 2000, pedidoDicho: 40, sinAccion: 1, sinAvance: 1 },
  ],
  ['repeated buys nothing', { pedidoDicho: 40, sinAccion: 1 }, { hechos: 40 }, 0, { sinAccion: 1, sinAvance: 1 }],
  ['below the counter buys nothing', { hechos: 40 }, { hechos: 30 }, 0, { hechos: 40, sinAccion: 0 }],
  ['above the total buys nothing', {}, { hechos: 2001 }, 0, { sinAccion: 0 }],
  ['buys an attempt also while there is no total', { total: 0 }, { hechos: 7 }, 0, { sinAccion: 1 }],
  ['buys three attempts at most', { sinAccion: 3 }, { hechos: 7 }, 0, { sinAccion: 3, pedidoDicho: 7 }],
  ['never counts back', { hechos: 40 }, { hechos: 30 }, 5, { hechos: 40, sinAvance: 1 }],
  [
    'may raise the total',
    { hechos: 1990 },
    { hechos: 2050, total: 2100 },
    100,
    { hechos: 2050, total: 2100, abierto: true },
  ],
  [
    'ends the plan at its total',
    { hechos: 1990 },
    { hechos: 2050, total: 2000 },
    100,
    { hechos: 2000, abierto: false },
  ],
  ['does not reopen a closed plan', { abierto: false }, { hechos: 1 }, 1, { hechos: 1, abierto: false }],
  ['cannot lower the total', {}, { total: 1500 }, 1, { total: 2000 }],
  [
    'sets no total below the counter',
    { total: 0, hechos: 12 },
    { hechos: 13, total: 10 },
    1,
    { total: 0, hechos: 13, abierto: true },
  ],
  [
    'with an unreadable count keeps its total',
    {},
    { hechos: '<hechas>', total: 2100 },
    3,
    { hechos: 0, total: 2100, sinAvance: 1 },
  ],
  [
    'loses only its markers',
    {},
    { hechos: 1, titulo: '<ti\u0301tulo>', nota: '<En qué  punto estás>' },
    1,
    { hechos: 1, titulo: 'Reglas', nota: 'por la A' },
  ],
  [
    'keeps other brackets',
    {},
    { titulo: '<title>', nota: '<section> a <article>' },
    1,
    { titulo: 'Reglas', nota: '<section> a <article>' },
  ],
  ['renames, and keeps the note', {}, { titulo: ' Otras ' }, 1, { titulo: 'Otras', nota: 'por la A' }],
  [
    'has its title and note cut',
    {},
    { titulo: 't'.repeat(300), nota: 'n'.repeat(300) },
    1,
    { titulo: 't'.repeat(120), nota: 'n'.repeat(160) },
  ],
  ['clears the note but never the title', {}, { titulo: ' ', nota: '' }, 1, { titulo: 'Reglas', nota: '' }],
])('a report %s', (_, before, report, acciones, after) => {
  // The plan starts with `at` 1, so NOW proves that every path stamps the time, also those that
  // count nothing. `cardId` is unknown to the counter and must survive the copying.
  expect(avanza(planWith(before), Object.freeze(report), { acciones })).toMatchObject({
    ...after,
    at: NOW,
    cardId: 'c1',
  });
});

test('a silent agent is pushed twice, one that only claims five times, with growing waits', () => {
  function waitsOf(turn: (plan: LongPlan) => LongPlan): number[] {
    const taken: number[] = [];
    // The wait is read before the turn changes the plan, so the first one belongs to a plan
    // without misses. The limit of 10 ends the loop if `sigue` should never turn false.
    for (let plan = planWith(); sigue(plan) && taken.length < 10; plan = turn(plan)) taken.push(esperaMs(plan));
    return taken;
  }
  expect(waitsOf(sinNoticias)).toEqual([4000, 15000]);
  // Each claim is one above the last and comes without actions, so misses and margin grow together
  // until the margin stops at 3. The fifth push still passes with 4 < 2 + 3; after it 5 < 5 fails.
  expect(waitsOf((plan) => avanza(plan, { hechos: plan.pedidoDicho + 1 }))).toEqual([4000, 15000, 45000, 45000, 45000]);
});

test('a stalled plan is under way until it is closed, which changes nothing else', () => {
  // Two misses without margin are enough to stop the pushing, yet `enMarcha` looks only at whether
  // the plan is open.
  const stalled = planWith({ sinAvance: 2 });
  expect(enMarcha(stalled)).toBe(true);
  expect(cierra(stalled)).toEqual({ ...stalled, abierto: false });
  expect([enMarcha(cierra(stalled)), sigue(cierra(planWith()))]).toEqual([false, false]);
});

test.each<unknown>([undefined, null, 'plan', { ...planWith(), hechos: '3' }, { ...planWith(), total: -1 }])(
  '%j is no plan',
  (value) => {
    const plan = value as LongPlan;
    expect([valido(plan), enMarcha(plan), sigue(plan), texto(plan), esperaMs(plan)]).toEqual([
      false,
      false,
      false,
      '',
      4000,
    ]);
    // Nothing of an invalid plan is kept, not even a readable title: the miss is counted on a
    // fresh default plan.
    expect(sinNoticias(plan)).toEqual({ ...nuevo(), sinAvance: 1 });
    expect(cierra(plan)).toEqual({ ...nuevo(), abierto: false });
  },
);

test('fields that cannot be converted count as missing', () => {
  // Neither property is a function, so turning this object into text or a number throws a
  // TypeError unless the code guards against it.
  const odd = JSON.parse('{"toString":1,"valueOf":1}');
  const plan = planWith({ sinAvance: odd, nota: odd });
  expect(texto(plan)).toBe('Tarea: Reglas — 0/2000');
  // Claim and actions both read as 0, which makes this a turn without progress, and the unreadable
  // `sinAvance` restarts from 0 to give 1.
  expect(avanza(plan, { hechos: odd, total: odd, titulo: odd, nota: odd }, { acciones: odd }).sinAvance).toBe(1);
});

test('the status line and the push say where the task stands', () => {
  const counted = planWith({ hechos: 5 });
  const open = planWith({ hechos: 5, total: 0, nota: '' });
  expect(texto(counted)).toBe('Tarea: Reglas — 5/2000 · por la A');
  expect(texto(open)).toBe('Tarea: Reglas — 5 hechas');
  expect(empujon(counted, true)).toContain('Vas por 5 de 2000: «Reglas».');
  expect(empujon(open, false)).toContain('You are at 5 hechas: "Reglas".');
});

test.each([true, false])('every blank in the push is known as a marker (Spanish: %s)', (spanish) => {
  // The match is lazy so that each blank ends at its own bracket; a greedy one would join all
  // blanks of a line into one.
  const blanks = empujon(planWith(), spanish).match(/<.*?>/g) ?? [];
  // The four values also fix the number of blanks. A blank added to the push or reworded there
  // needs its entry in `MARCADORES`, or a model that copies it unfilled would have it stored as a
  // note.
  expect(blanks.map((nota) => esPlantilla({ nota }))).toEqual([true, true, true, true]);
});

// The order was for 2000 and the plan's total has since risen to 2003, so a report of 2000 of 2000
// falls short. A report may raise the bar, as 2500 does, but not lower it. A count above its own
// total, or one that is not a whole number, completes nothing.
test.each([
  [2003, 2003, true, 2003],
  [2000, 2000, false, 2003],
  [2500, 2500, true, 2500],
  [2003, 2500, false, 2500],
  [2003, 2002, false, 2003],
  [2004, 2003, false, 2003],
  [Number.NaN, 2003, false, 2003],
  [2003, 2003.5, false, 2003],
])('a report of %d of %d completes a task of 2003: %s', (hechos, total, complete, requiredTotal) => {
  expect(completionState(planWith({ total: 2003, hechos: 100 }), { hechos, total })).toEqual({
    complete,
    requiredTotal,
  });
});

test('the stored report stands in for a missing one, and a task without a count is never held back', () => {
  const full = { hechos: 300, total: 300 };
  const task = { cuenta: 300, total: 0 };
  expect(completionState(task).complete).toBe(false);
  expect(completionState({ ...task, completionReport: full }).complete).toBe(true);
  // A report that is passed in wins over the stored one, even when it says less.
  expect(completionState({ ...task, completionReport: full }, { hechos: 1, total: 300 }).complete).toBe(false);
  // The plan has already counted 301, so a report of 300 contradicts it and is refused although it
  // reaches the total.
  expect(completionState({ ...task, hechos: 301 }, full).complete).toBe(false);
  expect(completionState({ cuenta: 0, total: 0 }, { hechos: 1, total: 9 })).toEqual({
    complete: true,
    requiredTotal: 0,
  });
});
