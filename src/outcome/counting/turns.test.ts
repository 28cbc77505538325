import { expect, test } from 'vitest';
import { memoryBoard, openRunner, type Scripted } from '../../../test/runner.ts';
import { card, user } from '../../../test/tasks.ts';
import { MINUTE } from '../../base/durations.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { STEER_REASON } from '../../turns/runner/queue/waiting.ts';

const report = (counts: string) => `@@ZUV:progreso:${counts}|Fichas|a@@`;

/** Opens a chat with an agent that answers each turn in its order, for as long as the application asks. */
function openChat(ports: Scripted = {}, history: ChatMessage[] = []) {
  const opened = openRunner({ ...ports, outcome: {} });
  const { failures, limits, watches } = opened.runner;
  for (const part of [failures, limits, watches]) part.start();
  const talk = opened.chat(history);
  return {
    ...opened,
    ...talk,
    say: (text: string) => opened.write(talk, text),
    /** Answers how many turns there have been. */
    async reply(...texts: string[]): Promise<number> {
      for (const text of texts) await opened.asked.at(-1)?.answer(text);
      await opened.clock.advance(10 * MINUTE);
      return opened.asked.length;
    },
  };
}

test('a counted task goes on by itself until it is full, and is delivered whole', async () => {
  const { say, reply, host } = openChat();
  await say('Revisa 300 fichas');
  expect(await reply(`Uno ${report('100/300')}`, `Dos ${report('200/300')}`, `Tres ${report('300/300')}`)).toBe(3);
  expect(host.history()[0]).toMatchObject({ _taskPending: false });
  expect(host.history().filter(({ _hidden }) => !_hidden)).toMatchObject([{}, { content: 'Uno\n\nDos\n\nTres' }]);
  expect(host.plan()?.abierto).toBe(false);

  await say('sigue');
  await reply('Nada más');
  expect(host.history().at(-1)).toMatchObject({ content: 'Nada más' });
});

test.each([
  ['is complete', 2, '300/300'],
  ['rests', 4, ''],
])('what the user counts in a note to a task at work %s with that task', async (_end, turns, counts) => {
  const { say, reply, host, panel, runner, asked } = openChat();
  for (const text of ['Pinta la casa', 'Revisa 300 fichas']) await say(text);
  for (const { msg } of panel.queue) runner.queue.steerNow(host, msg);
  await asked[0]?.answer('', { aborted: true, abortReason: STEER_REASON });
  const [task] = host.history();
  const end = counts && `@@ZUV:progreso:[${task?._taskExecution}]:${counts}@@`;
  expect(await reply(`Hecho ${end}`, 'Hecho', 'Hecho')).toBe(turns);
  expect([task?._taskPending, host.plan()?.abierto]).toEqual([!counts, false]);
});

const ACTIONS = Array.from({ length: 100 }, (_, at) => `Editing ${at}.md`);

test.each<[how: string, question: string, words: string]>([
  ['in a note', '', 'Hazlas en inglés'],
  ['in a note with a number of its own', '', 'Revisa también 40 planos'],
  ['in an answer', '@@ZUV:await_user:Falta que elijas el idioma@@', 'En inglés'],
  [
    'in an answer that asks for more',
    '@@ZUV:await_user:Falta que elijas el idioma@@',
    'En inglés. Luego pinta el salón',
  ],
])('what the user says of counted work %s leaves its counter alone', async (_how, question, words) => {
  const { say, host, panel, runner, asked, clock } = openChat();
  await say('Revisa 300 fichas');
  await asked[0]?.answer(`Uno ${report('100/300')} ${question}`, { actions: ACTIONS });
  await clock.advance(1000);
  await say(words);
  for (const { msg } of panel.queue) runner.queue.steerNow(host, msg);
  if (!question) await asked[1]?.answer('', { aborted: true, abortReason: STEER_REASON });
  expect(host.plan()).toMatchObject({ hechos: 100, total: 300, abierto: true, origen: 'Revisa 300 fichas' });

  const task = host.history()[0]?._taskExecution;
  await asked.at(-1)?.answer(`Dos @@ZUV:progreso:[${task}]:200/300@@`, { actions: ACTIONS });
  expect(host.plan()).toMatchObject({ hechos: 200, abierto: true });
  await asked.at(-1)?.answer(`Tres @@ZUV:progreso:[${task}]:300/300@@`, { actions: ACTIONS });
  expect([host.plan()?.hechos, host.plan()?.abierto, host.history()[0]?._taskPending]).toEqual([300, false, false]);
});

test.each(['a stop', 'another order'])('a counter that %s has interrupted goes on when its task does', async (what) => {
  const { say, host, runner, asked, clock } = openChat();
  await say('Revisa 300 fichas');
  const isStop = what === 'a stop';
  const question = isStop ? '' : '@@ZUV:await_user:Please verify your identity@@';
  await asked[0]?.answer(`Uno ${report('100/300')} ${question}`, { actions: ACTIONS });
  await clock.advance(1000);
  if (isStop) {
    runner.stops.markUserStopped(host);
    await asked[1]?.answer('', { aborted: true });
  } else {
    await say('¿Qué hora es?');
    await asked[1]?.answer('Las tres');
  }
  expect(host.plan()?.abierto).toBe(false);
  await say(isStop ? 'continúa' : 'I verified my identity');
  expect(host.plan()).toMatchObject({ hechos: 100, total: 300, abierto: true });
  await asked.at(-1)?.answer(`Dos ${report('300/300')}`, { actions: [...ACTIONS, ...ACTIONS] });
  expect([host.plan()?.abierto, host.history()[0]?._taskPending]).toEqual([false, false]);
});

test('one that stands still is tried twice more, and then rests until the user says "sigue"', async () => {
  const { say, reply, host, runner } = openChat();
  await say('Revisa 300 fichas');
  const still = Array.from({ length: 4 }, () => `Sigo ${report('100/300')}`);
  expect(await reply(`Uno ${report('100/300')}`, ...still)).toBe(4);
  expect([runner.tasks.taskWaitOnly(host), host.history()[0]?._taskPending]).toEqual([true, true]);
  expect(host.history().findLast(({ _hidden }) => !_hidden)).toMatchObject({ content: 'Uno\n\nSigo' });

  await say('sigue');
  expect(await reply(`Todas ${report('300/300')}`)).toBe(5);
  expect([runner.tasks.taskWaitOnly(host), host.history()[0]?._taskPending]).toEqual([false, false]);
});

test('a question to the user interrupts the count, not what else the user asks for', async () => {
  const { say, reply, host } = openChat();
  await say('Revisa 300 fichas');
  await reply(`Uno ${report('100/300')} @@ZUV:await_user:Please verify your identity@@`);
  await say('¿Qué hora es?');
  expect(await reply('Las tres')).toBe(2);
  expect(host.history().at(-1)).toMatchObject({ content: 'Las tres' });
});

test('an answer that brings a further task is itself answered once', async () => {
  const { say, reply } = openChat();
  await say('Configura la cuenta');
  await reply('@@ZUV:await_user:Falta que elijas el nombre de la cuenta@@');
  await say('Casa. Ahora pinta el salón');
  expect(await reply('Las dos cosas están hechas')).toBe(2);
});

test('nobody goes on with a card that the user stopped while its turn went on with another', async () => {
  const cards = ['k1', 'k2'].map((id) => card(id, { agentConvId: 'c1' }));
  const order = (text: string, id: string) => user(text, { kbCardIds: [id], _taskBatchId: 'b' });
  const orders = [order('Revisa 300 fichas', 'k1'), order('Pinta', 'k2')];
  const { runner, host, clock, reply } = openChat({ board: memoryBoard(cards) }, orders);
  runner.runs.start(host, { automatic: false });
  await clock.advance(0);
  Object.assign(cards[0] ?? {}, { paradaPorTi: true, runState: 'idle', runReqId: null });
  Object.assign(orders[0] ?? {}, { _retiredCardIds: ['k1'] });
  expect(await reply('Pintado @@ZUV:kanban_done:[k1]@@@@ZUV:kanban_done:[k2]@@')).toBe(1);
  expect(cards).toMatchObject([{ column: 'progress', runState: 'idle' }, { column: 'done' }]);
});

test('of two cards, the one that the last try finishes is completed, and only the other one parked', async () => {
  const cards = [card('k1', { title: 'Revisa 300 fichas' }), card('k2')].map((one) => ({ ...one, agentConvId: 'c1' }));
  const order = user('Haz esto', { kbCardIds: ['k1', 'k2'] });
  const { runner, host, clock, reply } = openChat({ board: memoryBoard(cards) }, [order]);
  runner.runs.start(host, { automatic: false });
  await clock.advance(0);
  const block = (id: string, text: string) => `@@ZUV:delivery:[${id}]@@\n${text}\n@@ZUV:end_delivery@@\n`;
  const last = `${block('k1', 'Ninguna')}${block('k2', 'Pintado')}@@ZUV:kanban_done:[k2]@@`;
  expect(await reply('Sigo', 'Sigo', last)).toBe(3);
  expect(cards).toMatchObject([{ column: 'review' }, { column: 'done', doneAnswer: { text: 'Pintado' } }]);
  expect(cards[1]?.revisarMotivo).toBeUndefined();
});
