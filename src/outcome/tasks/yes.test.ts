import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card, task, user } from '../../../test/tasks.ts';
import { HOUR } from '../../base/durations.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const said = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => {
  const { ts } = user('');
  return { role: 'assistant', content, ts, ...more };
};
const done = (content: string) => task(content, { _taskPending: false });

/** "Borra las copias" has failed before. What the turn works on that begins now, and what it would chain. */
function worksOn(...since: ChatMessage[]): [tasks: string[], chained: string | undefined] {
  const opened = openRunner();
  const history = [task('Borra las copias'), said('⚠ Sin tokens', { _unsafe: true }), ...since];
  const { host, panel } = opened.chat(history);
  const { tasks } = opened.runner;
  tasks.resumeTaskWait(host);
  tasks.freezeTurnTasks(host);
  const works = panel._turnTaskUsers ?? [];
  for (const one of works) one._taskPending = false;
  return [works.map(({ content }) => content), tasks.sigueSiguienteTarea(history)?.content];
}

test.each<[what: string, since: ChatMessage[], tasks: string[], chained?: string]>([
  ['a question', [done('Web'), said('Hecho. ¿La publico?'), user('Adelante')], ['Adelante']],
  ['an offer', [done('Web'), said('Queda en borrador. Si quieres, la publico.'), user('Dale!')], ['Dale!']],
  ['choices', [done('Web'), said('Which one?\n\n- the blue one\n- the green one'), user('go on')], ['go on']],
  ['a question, in quotation marks', [done('Web'), said('¿La publico?'), user('«continúa»')], ['«continúa»']],
  ['a question, said twice', [done('Web'), said('¿La publico?'), done('Sí'), user('Adelante')], ['Adelante']],
  [
    'a question whose task is unfinished',
    [task('Revisa 300 fichas'), said('Van 100. ¿Sigo?'), user('Sí, adelante')],
    ['Revisa 300 fichas'],
  ],
  [
    'a question whose task was stopped since',
    [task('Revisa 300 fichas', { _taskStopped: true }), said('Van 100. ¿Sigo?'), user('continúa')],
    ['Revisa 300 fichas'],
  ],
  [
    'the failure of an earlier yes',
    [
      ...[done('Web'), said('¿La publico?'), task('Adelante', { _respondeA: ['Web'] })],
      ...[said('⚠ Sin tokens', { _unsafe: true }), user('continúa')],
    ],
    ['Adelante'],
  ],
  [
    'the failure of a task that an earlier yes had go on',
    [
      ...[task('Revisa 300 fichas'), said('Van 100. ¿Sigo?')],
      done('Sí, adelante'),
      ...[said('⚠ Sin tokens', { _unsafe: true }), user('continúa')],
    ].map((message) =>
      message.content === 'Sí, adelante'
        ? { ...message, _respondeA: ['Revisa 300 fichas'], _worksOn: ['Revisa 300 fichas'], _waitReplyOnly: true }
        : message,
    ),
    ['Revisa 300 fichas'],
  ],
  [
    'a question, and a task that was stopped since',
    [done('Web'), said('¿La publico?'), task('Borra el resto', { _taskStopped: true }), user('Sí')],
    ['Sí'],
  ],
  [
    'the stop of an earlier yes, which it only acknowledges',
    [
      ...[done('Web'), said('¿La publico?'), task('Sí', { _respondeA: ['Web'], _taskStopped: true })],
      ...[said('⚠ Interrumpido', { _unsafe: true }), user('Vale')],
    ],
    ['Vale'],
  ],
  [
    'a count that stands still',
    [task('Revisa 300 fichas', { _taskCountStalled: true }), said('Van 100.'), user('Go ahead')],
    ['Revisa 300 fichas'],
  ],
  ['a courtesy', [done('Web'), said('Hecho. ¿Algo más?'), user('continúa')], ['Borra las copias']],
  [
    'another one',
    [done('Web'), said('Done. Let me know if you need anything else!'), user('go on')],
    ['Borra las copias'],
  ],
  [
    'a reply that asks nothing',
    [done('Web'), said('Hecho: https://a.es/?b=1'), user('Adelante')],
    ['Borra las copias'],
  ],
  [
    'the question that its phone shows, also when the chat has gone on',
    [
      ...[task('Revisa 300 fichas'), said('Van 100. ¿Sigo?', { _tgSeen: { 42: [0] } })],
      ...[task('Borra la carpeta'), said('¿Seguro?'), user('Sí, adelante', { _tg: '42' })],
    ],
    ['Revisa 300 fichas'],
  ],
  [
    'a question that its phone never got',
    [task('Borra la carpeta'), said('¿Seguro?', { _tgSeen: { 43: [0] } }), user('Sí', { _tg: '42' })],
    ['Sí'],
  ],
  [
    'a question that came while it waited',
    [done('Web'), said('Hecho.'), ...[user('sigue'), said('¿La borro?')].reverse()],
    ['Borra las copias'],
  ],
])('a yes behind %s', (_what, since, tasks, chained) => {
  expect(worksOn(...since)).toEqual([tasks, chained]);
});

test.each([
  [`¿Cuál prefieres?${'\n- Una opción con sus ventajas y sus pegas, contadas con calma.'.repeat(12)}`, true],
  ['Está lista. Cuando me digas, la publico.', true],
  ['Quedo a la espera de tu confirmación.', true],
  ['Responde «sí» y la publico.', true],
  ['¿La publico o quieres cambiar algo más?', true],
  ['¿Prefieres un tono algo más oscuro?', true],
  ['Ready to publish when you are.', true],
  ['Next steps:\n1. Publish it', true],
  ['Está en borrador. En cuanto me confirmes, la publico.', true],
  ['Está en borrador. Puedo publicarla ahora mismo.', true],
  ['Responde "sí" para publicarla.', true],
  ["It's a draft. If this works for you, I'll publish it.", true],
  ['Let me know if you want any changes before I publish it.', true],
  ["Let me know if you'd like me to publish it.", true],
  ['Si ves algo raro, avísame; si no, la publico.', true],
  ['If you see any problem, let me know; otherwise it goes live tomorrow.', true],
  ['Si no hay objeciones, la publico.', true],
  ['No la publico hasta que lo apruebes.', true],
  ['## Plan\n1. El menú\n2. La portada', true],
  ['Te propongo empezar por el menú.', true],
  ['Ahora voy a publicarla.', true],
  ['Está en borrador: solo falta publicarla.', true],
  ['Todo listo para publicarla.', true],
  ['La web está lista para usar. Si no hay resultados, muestra un aviso.', false],
  ['He cambiado lo siguiente:\n- el plan de precios\n- la guía, paso a paso', false],
  ['Hecho. Si necesitas algo más, dímelo.', false],
  ['Hecho. Cualquier duda, avísame.', false],
  ['Hecho. ¿En qué más puedo ayudarte?', false],
  ['Done. If you have any questions, let me know!', false],
  ['He puesto el título «¿Quiénes somos?».', false],
  ['No puedo abrir dos de los enlaces. El resto funciona.', false],
])('whether "%s" asks what a yes can answer: %s', (reply, isAsked) => {
  const [tasks] = worksOn(done('Web'), said(reply), user('Adelante'));
  expect(tasks).toEqual([isAsked ? 'Adelante' : 'Borra las copias']);
});

test.each([
  ...['¡Adelante!', 'Sí, gracias', 'Por supuesto', 'Muy bien, sigue', '👍🏽', 'Sounds good', 'yes please'],
  ...['Sí, porfa', 'Vamos', 'Sí, sigue con el resto', 'Puedes seguir', "Yes, let's go"],
])('"%s" is a yes', (words) => {
  expect(worksOn(task('Revisa 300 fichas'), said('Van 100. ¿Sigo?'), user(words))[0]).toEqual(['Revisa 300 fichas']);
});

test.each<
  [what: string, first: Partial<ChatMessage>, since: ChatMessage[], again: Partial<ChatMessage>, isOpen: boolean]
>([
  ['that failed', {}, [], {}, false],
  ['that was stopped', { _taskStopped: true, _taskStopGroup: 'g' }, [], {}, false],
  ['with other files', {}, [], { content: 'Envía la factura\n[b.pdf]' }, true],
  ['of a card', { kbCard: 'k1', _ownedCardIds: ['k1'] }, [], {}, true],
  ['behind a question', {}, [done('Web'), said('Hecho. ¿Algo más?')], {}, false],
  ['that was a word to another question', { content: 'Azul' }, [said('¿Y el marco?')], { content: 'Azul' }, true],
])('a task %s that is sent again closes it, if it is the same', (_what, first, since, again, isOpen) => {
  const opened = openRunner({ board: memoryBoard([card('k1')]) });
  const text = 'Envía la factura';
  const original = task(text, first);
  const next = user(text, again);
  const { host, panel } = opened.chat([original, said('⚠ Sin tokens', { _unsafe: true }), ...since, next]);
  opened.runner.tasks.freezeTurnTasks(host);
  expect([panel._turnTaskUsers, original._taskPending]).toEqual([[next], isOpen]);
  expect(next._taskExecution === original._taskExecution).toBe(!isOpen);
});

test('a task that waits for its limit starts at once when it is sent again, and is done once', async () => {
  const { runner, asked, chat, clock, write } = openRunner();
  for (const part of [runner.failures, runner.limits, runner.watches]) part.start();
  const talk = chat();
  await write(talk, 'Envía la factura');
  await asked[0]?.fail("You've hit your limit, resets in 1h");
  await write(talk, 'Envía la factura');
  expect([asked.length, talk.panel.queue]).toEqual([2, []]);
  await asked[1]?.answer('Enviada');
  await clock.advance(5 * HOUR);
  expect(asked).toHaveLength(2);
});
