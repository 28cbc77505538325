import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../../test/runner.ts';
import { MARCA_REINICIO } from '../../../agents/main/continuation/notes.ts';
import { renew } from '../../../conversations/live/fresh.ts';
import { noTurn } from '../../../conversations/live/turn.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';
import type { LeftTurn, TurnAnswer } from '../../records.ts';
import type { RunnerPorts } from '../ports.ts';

const said = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => ({ role: 'user', content, ...more });

/** A chat with one task, and what the page around it sees of its turns. */
function openChat(ports: Partial<RunnerPorts> = {}, history = [said('Pinta')]) {
  const working: boolean[] = [];
  const opened = openRunner({ showWorking: (isWorking) => void working.push(isWorking), ...ports });
  const { runner, chats } = opened;
  const stored: string[] = [];
  const drained: string[] = [];
  runner.leftTurns.stored = (reqId) => void stored.push(reqId);
  runner.queue.panelDrainOne = async ({ panel }) => drained.push(panel.convId ?? '') > 0;
  const chat = opened.chat(history);
  return {
    ...opened,
    ...chat,
    chat,
    working,
    stored,
    drained,
    start: (automatic = false) => runner.runs.start(chat.host, { automatic }),
    texts: () => chat.panel.history.map(({ content }) => content),
    /** What any turn must leave, however it ended. */
    left: () => ({
      isWorking: working.at(-1),
      isBusy: chat.panel.busy,
      isFinalizing: Boolean(chat.panel._finalizing) || runner.runs.finalizing() > 0 || chats._convFinalizing.size > 0,
    }),
  };
}

const FREE = { isWorking: false, isBusy: false, isFinalizing: false };

test('whoever starts a turn finds its request in the panel, and the order of the first steps holds', () => {
  const { start, panel, host, runner, seen, working, asked } = openChat();
  const { freezeTurnTasks } = runner.tasks;
  const steps: string[] = [];
  runner.stops.clearUserStopped = () => steps.push('lift') > 0;
  runner.tasks.freezeTurnTasks = (chat) => {
    steps.push(`freeze for ${panel.reqId === before ? 'the old' : 'the new'} request`);
    freezeTurnTasks(chat);
  };
  host.takeModel = () => {
    steps.push(panel._turnTaskUsers?.length ? 'model of its cards' : 'model');
    return null;
  };
  Object.assign(panel, { reqId: 'old', _turnGen: 4, _t0: 1 });
  const before = panel.reqId;
  start();
  expect(panel).toMatchObject({ busy: true, reqId: expect.not.stringMatching('old'), _turnGen: 5, _t0: 0, _sentAt: 0 });
  expect(steps).toEqual(['lift', 'freeze for the new request', 'model of its cards']);
  expect(seen.map(([call]) => call)).toEqual(['setBusy', 'acceptEarlierLines', 'showStatus']);
  expect([working, asked]).toEqual([[true], []]);
});

test.each<[string, (opened: ReturnType<typeof openChat>) => void]>([
  ['works', ({ panel }) => Object.assign(panel, { busy: true })],
  ['was closed', ({ panel }) => Object.assign(panel, { _disposed: true })],
  ['saves the head of its queue', ({ panel }) => Object.assign(panel, { _queueCommitting: {} })],
  ['is loading another chat', ({ panel }) => Object.assign(panel, { _cargandoConv: 'c2' })],
  ['waits on the user alone', ({ runner }) => Object.assign(runner.tasks, { taskWaitOnly: () => true })],
  [
    'may hold work of an earlier start',
    ({ runner }) => Object.assign(runner.failures, { webExecutionBlocked: () => true }),
  ],
])('nothing starts in a chat that %s', async (_name, prepare) => {
  const opened = openChat();
  prepare(opened);
  const before = { ...opened.panel };
  opened.start(true);
  await opened.clock.advance(0);
  expect([opened.panel, opened.asked, opened.working]).toEqual([before, [], []]);
});

test.each([
  [[true], true],
  [[true, false], false],
  [[false, true], false],
])('starts (automatic: %j) that a chat being read back has to refuse leave one wish (%s)', (starts, automatic) => {
  const { start, panel } = openChat();
  panel._hydrating = true;
  for (const one of starts) start(one);
  expect([panel.busy, panel._runAfterHydrate]).toEqual([false, { automatic }]);
});

test('a try of the same task keeps what the task has spent, a new start of the user renews it', () => {
  const spent = { _cuentasProbadas: 2, _codexRetries: 2, _apiRetries: 2, _apiMsgShown: true };
  const tries = { _relevoCuenta: true, _codexRetrying: true, _apiRetrying: true };
  const retried = openChat();
  Object.assign(retried.panel, spent, tries);
  retried.start();
  expect(retried.panel).toMatchObject({ ...spent, _relevoCuenta: false, _codexRetrying: false, _apiRetrying: false });

  const fresh = openChat();
  let waits = 2;
  const cancel = () => void waits--;
  Object.assign(fresh.panel, spent, { _codexRetryTimer: cancel, _apiRetryTimer: cancel });
  fresh.start();
  expect(fresh.panel).toMatchObject({ _cuentasProbadas: 0, _codexRetries: 0, _apiRetries: 0, _apiMsgShown: false });
  expect(waits).toBe(0);
});

test('the request names the chat, its model, its time and its words', async () => {
  const shareOf = () => ({ owner: false, ownerCtx: { prompt: 'Sé breve', rules: ['Sin emojis'] } });
  const { start, host, panel, clock, asked } = openChat({ shareOf });
  host.context = async () => ({ ctx: 'ZUV knows', ctxTail: `Rules: ${panel._ownerRules}` });
  Object.assign(panel, { model: 'gpt-5', _t0: clock.now() - 59_000 });
  start();
  await clock.advance(0);
  expect(asked[0]?.request).toMatchObject({
    reqId: panel.reqId,
    convId: 'c1',
    model: 'gpt-5',
    modelPinned: true,
    t0: clock.now() - 59_000,
    ctx: expect.stringMatching(/^Telvano knows\n\n\[WORKSPACE PROMPT OF THE ORIGINAL OWNER .*]\nSé breve$/),
    ctxTail: 'Rules: Sin emojis',
  });
});

test('a context that hangs is waited for no longer than 20 s', async () => {
  const { start, host, clock, asked } = openChat();
  host.context = () => new Promise(() => {});
  start();
  await clock.advance(19_999);
  expect(asked).toEqual([]);
  await clock.advance(1);
  expect(asked[0]?.request).toMatchObject({ ctx: '', ctxTail: '', messages: [{ content: 'Pinta' }] });
});

test.each<[string, (opened: ReturnType<typeof openChat>) => void, string]>([
  [
    'whose tasks are not on disk',
    ({ disk }) => Object.assign(disk, { refuses: true }),
    'Task ownership could not be saved before execution.',
  ],
  ['whose folder is gone', ({ chats }) => Object.assign(chats, { hasRunFolder: async () => false }), 'carpeta'],
])('nothing is sent for a turn %s', async (_name, prepare, error) => {
  const opened = openChat();
  prepare(opened);
  const failures: string[] = [];
  opened.runner.failures.handle = (_turn, answer) => {
    failures.push(answer.error);
    return 'closing';
  };
  opened.start();
  await opened.clock.advance(0);
  expect([failures, opened.asked]).toEqual([[expect.stringContaining(error)], []]);
  expect(opened.left()).toEqual(FREE);
});

/** Where a turn waits, and how many requests have left by then. */
const WAITS = { context: 0, save: 0, folder: 0, answer: 1, reply: 1 };

const TURNS_AWAY: Record<string, (opened: ReturnType<typeof openChat>) => void> = {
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

const CASES = Object.keys(WAITS).flatMap((wait) => Object.keys(TURNS_AWAY).map((change) => [change, wait] as const));

test.each(CASES)('a panel that %s while a turn waits for its %s shows nothing of it', async (change, wait) => {
  const opened = openChat();
  const { runner, host, chats, panel, asked, clock, start, stored, texts } = opened;
  let goOn = () => {};
  const held = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  /** Only the first turn meets it. */
  const holding = <Args extends unknown[], Result>(work: (...args: Args) => Result | Promise<Result>) => {
    let isFirst = true;
    return async (...args: Args): Promise<Result> => {
      if (isFirst) {
        isFirst = false;
        await held;
      }
      return work(...args);
    };
  };
  if (wait === 'context') host.context = holding(host.context);
  if (wait === 'save') host.saveProven = holding(host.saveProven);
  if (wait === 'folder') chats.hasRunFolder = holding(chats.hasRunFolder);
  if (wait === 'reply') runner.checkpoints.preserveDirectiveIntent = holding(async () => true);
  start();
  const { reqId } = panel;
  await clock.advance(0);
  if (wait === 'reply') await asked[0]?.answer('Tarde');
  TURNS_AWAY[change]?.(opened);
  const isBusy = panel.busy;
  goOn();
  await clock.advance(0);
  if (wait === 'answer') await asked[0]?.answer('Tarde');

  const own = asked.filter(({ request }) => request.reqId === reqId);
  expect([own.length, texts().includes('Tarde')]).toEqual([WAITS[wait as keyof typeof WAITS], false]);
  expect(stored).toContain(reqId);
  if (change !== 'gets another turn') {
    expect(opened.left()).toEqual(FREE);
    return;
  }
  expect([isBusy, panel.busy, opened.working.at(-1)]).toEqual([true, true, true]);
  await asked.at(-1)?.answer('A tiempo');
  expect([texts().at(-1), opened.left()]).toEqual(['A tiempo', FREE]);
});

test('a turn that was given up for lost is counted once, and its late answer changes nothing', async () => {
  const { start, panel, runner, asked, clock, working, seen } = openChat();
  start();
  await clock.advance(0);
  runner.watches.isSettled = (reqId) => reqId === panel.reqId;
  runner.runs.countEnded();
  const before = seen.length;
  await asked[0]?.answer('Tarde');
  expect([working, panel.history.length]).toEqual([[true, false], 1]);
  expect(seen.slice(before).map(([call]) => call)).toEqual(['clearProgress']);
});

const RAN: TurnAnswer = { ok: true, text: 'Hecho', tokens: 0, trabajadoMs: 0, actions: [], abortReason: null };
const STOPPED: TurnAnswer = { ...RAN, aborted: true };
const FAILED: TurnAnswer = { ok: false, error: 'Caído' };

test.each<[string, TurnAnswer, { queue?: 0; cards?: true; more?: true; ending?: 'over' }, boolean]>([
  ['its end', RAN, {}, true],
  ['its end, and nothing waits', RAN, { queue: 0 }, false],
  ['its end, and the user\'s "sigue" has more', RAN, { queue: 0, more: true }, true],
  ['a failure', FAILED, {}, true],
  ['a failure during a "sigue"', FAILED, { queue: 0, more: true }, false],
  ['a stop', STOPPED, {}, false],
  ['a stop, and a message of the user that lifts it', { ...STOPPED, abortReason: 'lo detuviste tú' }, {}, true],
  ['the stop of one card', STOPPED, { cards: true }, true],
  ['an end that has its own successor', RAN, { ending: 'over' }, false],
])('after %s the chat goes on, or not', async (_name, answer, { queue = 1, cards, more, ending }, goesOn) => {
  const { start, panel, runner, host, clock, drained } = openChat({ requestTurn: async () => answer });
  const end = async () => {
    if (cards) panel._corteDeTarjetaReq = panel.reqId;
    expect([panel._finalizing, runner.runs.finalizing(), panel.busy]).toEqual([true, 1, false]);
    return ending ?? 'closing';
  };
  Object.assign(runner.replies, { finalize: end });
  Object.assign(runner.failures, { handle: end });
  runner.tasks.sigueTieneMas = () => more === true;
  if (queue) panel.queue = [{ msg: { role: 'user', content: 'Luego', text: 'Luego', ts: 1 } }];
  start();
  await clock.advance(0);
  expect(drained).toEqual(goesOn ? [host.panel.convId] : []);
  expect([panel._finalizing, panel._corteDeTarjetaReq ?? null]).toEqual([false, null]);
});

test('messages written in a row have a turn each, one after the other', async () => {
  const { chat, write, asked, runner } = openRunner();
  const talk = chat();
  for (const text of ['uno', 'dos', 'tres']) await write(talk, text);
  for (const turn of [1, 2, 3]) {
    expect([asked.length, runner.runs.finalizing()]).toEqual([turn, 0]);
    await asked[turn - 1]?.answer(`R${turn}`);
  }
  const shown = talk.panel.history.filter(({ _hidden, _system }) => !_hidden && !_system);
  expect(shown.map(({ content }) => content)).toEqual(['uno', 'R1', 'dos', 'R2', 'tres', 'R3']);
  expect([asked.length, talk.panel.queue]).toEqual([3, []]);
});

test("only the user's own turn gives the focus back", async () => {
  const { start, asked, seen, clock } = openChat();
  const focused = () => seen.filter(([call]) => call === 'focus').length;
  for (const automatic of [true, false]) {
    start(automatic);
    await clock.advance(0);
    await asked.at(-1)?.answer('Hecho');
    expect(focused()).toBe(automatic ? 0 : 1);
  }
});

test.each([
  ['runs with a turn of its own', {}, 2],
  ['does not when the card was stopped', { _corteDeTarjetaReq: 'same' }, 1],
  ['does not when the user stopped the chat', { _userStopped: 1 }, 1],
])('a note that comes while the reply is applied %s', async (_name, changes, turns) => {
  const { start, panel, runner, asked, clock } = openChat();
  runner.replies.finalize = async ({ reqId }) => {
    const own = Object.entries(changes).map(([field, value]) => [field, value === 'same' ? reqId : value]);
    Object.assign(panel, { _steerAfter: reqId }, Object.fromEntries(own));
    return 'closing';
  };
  start();
  await clock.advance(0);
  await asked[0]?.answer('Hecho');
  expect([asked.length, panel._steerAfter]).toEqual([turns, false]);
});

test('a deliverable that cannot be put together is told, kept and stops the chat', async () => {
  const { start, panel, host, runner, disk, asked, clock, storage, drained, texts, left } = openChat();
  runner.replies.finalize = async ({ actions }) => {
    actions.push('Tarjeta creada');
    throw Object.assign(new Error('bad scopes'), { code: 'ZUV_DELIVERY_ASSEMBLY' });
  };
  panel.queue = [{ msg: { role: 'user', content: 'Luego', text: 'Luego', ts: 1 } }];
  start();
  await clock.advance(0);
  // Else the copy goes as soon as the chat is saved.
  disk.refuses = true;
  await asked[0]?.answer('Parte dos\n@@ZUV:sleep_when_idle@@');
  expect(texts().at(-1)).toMatch(/^Parte dos\n\n⚠ No se pudieron componer/);
  expect(panel.history.at(-1)).toMatchObject({ _assemblyFailure: true, _unsafe: true, appActions: ['Tarjeta creada'] });
  expect(storage.getItem('zuvExecutionCheckpoint:c1')).toBe(JSON.stringify(panel.history.at(-1)));
  expect([runner.stops.isUserStopped(host), drained, left()]).toEqual([true, [], FREE]);
});

test('a reply that cannot be applied frees its chat, and the engine keeps it', async () => {
  const { start, runner, asked, clock, stored, drained, left } = openChat();
  runner.replies.finalize = async () => {
    throw new Error('fault');
  };
  start();
  await clock.advance(0);
  await asked[0]?.answer('Hecho');
  expect([stored, drained, left()]).toEqual([[], [], FREE]);
});

test('the engine keeps an answer until the disk has it', async () => {
  const { start, panel, disk, asked, clock, stored } = openChat();
  start();
  await clock.advance(0);
  disk.refuses = true;
  await asked[0]?.answer('Hecho');
  expect(stored).toEqual([]);
  disk.refuses = false;
  start();
  await clock.advance(0);
  await asked[1]?.answer('Hecho');
  expect(stored).toEqual([panel.reqId]);
});

test('the cards of the tasks and the long plan of the order belong to the turn', async () => {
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
  const { start, panel, host, disk, clock } = openChat({ board }, [task]);
  host.setPlan({ titulo: 'K', total: 9, cuenta: 9, hechos: 3, abierto: true, cardId: 'k', executionId: 'e1' } as never);
  start();
  expect(card).toMatchObject({ column: 'progress', runState: 'running', runReqId: panel.reqId });
  await clock.advance(0);
  expect(disk.chats.get('c1')?.planLargo).toMatchObject({ total: 2000, hechos: 0 });
});

const leftTurn = (state: LeftTurn['state'], more: Partial<LeftTurn> = {}): LeftTurn => ({
  ...{ reqId: 'r', convId: 'c1', state, startedAt: 1, model: 'claude-x', actions: [] },
  ...more,
});

/** A page that finds a turn of an earlier one, whose engine still gives `answer`. */
function takenUp(left: LeftTurn, answer: TurnAnswer | null = RAN, history?: ChatMessage[]) {
  const turnAnswer = async () => answer;
  const opened = openChat({ api: { turnAnswer } as unknown as RunnerPorts['api'] }, history);
  const resumed: boolean[] = [];
  opened.runner.resume.maybeResume = ({ panel }) => void resumed.push(panel.busy);
  return { ...opened, resumed, isTaken: opened.runner.runs.takeUp(opened.host, left) };
}

test.each(['running', 'ended'] as const)('a turn that an earlier page left %s ends in its chat', async (state) => {
  const progress = { tokens: 3, summary: 'Editando' };
  const { isTaken, panel, seen, clock, asked, texts, stored, left } = takenUp(leftTurn(state, { progress }));
  expect([isTaken, panel.busy, panel.reqId, panel._turnModel]).toEqual([true, true, 'r', 'claude-x']);
  expect(seen).toContainEqual(['showNews', { summary: 'Editando', models: undefined }]);
  await clock.advance(0);
  expect([asked, texts(), stored, left()]).toEqual([[], ['Pinta', 'Hecho'], ['r'], FREE]);
});

test('a turn of which the engine knows nothing leaves its chat to the resume', async () => {
  const { clock, resumed, stored, left } = takenUp(leftTurn('running'), null);
  await clock.advance(0);
  expect([resumed, stored, left()]).toEqual([[false], ['r'], FREE]);
});

test('a turn that a restart cut goes on under its own name, and knows what it has done', async () => {
  const left = leftTurn('cut', { actions: ['Editing a.ts'] });
  const { clock, asked, chat, panel } = takenUp(left);
  await clock.advance(0);
  const [turn] = asked;
  expect(turn?.request).toMatchObject({ reqId: 'r', model: 'claude-x', modelPinned: false });
  expect(turn?.request.ctxTail).toContain(MARCA_REINICIO);
  expect(turn?.request.messages?.map(({ content }) => content)).toEqual(['Pinta', expect.stringContaining('a.ts')]);

  // Another restart, before it was answered.
  const again = takenUp(left, RAN, chat.disk.chats.get('c1')?.messages);
  await again.clock.advance(0);
  expect(again.texts()).toEqual(panel.history.map(({ content }) => content));
});

test.each<[string, LeftTurn, ChatMessage[], boolean]>([
  [
    'whose reply is in the chat',
    leftTurn('ended'),
    [said('Pinta'), { role: 'assistant', content: 'Hecho', ts: 2 }],
    false,
  ],
  [
    'that had only noted what it would do',
    leftTurn('ended'),
    [said('Pinta'), { role: 'assistant', content: '', ts: 2, _hidden: true, _directiveIntent: {} as never }],
    true,
  ],
  ['that the user had stopped', leftTurn('cut'), [said('Pinta')], false],
])('a turn %s is taken up, or not', (_name, left, history, isTaken) => {
  const opened = openChat({}, history);
  if (left.state === 'cut') opened.runner.stops.markUserStopped(opened.host);
  expect(opened.runner.runs.takeUp(opened.host, left)).toBe(isTaken);
  expect([opened.panel.busy, opened.asked]).toEqual([isTaken, []]);
});

/** What the engine holds of the turn when the page dies at each wait. */
const KILLS: [wait: string, left: LeftTurn['state'] | undefined][] = [
  ['context', undefined],
  ['save', undefined],
  ['folder', undefined],
  ['answer', 'running'],
  ['reply', 'ended'],
  ['receipt', 'ended'],
];

test.each(KILLS)(
  'a page that dies while a turn waits for its %s leaves one answer to one message',
  async (wait, state) => {
    const first = openChat();
    const never = () => new Promise<never>(() => {});
    if (wait === 'context') first.host.context = never;
    if (wait === 'save') first.host.saveProven = never;
    if (wait === 'folder') first.chats.hasRunFolder = never;
    if (wait === 'reply') first.runner.checkpoints.preserveDirectiveIntent = never;
    void first.host.save();
    const startedAt = first.clock.now();
    first.start();
    await first.clock.advance(1);
    if (wait === 'reply' || wait === 'receipt') await first.asked[0]?.answer('Hecho');

    const stored = first.disk.chats.get('c1')?.messages;
    const next = openChat({ api: { turnAnswer: async () => RAN } as unknown as RunnerPorts['api'] }, stored);
    const isTaken = state && next.runner.runs.takeUp(next.host, leftTurn(state, { startedAt }));
    if (!isTaken && lastIsUnanswered(next.panel.history)) next.start(true);
    await next.clock.advance(0);
    await next.asked[0]?.answer('Hecho');
    expect([next.texts(), first.asked.length + next.asked.length]).toEqual([['Pinta', 'Hecho'], 1]);
  },
);
