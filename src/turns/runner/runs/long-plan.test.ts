import { expect, test } from 'vitest';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { LongPlan } from '../../../plans/records.ts';
import { planAfterTask, type Task } from './long-plan.ts';

const RULES = 'Implementa las 2000 reglas del manual';
const orderOf = (text: string, more: Partial<Task> = {}): Task => ({ text, card: null, isNudged: false, ...more });

const openPlan = (changes: Partial<LongPlan> = {}): LongPlan => ({
  ...PLAN_LARGO.nuevo({ titulo: 'Reglas', total: 2000, origen: RULES }),
  hechos: 40,
  ...changes,
});

const cardOrder = (title: string, body: string) =>
  orderOf('la tarea', { card: { id: 'k', title, body }, executionId: 'e' });

test.each<[string, LongPlan | undefined, Task, Partial<LongPlan> | undefined]>([
  [
    'a countable order opens one',
    undefined,
    orderOf(RULES),
    { total: 2000, origen: RULES, titulo: RULES, abierto: true },
  ],
  ['any other does not', undefined, orderOf('Arregla el menú'), undefined],
  ['the same order keeps it', openPlan(), orderOf(`${RULES}  `), { hechos: 40, abierto: true }],
  ['also when the agent has found more to do', openPlan({ total: 2100 }), orderOf(RULES), { hechos: 40, total: 2100 }],
  ['"sigue" keeps it', openPlan(), orderOf('Continúa, por favor'), { hechos: 40, abierto: true }],
  ['"síguelo" is another order', openPlan(), orderOf('Continuamente falla'), { abierto: false }],
  [
    'another order closes it, also when it has stalled',
    openPlan({ sinAvance: 9 }),
    orderOf('Para'),
    { abierto: false },
  ],
  [
    'another count opens a new one',
    openPlan(),
    orderOf('Implementa las 3000 reglas del manual'),
    { hechos: 0, total: 3000, abierto: true },
  ],
  ['the same order with another count, too', openPlan({ cuenta: 900 }), orderOf(RULES), { hechos: 0, cuenta: 2000 }],
  ['a hidden note neither closes it', openPlan({ cuenta: 900 }), orderOf(RULES, { isNudged: true }), { hechos: 40 }],
  ['nor opens it again', openPlan({ abierto: false }), orderOf(RULES, { isNudged: true }), { abierto: false }],
  ['the user does', openPlan({ abierto: false }), orderOf(RULES), { hechos: 0, abierto: true }],
  ['an order of attachments alone keeps it', openPlan({ origen: '' }), orderOf(''), { hechos: 40, abierto: true }],
  [
    'a card is judged by its title and text',
    undefined,
    cardOrder('Manual', 'implementa las 2000 reglas'),
    { titulo: 'Manual', total: 2000, cardId: 'k', executionId: 'e' },
  ],
  [
    'a title whose text takes the count back opens none',
    undefined,
    cardOrder('Procesa 300 fichas', 'por hora'),
    undefined,
  ],
])('%s', (_name, before, order, after) => {
  const plan = planAfterTask(before, order);
  if (after) expect(plan).toMatchObject(after);
  else expect(plan).toBeUndefined();
});

test('an order that is cut at a blank is known again', () => {
  const order = orderOf(`${RULES.padEnd(79, 'x')} y después descansa`);
  const plan = planAfterTask(undefined, order);
  expect(plan).toMatchObject({ abierto: true });
  expect(planAfterTask(plan, order)).toBe(plan);
});
