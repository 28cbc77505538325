// Whole lives of cards under the watchdog, with the real runner, in minutes of a clock that the test moves.
import { expect, test } from 'vitest';
import { type CardScene, openCards } from '../../../test/cards.ts';
import { type AskedTurn, memoryStorage } from '../../../test/runner.ts';
import { card, task, waitingFor } from '../../../test/tasks.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import { LEFT_UNFINISHED } from '../../board/lifecycle/reasons.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { REASONS } from './texts.ts';

type World = ReturnType<typeof openCards>;

const REFUSED = '400 invalid_request_error: prompt is too long';
/** A reply that sounds as if all was done. */
const LEFT_OPEN = 'La lista de precios está revisada; faltan las fotos.';

const fail = (turn: AskedTurn) => turn.fail(REFUSED, { safeToReplay: true });
const leaveOpen = (turn: AskedTurn) => turn.answer(LEFT_OPEN);

/**
 * The history of an agent that took on a card and has not finished it. `more` is spread last, so
 * it can also replace the card ids.
 */
const taken = (id: string, more?: Partial<ChatMessage>) => [
  task(`Haz ${id}`, { kbCardIds: [id], ...more }),
  { role: 'assistant', content: 'Voy.' } as const,
];

/** Opens cards with their watchdog, as after a start. */
function start(cards: KanbanCard[], scene?: CardScene): World {
  // The world works on the very card objects passed in, which is why the tests read the outcome
  // from their own `cards`.
  const world = openCards(cards, scene);
  world.parts.watchdog.start();
  return world;
}

/** Answers the minute of each turn that began meanwhile. */
async function live({ clock, asked }: World, minutes: number, reply: (turn: AskedTurn) => unknown = leaveOpen) {
  // Minutes count from this call, not from the start of the world. A turn that begins while the
  // clock moves through minute 3 is noted as 4 if the loop still gets there. One that begins in
  // the last minute is neither noted nor answered, and the next call skips it too, because it
  // starts from the length of `asked`.
  const turns: number[] = [];
  let seen = asked.length;
  for (let minute = 0; minute < minutes; minute++) {
    for (const turn of asked.slice(seen)) {
      seen++;
      turns.push(minute);
      await reply(turn);
    }
    await clock.advance(MINUTE);
  }
  return turns;
}

/**
 * Cuts the last message of each request at its first period, colon or square bracket, so that the
 * fixed opening words can be compared without the card's id or title.
 */
const orders = ({ asked }: World) => asked.map(({ request }) => request.messages?.at(-1)?.content.split(/[.:[]/)[0]);

test('a card whose turns always fail is tried for most of a day, ever more seldom, and then given up', async () => {
  const cards = [card('k1', { agentConvId: 'a' })];
  const world = start(cards, { agents: { a: [] }, runner: { outcome: {} } });
  world.parts.play.kbRunCards(cards);
  // The task, which the runner tries twice, and two nudges before each rest: 30 min, 2 h, 8 h and 8 h.
  const pushes = [7, 12, 47, 52, 177, 182, 667, 672, 1157, 1162];
  // Nudges come five minutes apart, and a rest begins five minutes after the second: at 17 until
  // 47, at 57 until 177, at 187 until 667 and at 677 until 1157. The 30 hours run well past 1162,
  // so the list also shows that nothing is sent once the card is given up.
  expect(await live(world, 30 * 60, fail)).toEqual([1, 2, ...pushes]);
  expect(cards[0]).toMatchObject({ column: 'review', runState: 'idle', revisarMotivo: REASONS.noProgress });
  expect(world.agent('a').host.history().at(-1)?.appSummary).toBe('Para revisar — sin cerrar');
});

test('a card that is never closed is asked about, verified once and left to the user', async () => {
  const cards = [card('k1', { agentConvId: 'a' })];
  const world = start(cards, { agents: { a: [] } });
  world.parts.play.kbRunCards(cards);
  // One turn per cooldown of five minutes: the task itself, two requests to close the card and one
  // verification. The check of the orders leaves out the task.
  expect(await live(world, 20 * 60)).toEqual([1, 6, 11, 16]);
  const asksToClose = 'Dices que la tarea está hecha, pero la tarjeta ';
  const verifies = 'VERIFICACIÓN OBLIGATORIA de la tarea del Kanban ';
  expect(orders(world).slice(1)).toEqual([asksToClose, asksToClose, verifies]);
  expect(cards[0]).toMatchObject({ column: 'review', revisarMotivo: REASONS.notClosed });
});

test('a card whose task was on its way when the application ended gets it once, and only if it got nowhere', async () => {
  const cards = [
    card('lost', { agentConvId: 'a' }),
    card('nobodys', { agentConvId: '' }),
    card('there', { agentConvId: 'b' }),
    card('unbound', { agentConvId: '' }),
  ];
  // The snapshot ties a task to one run of the card. Tasks of run e1 count as sent, so `there`
  // stays with b and `unbound` is bound to c. The task of `lost` in a is from run e0, so it is
  // sent again.
  const of = (id: string) => taken(id, { kbCardSnaps: { [id]: { title: id, content: '', executionId: 'e1' } } });
  const earlier = taken('lost', { kbCardSnaps: { lost: { title: '', content: '', executionId: 'e0' } } });
  const world = start(cards, { agents: { a: earlier, b: of('there'), c: of('unbound') } });
  await live(world, 60);
  const holders = world.index.map(({ id }) => {
    // Hidden turns are the watchdog's own pushes. Without them, what remains is how often each
    // chat was given a card's task.
    const tasks = world
      .agent(id)
      .host.history()
      .filter(({ _hidden, role }) => role === 'user' && !_hidden);
    return [id, tasks.map(({ kbCard, kbCardIds = [kbCard] }) => kbCardIds.join())];
  });
  expect(holders).toEqual([
    ['a', ['lost', 'lost']],
    ['b', ['there']],
    ['c', ['unbound']],
    ['nuevo4', ['nobodys']],
  ]);
  expect(cards.map(({ agentConvId, column }) => [agentConvId, column])).toEqual(
    ['a', 'nuevo4', 'b', 'c'].map((id) => [id, 'review']),
  );
});

test('cards of one agent are worked one after another, and none is forgotten', async () => {
  const cards = ['k1', 'k2', 'k3'].map((id) => card(id, { agentConvId: 'a' }));
  const world = start(cards, { agents: { a: cards.flatMap(({ id }) => taken(id)) } });
  let atWork = 0;
  const turns = await live(world, 3 * 60, async (turn) => {
    expect(++atWork).toBe(1);
    // The reply moves the clock itself, so ticks pass while the turn is still open. The minutes
    // that `live` returns then no longer match the clock, and only their number is checked: three
    // turns for each of three cards.
    await world.clock.advance(2 * MINUTE);
    await leaveOpen(turn);
    atWork--;
  });
  expect(turns).toHaveLength(9);
  expect(cards.map(({ revisarMotivo }) => revisarMotivo)).toEqual(cards.map(() => REASONS.notClosed));
});

test('a rest outlives a restart, and no clock that goes back makes it longer', async () => {
  const { clock } = openCards();
  const nudgeAfter = clock.now() + 2 * HOUR;
  // Made anew for each world, because the watchdog changes cards and histories in place.
  const resting = () => [card('k1', { agentConvId: 'a', restCount: 2, nudgeAfter })];
  const agents = () => ({ a: taken('k1') });
  expect((await live(start(resting(), { agents: agents() }), 180))[0]).toBe(120);
  const world = start(resting(), { agents: agents() });
  world.clock.setNow(clock.now() - 24 * HOUR);
  // The first tick, at minute 1, cuts the rest to the length of a second one, two hours from then,
  // which gives 121. Uncut, it would last about 26 hours, and no turn would come within these 180
  // minutes.
  expect((await live(world, 180))[0]).toBe(121);
});

test("what the user has begun to write holds a card back, and in the end costs it a rest, but none of its agent's turns", async () => {
  const cards = [card('k1', { agentConvId: 'a' })];
  const world = start(cards, { agents: { a: taken('k1') } });
  const { composer } = world.agent('a');
  composer.text = 'Y otra cosa';
  expect(await live(world, 20)).toEqual([]);
  expect(cards[0]?.restCount).toBeUndefined();
  // The chat is found occupied from the first tick on, and KB_STALL_MAX is 20 minutes. So 20 ticks
  // cost nothing yet, and the next two bring the first rest.
  expect(await live(world, 2)).toEqual([]);
  expect([cards[0]?.restCount, composer.text]).toEqual([1, 'Y otra cosa']);
});

test('a workspace that cannot be opened is tried ever more seldom for a day, of which a night asleep is no part', async () => {
  const cards = [card('k1', { title: 'Precios', agentConvId: 'far' })];
  const tries: number[] = [];
  const spaces = {
    list: () => [{ id: 'w2', name: 'Lejos', panels: ['far'] }],
    activeWsId: () => 'w1',
    isRebuilding: () => false,
    isMounted: () => false,
    // `push` returns the new length, which is at least 1, so this notes the minute and reports
    // false each time.
    buildWsInBackground: () => tries.push(minute()) < 0,
  };
  const world = start(cards, { ports: { spaces } });
  const { clock, index, manager, toasts } = world;
  const minute = () => clock.monotonic() / MINUTE;
  index.push({ id: 'far', title: 'Lejos', titleCustom: true, updatedAt: 0 });
  await live(world, 12 * 60);
  // The gaps follow buildSpacing: 5, 10, 20 and 40 minutes, then 60, where it is capped.
  expect(tries.slice(0, 7)).toEqual([1, 6, 16, 36, 76, 136, 196]);
  // Moves only the calendar. The wait for a workspace goes by watched time, so after the second 12
  // hours it is just short of a day and the card still runs; ten more minutes end it.
  clock.setNow(clock.now() + 48 * HOUR);
  await live(world, 12 * 60);
  expect([toasts.length, cards[0]?.runState]).toEqual([1, 'running']);
  await live(world, 10);
  expect(cards[0]).toMatchObject({ column: 'review', revisarMotivo: REASONS.noWorkspace });
  expect(manager.host.history().at(-1)?.content).toBe(toasts[1]);
});

test('a running card whose agent waits for an answer goes to the user with the question', async () => {
  const cards = [card('k1', { agentConvId: 'a' }), card('k2', { agentConvId: 'a', executionId: 'e2' })];
  const snaps = Object.fromEntries(cards.map(({ id }) => [id, { title: id, content: '', executionId: 'e1' }]));
  // The question names both cards but belongs to run e1. k2 is in run e2, so the question is not
  // about its present run and it goes on running.
  const [asked] = taken('k1', { ...waitingFor(['k1', 'k2']), kbCardSnaps: snaps });
  const world = start(cards, { agents: { a: [asked as ChatMessage, ...taken('k2')] } });
  await live(world, 2);
  expect(cards.map(({ runState, revisarMotivo }) => [runState, revisarMotivo])).toEqual([
    ['idle', 'responde en su chat: ¿Cuál?'],
    ['running', undefined],
  ]);
});

test.each(['a', ''])(
  'a card whose agent "%s" has a question about something else waits for a day, untouched',
  async (id) => {
    const cards = [card('k1', { agentConvId: id })];
    const world = start(cards, { agents: { a: [] } });
    const { host } = id ? world.agent(id) : world.manager;
    // The open question names no card, so it keeps the chat from being pushed without becoming the
    // card's own question.
    host.history().push(...taken('k1', { _taskPending: false }), task('Elige', waitingFor([])));
    host.history().push({ role: 'assistant', content: '¿Cuál?' });
    expect(await live(world, 18 * 60)).toEqual([]);
    // About 20 blocked minutes come before each rest of 30 minutes, 2, 8 and 8 hours, so hour 18
    // falls into the fourth. The manager's card rests by its own count too, which is why both
    // cases end with the reason for a single card.
    expect(cards[0]).toMatchObject({ runState: 'running', restCount: 4 });
    expect(cards[0]?.verifyCount).toBeFalsy();
    await live(world, 6 * 60);
    expect(cards[0]).toMatchObject({ column: 'review', revisarMotivo: REASONS.noProgress });
  },
);

test("a card whose task stands still in its chat is the user's, although the board was not stored", async () => {
  const cards = ['k1', 'k2'].map((id) => card(id, { agentConvId: 'a', executionId: id }));
  // Only the entry of k1 carries the run that its card is in. That of k2 names no run, so k2 is
  // not taken for stalled.
  const stalled = { _taskCountStalled: true, _countStallCardPrior: { k1: { executionId: 'k1' }, k2: {} } };
  const world = start(cards, { agents: { a: taken('k1', stalled) } });
  await live(world, 2);
  expect(cards.map(({ revisarMotivo }) => revisarMotivo)).toEqual([LEFT_UNFINISHED, undefined]);
});

test('an agent that has finished other work is told the task of the card that it was given', async () => {
  const world = start([card('k1', { agentConvId: 'b', runReqId: 'of a' })], {
    agents: { b: [task('Otra cosa'), { role: 'assistant', content: 'Hecho.' }] },
  });
  await live(world, 10);
  // The agent's last reply says that it is done, but its chat was never asked about k1. That reply
  // therefore does not count for the card, and the first push is the verification instead of a
  // request to close.
  expect(orders(world)[0]).toMatch('VERIFICACIÓN OBLIGATORIA');
});

test("the manager's cards take turns, and go to the user together", async () => {
  const cards = ['k1', 'k2', 'k3'].map((id) => card(id, { agentConvId: '' }));
  const world = start(cards);
  world.manager.host.history().push(...cards.flatMap(({ id }) => taken(id)));
  // Met at minute 1, due after three minutes of grace, then one card per cooldown. At 19 none is
  // left to verify, and all are parked at once.
  expect(await live(world, 60)).toEqual([4, 9, 14]);
  const named = world.asked.map(({ request }) => /• \[(\w+)\]/.exec(request.messages?.at(-1)?.content ?? '')?.[1]);
  expect(named).toEqual(['k1', 'k2', 'k3']);
  expect(cards.map(({ revisarMotivo }) => revisarMotivo)).toEqual(cards.map(() => REASONS.groupNotClosed));
});

test("the manager's cards whose turns fail rest longer and longer, also across a restart", async () => {
  const storage = memoryStorage();
  const cards = [card('k1', { agentConvId: '' })];
  const open = () => {
    const world = start(cards, { runner: { storage, outcome: {} } });
    world.manager.host.history().push(...taken('k1'));
    return world;
  };
  const before = open();
  // The turn at 5 is the runner's second try, not a push. Pushes at 4 and 9 reach the cap, so the
  // first rest runs from 14 to 44; those at 44 and 49 lead to the second.
  expect(await live(before, 60, fail)).toEqual([4, 5, 9, 44, 49]);
  const after = open();
  after.clock.setNow(before.clock.now());
  // The second rest began at 54 and takes two hours.
  await live(after, 110);
  expect([after.asked.length, cards[0]?.runState]).toEqual([0, 'running']);
  await live(after, 10);
  // The rest ends at 174, between the two calls. The card was already marked as verified, and the
  // new world's history holds no failed turn, so the group is finished without another push.
  expect(cards[0]?.runState).toBe('idle');
});
