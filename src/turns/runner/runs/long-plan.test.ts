import { expect, test } from 'vitest';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { LongPlan } from '../../../plans/records.ts';
import { planAfterTask, type Task } from './long-plan.ts';

const RULES = 'Implementa las 2000 reglas del manual';
const taskOf = (text: string, more: Partial<Task> = {}): Task => ({ text, card: null, isNudged: false, ...more });

const openPlan = (changes: Partial<LongPlan> = {}): LongPlan => ({
  ...PLAN_LARGO.nuevo({ titulo: 'Reglas', total: 2000, origen: RULES }),
  hechos: 40,
  ...changes,
});

const cardTask = (title: string, body: string) =>
  taskOf('la tarea', { card: { id: 'k', title, body }, executionId: 'e' });

test.each<[string, LongPlan | undefined, Task, Partial<LongPlan> | undefined]>([
  [
    'a countable task opens one',
    undefined,
    taskOf(RULES),
    { total: 2000, origen: RULES, titulo: RULES, abierto: true },
  ],
  ['any other does not', undefined, taskOf('Arregla el menú'), undefined],
  ['the same task keeps it', openPlan(), taskOf(`${RULES}  `), { hechos: 40, abierto: true }],
  ['also when the agent has found more to do', openPlan({ total: 2100 }), taskOf(RULES), { hechos: 40, total: 2100 }],
  ['"sigue" keeps it', openPlan(), taskOf('Continúa, por favor'), { hechos: 40, abierto: true }],
  ['"síguelo" is another task', openPlan(), taskOf('Continuamente falla'), { abierto: false }],
  ['another task closes it, also when it has stalled', openPlan({ sinAvance: 9 }), taskOf('Para'), { abierto: false }],
  [
    'another count opens a new one',
    openPlan(),
    taskOf('Implementa las 3000 reglas del manual'),
    { hechos: 0, total: 3000, abierto: true },
  ],
  ['the same task with another count, too', openPlan({ cuenta: 900 }), taskOf(RULES), { hechos: 0, cuenta: 2000 }],
  ['a hidden note neither closes it', openPlan({ cuenta: 900 }), taskOf(RULES, { isNudged: true }), { hechos: 40 }],
  ['nor opens it again', openPlan({ abierto: false }), taskOf(RULES, { isNudged: true }), { abierto: false }],
  ['the user does', openPlan({ abierto: false }), taskOf(RULES), { hechos: 0, abierto: true }],
  ['a task of attachments alone keeps it', openPlan({ origen: '' }), taskOf(''), { hechos: 40, abierto: true }],
  [
    'a card is judged by its title and text',
    undefined,
    cardTask('Manual', 'implementa las 2000 reglas'),
    { titulo: 'Manual', total: 2000, cardId: 'k', executionId: 'e' },
  ],
  [
    'a title whose text takes the count back opens none',
    undefined,
    cardTask('Procesa 300 fichas', 'por hora'),
    undefined,
  ],
])('%s', (_name, before, task, after) => {
  const plan = planAfterTask(before, task);
  if (after) expect(plan).toMatchObject(after);
  else expect(plan).toBeUndefined();
});

test('a task that is cut at a blank is known again', () => {
  const task = taskOf(`${RULES.padEnd(79, 'x')} y después descansa`);
  const plan = planAfterTask(undefined, task);
  expect(plan).toMatchObject({ abierto: true });
  expect(planAfterTask(plan, task)).toBe(plan);
});
