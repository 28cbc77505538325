/*
 * Checks which parked cards a beginning turn takes back to work, in two ways. `begin` freezes a
 * turn over a given history, so its cases depend on what the messages and cards say. `adopt`
 * scripts the task selection instead, because kbAdoptaLoQueSeTrabaja asks for it twice, before and
 * after moving cards, and only differing answers reach the code that puts cards back. Both compare
 * the board's JSON from before and after, since cards are changed in place and a kept reference
 * would show no difference.
 */
import { expect, test } from 'vitest';
import { openCardBoard } from '../../../test/card-board.ts';
import { manualClock } from '../../../test/clock.ts';
import { openRunner } from '../../../test/runner.ts';
import { card, task, user } from '../../../test/tasks.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { KanbanCard } from '../records.ts';

const own = { agentConvId: 'c1', runState: 'idle', executionId: 'e1' } as const;
const parked = (id: string, fields: Partial<KanbanCard> = {}) =>
  card(id, { ...own, column: 'review', aparcadaEn: 5, ...fields });

/** A turn begins over these messages. */
function begin(cards: KanbanCard[], history: ChatMessage[], opened = openCardBoard(cards, manualClock(1000))) {
  const { board, ports, order } = opened;
  const textNow = () => JSON.stringify(ports.live.KB);
  const before = textNow();
  const { runner, chat } = openRunner({ board });
  const { host, panel } = chat(history);
  runner.tasks.freezeTurnTasks(host);
  return { board, order, panel, isUntouched: textNow() === before };
}

test('a parked card goes back to work with the order that names it', () => {
  const cards = [parked('a'), parked('b')];
  const { board, order, panel } = begin(cards, [user('Sigue con la casa', { kbCardIds: ['b'] })]);
  expect([order.progress, order.review]).toEqual([['b'], ['a']]);
  expect(cards[1]).toMatchObject({ column: 'progress', runState: 'running', runReqId: null });
  expect(cards[1]).not.toHaveProperty('aparcadaEn');
  // The turn's own map must hold the adopted card as well: moving it on the board alone would not
  // make the turn carry it.
  expect([[...(panel._turnTaskCards?.keys() ?? [])], board.saves]).toEqual([['b'], 1]);
});

// The cases stop at different steps. After "sigue" only tasks with `_taskStopped` count, and of
// their cards only those whose `revisarMotivo` is AGENT_STOPPED, so 'sin avance' fails. One
// running card rules out its whole task. The last case gets through parkedTasks, as its task is
// still pending, and ends only because the turn's selection leaves that task out.
test.each<[what: string, cards: KanbanCard[], history: ChatMessage[]]>([
  ['a bare "go on" follows', [parked('a')], [task('Pinta', { kbCardIds: ['a'] }), user('sigue')]],
  [
    'a bare "go on" follows a stop, before which it already rested',
    [parked('a', { revisarMotivo: 'sin avance' })],
    [task('Pinta', { kbCardIds: ['a'], _taskStopped: true }), user('sigue')],
  ],
  [
    'another card of the task is at work',
    [parked('a'), card('b', { ...own, runState: 'running' })],
    [user('Pinta', { kbCardIds: ['a', 'b'] })],
  ],
  ['the user stopped it', [parked('a', { paradaPorTi: true })], [user('Pinta', { kbCardIds: ['a'] })]],
  ['it waits for an answer', [parked('a', { waitingForUser: { reason: '¿?' } })], [user('P', { kbCardIds: ['a'] })]],
  ['it has another agent', [parked('a', { agentConvId: 'c2' })], [user('Pinta', { kbCardIds: ['a'] })]],
  [
    'only an earlier task, which the turn leaves, names it',
    [parked('a')],
    [task('P', { kbCardIds: ['a'] }), user('B')],
  ],
])('a parked card rests while %s', (_what, cards, history) => {
  const { order, panel, isUntouched } = begin(cards, history);
  expect(isUntouched).toBe(true);
  expect(order.review).toContain('a');
  // With no map at all the optional call would give undefined, so `false` also proves that the
  // turn did freeze its cards.
  expect(panel._turnTaskCards?.has('a')).toBe(false);
});

/** The tasks that the turn takes, in the trial and then in earnest. */
function adopt(selections: (ChatMessage[] | Error)[], history: ChatMessage[], ids: string) {
  const cards = [...ids].map((id) => parked(id, { runReqId: null }));
  const opened = openCardBoard(cards, manualClock(1000));
  // The adoption took the `tasks` object when it was created but looks this method up at each
  // call, so the method has to be replaced on that same object.
  opened.ports.tasks.taskUsersForTurn = () => {
    const selected = selections.shift() ?? [];
    if (selected instanceof Error) throw selected;
    return selected;
  };
  const before = JSON.stringify(opened.ports.live.KB);
  const { host } = openRunner().chat(history);
  // The first selection runs outside `attempt`, so its error leaves the function. It is swallowed
  // here so that the board can still be compared.
  try {
    opened.board.kbAdoptaLoQueSeTrabaja(host);
  } catch {}
  const { board, order, ports } = opened;
  return { cards, order, saves: board.saves, isUntouched: JSON.stringify(ports.live.KB) === before };
}

const tasks = () => [task('A', { kbCardIds: ['a'] }), user('B', { kbCardIds: ['b', 'c'] })] as const;

test('of the cards that were taken, one that the turn leaves after all goes back to its place', () => {
  const [first, second] = tasks();
  // Cards a, b and c are taken, then the second answer keeps only the first task, so c and b go
  // back in that order. X and Y belong to no task and show whether b returns between them.
  const { cards, order, saves } = adopt([[first, second], [first]], [first, second], 'XbaYc');
  expect([order.progress, order.review, saves]).toEqual([['a'], ['X', 'b', 'Y', 'c'], 1]);
  expect(cards[1]).toEqual(parked('b', { runReqId: null }));
});

test.each<[what: string, selections: (ChatMessage[] | Error)[]]>([
  ['leaves all of them', [[...tasks()], []]],
  ['cannot tell what it takes', [new Error('trial')]],
  ['cannot tell in the end', [[...tasks()], new Error('check')]],
])('a turn that %s changes no letter of the board', (_what, selections) => {
  // Tasks are matched by identity, so the history must hold the very messages that the selection
  // returns. Where the first selection throws there are none to share, and fresh ones do.
  const history = selections.flatMap((selected) => (selected instanceof Error ? [] : selected));
  const { saves, isUntouched } = adopt(selections, history.length > 0 ? history : [...tasks()], 'XbaYc');
  expect([saves, isUntouched]).toEqual([0, true]);
});
