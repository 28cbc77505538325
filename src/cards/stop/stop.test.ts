/*
 * Checks what a stop does to the turn that carries the cards: whether it is aborted and why,
 * whether the chat counts as stopped by the user, what the toast says and what still runs
 * afterwards. A table covers the bare decision, and most other tests build a scene with atWork,
 * stop cards in it and move the clock by hand. Requests pile up in `asked` and stay open until a
 * test answers or fails them, so the order of stop, reply and clock is the test's own choice. An
 * abort is merely recorded, and endCut then ends the turn.
 */
import { expect, test } from 'vitest';
import { openCards } from '../../../test/cards.ts';
import { restart } from '../../../test/runner.ts';
import { card, task } from '../../../test/tasks.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { LeftTurn } from '../../turns/records.ts';
import { decideCut } from './decide.ts';

const STOPPED = 'detuviste la tarjeta del Kanban';
const MOVED = 'sacaste la tarjeta de «En proceso»';
/**
 * The tests hand in this reason themselves, to end a turn the way new words of the user do.
 */
const STEERED = 'información nueva del usuario';
const GOES_ON = 'Parada: su agente terminará el turno en curso';
const CUT_OTHERS = 'Se cortó el turno: llevaba también otras tarjetas tuyas';

// Without force, a sibling in the turn forbids the cut, whatever else waits. With no sibling the
// turn is cut, and hasMore settles whether the chat stops too: it must not when other work is to
// follow. In the forced rows the cut comes even with siblings, which cutsOthers then reports, and
// the chat is not stopped.
test.each`
  isForced | hasSibling | hasMore  | cut
  ${false} | ${false}   | ${false} | ${{ reason: STOPPED, stopsChat: true, cutsOthers: false }}
  ${false} | ${false}   | ${true}  | ${{ reason: STOPPED, stopsChat: false, cutsOthers: false }}
  ${false} | ${true}    | ${false} | ${null}
  ${false} | ${true}    | ${true}  | ${null}
  ${true}  | ${false}   | ${false} | ${{ reason: MOVED, stopsChat: false, cutsOthers: false }}
  ${true}  | ${true}    | ${true}  | ${{ reason: MOVED, stopsChat: false, cutsOthers: true }}
`('dragged out: $isForced, works on others: $hasSibling, has more: $hasMore', ({ cut, ...facts }) => {
  // With `cut` taken out, the remaining columns are just the facts that decideCut takes.
  expect(decideCut(facts)).toEqual(cut);
});

interface Scene {
  /** The cards that the turn carries, in one order. */
  carried?: string[];
  /** What the chat was given before. */
  before?: ChatMessage[];
  /** What waits in its queue. */
  queued?: string[];
  agentConvId?: string;
}

/** A chat at work on some of the cards "a", "b" and "c", which are its own. */
async function atWork({ carried = ['a'], before = [], queued = [], agentConvId = 'chat' }: Scene = {}) {
  // Carried and queued cards both count as running. With a carried and b queued, c alone is idle.
  const cards = ['a', 'b', 'c'].map((id) =>
    card(id, { agentConvId, runState: [...carried, ...queued].includes(id) ? 'running' : 'idle' }),
  ) as [KanbanCard, KanbanCard, KanbanCard];
  const opened = openCards(cards, { agents: { chat: [] }, runner: { outcome: {} } });
  // Cards without an agent are worked on in the manager's chat.
  const chat = agentConvId ? opened.agent('chat') : opened.manager;
  const { host, panel } = chat;
  const order = task('Hazlas', { _taskExecution: 'order', kbCardIds: carried });
  // The order goes in last, so what was given before stands in the history as older, still open
  // work.
  host.history().push(...before, order);
  opened.runner.runs.start(host, { automatic: true });
  // Lets the request go out, so that the tests find it as asked[0].
  await opened.clock.advance(0);
  // Sent after the turn has begun, so these messages wait in the queue instead of starting a turn.
  for (const id of queued) {
    await opened.runner.queue.sendInjectedMessage(host, `Haz ${id}`, { kbCard: id });
  }
  const stop = (ids: string[], forzarCorte?: boolean) => {
    for (const one of cards.filter(({ id }) => ids.includes(id))) {
      // There is one call per card, but each gets the ids of the whole gesture. Otherwise the stop
      // of a would take b and c, which are about to be stopped too, for other work in the turn.
      opened.parts.stops.kbStopCard(one, { tambien: ids, forzarCorte });
    }
  };
  // Answers the latest request as aborted, with the reason of the latest abort, which is the
  // second item of its entry.
  const endCut = () => opened.asked.at(-1)?.answer('', { aborted: true, abortReason: opened.aborted.at(-1)?.[1] });
  return { ...opened, cards, chat, host, panel, order, stop, endCut };
}

// A null reason means that nothing may be aborted, and a row without a toast that none may show.
// When b waits in the queue, or an older task is open, the turn of a is cut but the chat is not
// stopped, so that the rest can go on. A stop of b in the queue leaves the turn of a alone.
test.each<[what: string, Scene, stopped: string[], reason: string | null, stopsChat: boolean, toast?: string]>([
  ['all that the agent does', {}, ['a'], STOPPED, true],
  ['all that the manager does', { agentConvId: '' }, ['a'], STOPPED, true],
  ['all cards of a turn, by one gesture', { carried: ['a', 'b', 'c'] }, ['a', 'b', 'c'], STOPPED, true],
  ['one of several in a turn', { carried: ['a', 'b', 'c'] }, ['a'], null, false, GOES_ON],
  ['one, while the next waits in the queue', { queued: ['b'] }, ['a'], STOPPED, false],
  ['one, beside an open task without cards', { before: [task('Otra cosa')] }, ['a'], STOPPED, false],
  ['one that only waits in the queue', { queued: ['b'] }, ['b'], null, false],
])('a stop of %s', async (_what, scene, stopped, reason, stopsChat, toast) => {
  const { aborted, cards, host, panel, runner, stop, toasts } = await atWork(scene);
  stop(stopped);
  expect(aborted).toEqual(reason ? [[panel.reqId, reason]] : []);
  expect(runner.stops.isUserStopped(host)).toBe(stopsChat);
  expect(toasts).toEqual(toast ? [toast] : []);
  const stoppedCards = cards.filter(({ paradaPorTi }) => paradaPorTi);
  // The list is filtered by the mark of a stop, so it also proves that the other cards did not get
  // one.
  expect(stoppedCards.map(({ id, runState, runReqId }) => [id, runState, runReqId])).toEqual(
    stopped.map((id) => [id, 'idle', null]),
  );
});

test('a task of the user goes on without the card that was sent into it', async () => {
  // An order that carries no card is the user's own task. It counts as a sibling of b once both
  // are in one turn.
  const { aborted, asked, host, panel, runner, stop, toasts } = await atWork({ carried: [], queued: ['b'] });
  for (const { msg } of panel.queue) runner.queue.steerNow(host, msg);
  // Ends the first turn as steered, so that the task goes on with the message for b in it.
  await asked[0]?.answer('', { aborted: true, abortReason: STEERED });
  stop(['b']);
  expect([aborted, toasts]).toEqual([[], [GOES_ON]]);
});

test('a card that leaves "En proceso" ends its turn, also for the others, which go on later', async () => {
  const { aborted, host, panel, runner, stop, toasts } = await atWork({ carried: ['a', 'b', 'c'] });
  // c is in the turn but not in the gesture, so the forced cut hits it as well. Two cards are
  // stopped, yet one abort and one toast are expected.
  stop(['a', 'b'], true);
  expect(aborted).toEqual([[panel.reqId, MOVED]]);
  expect(toasts).toEqual([CUT_OTHERS]);
  // A stopped chat would keep c from going on later.
  expect(runner.stops.isUserStopped(host)).toBe(false);
});

test('the turn that goes on cannot close the stopped card, but closes the others', async () => {
  const { asked, cards, stop } = await atWork({ carried: ['a', 'b'] });
  stop(['a']);
  // The reply closes both cards, but a was stopped while the turn ran, so its block must have no
  // effect. c was not in the turn and stays where it was.
  await asked[0]?.answer(
    'Las dos están hechas.\n@@ZUV:kanban_done:[a]@@\n@@ZUV:kanban_done:[b]@@\n@@ZUV:summary:Hechas@@',
  );
  expect(cards.map(({ column }) => column)).toEqual(['progress', 'done', 'progress']);
});

test('whenever a stop crosses the reply, it holds, and the next task comes', async () => {
  // The two cards lack a delivery block each, so that the reply is sent back.
  const replies = ['Hecha.\n@@ZUV:kanban_done:[a]@@\n@@ZUV:summary:Hecha@@', 'Las dos están hechas.'];
  // `at` picks the reply that belongs to the carried cards: the first closes a, the second closes
  // nothing.
  for (const [at, carried] of [['a'], ['a', 'b']].entries()) {
    for (let moment = 0; moment < 20; moment++) {
      const { aborted, asked, cards, clock, endCut, stop } = await atWork({ carried, queued: ['c'] });
      const answered = asked[0]?.answer(replies[at] ?? '');
      // Each pass lets one more round of promise callbacks run, so over the 20 moments the stop
      // falls between ever later steps of handling the reply.
      for (let passed = 0; passed < moment; passed++) await Promise.resolve();
      // The reply of the first card is applied at some moment. From then on there is nothing to stop.
      const isDone = cards[0].column === 'done';
      if (!isDone) stop(carried);
      await answered;
      // The first request has its answer already, so an abort needs an end from here only when a
      // later request is open.
      if (aborted.length > 0 && asked.length > 1) await endCut();
      await clock.advance(1000);
      const where = `${carried}, moment ${moment}`;
      expect([cards[0].column, cards[0].runState], where).toEqual(isDone ? ['done', 'done'] : ['progress', 'idle']);
      // Whether the stop came in time or not, the last request must be for c, which waited in the
      // queue.
      expect(asked.at(-1)?.request.messages?.at(-1)?.kbCard, where).toBe('c');
    }
  }
});

test('after a stop, ▶ runs the card anew, once', async () => {
  const { asked, cards, clock, endCut, parts, stop } = await atWork();
  stop(['a']);
  // Play comes while the aborted turn is still open, since nothing has ended it before endCut.
  parts.play.kbRunCards([cards[0]]);
  await clock.advance(1000);
  await endCut();
  await clock.advance(60_000);
  // The first request and one new one. The minute before gives a doubled start time to show up.
  expect(asked).toHaveLength(2);
  await asked[1]?.answer('Hecha.\n@@ZUV:kanban_done:[a]@@\n@@ZUV:summary:Hecha@@');
  expect(cards[0].column).toBe('done');
});

test('a card that still waits behind another ▶ never reaches its agent', async () => {
  const cards = [card('a', { agentConvId: 'chat' }), card('b', { agentConvId: 'chat' })] as const;
  const { asked, clock, parts } = openCards([...cards], { agents: { chat: [] } });
  parts.play.kbRunCards(cards);
  // Stopped before the clock moves, while b still waits for its turn behind a.
  parts.stops.kbStopCard(cards[1]);
  await clock.advance(1000);
  // Frees the chat, so b would come now if it were still waiting.
  await asked[0]?.answer('Hecha.');
  await clock.advance(60_000);
  expect(asked.map(({ request }) => request.messages?.at(-1)?.kbCard)).toEqual(['a']);
});

test('a task that waits for its next try ends with its card, and the next one comes', async () => {
  const { asked, clock, host, stop } = await atWork({ queued: ['b'] });
  await asked[0]?.fail('API Error: 529 overloaded');
  // No turn runs between two tries, so the stop has to end the waiting task itself.
  stop(['a']);
  await clock.advance(3_600_000);
  // The chat is told of the stop once, not again for every try that falls away.
  expect(host.history().filter(({ content }) => content.includes(STOPPED))).toHaveLength(1);
  // The failed request and the one for b: a was not tried again.
  expect(asked).toHaveLength(2);
  expect(asked[1]?.request.messages?.at(-1)?.kbCard).toBe('b');
});

test('a task that waits for its next try goes on without the stopped card, and its agent knows', async () => {
  const { asked, clock, stop } = await atWork({ carried: ['a', 'b'] });
  await asked[0]?.fail('API Error: 529 overloaded');
  stop(['a']);
  await clock.advance(3_600_000);
  const told = asked.map(({ request }) => request.messages?.at(-1)?.content);
  // The second try must not simply repeat the order, which still names a: its last message tells
  // the agent of the stop.
  expect(told).toEqual(['Hazlas', expect.stringContaining('stopped the board card [a]')]);
});

test('of a task that waits for its next try, nothing is left when its other card is gone', async () => {
  const { asked, board, clock, stop } = await atWork({ carried: ['a', 'b'] });
  await asked[0]?.fail('API Error: 529 overloaded');
  // The order still names b, but the board no longer has it. Once a is stopped too, no card is
  // left to try again for.
  const left = board.cards().filter(({ id }) => id !== 'b');
  board.cards = () => left;
  stop(['a']);
  await clock.advance(3_600_000);
  expect(asked).toHaveLength(1);
});

test.each([
  ['at once', false],
  ['when its agent works on with them', true],
])('words that the user gave to a card at work stop with it: %s', async (_when, isTaken) => {
  const { aborted, asked, chat, clock, endCut, host, panel, runner, stop, write } = await atWork();
  await write(chat, 'En azul');
  for (const { msg } of panel.queue) runner.queue.steerNow(host, msg);
  if (isTaken) await asked[0]?.answer('', { aborted: true, abortReason: STEERED });
  // Counted after the steering, which may have started a further turn. From here on no request may
  // be added.
  const turns = asked.length;
  stop(['a']);
  // The words belong to a, so they are no other work: the turn is cut and the chat stops too.
  expect([aborted, runner.stops.isUserStopped(host)]).toEqual([[[panel.reqId, STOPPED]], true]);
  await endCut();
  await clock.advance(60_000);
  expect(asked).toHaveLength(turns);
});

/**
 * `next` lists the cards of the turn that comes after the restart. Empty means that none may come.
 */
const deaths: [what: string, Scene, next: string[]][] = [
  ['nothing is left', {}, []],
  ['an older task does not bring it back', { before: [task('Otra cosa')] }, []],
  ['the next card goes on', { queued: ['b'] }, ['b']],
  ['the task goes on without it', { carried: ['a', 'b'] }, ['b']],
];

// Doubles each case, once with the chat saved and once without: four cases make eight tests.
test.each(deaths.flatMap(([what, ...death]) => [true, false].map((isSaved) => [what, isSaved, ...death] as const)))(
  'when the application dies right after a stop, %s (chat saved: %s)',
  async (_what, isSaved, scene, next) => {
    const opened = await atWork(scene);
    const { disk } = opened.chat;
    // While the disk refuses, the chat cannot record the stop. The board is handed to the
    // restarted application either way, so what stands on the card must be enough.
    disk.refuses = !isSaved;
    opened.stop(['a']);
    // Lets the save begin while the disk still refuses. Were the refusal lifted at once, the
    // unsaved case could pass as a saved one.
    await Promise.resolve();
    disk.refuses = false;
    const { asked, clock, panel, runner } = restart(opened, opened.chat, { board: opened.board });
    await clock.advance(60_000);
    expect(asked).toHaveLength(next.length);
    if (next.length > 0) expect(runner.tasks.taskCardIds(panel._turnTaskUsers ?? [])).toEqual(next);
  },
);

test('the engine does not repeat a turn whose card was stopped before the application died', async () => {
  const opened = await atWork({ before: [task('Otra cosa')] });
  opened.stop(['a']);
  const { asked, clock, host, runner } = restart(opened, opened.chat, { board: opened.board });
  const left: LeftTurn = { convId: 'chat', reqId: 'r', state: 'cut', startedAt: clock.now(), actions: [] };
  // A cut turn is normally a candidate for repeating. False means that it is not taken up, and the
  // older open task must not start one either.
  expect(runner.runs.takeUp(host, left)).toBe(false);
  await clock.advance(60_000);
  expect(asked).toEqual([]);
});

test('a long task is not pushed on for a stopped card, but for another one', async () => {
  const { asked, host, stop } = await atWork({ carried: ['a', 'b'] });
  // Ends the turn first, so that the plan alone is what might push the work on.
  await asked[0]?.answer('', { aborted: true });
  host.setPlan({ ...PLAN_LARGO.nuevo({ total: 300 }), cardId: 'b' });
  const pushed = ['a', 'b'].map((id) => {
    // The stops build on each other: after a the plan of b still runs, and after b it does not.
    stop([id]);
    return PLAN_LARGO.enMarcha(host.plan());
  });
  expect(pushed).toEqual([true, false]);
});
