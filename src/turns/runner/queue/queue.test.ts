import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../../test/runner.ts';
import type { KanbanCard } from '../../../board/records.ts';
import { storedQueue } from '../../../conversations/record/stored-queues.ts';
import type { ChatMessage, QueuedMessage } from '../../../conversations/records.ts';
import { waits } from '../../waits.ts';

type Opened = ReturnType<typeof openRunner>;
type Chat = ReturnType<Opened['chat']>;

const user = (text: string, more?: Partial<QueuedMessage>): QueuedMessage => ({
  role: 'user',
  content: text,
  text,
  ts: 1,
  ...more,
});
const reply = (content: string, more?: Partial<ChatMessage>): ChatMessage => ({ role: 'assistant', content, ...more });

const textsOf = (messages: readonly ChatMessage[] = []) =>
  messages.filter(({ _system }) => !_system).map(({ content }) => content);
const waiting = ({ panel }: Chat) => panel.queue.map(({ msg }) => msg.text);

function queue({ panel, host }: Chat, ...messages: QueuedMessage[]): void {
  panel.queue = messages.map((msg) => ({ msg: { _qid: msg.text, ...msg } }));
  host.saveQueue();
}

const ANSWERED = [user('a'), reply('R')];
const CUT = [user('cortada')];
const ASKED = [user('a'), reply('¿Cuál?', { waitingForUser: true })];

test.each<[string, ChatMessage[], string[], boolean, string, string[]]>([
  ['at an idle chat', ANSWERED, [], false, 'N', []],
  ['behind a queue, whose head begins', ANSWERED, ['q'], false, 'q', ['N']],
  ['as the answer to a question, before the queue', ASKED, ['q'], false, 'N', ['q']],
  ['behind a cut task, which resumes first', CUT, [], false, 'cortada', ['N']],
  ['after a cut task that the user stopped', CUT, [], true, 'N', []],
  ['behind one that never got its turn', [user('cortada', { _sinLanzar: true })], [], true, 'cortada', ['N']],
])('a message that comes %s', async (_name, history, queued, isStopped, begins, waits) => {
  const opened = openRunner();
  const chat = opened.chat(structuredClone(history));
  queue(chat, ...queued.map((text) => user(text)));
  if (isStopped) opened.runner.stops.markUserStopped(chat.host);
  await opened.write(chat, 'N');
  const visible = opened.asked[0]?.request.messages?.filter(({ _system }) => !_system);
  expect([visible?.at(-1)?.content, waiting(chat)]).toEqual([begins, waits]);
  expect([opened.asked.length, opened.runner.stops.isUserStopped(chat.host)]).toEqual([1, false]);
});

/** A chat that has answered "a", with "dos" and "tres" waiting, whose next task is just being saved. */
async function committing() {
  const opened = openRunner();
  const chat = opened.chat(structuredClone(ANSWERED));
  const { host, disk, panel } = chat;
  await host.save();
  queue(chat, user('dos'), user('tres'));
  const { saveProven } = host;
  let answer = () => {};
  host.saveProven = async (proof) => {
    const isSaved = await saveProven(proof);
    return new Promise((resolve) => {
      answer = () => resolve(isSaved);
    });
  };
  return {
    ...opened,
    chat,
    host,
    panel,
    disk,
    async drain() {
      void opened.runner.queue.panelDrainOne(host);
      await opened.clock.advance(0);
    },
    async saved() {
      host.saveProven = saveProven;
      answer();
      await opened.clock.advance(0);
    },
    state: () => ({
      history: textsOf(panel.history),
      queue: waiting(chat),
      stored: textsOf(storedQueue(opened.storage, 'c1')),
      disk: textsOf(disk.chats.get('c1')?.messages),
      turns: opened.asked.length,
    }),
  };
}

type Committing = Awaited<ReturnType<typeof committing>>;

const BEFORE = ['a', 'R'];
const AFTER = ['a', 'R', 'dos'];
const BACK = { history: BEFORE, queue: ['dos', 'tres'], stored: ['dos', 'tres'], disk: BEFORE, turns: 0 };

test.each<[string, (page: Committing) => unknown, ReturnType<Committing['state']>]>([
  ['nothing', () => {}, { history: AFTER, queue: ['tres'], stored: ['tres'], disk: AFTER, turns: 1 }],
  ['a stop', ({ runner, host }) => runner.stops.markUserStopped(host), BACK],
  [
    'a stop, when the disk gives nothing back',
    ({ runner, host }) => {
      runner.stops.markUserStopped(host);
      host.save = async () => false;
    },
    { history: AFTER, queue: ['tres'], stored: ['tres'], disk: AFTER, turns: 0 },
  ],
  [
    'another chat in the panel',
    ({ panel }) => Object.assign(panel, { convId: 'c2', history: [user('otro')], queue: [], _turnGen: 1 }),
    { history: ['otro'], queue: [], stored: ['dos', 'tres'], disk: AFTER, turns: 0 },
  ],
  [
    'the deletion of the chat',
    ({ panel, disk, storage }) => {
      disk.chats.delete('c1');
      storage.removeItem('panelQueues');
      Object.assign(panel, { _disposed: true, history: [], queue: [], convId: null });
    },
    { history: [], queue: [], stored: [], disk: [], turns: 0 },
  ],
])('%s during the save of the next task leaves history, queue and disk at one', async (_name, act, state) => {
  const page = await committing();
  await page.drain();
  act(page);
  await page.saved();
  expect(page.state()).toEqual(state);
});

test('a task that cannot be saved stays first in the queue, and is tried again', async () => {
  const page = await committing();
  page.disk.refuses = true;
  await page.drain();
  await page.saved();
  expect(page.state()).toEqual(BACK);
  page.disk.refuses = false;
  await page.clock.advance(waits.queueRetry);
  expect(page.state()).toMatchObject({ history: AFTER, queue: ['tres'], turns: 1 });
});

test('what a stop took back is as new, and follows what the user writes next', async () => {
  const page = await committing();
  const before = structuredClone(page.panel.queue[0]?.msg);
  await page.drain();
  page.runner.stops.markUserStopped(page.host);
  await page.saved();
  expect(page.panel.queue[0]?.msg).toEqual(before);
  await page.write(page.chat, 'N');
  expect(page.state()).toMatchObject({ history: [...BEFORE, 'N'], queue: ['dos', 'tres'], turns: 1 });
});

test.each([
  [
    'stands in the history already',
    [user('dos', { _qid: 'dos', _taskPending: true })],
    [user('dos'), user('tres')],
    ['tres'],
    [],
  ],
  ['was queued twice', [], [user('dos'), user('tres'), user('dos')], ['dos'], ['tres']],
])('a request that %s runs once', async (_name, history, queued, entered, left) => {
  const opened = openRunner();
  const chat = opened.chat([...history, reply('R')]);
  queue(chat, ...queued);
  expect(await opened.runner.queue.panelDrainOne(chat.host)).toBe(true);
  expect([textsOf(chat.panel.history).slice(history.length + 1), waiting(chat)]).toEqual([entered, left]);
});

test('two requests of one id stop the chat, and both stay', async () => {
  const { runner, chat: open, clock, toasts, asked } = openRunner();
  const chat = open(structuredClone(ANSWERED));
  queue(chat, user('dos'), user('otra', { _qid: 'dos' }));
  await runner.queue.panelDrainOne(chat.host);
  await clock.advance(0);
  await asked[0]?.answer('R');
  expect(await runner.queue.panelDrainOne(chat.host)).toBe(false);
  expect([waiting(chat), runner.stops.isUserStopped(chat.host), asked.length]).toEqual([['otra'], true, 1]);
  expect(toasts).toEqual([expect.stringContaining('Conflicto en la cola')]);
});

test('a steer cuts the turn for a note to its task, and leaves the queue once the disk has it', async () => {
  const opened = openRunner();
  const chat = opened.chat();
  await opened.write(chat, 'uno');
  await opened.write(chat, 'dos');
  const { host, panel } = chat;
  const [task] = panel.history;
  Object.assign(panel, { _turnTaskUsers: [Object.assign(task as ChatMessage, { _taskExecution: 't' })] });
  const msg = panel.queue[0]?.msg as QueuedMessage;
  chat.disk.refuses = true;
  opened.runner.queue.steerNow(host, msg);
  await opened.clock.advance(0);
  expect([msg._duenos, panel.history.at(-1)?._system, panel._steerReq]).toEqual([['t'], true, panel.reqId]);
  expect(opened.sent).toContainEqual(['abort', panel.reqId, 'información nueva del usuario']);
  expect(textsOf(storedQueue(opened.storage, 'c1'))).toEqual(['dos']);
});

test('a message that was steered in a stopped chat runs', async () => {
  const opened = openRunner();
  const chat = opened.chat(structuredClone(ANSWERED));
  queue(chat, user('dos'));
  opened.runner.stops.markUserStopped(chat.host);
  opened.runner.queue.steerNow(chat.host, chat.panel.queue[0]?.msg as QueuedMessage);
  await opened.clock.advance(0);
  expect([opened.asked.length, opened.runner.stops.isUserStopped(chat.host), waiting(chat)]).toEqual([1, false, []]);
});

test('a message that is dropped takes its files and its card along, unless it is being saved', async () => {
  const card = { id: 'k', runState: 'running', runReqId: 'r', column: 'progress' } as KanbanCard;
  const opened = openRunner({ board: memoryBoard([card]) });
  const chat = opened.chat(structuredClone(ANSWERED));
  queue(chat, user('dos'), user('tres', { kbCard: 'k', attachments: [{ name: 'a.png', path: '/copias/a.png' }] }));
  const messages = chat.panel.queue.map(({ msg }) => msg);
  void opened.runner.queue.panelDrainOne(chat.host);
  for (const msg of messages) opened.runner.queue.dropQueued(chat.host, msg);
  expect([waiting(chat), textsOf(storedQueue(opened.storage, 'c1'))]).toEqual([['dos'], ['dos']]);
  expect(opened.toasts).toEqual(['Ese mensaje ya se está procesando', 'Mensaje eliminado de la cola']);
  expect(opened.sent).toContainEqual(['attachDelete', '/copias/a.png']);
  expect(card).toMatchObject({ runState: 'idle', runReqId: null });
});

test('a steered message that the disk still lacks is no longer there to drop', async () => {
  const opened = openRunner();
  const chat = opened.chat(structuredClone(ANSWERED));
  const { host, disk, panel } = chat;
  const { steerNow, panelQueueCommitToHistory, dropQueued } = opened.runner.queue;
  queue(chat, user('dos', { attachments: [{ name: 'a.png', path: '/copias/a.png' }] }));
  const msg = panel.queue[0]?.msg as QueuedMessage;
  disk.refuses = true;
  steerNow(host, msg);
  expect(await panelQueueCommitToHistory(host)).toEqual({ ok: false });
  dropQueued(host, msg);
  expect([waiting(chat), opened.toasts.at(-1)]).toEqual([['dos'], 'Ese mensaje ya se está procesando']);
  expect(opened.sent.filter(([call]) => call === 'attachDelete')).toEqual([]);
});

test('a message whose way into the chat breaks off can still be dropped, and is tried again', async () => {
  const opened = openRunner();
  const chat = opened.chat(structuredClone(ANSWERED));
  const { tasks, queue: runnerQueue } = opened.runner;
  const { taskCardIds } = tasks;
  tasks.taskCardIds = () => {
    throw new Error('fault');
  };
  queue(chat, user('dos'), user('tres'));
  expect(await runnerQueue.panelDrainOne(chat.host)).toBe(false);
  tasks.taskCardIds = taskCardIds;
  runnerQueue.dropQueued(chat.host, chat.panel.queue[0]?.msg as QueuedMessage);
  await opened.clock.advance(waits.queueRetry);
  expect([opened.asked.length, textsOf(chat.panel.history).at(-1), waiting(chat)]).toEqual([1, 'tres', []]);
});

test('a message that is dropped after its save has failed does not come back from the store', async () => {
  const opened = openRunner();
  const chat = opened.chat(structuredClone(ANSWERED));
  const { host, disk, panel } = chat;
  const { saveProven } = host;
  host.saveProven = async (proof) => (await saveProven(proof)) && false;
  queue(chat, user('dos'));
  await opened.runner.queue.panelDrainOne(host);
  expect(textsOf(disk.chats.get('c1')?.messages)).toEqual(AFTER);
  opened.runner.queue.dropQueued(host, panel.queue[0]?.msg as QueuedMessage);
  expect(textsOf(disk.chats.get('c1')?.messages)).toEqual(BEFORE);
});

test.each<[string, Partial<KanbanCard>, boolean]>([
  ['whose line is still to be written', {}, false],
  ['whose line holds nothing up', { _lineaNoBloquea: true }, true],
  ['of another chat', { agentConvId: 'c2' }, true],
  ['that went back to work', { column: 'progress' }, true],
])('the queue waits for a card in review %s', async (_name, fields, starts) => {
  const card = { id: 'k', column: 'review', lineaRevisarPendiente: true, agentConvId: 'c1', ...fields } as KanbanCard;
  const opened = openRunner({ board: memoryBoard([card]) });
  const chat = opened.chat(structuredClone(ANSWERED));
  queue(chat, user('dos'));
  expect(await opened.runner.queue.panelDrainOne(chat.host)).toBe(starts);
});

test('the queue waits for a line that is being saved, and looks at everything again after it', async () => {
  const opened = openRunner();
  const chat = opened.chat(structuredClone(ANSWERED));
  queue(chat, user('dos'));
  let saved = () => {};
  chat.panel._lineaEnVuelo = new Promise<void>((resolve) => {
    saved = resolve;
  });
  const draining = opened.runner.queue.panelDrainOne(chat.host);
  opened.runner.stops.markUserStopped(chat.host);
  saved();
  expect([await draining, waiting(chat), chat.panel._lineaEnVuelo]).toEqual([false, ['dos'], null]);
});

test('a steer goes on in the page that finds its turn', async () => {
  const aborted = { ok: true, text: '', aborted: true, abortReason: 'información nueva del usuario', actions: [] };
  const api = {
    webExecutionBlocked: () => false,
    leftTurns: async () => [{ reqId: 'r', convId: 'c1', state: 'running', startedAt: 1, actions: [] }],
    turnAnswer: async () => aborted,
    turnStored() {},
  };
  const opened = openRunner({ api: api as never });
  await opened.runner.leftTurns.load();
  const chat = opened.chat([user('uno'), user('dos')], 'c1');
  opened.runner.resume.maybeResume(chat.host);
  await opened.clock.advance(0);
  expect(opened.asked.map(({ request }) => textsOf(request.messages))).toEqual([['uno', 'dos']]);
});

test('a reply that a new page finds does not answer what came after its request', async () => {
  const api = {
    webExecutionBlocked: () => false,
    leftTurns: async () => [{ reqId: 'r', convId: 'c1', state: 'ended', startedAt: 3, askedAt: 1, actions: [] }],
    turnAnswer: async () => ({ ok: true, text: 'R', actions: [] }),
    turnStored() {},
  };
  const opened = openRunner({ api: api as never });
  await opened.runner.leftTurns.load();
  const chat = opened.chat([user('uno'), user('dos', { ts: 2 })], 'c1');
  opened.runner.resume.maybeResume(chat.host);
  await opened.clock.advance(0);
  expect(opened.asked).toHaveLength(1);
});

test.each<[string, Partial<QueuedMessage>, number]>([
  ['the user', {}, 0],
  ['the user, by ▶ on a card', { _automatic: true, kbCard: 'k' }, 0],
  // Two of them could else go on with each other for ever.
  ['another agent', { _automatic: true }, 6],
])('what waited has its whole budget when it is from %s', async (_whom, fields, left) => {
  const { runner, chat } = openRunner();
  const talk = chat();
  queue(talk, user('a', fields));
  Object.assign(talk.panel, { _autoChain: 6, _cuentasProbadas: 6, _stuckRestarts: 6 });
  expect(await runner.queue.panelDrainOne(talk.host)).toBe(true);
  const { _autoChain, _cuentasProbadas, _stuckRestarts } = talk.panel;
  expect([_autoChain, _cuentasProbadas, _stuckRestarts]).toEqual([left, left, left]);
});
