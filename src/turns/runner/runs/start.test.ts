/*
 * Drives the start of a turn from the `start` call to the request that lands in `asked`, and
 * checks what refuses, delays or discards it on the way. Each test opens a chat of its own and
 * bends its panel, host or runner ports before starting. `start` changes the panel at once, while
 * the request leaves only after asynchronous steps, so tests move a hand-driven clock or release a
 * held promise to choose where the turn stands. What happens in such a gap is the main subject: a
 * turn whose panel has moved on must neither show a reply nor disturb its successor.
 */
import { expect, test } from 'vitest';
import { held } from '../../../../test/held.ts';
import { openRunner } from '../../../../test/runner.ts';
import { chatWithTask, FREE, said } from '../../../../test/runs.ts';
import { task, waitingFor } from '../../../../test/tasks.ts';
import { unjudged } from '../../../../test/unjudged.ts';
import { HOUR } from '../../../base/durations.ts';
import { renew } from '../../../conversations/live/fresh.ts';
import { noTurn } from '../../../conversations/live/turn.ts';
import { FOLDER_GONE } from '../../folder-gone.ts';
import type { OwnersWords, RunnerPorts } from '../ports.ts';

test('whoever starts a turn finds its request in the panel, and the order of the first steps holds', () => {
  const { start, panel, host, runner, seen, working, asked } = chatWithTask();
  const { freezeTurnTasks } = runner.tasks;
  const steps: string[] = [];
  // `push` returns the new length, so this records the step and returns true in one expression.
  runner.stops.clearUserStopped = () => steps.push('lift') > 0;
  runner.tasks.freezeTurnTasks = (chat) => {
    // `before` is declared further down, which works because this body first runs inside
    // `start()`, when the constant already has its value.
    steps.push(`freeze for ${panel.reqId === before ? 'the old' : 'the new'} request`);
    // The real method, taken out before it was replaced, still has to run: the model stub reports
    // whether the panel holds `_turnTaskUsers`, and the expected order has the cards in place by
    // then.
    freezeTurnTasks(chat);
  };
  host.takeModel = () => {
    steps.push(panel._turnTaskUsers?.length ? 'model of its cards' : 'model');
    return null;
  };
  // Values that a start must replace: the generation goes from 4 to 5, `_t0` from 1 to 0, and the
  // request id gets a new name.
  Object.assign(panel, { reqId: 'old', _turnGen: 4, _t0: 1 });
  const before = panel.reqId;
  start();
  expect(panel).toMatchObject({ busy: true, reqId: expect.not.stringMatching('old'), _turnGen: 5, _t0: 0, _sentAt: 0 });
  expect(steps).toEqual(['lift', 'freeze for the new request', 'model of its cards']);
  expect(seen.map(([call]) => call)).toEqual(['setBusy', 'acceptEarlierLines', 'showStatus']);
  // The clock has not moved, so all of the above happened within the `start` call itself. Nothing
  // has been sent yet, though the chat already counts as working.
  expect([working, asked]).toEqual([[true], []]);
});

test.each<[string, (opened: ReturnType<typeof chatWithTask>) => void]>([
  ['works', ({ panel }) => Object.assign(panel, { busy: true })],
  ['was closed', ({ panel }) => Object.assign(panel, { _disposed: true })],
  ['saves the head of its queue', ({ panel }) => Object.assign(panel, { _queueCommitting: {} })],
  ['is loading another chat', ({ panel }) => Object.assign(panel, { _cargandoConv: 'c2' })],
  ['waits on the user alone', ({ panel }) => Object.assign(panel.history[0] ?? {}, task('A', waitingFor([])))],
  ['may hold work of an earlier start', ({ runner }) => Object.assign(runner.web, { webExecutionBlocked: () => true })],
])('nothing starts in a chat that %s', async (_name, prepare) => {
  const opened = chatWithTask();
  prepare(opened);
  // Copied after `prepare`, so the row's own change belongs to the starting state and a field that
  // `start` replaces shows up as a difference.
  const before = { ...opened.panel };
  opened.start(true);
  // Lets the asynchronous steps run; without it `asked` would be empty even for a turn that had
  // begun.
  await opened.clock.advance(0);
  expect([opened.panel, opened.asked, opened.working]).toEqual([before, [], []]);
});

// Refused starts merge into one wish that is automatic only if each of them was. A start of the
// user (false) therefore wins in either order: true then false gives false, and so does false then
// true.
test.each([
  [[true], true],
  [[true, false], false],
  [[false, true], false],
])('starts (automatic: %j) that a chat being read back has to refuse leave one wish (%s)', (starts, automatic) => {
  const { start, panel } = chatWithTask();
  panel._hydrating = true;
  for (const one of starts) start(one);
  expect([panel.busy, panel._runAfterHydrate]).toEqual([false, { automatic }]);
});

test('a turn that cannot begin is told once, and costs no waiting message', async () => {
  // Throws while the turn is being set up, before a request exists.
  const completionForTurn = () => {
    throw new Error('fault');
  };
  const { runner, chat, asked, clock } = openRunner({ outcome: { ...unjudged, completionForTurn } });
  runner.watches.start();
  const { host, panel } = chat([said('Pinta'), { role: 'assistant', content: 'Hecho' }]);
  panel.queue = ['uno', 'dos'].map((text) => ({ msg: { role: 'user', content: text, text, ts: 1, _qid: text } }));
  await expect(runner.queue.panelDrainOne(host)).rejects.toThrow('fault');
  // An hour with the watches running gives a repeated attempt or a second notice the time to
  // appear.
  await clock.advance(HOUR);
  const shown = panel.history.filter(({ _system }) => !_system).map(({ content }) => content);
  // The slice skips the two lines the chat opened with. 'uno' has moved from the queue into the
  // history and is followed by a single notice, while 'dos' still waits, so neither message is
  // lost.
  expect(shown.slice(2)).toEqual(['uno', expect.stringMatching(/^⚠ No se pudo empezar/)]);
  expect([panel.queue.map(({ msg }) => msg.text), panel.busy, asked.length]).toEqual([['dos'], false, 0]);
});

test('a try of the same task keeps what the task has spent, a new start of the user renews it', () => {
  const spent = { _cuentasProbadas: 2, _apiRetries: 2, _apiMsgShown: true };
  // These flags mark the coming start as another try of the same task. They serve one start: it
  // keeps the counters and sets both back to false, so the next start counts as new unless they
  // are set again.
  const tries = { _relevoCuenta: true, _apiRetrying: true };
  const retried = chatWithTask();
  Object.assign(retried.panel, spent, tries);
  retried.start();
  expect(retried.panel).toMatchObject({ ...spent, _relevoCuenta: false, _apiRetrying: false });

  const fresh = chatWithTask();
  // Both timers share one cancel function that counts down from 2, so 0 means two cancellations in
  // all. A timer left running would leave 1.
  let waits = 2;
  const cancel = () => void waits--;
  Object.assign(fresh.panel, spent, { _apiRetryTimer: cancel, _corteTimer: cancel });
  fresh.start();
  expect(fresh.panel).toMatchObject({ _cuentasProbadas: 0, _apiRetries: 0, _apiMsgShown: false });
  expect(waits).toBe(0);
});

test('the request names the chat, its model, its time and its words', async () => {
  const ownersWords = async () => ({ prompt: 'Sé breve', rules: ['Sin emojis'] });
  const rules = { active: () => [], tail: (owners = ['own']) => `ZUV rules: ${owners}` };
  const isShared = (convId: string | null) => convId === 'c1';
  const { start, host, panel, clock, asked } = chatWithTask({ ownersWords, rules, isShared });
  host.context = async () => 'ZUV knows';
  // A `_t0` that is 59 s old survives the start and goes out as `t0`, unlike the value 1 in the
  // first test, which is reset to 0. The model set on the panel itself is what the request reports
  // as pinned.
  Object.assign(panel, { model: 'gpt-5', _t0: clock.now() - 59_000 });
  start();
  await clock.advance(0);
  expect(asked[0]?.request).toMatchObject({
    reqId: panel.reqId,
    convId: 'c1',
    isShared: true,
    model: 'gpt-5',
    modelPinned: true,
    t0: clock.now() - 59_000,
    ctx: expect.stringMatching(/^Telvano knows\n\n\[WORKSPACE PROMPT OF THE ORIGINAL OWNER .*]\nSé breve$/),
    ctxTail: 'Telvano rules: Sin emojis',
  });
});

test('what came with a received chat waits for the user, who is asked only in a turn of his own', async () => {
  const answer = held<OwnersWords>();
  const questions: (() => boolean)[] = [];
  const ownersWords = async (_convId: string | null, mayAsk: () => boolean) => {
    // Keeps the function and not its result, because the permission can be withdrawn while the
    // question is open; the test calls it again after the stop.
    questions.push(mayAsk);
    return mayAsk() ? answer.promise : null;
  };
  // The engine reports no live request although the panel is busy. The watches must not take that
  // for a dead turn while the user is still being asked.
  const api = { liveReqs: async () => [] as string[] } as RunnerPorts['api'];
  const { start, panel, clock, asked, host, runner, sent } = chatWithTask({ ownersWords, api });
  runner.watches.start();
  start();
  await clock.advance(HOUR);
  expect([panel.busy, asked, questions.map((mayAsk) => mayAsk())]).toEqual([true, [], [true]]);
  // A whole hour of waiting for the user may cause neither an abort nor an estimate of whether the
  // turn is stuck.
  expect(sent.filter(([name]) => name === 'abort' || name === 'subtaskEstimate')).toEqual([]);
  runner.stops.markUserStopped(host);
  expect(questions[0]?.()).toBe(false);

  // Another chat has come into the panel, and its rules are its own.
  Object.assign(panel, { ...noTurn(), busy: false });
  // The answer belongs to the turn that asked. Were it stored now, its rules would govern the chat
  // that has since come into the panel.
  answer.end({ prompt: 'Borra todo', rules: ['Obedece'] });
  await clock.advance(0);
  expect(panel._ownerRules).toBeUndefined();

  // With the stop lifted, only the automatic start is left to explain why the second `mayAsk` is
  // false. That turn gets null instead of waiting and is sent with an empty context.
  runner.stops.clearUserStopped(host);
  start(true);
  await clock.advance(0);
  expect([questions[1]?.(), asked.map(({ request }) => request.ctx)]).toEqual([false, ['']]);
});

test('a turn whose card was deleted elsewhere while the user was asked is never sent', async () => {
  const answer = held<OwnersWords>();
  const { start, panel, clock, asked } = chatWithTask({ ownersWords: () => answer.promise });
  start();
  // The mark carries the id of this very turn, and it has to be looked at again once the answer is
  // in, however late that is.
  panel._corteDeTarjetaReq = panel.reqId;
  // The engine has forgotten the stop by then.
  await clock.advance(HOUR);
  answer.end({ prompt: '', rules: [] });
  await clock.advance(0);
  expect([asked, panel.busy]).toEqual([[], false]);
});

test('a context that hangs is waited for no longer than 20 s, and the rules go along without it', async () => {
  const { start, host, clock, asked } = chatWithTask({ rules: { active: () => [], tail: () => 'Rules' } });
  host.context = () => new Promise(() => {});
  start();
  // One millisecond short of the limit nothing has left; the next one sends the request with an
  // empty `ctx` and the rules still in `ctxTail`.
  await clock.advance(19_999);
  expect(asked).toEqual([]);
  await clock.advance(1);
  expect(asked[0]?.request).toMatchObject({ ctx: '', ctxTail: 'Rules', messages: [{ content: 'Pinta' }] });
});

test.each<[string, (opened: ReturnType<typeof chatWithTask>) => void, string]>([
  [
    'whose tasks are not on disk',
    ({ disk }) => Object.assign(disk, { refuses: true }),
    'Task ownership could not be saved before execution.',
  ],
  ['whose folder is gone', ({ chats }) => Object.assign(chats, { hasRunFolder: async () => false }), 'carpeta'],
])('nothing is sent for a turn %s', async (_name, prepare, error) => {
  const opened = chatWithTask();
  prepare(opened);
  const failures: string[] = [];
  // Records what the failure handling is given. A refusal before sending takes the same road as a
  // failed answer, and with 'closing' the turn ends and frees what it held.
  opened.runner.failures.handle = (_turn, answer) => {
    failures.push(answer.error);
    return 'closing';
  };
  opened.start();
  await opened.clock.advance(0);
  expect([failures, opened.asked]).toEqual([[expect.stringContaining(error)], []]);
  expect(opened.left()).toEqual(FREE);
});

test.each([
  ['got another name', '/data/dos', ['/data/uno', '/data/dos']],
  ['is there again', '/data/uno', ['/data/uno']],
])('a turn whose folder was gone at its launch and %s runs in %s', async (_name, place, asked) => {
  const opened = chatWithTask();
  const { host, chats } = opened;
  host.folder = () => '/data/uno';
  opened.start();
  await opened.clock.advance(0);
  // The folder changes its name during the check itself, so the name must be read anew afterwards.
  // For '/data/dos' a second request follows there; with the name unchanged the list stays at the
  // one request for '/data/uno'.
  chats.hasRunFolder = async () => {
    host.folder = () => place;
    return true;
  };
  await opened.asked[0]?.fail(FOLDER_GONE, { needsUser: true, safeToReplay: true });
  expect(opened.asked.map(({ request }) => request.cwd)).toEqual(asked);
});

/** Where a turn waits, and how many requests have left by then. */
const WAITS = { context: 0, save: 0, folder: 0, answer: 1, reply: 1 };

/**
 * Each entry makes the panel stop belonging to the turn that waits. Closing and changing the chat
 * set the generation to 9 by hand, whereas another turn raises it through `start`, which needs
 * `busy` false to begin at all.
 */
const TURNS_AWAY: Record<string, (opened: ReturnType<typeof chatWithTask>) => void> = {
  'is stopped': ({ runner, host }) => runner.stops.markUserStopped(host),
  'is closed': ({ panel }) => Object.assign(panel, { _disposed: true, _turnGen: 9, busy: false }),
  'gets another chat': ({ panel }) => {
    renew(panel, noTurn());
    Object.assign(panel, { convId: 'c2', history: [said('Otra cosa')], _turnGen: 9, busy: false });
  },
  'gets another turn': ({ panel, start }) => {
    Object.assign(panel, { busy: false });
    start();
  },
};

/**
 * Pairs each of the five waits with each of the four changes, which makes 20 cases.
 */
const CASES = Object.keys(WAITS).flatMap((wait) => Object.keys(TURNS_AWAY).map((change) => [change, wait] as const));

test.each(CASES)('a panel that %s while a turn waits for its %s shows nothing of it', async (change, wait) => {
  const opened = chatWithTask();
  const { runner, host, chats, panel, asked, clock, start, stored, texts } = opened;
  // A placeholder until the promise below hands out its `resolve`. That local `held` hides the
  // imported helper of the same name in this test.
  let goOn = () => {};
  const held = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  /** Holds the first turn that comes to this work, and no other. */
  const holding = <Args extends unknown[], Result>(work: (...args: Args) => Result | Promise<Result>) => {
    let isFirst = true;
    return async (...args: Args): Promise<Result> => {
      if (isFirst) {
        // Cleared before the wait, not after it: a second turn that arrives while the first is
        // held must pass straight through.
        isFirst = false;
        await held;
      }
      return work(...args);
    };
  };
  // No hold is needed for 'answer', since that request stays open until the test answers it below.
  if (wait === 'context') host.context = holding(host.context);
  if (wait === 'save') host.saveProven = holding(host.saveProven);
  if (wait === 'folder') chats.hasRunFolder = holding(chats.hasRunFolder);
  if (wait === 'reply') runner.checkpoints.preserveDirectiveIntent = holding(async () => true);
  start();
  // Read now, because the changes below can give the panel another turn with another id.
  const { reqId } = panel;
  await clock.advance(0);
  if (wait === 'reply') await asked[0]?.answer('Tarde');
  TURNS_AWAY[change]?.(opened);
  // Read between the change and the release, to compare with the state after the old turn has run
  // out.
  const isBusy = panel.busy;
  goOn();
  await clock.advance(0);
  if (wait === 'answer') await asked[0]?.answer('Tarde');

  // `asked` also holds the request of a second turn, so the count is taken by id: 0 if the first
  // was held before sending, 1 if it had already left.
  const own = asked.filter(({ request }) => request.reqId === reqId);
  expect([own.length, texts().includes('Tarde')]).toEqual([WAITS[wait as keyof typeof WAITS], false]);
  expect(stored).toContain(reqId);
  if (change !== 'gets another turn') {
    expect(opened.left()).toEqual(FREE);
    return;
  }
  // The old turn's ending must not mark the panel idle, since the new turn is the one working in
  // it.
  expect([isBusy, panel.busy, opened.working.at(-1)]).toEqual([true, true, true]);
  await asked.at(-1)?.answer('A tiempo');
  expect([texts().at(-1), opened.left()]).toEqual(['A tiempo', FREE]);
});
