import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card } from '../../../test/tasks.ts';
import { HOUR } from '../../base/durations.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { LongPlan } from '../../plans/records.ts';
import type { RanTurn } from '../../turns/records.ts';
import type { RunnerPorts } from '../../turns/runner/ports.ts';

const ORDER = 'Implementa las 2000 reglas del manual';
const PUSH = /^\[CONTINÚA LA TAREA LARGA\. Vas por /;
/**
 * The verdict on a reply that does not count. After one that does, the task would go on at once. Since it has acted, it
 * is not sent back either.
 */
const UNTRUE = { ok: false, styleOnly: false, issues: ['claims more than it did'] };
const ACTED: Partial<RanTurn> = {
  safeToReplay: false,
  actions: Array.from({ length: 40 }, (_, at) => `Editing ${at}`),
};

/** The provider's figures show no room. */
const SPENT = { usageGet: async () => ({ claude: { session: 100, capped: [] } }) } as unknown as RunnerPorts['api'];

async function openTask() {
  const opened = openRunner({ outcome: { verifyTurn: () => UNTRUE }, api: SPENT });
  const chat = opened.chat();
  await opened.write(chat, ORDER);
  const { asked, clock } = opened;
  return {
    ...opened,
    ...chat,
    talk: chat,
    answer: (text: string) => asked.at(-1)?.answer(text, ACTED),
    /** How long it takes until the agent is asked again. */
    async untilPush(): Promise<number> {
      const [before, start] = [asked.length, clock.now()];
      while (asked.length === before && clock.now() - start < HOUR) await clock.advance(1000);
      return (clock.now() - start) / 1000;
    },
    lastAsked: () => asked.at(-1)?.request.messages?.at(-1)?.content,
  };
}

const report = (done: number) => `Hechas.\n@@ZUV:progreso:${done}/2000|Reglas|en la ${done}@@`;

test('a task that moves goes on soon; one that stands still later, and then not at all', async () => {
  const { answer, untilPush, lastAsked, host, asked, disk, seen } = await openTask();
  await answer('Hechas.');
  expect(await untilPush()).toBe(15);
  await answer(report(40));
  expect(await untilPush()).toBe(4);
  expect(lastAsked()).toMatch(/Vas por 40 de 2000: «Reglas»/);
  await answer('Hechas.');
  expect([await untilPush(), host.plan()?.abierto]).toEqual([15, true]);

  await answer('Hechas.');
  const content = '⚠ Llevo 2 intentos sin avanzar en «Reglas» (40/2000). Dime cómo seguir y retomo.';
  expect(seen).toContainEqual(['draw', expect.objectContaining({ role: 'assistant', content })]);
  await untilPush();
  expect([asked.length, host.plan()?.abierto]).toEqual([4, false]);
  expect(disk.chats.get('c1')?.messages?.filter((message) => message.content === content)).toHaveLength(1);
});

type Task = Awaited<ReturnType<typeof openTask>>;

test.each<[string, (task: Task) => unknown]>([
  ['the user stops the chat', ({ runner, host }) => runner.stops.markUserStopped(host)],
  ['its panel is closed', ({ panel }) => Object.assign(panel, { _disposed: true })],
  ['the plan was closed', ({ host }) => host.setPlan(PLAN_LARGO.cierra(host.plan()))],
  ['a task waits for a limit', ({ panel }) => panel.history.push({ role: 'user', content: 'sigue' })],
])('a push that is due looks again: %s', async (_event, happen) => {
  const task = await openTask();
  await task.answer('Hechas.');
  await happen(task);
  await task.untilPush();
  expect(task.asked).toHaveLength(1);
});

test('a turn of the user takes the place of the push, and brings the next one', async () => {
  const { answer, write, talk, clock, asked, untilPush, lastAsked } = await openTask();
  await answer('Hechas.');
  await clock.advance(10_000);
  await write(talk, 'sigue');
  await clock.advance(10_000);
  expect(asked).toHaveLength(2);
  await answer(report(40));
  expect([await untilPush(), asked.length]).toEqual([4, 3]);
  expect(lastAsked()).toMatch(PUSH);
});

test('while the reply before it is still being stored, a push waits', async () => {
  const { answer, panel, clock, asked, untilPush } = await openTask();
  await answer('Hechas.');
  panel._finalizing = true;
  await clock.advance(20_000);
  expect(asked).toHaveLength(1);
  panel._finalizing = false;
  expect([await untilPush(), asked.length]).toEqual([10, 2]);
});

test('a limit that stops a pushed turn holds the task only until it lifts', async () => {
  const { answer, untilPush, lastAsked, asked, runner } = await openTask();
  runner.limits.start();
  await answer('Hechas.');
  await untilPush();
  await asked.at(-1)?.fail('usage limit reached, resets in 10 min');
  expect(await untilPush()).toBeGreaterThanOrEqual(600);
  expect([asked.length, lastAsked()]).toEqual([3, expect.stringMatching(PUSH)]);
});

const ANSWERED: ChatMessage[] = [
  { role: 'user', content: 'Haz fichas' },
  { role: 'assistant', content: 'Van 5' },
];
const planOf = (more: Partial<LongPlan>) => ({ ...PLAN_LARGO.nuevo({ titulo: 'Fichas' }), ...more });

test.each(['already', 'by then'])('a plan rests whose card %s waits for the user', async (since) => {
  const fichas = card('fichas');
  const { runner, chat, clock, asked } = openRunner({ board: memoryBoard([fichas]), outcome: {} });
  const { host } = chat([...ANSWERED]);
  host.setPlan(planOf({ cardId: 'fichas' }));
  const wait = () => Object.assign(fichas, { waitingForUser: { owner: 't', reason: '¿Cuáles?' } });
  if (since === 'already') wait();
  runner.outcome.continuaTareaLarga(host, true);
  wait();
  await clock.advance(HOUR);
  expect(asked).toEqual([]);
});

test('of a task without a known total only what is done is told', () => {
  const { runner, chat } = openRunner({ outcome: {} });
  const { host } = chat([...ANSWERED]);
  host.setPlan(planOf({ hechos: 5, sinAvance: 1 }));
  runner.outcome.continuaTareaLarga(host, false);
  expect(host.history().at(-1)?.content).toMatch(/ 2 intentos sin avanzar en «Fichas» \(5\)\. /);
});
