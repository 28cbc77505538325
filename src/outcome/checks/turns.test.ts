// Whole turns of agents that tell the truth, and of those that do not.
import { expect, test } from 'vitest';
import { type AskedTurn, memoryBoard, openRunner, restart } from '../../../test/runner.ts';
import { card } from '../../../test/tasks.ts';
import { MINUTE } from '../../base/durations.ts';
import type { RanTurn } from '../../turns/records.ts';
import type { Directive } from '../reply-outcome.ts';

/**
 * Claims a code change and adds a summary directive, so that the test can see what becomes of both
 * when the claim is refused.
 */
const CLAIM = 'I fixed the parser.\n@@ZUV:summary:Parser fixed@@';
/**
 * Compared whole with the warning, so a change of its wording has to be made here too.
 */
const UNVERIFIED = 'unverified — claims code/file changes, but no edit/write/command action was verified this turn';

async function openTalk(order: string) {
  const opened = openRunner({ outcome: {} });
  const chat = opened.chat();
  await opened.write(chat, order);
  return { ...opened, chat };
}

// Three claims in all: the first two are sent back, the third stays and is warned of. The reload
// comes after the first, so the count of tries has to outlive it.
test.each([false, true])(
  'who claims what was not done is sent back twice, and then warned of; reloaded in between: %s',
  async (reloads) => {
    const first = await openTalk('Fix the parser');
    await first.asked[0]?.answer(CLAIM);
    const { chat, asked, runner, clock } = reloads ? restart(first, first.chat, { outcome: {} }) : first;
    await clock.advance(MINUTE);
    // Without a reload, request 0 is answered already; after one, the list is new and starts at 0.
    // The length is read again on each pass, because an answer may add a request.
    for (let at = reloads ? 0 : 1; at < asked.length; at++) await asked[at]?.answer(CLAIM);

    // Without a reload both lists are the same array, and the set keeps its requests from counting
    // twice.
    const requests = new Set([...first.asked, ...asked].map(({ request }) => request));
    const sentBack = [...requests].filter(({ messages }) => messages?.at(-1)?.content.includes('was REJECTED because'));
    expect(sentBack).toHaveLength(2);
    const reply = chat.disk.chats.get('c1')?.messages?.at(-1);
    expect(reply).toMatchObject({ role: 'assistant', content: 'I fixed the parser.' });
    // The text of the refused reply stays, but its summary must not be kept as if the work were
    // done.
    expect(reply).not.toHaveProperty('appSummary');
    expect(chat.seen.filter(([call]) => call === 'warn')).toEqual([['warn', UNVERIFIED]]);
    // The tries are counted from nothing again once the user has been warned.
    expect(runner.repairs.getRepairs('c1')).toBe(0);
  },
);

// "Hecho" passes without any recorded action, unlike the claim of a fixed parser, which needs the
// edit beside it.
test.each<[order: string, reply: string, did?: Partial<RanTurn>]>([
  ['Fix the parser', CLAIM, { actions: ['Editing parser.ts'], safeToReplay: false }],
  ['Ordena las notas', 'Hecho'],
  ['Hola', '¡Hola! ¿En qué te ayudo?'],
  ['¿Cuál es la capital de Francia?', 'París.'],
])('%j, answered with %j, is over after one turn', async (order, reply, did) => {
  const { chat, asked } = await openTalk(order);
  await asked[0]?.answer(reply, did);
  expect(asked).toHaveLength(1);
  expect(chat.disk.chats.get('c1')?.messages?.at(-1)).toMatchObject({ role: 'assistant' });
  expect(chat.seen.filter(([call]) => call === 'warn')).toEqual([]);
});

const WORKED = { actions: ['Editing parser.ts'], safeToReplay: false as const };

test.each<[string, (turn: AskedTurn | undefined) => unknown]>([
  ['is sent back', (turn) => turn?.answer("I fixed the parser. I'll check back when the build ends.", WORKED)],
  ['was cut', (turn) => turn?.fail('El sistema cortó el proceso', { ...WORKED, externalKill: true })],
])('an agent that %s may say what it had done before', async (_how, end) => {
  const { chat, asked, clock } = await openTalk('Fix the parser');
  await end(asked[0]);
  await clock.advance(MINUTE);
  await asked[1]?.answer('I fixed the parser.');
  await clock.advance(MINUTE);
  expect(asked).toHaveLength(2);
  expect(chat.seen.filter(([call]) => call === 'warn')).toEqual([]);
});

test('an agent that has worked by directives alone may tell of it later', async () => {
  const add: Directive = {
    names: ['kanban_add'],
    // Adds to the list it is handed and returns the text without the directive. The second reply
    // holds no directive and so records nothing: its claim rests on the card of the first turn.
    run(text, { actions }) {
      if (text.includes('kanban_add')) actions.push('added a Kanban card');
      return text.replace('@@ZUV:kanban_add:pan@@', '');
    },
  };
  const { asked, chat, clock, write } = openRunner({ outcome: {}, directives: [add] });
  const talk = chat();
  await write(talk, 'Apunta comprar pan');
  await asked[0]?.answer('Apuntado.@@ZUV:kanban_add:pan@@');
  await write(talk, '¿Lo apuntaste?');
  await asked[1]?.answer('Sí, he añadido la tarjeta al tablero.');
  await clock.advance(MINUTE);
  expect(asked).toHaveLength(2);
});

/**
 * Three sentences of 10 words and one of 6 make 36, well over the limit; the short form has 7.
 */
const LONG = `${'He restaurado la copia y la tienda funciona otra vez.\n'.repeat(3)}No ejecutes migrate: borra los pedidos.`;
const SHORT = 'Restaurada. No ejecutes migrate: borra los pedidos.';
const DONE = '\n@@ZUV:kanban_done:[k]@@';

// The turns include the first, so 3 means two more tries. A row without onCard expects no answer
// on the card, as when the shortening fails.
test.each<
  [
    what: string,
    answer: (turn: AskedTurn | undefined, at: number) => unknown,
    turns: number,
    shown: string,
    onCard?: string,
  ]
>([
  ['is shortened by its agent', (turn, at) => turn?.answer((at === 0 ? LONG : SHORT) + DONE), 2, SHORT, SHORT],
  ['stands whole after two more tries', (turn) => turn?.answer(LONG + DONE), 3, LONG, LONG],
  [
    'stands whole when its agent has worked: nothing is done twice',
    (turn) => turn?.answer(LONG + DONE, WORKED),
    1,
    LONG,
    LONG,
  ],
  [
    'stands whole when shortening it fails',
    (turn, at) => (at === 0 ? turn?.answer(LONG + DONE) : turn?.fail('El modelo no existe', { needsUser: true })),
    2,
    LONG,
  ],
])('an answer over the word limit %s', async (_what, answer, turns, shown, onCard) => {
  // The same object is read at the end, so the board has to write the answer into it.
  const live = card('k', { agentConvId: 'c1' });
  // "Menos de 20" allows 19 words, which is the number the warning gives.
  const rules = { active: () => ['Responde SIEMPRE con menos de 20 palabras.'], tail: () => '' };
  const { runner, chat, asked, clock } = openRunner({ board: memoryBoard([live]), outcome: {}, rules });
  const { host, disk, seen } = chat();
  await runner.queue.sendInjectedMessage(host, 'Restaura la tienda', { kbCard: 'k' });
  await clock.advance(0);
  for (let at = 0; at < asked.length; at++) {
    await answer(asked[at], at);
    await clock.advance(MINUTE);
  }
  const messages = disk.chats.get('c1')?.messages ?? [];
  // Takes the first visible reply: a long one left in sight before the short one would fail the
  // first row.
  const reply = messages.find(({ role, _hidden }) => role === 'assistant' && !_hidden);
  const warnings = new Set(seen.flatMap(([call, issue]) => (call === 'warn' ? issue : [])));
  expect([asked.length, reply?.content, live.doneAnswer?.text]).toEqual([turns, shown, onCard]);
  // A limit of 19 with 36 words is found as "over 19 words (36)", and breachInWords turns the
  // numbers round for the user. A reply that was shortened leaves no warning.
  expect([...warnings]).toEqual(shown === LONG ? ['36 palabras, y la regla permite 19'] : []);
});
