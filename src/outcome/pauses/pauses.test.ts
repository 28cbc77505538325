import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card, task, user } from '../../../test/tasks.ts';
import { unjudged } from '../../../test/unjudged.ts';
import { MINUTE } from '../../base/durations.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { CardLines } from '../ports.ts';

const asks = (question: string, id?: string) => `@@ZUV:await_user:${id ? `[${id}]:` : ''}${question}@@`;
const COLOUR = '¿De qué color?';
const SIZE = '¿De qué tamaño?';

const contents = (messages: readonly ChatMessage[] = []) => messages.map(({ content }) => content);

/** A chat on a board, with lines under its replies. */
function openChat(history: ChatMessage[] = [], cards: KanbanCard[] = []) {
  const board = memoryBoard(cards);
  const confirmed: string[] = [];
  const cardLines: CardLines = {
    kbConfirmaLineaDeTarjetas: (line) => void confirmed.push(line),
    lineaSinGuardar: (message) => {
      delete message.appRk;
      return cards.length;
    },
    reintentaGuardarLinea() {},
    kbLineasPendientes() {},
  };
  const outcome: typeof unjudged = {
    ...unjudged,
    commitActions(_host, message, { summary }) {
      Object.assign(message, { appRk: 'line', appSummary: summary });
      return 'line';
    },
  };
  const opened = openRunner({ board, cardLines, outcome });
  const chat = opened.chat(history);
  const shown = () => chat.seen.flatMap(([call, what]) => (call === 'draw' ? [(what as ChatMessage).content] : []));
  const working = () => contents(chat.panel._turnTaskUsers);
  return { ...opened, ...chat, chat, board, confirmed, shown, working };
}

/** Longer than the chat waits before it goes on with the rest. */
const LATER = 1000;

const LEFT_ALONE = [task('Lija la mesa'), { role: 'assistant' as const, content: 'Casi', ts: 2 }];

test('a question holds its task, and the next message answers it and brings back that task alone', async () => {
  const opened = openChat(LEFT_ALONE);
  const { asked, chat, write, clock, panel, disk, seen, working, shown, confirmed, sent } = opened;
  await write(chat, 'Pinta la puerta');
  await asked[0]?.answer(`Ya está lijada.\n${asks(COLOUR)}\n@@ZUV:close_panel@@`, { actions: ['Lijó'] });
  const text = `Ya está lijada.\n\n${COLOUR}\n\nDirectivas no ejecutadas durante esta pausa: close_panel.`;
  const question = disk.chats.get('c1')?.messages?.at(-1);
  expect(shown().at(-1)).toBe(text);
  expect(question).toMatchObject({
    ...{ content: text, waitingForUser: true, toolActions: ['Lijó'] },
    ...{ appSummary: `Para revisar — responde: ${COLOUR}` },
  });
  expect(panel.history.at(-2)).toMatchObject({ _hidden: true, _deliveryPause: true, content: 'Ya está lijada.' });
  // Its agent has yet to read that the panel was not closed.
  expect([confirmed, sent.map(([call]) => call)]).toEqual([['line'], expect.not.arrayContaining(['replyStored'])]);

  await clock.advance(LATER);
  expect([asked.length, panel.busy, seen.at(-1)]).toEqual([1, false, ['focus', undefined]]);
  await write(chat, 'Rojo');
  expect([asked.length, working()]).toEqual([2, ['Pinta la puerta']]);
  expect(panel.history.find(({ content }) => content === 'Pinta la puerta')?._taskWaitingUser).toBeUndefined();
});

test('the first message after two questions answers both', async () => {
  const { asked, chat, write, clock, panel, working } = openChat();
  await write(chat, 'Pinta la puerta');
  await asked[0]?.answer(`${asks(COLOUR)}\n${asks(SIZE)}`);
  expect(panel.history[0]?._taskWaitingUser?.entries.map(({ reason }) => reason)).toEqual([COLOUR, SIZE]);
  await clock.advance(LATER);
  await write(chat, 'Rojo y grande');
  expect([working(), panel.history[0]?._taskWaitingUser]).toEqual([['Pinta la puerta'], undefined]);
});

test('a reply that the provider cuts is gone on with, however often that was done before the last question', async () => {
  const { asked, chat, write } = openChat();
  const cut = 'He empezado. Connection closed mid-response.';
  await write(chat, 'Pinta la puerta');
  for (const text of [cut, cut, asks(COLOUR)]) await asked.at(-1)?.answer(text);
  await write(chat, 'Rojo');
  await asked.at(-1)?.answer(cut);
  expect(asked).toHaveLength(5);
});

test('a question in plain words stores nothing of the directive on its line', async () => {
  const { asked, chat, write, disk, shown } = openChat();
  const payload = btoa('{"name":"api","value":"s3cret"}');
  await write(chat, 'Entra');
  await asked[0]?.answer(`No puedo continuar hasta que respondas @@ZUV:vault_set:${payload}@@`);
  expect(shown().at(-1)).toMatch(/^No puedo continuar hasta que respondas\n\nDirectivas no ejecutadas.*: vault_set\.$/);
  expect(JSON.stringify([...disk.chats])).not.toContain(payload);
});

type Opened = ReturnType<typeof openChat>;

/** Answers that come before the rest of a paused turn is done. */
const EARLY_ANSWERS: Record<string, (opened: Opened) => unknown> = {
  'comes before it begins': ({ write, chat }) => write(chat, 'Rojo'),
  async 'comes while it waits for tokens'({ clock, asked, write, chat }) {
    await clock.advance(LATER);
    await asked[1]?.fail("You've hit your token limit — resets in 50 min");
    await write(chat, 'Rojo');
  },
  async 'gets another word while both wait for tokens'({ asked, write, chat, panel, runner, host }) {
    await write(chat, 'Rojo');
    await asked[1]?.fail("You've hit your token limit — resets in 50 min");
    await write(chat, 'Y date prisa');
    for (const { msg } of [...panel.queue]) runner.queue.steerNow(host, msg);
  },
  async 'is steered into it'({ clock, asked, write, chat, panel, runner, host }) {
    await clock.advance(LATER);
    await write(chat, 'Rojo');
    await write(chat, 'Y date prisa');
    for (const { msg } of [...panel.queue]) runner.queue.steerNow(host, msg);
    await asked[1]?.answer('', { aborted: true });
  },
};

test.each(Object.entries(EARLY_ANSWERS))(
  'the rest of a turn is not forgotten when an answer %s',
  async (_name, say) => {
    const opened = openChat(['Puerta', 'Mesa'].map((key) => task(key, { _taskBatchId: 'batch' })));
    const { runner, host, clock, asked, working } = opened;
    runner.runs.start(host, { automatic: false });
    await clock.advance(0);
    await asked[0]?.answer(asks(COLOUR, 'Puerta'));
    await clock.advance(1);
    await say(opened);
    expect(working()).toEqual(expect.arrayContaining(['Puerta', 'Mesa']));
  },
);

/** Two messages that ask for the cards "a" and "b", at work in one turn. */
async function withCards() {
  const cards = ['a', 'b'].map((id) => card(id, { agentConvId: 'c1' }));
  const carries = { kbCardIds: ['a', 'b'], _taskBatchId: 'batch' };
  const opened = openChat([user('Pinta', carries), user('Bien pintadas', carries)], cards);
  opened.runner.runs.start(opened.host, { automatic: false });
  await opened.clock.advance(0);
  return { ...opened, cards };
}

test('a card waits for its answer while the other one goes on', async () => {
  const { asked, cards, clock, panel, disk, runner, host } = await withCards();
  await asked[0]?.answer(asks(COLOUR, 'a'));
  const reason = `responde en su chat: ${COLOUR}`;
  const waits = { column: 'review', runState: 'idle', noAutoRecover: true, revisarMotivo: reason };
  expect(cards).toMatchObject([
    { ...waits, waitingForUser: { reason: COLOUR, priorNoAutoRecover: false }, doneAnswer: { rkPend: 'line' } },
    { column: 'progress', runState: 'running' },
  ]);
  // A restart at this moment goes on all the same.
  expect(disk.chats.get('c1')?.messages?.at(-1)).toMatchObject({ _hidden: true, _sigueTarjetas: ['b'] });
  await clock.advance(499);
  expect(asked).toHaveLength(1);
  await clock.advance(1);
  expect([asked.length, [...(panel._turnTaskCards?.keys() ?? [])]]).toEqual([2, ['b']]);
  await asked[1]?.answer('Hecha la segunda');
  expect(cards[0]).toMatchObject(waits);

  // Played again by the user, it is a task of its own.
  Object.assign(cards[0] ?? {}, { column: 'progress', runState: 'running', executionId: 'e2' });
  expect(runner.tasks.taskWaitOnly(host)).toBe(false);
});

test.each<[string, Partial<KanbanCard>]>([
  ['was played again', { executionId: 'e2' }],
  ['got another text', { content: 'Otra' }],
  ['works for another turn', { runReqId: 'r9' }],
])('a reply that comes after its card %s holds nothing', async (_name, change) => {
  const { asked, cards, panel } = await withCards();
  Object.assign(cards[0] ?? {}, change);
  await asked[0]?.answer(`Casi.\n${asks(COLOUR)}`);
  expect([panel.history[0]?._taskWaitingUser, panel.history.at(-1)?.content]).toEqual([undefined, `Casi.\n${COLOUR}`]);
  expect(cards.map(({ column }) => column)).toEqual(['progress', 'progress']);
});

test('when all cards wait nothing runs but what the user had written meanwhile', async () => {
  const { asked, chat, write, clock, working, cards, host } = await withCards();
  host.setPendingContinuation({ acts: ['Lijó'], dirs: [] });
  await write(chat, 'Barre el taller');
  await asked[0]?.answer(asks(COLOUR));
  await clock.advance(LATER);
  expect(host.pendingContinuation()).toBeNull();
  expect(cards.map(({ waitingForUser }) => waitingForUser?.priorNoAutoRecover)).toEqual([false, false]);
  expect([asked.length, working()]).toEqual([2, ['Barre el taller']]);
  await asked[1]?.answer('Barrido');
  await clock.advance(LATER);
  expect(asked).toHaveLength(2);
});

test('an answer typed while the pause is being saved is not lost', async () => {
  const { asked, chat, write, clock, host, panel, working } = openChat();
  await write(chat, 'Pinta la puerta');
  const { saveProven } = host;
  let goOn = () => {};
  host.saveProven = async (proof) => {
    host.saveProven = saveProven;
    await new Promise<void>((go) => (goOn = go));
    return saveProven(proof);
  };
  await asked[0]?.answer(asks(COLOUR));
  await clock.advance(1);
  await write(chat, 'Rojo');
  expect([panel.queue.length, asked.length]).toEqual([1, 1]);
  goOn();
  await clock.advance(LATER);
  expect([panel.queue.length, asked.length, working()]).toEqual([0, 2, ['Pinta la puerta']]);
});

test('a pause that cannot be saved still holds, and says so', async () => {
  const { asked, clock, disk, shown, panel } = await withCards();
  disk.refuses = true;
  await asked[0]?.answer(asks(COLOUR, 'a'));
  disk.refuses = false;
  await clock.advance(LATER);
  expect(shown()).toEqual([COLOUR, expect.stringMatching(/^No se pudo guardar esta pausa\. No cierres/)]);
  expect([asked.length, panel.history[0]?._taskWaitingUser?.ids, panel._lineaEspera]).toEqual([1, ['a'], 'c1']);
});

test('a turn that lost its panel while its pause was saved goes on with nothing', async () => {
  const { asked, clock, host, runner, shown } = await withCards();
  const { saveProven } = host;
  host.saveProven = async (proof) => {
    runner.stops.markUserStopped(host);
    return saveProven(proof);
  };
  await asked[0]?.answer(asks(COLOUR, 'a'));
  await clock.advance(LATER);
  expect([asked.length, shown()]).toEqual([1, []]);
});

test('nudges for other cards wait three minutes for a cut task, or as long as it waits by itself', async () => {
  const cut = user('Pinta', { kbCardIds: ['a'] });
  const { runner, host, panel, clock } = openChat(
    [cut],
    ['a', 'b'].map((id) => card(id)),
  );
  const waits = (id = 'b') => runner.pauses.empujeEsperaACortada(host, [id]);
  expect([waits('a'), waits()]).toEqual([false, true]);
  await clock.advance(2 * MINUTE);
  clock.setNow(0);
  expect(waits()).toBe(true);
  await clock.advance(MINUTE);
  expect(waits()).toBe(false);
  panel._waitingTokens = true;
  expect([waits('a'), waits()]).toEqual([false, true]);
  panel._waitingTokens = false;

  // Another task has its own three minutes.
  panel.history.push({ role: 'assistant', content: 'Hecho' });
  expect(waits()).toBe(false);
  panel.history.push(user('Lija', { kbCardIds: ['a'] }));
  expect(waits()).toBe(true);
  runner.stops.markUserStopped(host);
  expect(waits()).toBe(false);
});
