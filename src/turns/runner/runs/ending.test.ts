/*
 * Turns are driven from their start through the engine's answer to a freed panel, and the tests
 * look at what the chat, the disk, the queue and the engine are left with. The clock has to move
 * before an answer is given, because the request goes out only after start has returned. Where a
 * test replaces a handler or an outcome step, it does so on the shared runner objects, which the
 * finalization consults when the answer arrives. Whether the chat goes on shows in what was
 * drained or in how many requests were asked.
 */
import { expect, test } from 'vitest';
import { memoryBoard, openRunner, RAN } from '../../../../test/runner.ts';
import { chatWithTask, FREE, said } from '../../../../test/runs.ts';
import { unjudged } from '../../../../test/unjudged.ts';
import { HOUR } from '../../../base/durations.ts';
import type { TurnAnswer } from '../../records.ts';

test('a turn that was given up for lost is counted once, and its late answer changes nothing', async () => {
  const { start, panel, runner, asked, clock, working, seen } = chatWithTask();
  start();
  await clock.advance(0);
  // These two lines do what a watch does that gives a turn up: mark it settled and count it as
  // ended. carry then returns before its own countEnded and never reaches finalize.
  runner.watches.isSettled = (reqId) => reqId === panel.reqId;
  runner.runs.countEnded();
  const before = seen.length;
  await asked[0]?.answer('Tarde');
  // A second count would add another false to working, and an applied answer would make the
  // history longer than its one task.
  expect([working, panel.history.length]).toEqual([[true, false], 1]);
  expect(seen.slice(before).map(([call]) => call)).toEqual(['clearProgress']);
});

const STOPPED: TurnAnswer = { ...RAN, aborted: true };
const FAILED: TurnAnswer = { ok: false, error: 'Caído' };

// Each row gives the answer, its surroundings and whether the next task may begin. One message
// waits unless queue is 0, and more is what sigueTieneMas replies. A failure with queue 0 and more
// true still ends in false, because goesOn asks sigueTieneMas only after a good answer.
test.each<[string, TurnAnswer, { queue?: 0; cards?: true; more?: true; ending?: 'over' }, boolean]>([
  ['its end', RAN, {}, true],
  ['its end, and nothing waits', RAN, { queue: 0 }, false],
  ['its end, and the user\'s "sigue" has more', RAN, { queue: 0, more: true }, true],
  ['a failure', FAILED, {}, true],
  ['a failure during a "sigue"', FAILED, { queue: 0, more: true }, false],
  ['a failure that only the user can mend', { ...FAILED, needsUser: true }, {}, false],
  ['a lost sign-in', { ...FAILED, authRequired: true }, {}, false],
  ['an empty purse', { ...FAILED, error: 'Credit balance is too low' }, {}, false],
  ['a model that no account has', { ...FAILED, error: "The 'gpt-9' model is not supported." }, {}, false],
  ['a message that the provider refuses', { ...FAILED, error: 'It violates our Usage Policy.' }, {}, true],
  ["an agent's program that is missing", { ...FAILED, error: 'spawn /opt/claude ENOENT' }, {}, false],
  ['a stop', STOPPED, {}, false],
  ['a stop, and a message of the user that lifts it', { ...STOPPED, abortReason: 'lo detuviste tú' }, {}, true],
  ['the stop of one card', STOPPED, { cards: true }, true],
  ['one that an earlier page gave', { ...STOPPED, abortReason: 'detuviste la tarjeta del Kanban' }, {}, true],
  ['an end that has its own successor', RAN, { ending: 'over' }, false],
])('after %s the chat goes on, or not', async (_name, answer, { queue = 1, cards, more, ending }, goesOn) => {
  const { start, panel, runner, host, clock, drained } = chatWithTask({ requestTurn: async () => answer });
  const during: unknown[] = [];
  // Takes the place of both handlers and notes the panel's state while the answer is being
  // applied. 'closing' lets conclude go on to close, while 'over' skips it, so the waiting message
  // is not drained.
  const end = async () => {
    if (cards) panel._corteDeTarjetaReq = panel.reqId;
    during.push(panel._finalizing, runner.runs.finalizing(), panel.busy);
    return ending ?? 'closing';
  };
  Object.assign(runner.replies, { handle: end });
  Object.assign(runner.failures, { handle: end });
  runner.tasks.sigueTieneMas = () => more === true;
  if (queue) panel.queue = [{ msg: { role: 'user', content: 'Luego', text: 'Luego', ts: 1 } }];
  start();
  await clock.advance(0);
  // The panel is idle before the answer is applied, so only _finalizing and the count of one tell
  // that the turn isn't over yet.
  expect(during).toEqual([true, 1, false]);
  expect(drained).toEqual(goesOn ? [host.panel.convId] : []);
  expect([panel._finalizing, panel._corteDeTarjetaReq ?? null]).toEqual([false, null]);
});

test('messages written in a row have a turn each, one after the other', async () => {
  const { chat, write, asked, runner } = openRunner();
  const talk = chat();
  for (const text of ['uno', 'dos', 'tres']) await write(talk, text);
  for (const turn of [1, 2, 3]) {
    // Each answer has to finish its finalization and drain exactly one message before the next is
    // given. After R1 there are two requests, and none is still finalizing.
    expect([asked.length, runner.runs.finalizing()]).toEqual([turn, 0]);
    await asked[turn - 1]?.answer(`R${turn}`);
  }
  const shown = talk.panel.history.filter(({ _hidden, _system }) => !_hidden && !_system);
  expect(shown.map(({ content }) => content)).toEqual(['uno', 'R1', 'dos', 'R2', 'tres', 'R3']);
  expect([asked.length, talk.panel.queue]).toEqual([3, []]);
});

test("what waits behind a task whose folder is gone goes on, in order, after the user's next message", async () => {
  const { chat, write, asked, chats, clock, runner } = openRunner();
  const talk = chat();
  chats.hasRunFolder = async () => false;
  for (const text of ['uno', 'dos', 'tres']) {
    talk.composer.text = text;
    // Not awaited, so the three messages are sent without waiting for one another's outcome.
    void runner.queue.sendMessage(talk.host);
  }
  await clock.advance(0);
  const shown = () => talk.panel.history.filter(({ _hidden, _system }) => !_hidden && !_system);
  expect(shown().map(({ content }) => content)).toEqual(['uno', expect.stringContaining('carpeta')]);

  chats.hasRunFolder = async () => true;
  await write(talk, 'cuatro');
  // 'uno' never became a request, so the first one asked belongs to 'cuatro' and R1 answers that.
  for (const turn of [1, 2, 3]) await asked[turn - 1]?.answer(`R${turn}`);
  expect(
    shown()
      .slice(2)
      .map(({ content }) => content),
  ).toEqual(['cuatro', 'R1', 'dos', 'R2', 'tres', 'R3']);
});

test("only the user's own turn gives the focus back, also after one of the application without closing steps", async () => {
  const { start, asked, seen, clock, runner } = chatWithTask();
  // The last number is the total of focus calls so far, as seen is not emptied between turns.
  // After 'over' close does not run and cannot reset _autoTurnRun, yet the user's turn that
  // follows must still take the focus.
  const turns = [
    [true, 'closing', 0],
    [true, 'over', 0],
    [false, 'closing', 1],
  ] as const;
  for (const [automatic, ending, focused] of turns) {
    runner.replies.handle = async () => ending;
    start(automatic);
    await clock.advance(0);
    await asked.at(-1)?.answer('Hecho');
    expect(seen.filter(([call]) => call === 'focus')).toHaveLength(focused);
  }
});

test.each(['setBusy', 'acceptEarlierLines', 'showStatus', 'clearProgress', 'clearStatus', 'focus'] as const)(
  'a turn goes on and frees its chat when the window fails at %s',
  async (call) => {
    const { start, host, clock, asked, texts, left } = chatWithTask();
    const show: (...args: never[]) => void = host[call];
    // The real call runs first, so its effect is there and only the error is added.
    const fail = (...args: never[]) => {
      show(...args);
      throw new Error('fault');
    };
    Object.assign(host, { [call]: fail });
    start();
    await clock.advance(0);
    await asked[0]?.answer('Hecho');
    expect([texts(), left()]).toEqual([['Pinta', 'Hecho'], FREE]);
  },
);

// 'same' is replaced by the turn's request id, which is not known until the turn runs.
test.each([
  ['runs with a turn of its own', {}, 2],
  ['does not when the card was stopped', { _corteDeTarjetaReq: 'same' }, 1],
  ['does not when the user stopped the chat', { _userStopped: 1 }, 1],
])('a note that comes while the reply is applied %s', async (_name, changes, turns) => {
  const { start, panel, runner, asked, clock } = chatWithTask();
  // Sets the steer mark once the answer has come, so only runSteered can still give it a turn.
  runner.replies.handle = async ({ reqId }) => {
    const own = Object.entries(changes).map(([field, value]) => [field, value === 'same' ? reqId : value]);
    Object.assign(panel, { _steerAfter: reqId }, Object.fromEntries(own));
    return 'closing';
  };
  start();
  await clock.advance(0);
  await asked[0]?.answer('Hecho');
  // The mark is cleared in all three cases, because runSteered resets it before it decides whether
  // to start a turn.
  expect([asked.length, panel._steerAfter]).toEqual([turns, false]);
});

test('a deliverable that cannot be put together is told, kept and stops the chat', async () => {
  const { start, panel, host, runner, disk, asked, clock, storage, drained, texts, left } = chatWithTask();
  runner.replies.handle = async ({ actions }) => {
    actions.push('Tarjeta creada');
    throw Object.assign(new Error('bad scopes'), { code: 'ZUV_DELIVERY_ASSEMBLY' });
  };
  // Something has to wait here, or an empty drained would not show that the chat was stopped.
  panel.queue = [{ msg: { role: 'user', content: 'Luego', text: 'Luego', ts: 1 } }];
  start();
  await clock.advance(0);
  // Else the copy goes as soon as the chat is saved.
  disk.refuses = true;
  await asked[0]?.answer('Parte dos\n@@ZUV:sleep_when_idle@@');
  // The warning follows the text directly, so the directive line of the answer must not be left in
  // it.
  expect(texts().at(-1)).toMatch(/^Parte dos\n\n⚠ No se pudieron componer/);
  expect(panel.history.at(-1)).toMatchObject({ _assemblyFailure: true, _unsafe: true, appActions: ['Tarjeta creada'] });
  expect(storage.getItem('zuvExecutionCheckpoint:c1')).toBe(JSON.stringify(panel.history.at(-1)));
  expect([runner.stops.isUserStopped(host), drained, left()]).toEqual([true, [], FREE]);
});

// The step that throws decides what is kept: before the reply is in the chat it is stored with a
// warning, afterwards the stored reply stands.
test.each([
  ['before it is in the chat', 'applySummaryDirective', 'R1\n\n⚠ Esta respuesta no se pudo procesar del todo'],
  ['once it is in the chat', 'commitActions', 'R1'],
])('a reply that cannot be applied is kept, and its chat goes on: %s', async (_when, step, kept) => {
  const { chat, write, asked, runner, clock, sent } = openRunner();
  runner.watches.start();
  const talk = chat();
  for (const text of ['uno', 'dos']) await write(talk, text);
  Object.assign(runner.outcome, {
    [step]() {
      throw new Error('fault');
    },
  });
  await asked[0]?.answer('R1');
  // Puts a working step back, so that only the first reply breaks.
  Object.assign(runner.outcome, unjudged);
  await asked[1]?.answer('R2');
  // The watches are running, and an hour gives them time to act. There must still be only two
  // requests, so the broken turn was not asked again.
  await clock.advance(HOUR);
  const shown = talk.disk.chats.get('c1')?.messages?.filter(({ _hidden, _system }) => !_hidden && !_system);
  expect(shown?.map(({ content }) => content)).toEqual(['uno', expect.stringContaining(kept), 'dos', 'R2']);
  expect([asked.length, talk.panel.queue]).toEqual([2, []]);
  expect(sent).toContainEqual(['turnStored', asked[0]?.request.reqId]);
});

test('the engine keeps an answer until the disk has it', async () => {
  const { start, panel, disk, asked, clock, stored } = chatWithTask();
  start();
  await clock.advance(0);
  // saveProven cannot succeed now, so tellStored must keep the word from the engine.
  disk.refuses = true;
  await asked[0]?.answer('Hecho');
  expect(stored).toEqual([]);
  disk.refuses = false;
  start();
  await clock.advance(0);
  await asked[1]?.answer('Hecho');
  expect(stored).toEqual([panel.reqId]);
});

// In a very long chat tellStoredApart pauses on the clock before it saves, so the clock has to
// move for the engine to be told.
test('the engine also lets go of a stopped turn in a very long chat', async () => {
  const history = Array.from({ length: 5001 }, (_, at) => said(`${at}`));
  const { start, panel, clock, stored } = chatWithTask({ requestTurn: async () => STOPPED }, history);
  start();
  await clock.advance(1);
  expect([panel.busy, stored]).toEqual([false, [panel.reqId]]);
});

test('the cards of the tasks and their long plan belong to the turn', async () => {
  const card = {
    id: 'k',
    title: 'K',
    content: '',
    agentConvId: 'c1',
    column: 'todo',
    runState: 'idle',
    executionId: 'e2',
  };
  const board = memoryBoard([card as never]);
  const task = said('Implementa las 2000 reglas del manual', { kbCard: 'k' });
  const { start, panel, host, disk, clock } = chatWithTask({ board }, [task]);
  // This plan is of execution e1, while the card is at e2. The turn must not carry on its 3 of 9,
  // but begin a plan of 2000 rules, read from the task's text, with none done.
  host.setPlan({ titulo: 'K', total: 9, cuenta: 9, hechos: 3, abierto: true, cardId: 'k', executionId: 'e1' } as never);
  start();
  // Checked before the clock moves: the card is bound within start itself, not once the request is
  // out.
  expect(card).toMatchObject({ column: 'progress', runState: 'running', runReqId: panel.reqId });
  await clock.advance(0);
  expect(disk.chats.get('c1')?.planLargo).toMatchObject({ total: 2000, hechos: 0 });
});
