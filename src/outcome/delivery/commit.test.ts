/*
 * Runs whole turns against a board in memory and checks what a reply does to its cards, to the
 * stored chat and to the agent's next request. `work` starts the turn and hands back `reply`,
 * which answers the latest request, and `stored`, which reads the chat from the disk. A test
 * changes cards between these steps to play a user or another turn that interferes. Cards close
 * only after the delivery is saved, so many tests compare the board with the stored messages.
 */
import { expect, test } from 'vitest';
import { memoryBoard, openRunner, type Scripted } from '../../../test/runner.ts';
import { card, task, user, waitingFor } from '../../../test/tasks.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const done = (...ids: string[]) => ids.map((id) => `@@ZUV:kanban_done:[${id}]@@`).join('\n');
const block = (id: string, text: string) => `@@ZUV:delivery:[${id}]@@\n${text}\n@@ZUV:end_delivery@@`;
const report = (id: string, counts: string) => `@@ZUV:progreso:[${id}]:${counts}@@`;

/** A turn for these cards, whose answers are all taken for true. */
async function work(cards: KanbanCard[], history?: ChatMessage[], ports: Scripted = {}) {
  // The receipts name this conversation, and `stored` reads the chat under the same id.
  for (const one of cards) one.agentConvId = 'c1';
  const board = memoryBoard(cards);
  const verifyTurn = () => ({ ok: true, issues: [], styleOnly: false });
  // `ports` is spread last, so an `outcome` given there replaces this one whole, with its
  // `verifyTurn`.
  const opened = openRunner({ board, outcome: { verifyTurn }, ...ports });
  const talk = opened.chat(history ?? [user('Haz esto', { kbCardIds: cards.map(({ id }) => id) })]);
  opened.runner.runs.start(talk.host, { automatic: false });
  // Lets the turn send its first request; before that, `reply` would find nothing in `asked` and
  // do nothing.
  await opened.clock.advance(0);
  const reply = async (text: string) => opened.asked.at(-1)?.answer(text);
  return { ...opened, ...talk, board, reply, stored: () => talk.disk.chats.get('c1')?.messages ?? [] };
}

test('a card is done once its answer is on disk, and its receipt names the message that holds it', async () => {
  const cards = [card('k1')];
  const { stored, reply, panel } = await work(cards);
  await reply(`Pintada\n${done('k1')}`);
  const [order, answer] = stored();
  expect([order?._taskPending, answer?.content, answer?.appRk]).toEqual([false, 'Pintada', expect.any(String)]);
  // The message keeps the receipt without its own id; the card's copy gets `deliveryMessageId`
  // added when it is closed.
  const receipt = { cardId: 'k1', scope: '["k1",""]', executionId: 'e1', agentConvId: 'c1', requestId: panel.reqId };
  expect(answer?._completionDelivery?.cards).toEqual([{ ...receipt, answer: 'Pintada' }]);
  expect(cards).toMatchObject([
    {
      column: 'done',
      doneAnswer: { text: 'Pintada', cortada: false, rkPend: answer?.appRk },
      completionReceipt: { ...receipt, deliveryMessageId: answer?._qid },
    },
  ]);
});

test('of two cards only the finished one is done, with its parts of all turns, and the other one goes on', async () => {
  const cards = [card('k1', { title: 'Revisa 300 fichas' }), card('k2', { title: 'Revisa 20 planos' })];
  const { reply, asked, stored } = await work(cards);
  // Neither card is called done here, so the agent is asked again. The parts A and Uno have to
  // survive until their cards close in later turns.
  await reply(`${block('k1', 'A')}\n${block('k2', 'Uno')}\n${report('k1', '100/300')}\n${report('k2', '10/20')}`);
  await reply(
    `${block('k1', 'B')}\n${block('k2', 'Dos')}\n${report('k1', '200/300')}\n${report('k2', '20/20')}\n${done('k2')}`,
  );
  expect(cards).toMatchObject([
    { column: 'progress', completionProgress: { cuenta: 300, completionReport: { hechos: 200 } } },
    { column: 'done', doneAnswer: { text: 'Uno\n\nDos' } },
  ]);
  // k2 closes in a turn that goes on for k1, and only a turn that ends the work has a line to give
  // its cards.
  expect(cards[1]?.doneAnswer?.rkPend).toBeUndefined();
  const note = asked[2]?.request.messages?.at(-1)?.content;
  expect(note).toContain('promises future continuation: counted work is incomplete');
  expect(note).toContain('completed a Kanban card');

  // k2 needs no block any more: a card that is already complete is left out of the scopes that
  // this reply must deliver.
  await reply(`${block('k1', 'C')}\n${report('k1', '300/300')}\n${done('k1')}`);
  const answer = stored().at(-1);
  expect([stored()[0]?._taskPending, answer?.appRk]).toEqual([false, expect.any(String)]);
  // The line of the turn that ends the work is that of all its cards.
  expect(cards).toMatchObject([
    { column: 'done', doneAnswer: { text: 'A\n\nB\n\nC', rkPend: answer?.appRk } },
    { column: 'done', doneAnswer: { text: 'Uno\n\nDos', rkPend: answer?.appRk } },
  ]);
});

test('a reply that does not tell which card it answers completes none, and its agent hears how to', async () => {
  const cards = [card('k1'), card('k2')];
  const { reply, asked } = await work(cards);
  // With two scopes and no block there is no telling whose text this is, so the reply is invalid
  // and neither done marker takes effect.
  await reply(`Todo hecho\n${done('k1', 'k2')}`);
  expect(cards.map(({ column }) => column)).toEqual(['progress', 'progress']);
  expect(asked[1]?.request.messages?.at(-1)?.content).toContain(
    'not complete yet: Return a separate closed delivery block for every active task ID',
  );
});

test.each([
  ['alone', 'Barrido'],
  ['with it', `${block('k1', 'Pintada')}\n${block('k2', 'Barrido')}`],
])('a card is done whose answer comes %s, when the other one of its turn was deleted', async (_how, text) => {
  const cards = [card('k1'), card('k2')];
  const { reply, asked } = await work(cards);
  // Gone before the reply is read. Alone, the text then belongs to k2 as the only scope left. With
  // both blocks, k1 is let in as a scope because its marker is there; as an unknown id it would
  // make the whole reply invalid.
  cards.shift();
  await reply(`${text}\n${done('k2')}`);
  expect([asked.length, cards]).toMatchObject([1, [{ column: 'done', doneAnswer: { text: 'Barrido' } }]]);
});

test('a card that the user has stopped may be delivered with the others, and stays as it is', async () => {
  const cards = [card('k1'), card('k2'), card('k3')] as const;
  // The board gets a new array, as a readonly tuple does not fit the parameter, but the same card
  // objects, so changes made below reach it.
  const { reply, asked, runner, host } = await work([...cards]);
  Object.assign(cards[0], { paradaPorTi: true, runState: 'idle', runReqId: null });
  runner.tasks.sueltaTarjetas(host);
  // Calls k1 done as well. Its block is accepted, so k2 and k3 can close, but the done marker does
  // not complete a card that was taken from the turn.
  await reply(`${cards.map(({ id }) => block(id, `Hecha ${id}`)).join('\n')}\n${done('k1', 'k2', 'k3')}`);
  expect(cards).toMatchObject([
    { column: 'progress', runState: 'idle' },
    { column: 'done', doneAnswer: { text: 'Hecha k2' } },
    { column: 'done', doneAnswer: { text: 'Hecha k3' } },
  ]);
  expect(asked).toHaveLength(1);
});

test.each([
  ['that leaves out the blocks of two cards', ['k1', 'k2'], (text: string) => text],
  ['with a block for nobody', ['k1'], (text: string) => block('x1', text)],
])('the user reads all of an answer %s, which no unit keeps', async (_what, ids, written) => {
  // 7007 characters, well over the 4000 that a card shows: the limit must not touch the message
  // that the user reads.
  const text = `Uno ${'y otro '.repeat(1000)}fin`;
  const { reply, stored, asked } = await work(ids.map((id) => card(id)));
  // The first two tries each bring a new request; after the third the turn stops asking and leaves
  // the answer for the user.
  for (const _try of [1, 2, 3]) await reply(written(text));
  expect([asked.length, stored().at(-1)]).toMatchObject([
    3,
    { content: text, appSummary: 'Para revisar — sin cerrar' },
  ]);
});

test('a question to the user holds no other card back, nor sends the agent on for nothing', async () => {
  const cards = [card('k1'), card('k2', { column: 'review' })];
  // The order waits for the user about k2. That keeps the order pending after k1 is done, yet
  // counts as no work left for the agent, so one request is all there is.
  const order = task('Haz esto', { kbCardIds: ['k1', 'k2'], ...waitingFor(['k2']) });
  const { reply, asked, stored } = await work(cards, [order]);
  await reply(`Pintada\n${done('k1')}`);
  expect(cards).toMatchObject([{ column: 'done', doneAnswer: { text: 'Pintada' } }, { column: 'review' }]);
  expect([asked.length, stored()]).toMatchObject([1, [{ _taskPending: true }, { content: 'Pintada' }]]);
});

test.each<[what: string, change: (card: KanbanCard, cards: KanbanCard[]) => unknown]>([
  ['was edited', (one) => Object.assign(one, { content: 'Azul' })],
  ['was played again', (one) => Object.assign(one, { executionId: 'e2' })],
  ['has another agent', (one) => Object.assign(one, { agentConvId: 'c2' })],
  ['was taken by another turn', (one) => Object.assign(one, { runReqId: 'other' })],
  ['belongs to a board that was loaded anew', (one, cards) => cards.splice(0, 1, { ...one })],
  ['is gone', (_one, cards) => cards.pop()],
])('a card that %s while its answer was being saved is not completed', async (_what, change) => {
  const cards = [card('k1')];
  const { reply, host, stored } = await work(cards);
  // Taken before the replacement below, which would otherwise call itself.
  const { saveProven } = host;
  host.saveProven = async (proof) => {
    const isSaved = await saveProven(proof);
    const [one] = cards;
    // Strikes between the save of the messages and the closing of the card. The check made before
    // the save has passed by then, so only the second one, in `commit`, can notice the change. A
    // reloaded card fails it too, though its fields are equal, because the object is another one.
    if (proof.messages && one) change(one, cards);
    return isSaved;
  };
  await reply(`Pintada\n${done('k1')}`);
  expect(cards.filter(({ column, completionReceipt }) => column === 'done' || completionReceipt)).toEqual([]);
  // The answer stays on disk although its card was lost, and the order stays pending.
  expect(stored()).toMatchObject([{ _taskPending: true }, { content: 'Pintada' }]);
});

test('an answer is cut for its card alone, and one of marks alone leaves none there', async () => {
  const cards = [card('k1'), card('k2')];
  const { reply } = await work(cards);
  const example = '```\n@@ZUV:rule_add:eA==@@\n```';
  // One character over the limit gives 4000 and the cut flag; exactly 4000 would not set it. In
  // the second answer the quoted directive goes too, which leaves an empty line in its fence: 13
  // characters.
  await reply(`${block('k1', 'a'.repeat(4001))}\n${block('k2', `Uso:\n${example}`)}\n${done('k1', 'k2')}`);
  expect(cards.map(({ doneAnswer }) => [doneAnswer?.text.length, doneAnswer?.cortada])).toEqual([
    [4000, true],
    ['Uso:\n```\n\n```'.length, false],
  ]);
});

test('what stands still is shown on the parked cards, but not in place of a question', async () => {
  const cards = [
    card('k1', { column: 'review' }),
    card('k2', { waitingForUser: { reason: '¿Cuál?' }, column: 'review' }),
  ];
  const { runner } = await work([...cards, card('k3')]);
  // Only `card` is read from these states, so the cast spares the other fields.
  const states = cards.map((one) => ({ card: one }) as never);
  // Returns the text as the cards show it, without the directive. k1 takes it, while k2 is passed
  // over because it waits for the user.
  expect(runner.outcome.guardaEntregaEnTarjeta(states, 'Van 12\n@@ZUV:summary:x@@')).toBe('Van 12');
  expect(cards.map(({ doneAnswer }) => doneAnswer)).toMatchObject([
    { text: 'Van 12', aparcada: true, exec: 'e1' },
    undefined,
  ]);
});
