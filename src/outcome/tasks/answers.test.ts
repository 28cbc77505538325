import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card } from '../../../test/tasks.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const COLOR = 'I cannot continue until you tell me the colour';
const IDENTITY = 'Verifica tu identidad en el banco';

const waits = (id: string, fields: Partial<KanbanCard> = {}) =>
  card(id, {
    ...{ runState: 'idle', noAutoRecover: true },
    waitingForUser: { owner: 'A', executionId: 'e1', reason: COLOR, priorNoAutoRecover: false },
    ...fields,
  });

const message = (role: ChatMessage['role'], ts: number, content: string, more: Partial<ChatMessage> = {}) =>
  ({ role, content, ts, ...more }) as ChatMessage;

/** The task `key` asks at 10: one question for each of `waits`, a list of card ids behind its group. */
function waiting(key: string, waits: Record<string, string[]>, reason = COLOR): ChatMessage {
  const entries = Object.entries(waits).map(([group, ids]) => ({ group, createdAt: 10, reason, ids }));
  const ids = entries.flatMap((entry) => entry.ids);
  const _taskWaitingUser = { entries, ids, reason };
  return message('user', 1, key, { _taskExecution: key, _taskPending: true, _ownedCardIds: ids, _taskWaitingUser });
}

const question = (...groups: string[]) =>
  message('assistant', 10, '¿De qué color?', { waitingForUser: true, _waitGroups: groups });
const reply = (ts: number, content: string, more?: Partial<ChatMessage>) => message('user', ts, content, more);

function apply(history: ChatMessage[], cards: KanbanCard[] = []) {
  const board = memoryBoard(cards);
  const { chat, runner } = openRunner({ board });
  runner.tasks.resumeTaskWait(chat(history).host);
  return { board, tasks: runner.tasks };
}

test.each<[what: string, replies: ChatMessage[], answered: boolean]>([
  ['the first message after it, however short', [reply(11, 'sí')], true],
  [
    'a later one that says what it answers',
    [reply(11, 'haz B', { _reviewCounts: [] }), reply(12, 'La respuesta es azul')],
    true,
  ],
  ['no later one that gives another task', [reply(11, 'haz B', { _reviewCounts: [] }), reply(12, 'haz C')], false],
  [
    '"sigue", when nothing else is left to go on with',
    [reply(11, 'grande', { _waitReplyApplied: true, _waitReplyOnly: true }), reply(12, 'sigue')],
    true,
  ],
  ['no task that a turn has already worked on', [reply(11, 'haz B', { _reviewCounts: [] })], false],
  ['no message written before it', [reply(9, 'azul')], false],
  ['the first one written after it, behind a queued one', [reply(9, 'haz B'), reply(11, 'azul')], true],
  ['no delivery of the application', [reply(11, 'azul', { _automatic: true })], false],
])('a question is answered by %s', (_what, replies, answered) => {
  const task = waiting('A', { w: [] });
  apply([task, question('w'), ...replies]);
  expect(task._taskWaitingUser === undefined).toBe(answered);
  expect(replies.some(({ _waitReplyApplied }) => _waitReplyApplied)).toBe(answered);
});

test.each<[last: string, answered: boolean]>([
  ['Hecho. No te lo puedo enseñar.', true],
  ['Hecho. Avísame si necesitas algo más.', true],
  ['Hecho. Avísame si ves algo raro.', true],
  ['Hecho. Espero tu confirmación para publicarlo.', false],
  ['Hecho. Cuando lo apruebes, lo publico.', false],
  ['Hecho. Avísame y lo publico.', false],
  ['Done. Just say the word and I will publish it.', false],
])('a second answer that the manager brings, behind "%s", is for an earlier question: %s', (last, answered) => {
  const task = waiting('A', { w: [] });
  const brought = (ts: number, more = {}) => reply(ts, 'sí', { _automatic: true, _usersWord: ts, ...more });
  apply([task, question('w'), brought(11, { _reviewCounts: [] }), message('assistant', 12, last), brought(13)]);
  expect(task._taskWaitingUser === undefined).toBe(answered);
});

test('a check of identity is not answered by just any reply', () => {
  const task = waiting('A', { w: [] }, IDENTITY);
  const history = [task, question('w'), reply(11, 'sí')];
  apply(history);
  expect(task._taskWaitingUser).toBeDefined();
  apply([task, question('w'), reply(11, 'Ya la he verificado.')]);
  expect(task._taskWaitingUser).toBeUndefined();
  const later = waiting('A', { w: [] }, IDENTITY);
  apply([later, question('w'), reply(11, 'ok, voy', { _reviewCounts: [] }), reply(12, 'Hecho')]);
  expect(later._taskWaitingUser).toBeUndefined();
});

test('the first reply answers everything that was asked at once, and only that', () => {
  const [a, b, older] = [waiting('A', { w1: [] }), waiting('B', { w2: [] }), waiting('O', { w0: [] })];
  const answer = reply(11, 'azul');
  const { tasks } = apply([
    older,
    message('assistant', 5, '¿?', { waitingForUser: true, _waitGroups: ['w0'] }),
    a,
    b,
    question('w1', 'w2'),
    answer,
  ]);
  expect([a, b, older].map(({ _taskWaitingUser }) => Boolean(_taskWaitingUser))).toEqual([false, false, true]);
  expect(answer).toMatchObject({ _waitReplyOnly: true, _taskPending: false, _respondeA: ['A', 'B'] });
  expect(tasks.taskUsersForTurn([older, a, b, answer])).toEqual([a, b]);
});

test('what follows the answer is a task of its own', () => {
  const task = waiting('A', { w: [] });
  const answer = reply(11, 'La respuesta es azul. Haz también la portada');
  const history = [task, question('w'), answer];
  const { tasks } = apply(history);
  expect(answer).toMatchObject({ _waitReplyOnly: false, _waitReplyTask: 'Haz también la portada', _taskPending: true });
  expect(tasks.taskUsersForTurn(history)).toEqual([task, answer]);
  apply(history);
  expect(answer._respondeA).toEqual(['A']);
});

test('files alone are an answer, and no task', () => {
  const answer = reply(11, '[Attached:]\n- /logo.png', { text: '' });
  apply([waiting('A', { w: [] }), question('w'), answer]);
  expect(answer).toMatchObject({ _waitReplyOnly: true, _taskPending: false });
});

test('a reply that names a card releases that card alone', () => {
  const cards = [waits('c1'), waits('c2')];
  const task = waiting('A', { w1: ['c1'], w2: ['c2'] });
  const { board } = apply([task, question('w1', 'w2'), reply(11, 'azul', { kbCardIds: ['c2'] })], cards);
  expect(task._taskWaitingUser?.ids).toEqual(['c1']);
  expect(cards.map(({ runState, noAutoRecover }) => [runState, noAutoRecover])).toEqual([
    ['idle', true],
    ['running', false],
  ]);
  expect(cards.map(({ waitingForUser }) => Boolean(waitingForUser))).toEqual([true, false]);
  expect(board.saves).toBe(1);
});

test('what the manager brings for a card answers all that was asked for it at once, and only that', () => {
  const task = waiting('A', { w1: ['c1'], w2: ['c1', 'c2'], w3: ['c3'] });
  const answer = reply(11, '«Mayo», a Ana', { _automatic: true, _usersWord: 11, _answersCard: 'c1' });
  apply(
    [task, question('w1', 'w2', 'w3'), answer],
    ['c1', 'c2', 'c3'].map((id) => waits(id)),
  );
  expect(task._taskWaitingUser?.ids).toEqual(['c3']);
});

test.each<[what: string, changes: Partial<KanbanCard>, runState: KanbanCard['runState'], stillAsks: boolean]>([
  ['parked, and was stopped by the user', { column: 'review', paradaPorTi: true }, 'idle', true],
  ['in another run by now', { executionId: 'e2' }, 'idle', true],
  ['closed by the user', { column: 'done', runState: 'done' }, 'done', false],
])('an answer does not set a card going that is %s', (_what, changes, runState, stillAsks) => {
  const held = waits('c1', changes);
  const other = waits('c2');
  apply([waiting('A', { w: ['c1', 'c2'] }), question('w'), reply(11, 'azul')], [held, other]);
  expect([held.runState, Boolean(held.waitingForUser)]).toEqual([runState, stillAsks]);
  expect(other.runState).toBe('running');
});

/** The manager brings it for that card. */
const brought = (_answersCard: string) => ({ _automatic: true, _usersWord: 6, _answersCard });

test.each<[text: string, names: Partial<ChatMessage>, lifted: boolean, fields?: Partial<KanbanCard>]>([
  ['sigue', {}, true],
  ['Go ahead!', {}, true],
  ['dale', {}, true],
  ['haz otra cosa', {}, false],
  ['termínala', { kbCardIds: ['c1'] }, true],
  ['termínala', { kbCardIds: ['c2'] }, false],
  ['sigue', brought('c1'), true],
  ['No, déjala', brought('c1'), false],
  ['sigue', brought('c2'), false],
  // Its user has closed it.
  ['sigue', {}, false, { column: 'done' }],
])('a count that stood still goes on after "%s" %j: %s', (text, names, lifted, fields = {}) => {
  const stalled = card('c1', { runState: 'idle', noAutoRecover: true, ...fields });
  const task = message('user', 1, 'A', {
    ...{ _taskExecution: 'A', _taskPending: true, _ownedCardIds: ['c1'], _taskCountStalled: true, _countStalledAt: 5 },
    _countStallCardPrior: { c1: { noAutoRecover: false, executionId: 'e1' } },
  });
  apply([task, reply(4, 'sigue'), reply(6, text, names)], [stalled, card('c2')]);
  expect(task._taskCountStalled).toBe(lifted ? undefined : true);
  expect(stalled).toMatchObject({ runState: lifted ? 'running' : 'idle', noAutoRecover: !lifted });
});
