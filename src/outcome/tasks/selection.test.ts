import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card, task, user, waitingFor } from '../../../test/tasks.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const board = memoryBoard([
  card('c1'),
  card('c2'),
  card('done', { runState: 'done' }),
  card('parked', { column: 'review' }),
  card('stopped', { paradaPorTi: true }),
]);
const { taskUsersForTurn } = openRunner({ board }).runner.tasks;

const note = (more: Partial<ChatMessage>) => user('nota', { _hidden: true, ...more });
const go = (more: Partial<ChatMessage> = {}) => user('sigue', { _qid: 'go', ...more });

const finished = { _taskPending: false };
const stopped = { _taskStopped: true, _taskStopGroup: 'g' };
const cases: [what: string, taken: string[], history: ChatMessage[]][] = [
  ['nothing of an empty chat', [], []],
  [
    'only a new order, while earlier ones wait',
    ['C'],
    [task('A', { _taskBatchId: 'b' }), task('B', { _taskBatchId: 'b' }), user('C')],
  ],
  [
    'the orders that left the queue together',
    ['A', 'B'],
    [task('O'), task('A', { _taskBatchId: 'b' }), task('B', { _taskBatchId: 'b' })],
  ],
  ['nothing of a task that the user stopped', [], [task('A', stopped), note({ _redrive: true })]],

  [
    'for "continue", the oldest that does not wait on the user',
    ['B'],
    [task('A', waitingFor(['c1'])), task('B'), task('C'), go()],
  ],
  ['nothing that is finished', [], [user('A', finished), go(), go()]],
  [
    'what the user had stopped, not what another agent brought and ended since',
    ['A'],
    [task('A', stopped), user('k', { ...finished, _automatic: true }), { role: 'assistant', content: 'Visto' }, go()],
  ],
  ['the one that it has started, also after a restart', ['B'], [task('A'), task('B', { _sigueDe: 'go' }), go()]],
  ['not one that an earlier "continue" has started', ['A'], [task('A'), task('B', { _sigueDe: 'old' }), go()]],
  [
    'the one that its chain names',
    ['C'],
    [task('A'), task('B', { _sigueDe: 'go' }), task('C'), go(), note({ _sigueNota: 'go', _sigueTarea: 'C' })],
  ],
  [
    'none in the place of one that ended meanwhile',
    [],
    [task('A'), task('B', finished), user('C', finished), go(), note({ _sigueNota: 'go', _sigueTarea: 'B' })],
  ],
  [
    'after a nudge in between, the task of that card',
    ['B'],
    [task('A'), task('B', { kbCardIds: ['c1'] }), go(), note({ _redrive: true, _paraTarjetas: ['c1'] })],
  ],
  [
    'no "continue" that came through the queue',
    ['A'],
    [task('A'), go({ _taskPending: true }), go({ _taskPending: true })],
  ],

  [
    'the stopped group, first things first',
    ['A'],
    [task('O', { _taskStopped: true, _taskStopGroup: 'old' }), task('A', stopped), task('B', stopped), go()],
  ],
  [
    'with it what the user had noted on it',
    ['A', 'steer'],
    [task('A', stopped), task('steer', { ...stopped, _duenos: ['A'] }), task('B', stopped), go()],
  ],
  [
    'nothing of that group twice',
    ['B'],
    [task('A', { ...finished, _taskStopGroup: 'g' }), task('B', stopped), task('C', stopped), go()],
  ],
  [
    'first the one that was stopped while it went on',
    ['A'],
    [
      task('A', { ...stopped, _taskStopGroup: 'later', _sigueDe: 'go' }),
      task('B', stopped),
      go(),
      go({ _qid: 'again' }),
    ],
  ],

  [
    'only the task of a nudged card',
    ['A'],
    [task('A', { kbCardIds: ['c1'] }), user('B'), note({ _redrive: true, _paraTarjetas: ['c1'] })],
  ],
  [
    'the note that brings a card, when nothing else has it',
    ['nota'],
    [task('A', { kbCardIds: ['c2'] }), note({ _paraTarjetas: ['c1'], kbCardIds: ['c1'] })],
  ],
  [
    'but no second such note',
    ['nota'],
    [
      note({ _paraTarjetas: ['c1'], kbCardIds: ['c1'], _taskPending: true }),
      note({ content: 'otra', _paraTarjetas: ['c1'], kbCardIds: ['c1'] }),
    ],
  ],
  [
    'nor a note beside its task, which waits for the user',
    [],
    [task('A', { kbCardIds: ['c1'], ...waitingFor(['c1']) }), note({ _paraTarjetas: ['c1'], kbCardIds: ['c1'] })],
  ],
  ['the running task and a steer to it', ['A', 'steer'], [task('A'), task('B'), user('steer', { _duenos: ['A'] })]],
  [
    'both steers that came before its turn had ended',
    ['A', 'one', 'two'],
    [task('A'), task('B'), user('one', { _duenos: ['A'] }), user('two', { _duenos: ['A'] })],
  ],
  [
    'the same two when that turn has to run again',
    ['A', 'one', 'two'],
    [task('A'), task('B'), task('one', { _duenos: ['A'] }), task('two', { _duenos: ['A'] })],
  ],
  [
    'the one that is steered to, although its own turn never began',
    ['A', 'steer'],
    [user('A', { ts: 5 }), user('steer', { _duenos: [5] })],
  ],
  [
    'the running task by its time too, which a note may hold from before it had a key',
    ['A', 'steer'],
    [task('A', { ts: 5 }), user('steer', { _duenos: [5] })],
  ],
  [
    'the tasks that go on while another waits',
    ['A'],
    [task('A'), task('B'), note({ _duenos: ['A'], _sigueTarjetas: ['c1'] })],
  ],

  [
    'the task that was answered, not the answer',
    ['A'],
    [
      task('A'),
      task('B'),
      user('sí', { _waitReplyApplied: true, _waitReplyOnly: true, _taskPending: false, _respondeA: ['A'] }),
    ],
  ],
  [
    'also the order that followed the answer',
    ['A', 'azul. Haz B'],
    [
      task('A'),
      user('azul. Haz B', { _waitReplyApplied: true, _waitReplyTask: 'Haz B', _taskPending: true, _respondeA: ['A'] }),
    ],
  ],

  [
    'one that waits, while another of its cards goes on',
    ['A'],
    [task('A', { ...waitingFor(['c1']), kbCardIds: ['c1', 'c2'] })],
  ],
  [
    'none that waits, when its other cards are done',
    [],
    [task('A', { ...waitingFor(['c1']), kbCardIds: ['c1', 'done'] })],
  ],
  ['none whose cards all stand in review', [], [task('A', { kbCardIds: ['parked'] })]],
  ['none whose cards the user stopped on the board', [], [task('A', { kbCardIds: ['stopped'] })]],
  ['none that has lost its cards', [], [task('A', { _taskRetired: true })]],
  ['none whose count stood still', [], [task('A', { _taskCountStalled: true })]],
];

test.each(cases)('a turn takes %s', (_what, taken, history) => {
  expect(taskUsersForTurn(history).map(({ content }) => content)).toEqual(taken);
});
