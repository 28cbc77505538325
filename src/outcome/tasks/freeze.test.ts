/*
 * Checks what freezing a turn writes and what the task methods then read from it. Freezing marks
 * the messages and cards that it is handed and leaves the turn's tasks and cards on the panel, so
 * the tests keep hold of the objects they pass in and look at them afterwards. Those marks decide
 * which task a "sigue" takes next, which cards stay with a turn and which tasks are over.
 */
import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card, task, user } from '../../../test/tasks.ts';
import { unjudged } from '../../../test/unjudged.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const go = () => user('sigue', { _qid: 'go' });
const entry = (group: string, ...ids: string[]) => ({ group, createdAt: 1, reason: `¿${group}?`, ids });

/** Freezes a turn over these messages. */
function freeze(history: ChatMessage[], board = memoryBoard()) {
  const opened = openRunner({ board });
  const { host, panel } = opened.chat(history);
  // Must be set before the freeze, which copies it to each frozen card as its requestId.
  panel.reqId = 'r1';
  opened.runner.tasks.freezeTurnTasks(host);
  return { panel, history, board, tasks: opened.runner.tasks, host };
}

const contents = (messages: readonly ChatMessage[] = []) => messages.map(({ content }) => content);

test('a turn fixes its task and the cards as they are now', () => {
  const live = card('c1', { agentConvId: 'chat' });
  const order = user('A', { kbCardIds: ['c1'], _sinLanzar: true });
  const { panel, history } = freeze([order], memoryBoard([live]));

  // The comparison is of the whole message, so it also shows that _sinLanzar has gone.
  expect(order).toEqual({
    ...{ role: 'user', content: 'A', ts: order.ts, kbCardIds: ['c1'] },
    ...{ _taskExecution: expect.stringMatching(/^[a-z0-9]+$/), _taskPending: true, _taskStopped: false },
    ...{ _ownedCardIds: ['c1'], kbCardSnaps: { c1: { title: 'c1', content: '', executionId: 'e1' } } },
    ...{ _reviewCounts: [], _reviewCompletedCardIds: [] },
  });
  expect(panel._turnTaskUsers).toEqual([order]);
  // The turn has a list of its own, so messages added to the history later do not become its
  // tasks.
  expect(panel._turnTaskUsers).not.toBe(history);
  const frozen = { scope: '["c1",""]', executionId: 'e1', agentConvId: 'chat', requestId: 'r1' };
  expect(panel._turnTaskCards?.get('c1')).toEqual({ card: live, ...frozen });
  // toEqual would accept a copy. The turn must hold the board's own card, so that it sees later
  // changes to it.
  expect(panel._turnTaskCards?.get('c1')?.card).toBe(live);
});

test('"sigue" works through three tasks, one turn each, and a restart launches none twice', () => {
  const history = [task('A'), task('B'), task('C'), go()];
  const worked: string[] = [];
  // Turns 0, 2 and 4 are cut and turns 1, 3 and 5 finish, so each task shows up twice in a row: A
  // is taken in turn 0, taken again in turn 1 and finished there, and B follows in turn 2.
  for (let turn = 0; turn < 6; turn++) {
    // Every other turn is cut by a restart, which leaves only what is stored.
    const stored: ChatMessage[] = JSON.parse(JSON.stringify(history));
    const { panel, tasks } = freeze(stored);
    worked.push(...contents(panel._turnTaskUsers));
    // Puts the frozen messages themselves back, not copies. Otherwise the marks of this turn would
    // be lost, and neither the _taskPending set below nor the comparison with the owners would
    // reach the history.
    history.splice(0, history.length, ...stored);
    if (turn % 2 === 0) continue;
    const owner = panel._turnTaskUsers?.[0];
    if (owner) owner._taskPending = false;
    // Asked first, because sigueSiguiente builds a note even when no task is left. After C nothing
    // is added.
    if (tasks.sigueTieneMas(history, panel._turnTaskUsers)) history.push(tasks.sigueSiguiente(history));
  }
  expect(worked).toEqual(['A', 'A', 'B', 'B', 'C', 'C']);
  expect(freeze(history).tasks.sigueTieneMas(history)).toBe(false);
});

test('a "continue" that started nothing chains nothing', () => {
  const history = [task('A'), go()];
  const { tasks } = openRunner().runner;
  expect(tasks.sigueTieneMas(history)).toBe(false);
  // A bears the key and B is left, but the last visible message is no bare "continue", so the
  // chain ends there.
  expect(tasks.sigueTieneMas([task('A', { _sigueDe: 'go' }), task('B'), user('otra')])).toBe(false);
});

// A and B share one stop group, yet only A, which is taken up, loses its stop. B stays pending and
// stopped.
test('"sigue" lifts the stop of the task that it takes, and is no task itself', () => {
  const stopped = { _taskStopped: true, _taskStopGroup: 'g' };
  const history = [task('A', stopped), task('B', stopped), task('sigue')];
  freeze(history);
  expect(history.map(({ _taskPending, _taskStopped = false }) => [_taskPending, _taskStopped])).toEqual([
    [true, false],
    [true, true],
    [false, false],
  ]);
});

// The first and last rows have the same empty board. Only isLoaded tells a deleted card from one
// that is not known yet, and a task must not be retired for the latter.
test.each<[what: string, cards: KanbanCard[], isLoaded: boolean, task: Partial<ChatMessage>]>([
  ['is gone', [], true, { _taskPending: false, _taskRetired: true, _retiredCardIds: ['c1'] }],
  ['was played again', [card('c1', { executionId: 'e2' })], true, { _taskPending: false, _taskRetired: true }],
  ['is the same', [card('c1')], true, { _taskPending: true, _ownedCardIds: ['c1'] }],
  ['is on a board that is not loaded', [], false, { _taskPending: true, _ownedCardIds: ['c1'] }],
])('of a task whose only card %s', (_what, cards, isLoaded, expected) => {
  const snapshot = { title: 'c1', content: '', executionId: 'e1' };
  // The snapshot holds the run that the task was given, e1. A card that is now at e2 belongs to
  // another run, so the task loses it.
  const order = task('A', { _ownedCardIds: ['c1'], kbCardSnaps: { c1: snapshot } });
  const board = Object.assign(memoryBoard(cards), { isLoaded: () => isLoaded });
  const { panel } = freeze([order], board);
  expect(order).toMatchObject(expected);
  expect(contents(panel._turnTaskUsers)).toEqual(expected._taskPending ? ['A'] : []);
});

test('a card that the user stopped leaves its task, with what it waited for', () => {
  // priorNoAutoRecover is the value from before the wait. Ending the wait puts it back, which
  // turns noAutoRecover from true to false below.
  const wait = { owner: 'A', executionId: 'e1', reason: '¿w1?', priorNoAutoRecover: false };
  const stopped = card('c1', { paradaPorTi: true, waitingForUser: wait, noAutoRecover: true, runState: 'idle' });
  // With c1 gone, w1 has no card left and is dropped, and w2 keeps c2 alone. w3 named no card from
  // the start, so it stays, and the reason is put together again from w2 and w3.
  const entries = [entry('w1', 'c1'), entry('w2', 'c1', 'c2'), entry('w3')];
  const order = task('A', {
    _ownedCardIds: ['c1', 'c2', 'c3'],
    _taskWaitingUser: { entries, ids: ['c1', 'c2'], reason: '' },
  });
  const { panel, board } = freeze([order], memoryBoard([stopped, card('c2'), card('c3')]));

  expect(order).toMatchObject({
    _ownedCardIds: ['c2', 'c3'],
    _retiredCardIds: ['c1'],
    _taskWaitingUser: { entries: [entry('w2', 'c2'), entry('w3')], ids: ['c2'], reason: '¿w2?\n¿w3?' },
    _taskWaitingOnly: false,
  });
  expect(stopped).toMatchObject({ noAutoRecover: false, runState: 'idle' });
  expect(stopped.waitingForUser).toBeUndefined();
  // The card is changed in more than one field, but the board is saved once for the whole freeze.
  expect(board.saves).toBe(1);
  // c1 has left the task and c2 still waits, so c3 is the only card that this turn works on.
  expect([...(panel._turnTaskCards?.keys() ?? [])]).toEqual(['c3']);
});

test('a card that is parked during its turn stays with that turn alone', () => {
  const live = card('c1');
  const { panel, history, tasks, board } = freeze([user('A', { kbCardIds: ['c1'] })], memoryBoard([live]));
  // Parked only after the freeze, so the panel already holds the card.
  board.kbAParaRevisar(live, '');
  expect(tasks.turnoCardIds(panel, history)).toEqual(['c1']);
  // The same history without the frozen cards gives nothing: it is the entry on the panel that
  // lets a parked card through.
  expect(tasks.turnoCardIds({ ...panel, _turnTaskCards: new Map() }, history)).toEqual([]);
  expect(tasks.taskUsersForTurn(history)).toEqual([]);
});

test('notes what is still to be counted, and which cards were complete before', () => {
  const cards = [card('c1'), card('c2'), card('c3')];
  const order = user('A', { kbCardIds: ['c1', 'c2', 'c3'] });
  // All three cards have a total of 40, and each differs in one point: c1 is open, c2 was complete
  // before the turn, and c3 has no plan. Only c1 is left to count, and c3 lands in neither list.
  const plan = { cuenta: 40, total: 40, origen: '' };
  const state = (at: number, more = {}) => ({
    ...{ card: cards[at] as KanbanCard, plan, report: null, requiredTotal: 40 },
    ...{ dispatchMatches: false, alreadyComplete: false, complete: false, ...more },
  });
  const opened = openRunner({
    board: memoryBoard(cards),
    outcome: {
      ...unjudged,
      completionForTurn: (text, host) => ({
        ...unjudged.completionForTurn(text, host),
        states: [state(0), state(1, { alreadyComplete: true }), state(2, { plan: null })],
        directStates: [{ user: order, plan, report: null, complete: false, requiredTotal: 40 }],
      }),
    },
  });
  opened.runner.tasks.freezeTurnTasks(opened.chat([order]).host);
  // The second entry is the count of the message itself, which has no card and so goes by the
  // task's execution key.
  expect(order._reviewCounts).toEqual([
    { id: 'c1', total: 40 },
    { id: order._taskExecution, total: 40 },
  ]);
  expect(order._reviewCompletedCardIds).toEqual(['c2']);
});

test('the cut task is known by its nudge, else by the last task in view', () => {
  const { tasks } = openRunner({ board: memoryBoard([card('c1'), card('c2')]) }).runner;
  const order = user('A', { kbCardIds: ['c1'] });
  const hidden = (more: Partial<ChatMessage>) => user('nota', { _hidden: true, ...more });
  // A hidden note counts as the last thing asked if it lists cards, and its own list wins over
  // those of the task. Without a list it is passed over, and the visible task before it gives c1.
  expect(tasks.tarjetasDeLoCortado([order, hidden({ _paraTarjetas: ['c2'] })])).toEqual(['c2']);
  expect(tasks.tarjetasDeLoCortado([order, hidden({ _redrive: true })])).toEqual(['c1']);
  expect(tasks.tarjetasDeLoCortado([])).toEqual([]);
});
