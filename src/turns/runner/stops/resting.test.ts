// A chat whose panel goes rests as after ✕, and opening a chat starts nothing that may be old.
import { expect, test } from 'vitest';
import { memoryBoard, openRunner, openStored } from '../../../../test/runner.ts';
import { card } from '../../../../test/tasks.ts';
import { DAY, HOUR, MINUTE } from '../../../base/durations.ts';
import { CLOSED_CHAT } from '../../../chat/endings.ts';
import type { ChatMessage, ConversationState } from '../../../conversations/records.ts';
import type { RunnerPorts } from '../ports.ts';

const LIMIT = "You've hit your token limit — resets in 5 min";
const TASK = 'Envía el informe a Ana';
/**
 * What the aborted turns of these tests report as done: `safeToReplay: false` says that doing the
 * task again could repeat an action. The text in `actions` is what later tests look for in the
 * next request.
 */
const ACTED = { actions: ['Running: mail ana'], safeToReplay: false as const };

const OLD = { role: 'user', content: 'Borra los informes viejos de esta carpeta', ts: 1 } as const;

type Scripted = Parameters<typeof openRunner>[0];
type Chat = ReturnType<ReturnType<typeof openRunner>['chat']>;

/**
 * Opens a runner whose backend answers an abort at once. The spread of `ports` comes last, so a
 * test that passes its own `api` replaces this whole stub, `abort` included. `abort` and
 * `liveReqs` read `opened`, which is assigned below, so neither may be called before `openRunner`
 * has returned.
 */
function openChats(ports?: Scripted) {
  const api = {
    // Ends the newest request, whatever id is passed. Without such an answer `leave` waits until
    // its time for last words runs out.
    abort: (_reqId: string, abortReason: string) =>
      void opened.asked.at(-1)?.answer('', { aborted: true, abortReason, ...ACTED }),
    usageGet: async () => ({}),
    liveReqs: async () => opened.asked.map(({ request }) => request.reqId),
  };
  const opened = openRunner({ outcome: {}, api: api as unknown as RunnerPorts['api'], ...ports });
  const { runner, clock } = opened;
  for (const part of [runner.failures, runner.limits, runner.watches]) part.start();

  // Closes a panel. `leave` may wait on the test clock, which moves only by `advance`, so its
  // promise is awaited after the clock has moved; awaiting it first could hang. The panel counts
  // as disposed only once `leave` is through.
  async function close(chat: Chat, keepsLimit = true): Promise<void> {
    const leaving = runner.stops.leave(chat.host, CLOSED_CHAT, { keepsLimit });
    await clock.advance(MINUTE);
    await leaving;
    chat.panel._disposed = true;
  }

  /** Opens a chat of the history in a new panel. */
  async function reopen(
    { panel, disk }: Pick<Chat, 'panel' | 'disk'>,
    state: ConversationState | '' = '',
  ): Promise<Chat> {
    // The new panel starts from what the disk holds, not from the old panel's memory, so anything
    // that `leave` did not save is missing here. The old disk's fields are then copied over, so
    // both chats share one `chats` map and a later reopening sees what this one saves.
    const next = openStored(opened, panel.convId, disk.chats.get(panel.convId ?? ''));
    Object.assign(next.disk, disk);
    Object.assign(next.host, { state: () => state });
    runner.resume.resumeOpened(next.host);
    // Asks for the next queued message as well. A test that still counts no new turn thereby shows
    // that the queue is held, not merely that nobody asked.
    void runner.queue.panelDrainOne(next.host);
    await clock.advance(0);
    return next;
  }

  return { ...opened, close, reopen };
}

// The first message is at work and the second is queued when the panel closes. A day later there
// is still one request and one queued message. "continúa" then brings back the cut task alone, and
// its request carries the actions that the abort reported.
test('a task whose panel was closed at work is not done again, and "continúa" knows what was done', async () => {
  const { chat, write, close, reopen, asked, clock } = openChats();
  const first = chat();
  await write(first, TASK);
  await write(first, 'Borra el informe');
  await close(first);
  expect(first.panel.history.at(-1)).toMatchObject({
    content: expect.stringMatching(/^⚠ Interrumpido/),
    _unsafe: true,
  });

  const next = await reopen(first);
  await clock.advance(DAY);
  expect([asked.length, next.panel.queue.length]).toEqual([1, 1]);
  expect(next.panel._nextTry?.reason).toMatch(/^En pausa/);
  await write(next, 'continúa');
  expect(next.panel._turnTaskUsers?.map(({ content }) => content)).toEqual([TASK]);
  expect(JSON.stringify(asked[1]?.request.messages)).toContain('Running: mail ana');
});

// `leave` returns before it marks a stop when the limit is kept and the chat waits for it. Row one
// therefore asks again once the five minutes are over, which makes 2 requests. Twenty days later,
// or with `keepsLimit` false, it stays at the 1 that failed.
test.each([
  ['opened again goes on', true, 'waiting', 0, 2],
  ['opened again after weeks rests', true, 'waiting', 20 * DAY, 1],
  ['moved to another folder rests', false, 'stopped', 0, 1],
] as const)(
  'a task that waited for its limit when its chat was closed, and is %s',
  async (_name, keeps, state, later, turns) => {
    const { chat, write, close, reopen, asked, clock } = openChats();
    const first = chat();
    await write(first, TASK);
    await asked[0]?.fail(LIMIT);
    await close(first, keeps);
    await clock.advance(later);
    await reopen(first, state);
    await clock.advance(HOUR);
    expect(asked.length).toBe(turns);
  },
);

// This `abort` does nothing, so the turn never ends and `leave` goes on after its limited wait.
// Because the panel was busy when `leave` began, the closing note gets `safeToReplay: false`.
test('a panel goes although its turn never ends, and the chat tells that nobody knows what was done', async () => {
  const { chat, write, close, disk, asked } = { disk: null, ...openChats({ api: { abort() {} } as never }) };
  const first = chat();
  await write(first, TASK);
  await close(first);
  expect([disk, asked.length]).toEqual([null, 1]);
  expect(first.disk.chats.get('c1')?.messages?.slice(-2)).toMatchObject([
    { _hidden: true, content: expect.stringContaining('NO consta') },
    { content: expect.stringContaining(CLOSED_CHAT), safeToReplay: false },
  ]);
});

test('a reply that is being applied when its panel goes is kept whole, and nothing follows it', async () => {
  const { chat, write, reopen, runner, asked, clock } = openChats();
  const first = chat();
  await write(first, TASK);
  await write(first, 'Borra el informe');
  const { saveProven } = first.host;
  let leaving: Promise<void> | undefined;
  // Starts leaving from inside the first proven save, while the reply is still being applied.
  // `leave` ends with a `saveProven` of its own, which comes through here again; `??=` keeps that
  // call from starting a second `leave`.
  first.host.saveProven = (proof) => {
    leaving ??= runner.stops.leave(first.host, CLOSED_CHAT, { keepsLimit: true });
    return saveProven(proof);
  };
  await asked[0]?.answer('Enviado.\n@@ZUV:summary:Enviado@@', ACTED);
  await clock.advance(MINUTE);
  await leaving;
  expect(first.disk.chats.get('c1')).toMatchObject({ userStopped: 1 });
  // The last visible assistant message is still the reply, without its summary marker, so no
  // interruption note was added after it.
  expect(first.panel.history.findLast(({ role, _hidden }) => role === 'assistant' && !_hidden)?.content).toBe(
    'Enviado.',
  );
  expect([asked.length, first.panel.queue.length]).toEqual([1, 1]);

  const next = await reopen(first);
  await runner.stops.clearUserStoppedDurably(next.host);
  // The history is answered and only the queue holds work, so the reason is the one about queued
  // messages. Lifting the stop leaves that reason in place.
  expect(next.panel._nextTry?.reason).toMatch(/^En pausa: tus mensajes/);
});

// The last message is a reply, so only the pending continuation tells that work is left. With an
// empty queue `rest` picks the reason that names «continúa».
test('a cut reply of long ago waits for "continúa" in a chat that is opened', async () => {
  const { chat, runner, asked, clock } = openChats();
  const { host, panel } = chat([OLD, { role: 'assistant', content: 'Llevo la mitad', ts: 2 }]);
  host.setPendingContinuation({ acts: [], dirs: [] });
  runner.resume.resumeOpened(host);
  await clock.advance(HOUR);
  expect([asked.length, panel._nextTry?.reason]).toEqual([0, expect.stringContaining('«continúa»')]);
});

const CUT = { role: 'assistant', content: '⚠ Claude exited 1', ts: 2 } as const;

// Three shapes of the same old task: with no task marks, marked as pending but never begun, and
// followed by the failure that ended it.
test.each<[string, object, ...ChatMessage[]]>([
  ['as an earlier version left it', {}],
  ['that never got its turn', { _taskPending: true, _sinLanzar: true }],
  ['with the failure that ended it', {}, CUT],
])('an old task rests in a chat that is opened, %s, whatever comes there', async (_name, fields, ...since) => {
  const board = memoryBoard([card('k', { agentConvId: 'old' })]);
  const { chat, write, reopen, runner, asked, clock } = openChats({ board });
  // The rows share `OLD` and `CUT`, and the runner writes marks on the messages of a history.
  // Copies keep one case from changing the next.
  const stored = chat([{ ...OLD, ...fields }, ...structuredClone(since)], 'old');
  await stored.host.save();
  const next = await reopen(stored);
  await clock.advance(HOUR);
  expect(asked.length).toBe(0);

  // The next start finds it in the layout.
  const later = await reopen(next);
  runner.resume.maybeResume(later.host, true);
  await clock.advance(HOUR);
  expect(asked.length).toBe(0);

  // The same two steps as ▶ on a card: lift the stop, then send the card's message. Lifting first
  // marks the unanswered old task as pending, where it has no mark yet, and stops it. The turn
  // therefore holds "Pinta" alone, and so does the user's next message hold only itself.
  await runner.stops.clearUserStoppedDurably(later.host);
  await runner.queue.sendInjectedMessage(later.host, 'Pinta', { kbCard: 'k' });
  await clock.advance(0);
  expect(later.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Pinta']);
  await asked.at(-1)?.answer('Pintado.\n@@ZUV:kanban_done:[k]@@\n@@ZUV:summary:Pintado@@');
  await write(later, '¿Qué hay aquí?');
  expect(later.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['¿Qué hay aquí?']);
});

// The message remembers execution e1 of its card. While the card still runs e1 the task goes on,
// although its message is old; with e2 on the card the message belongs to an earlier run and
// nothing is asked.
test.each([
  ['goes on', 'e1', 1],
  ['rests once the card was played again', 'e2', 0],
])('the task of a card at work, in a chat that is opened, %s', async (_name, executionId, turns) => {
  const board = memoryBoard([card('k', { agentConvId: 'c1', runState: 'running', executionId })]);
  const { chat, runner, asked, clock } = openChats({ board });
  const kbCardSnaps = { k: { title: 'k', content: '', executionId: 'e1' } };
  runner.resume.resumeOpened(chat([{ ...OLD, kbCard: 'k', kbCardSnaps, _taskPending: true }]).host);
  await clock.advance(MINUTE);
  expect(asked.length).toBe(turns);
});

// The two requests are the copy that was cut and the card's own turn. Even after that turn is
// answered and an hour has passed, "Borra la carpeta" is still in the queue.
test('▶ on a card starts nothing that its user had left in the queue of a chat at rest', async () => {
  const { chat, write, close, reopen, runner, asked, clock } = openChats({
    board: memoryBoard([card('k', { agentConvId: 'c1' })]),
  });
  const first = chat();
  await write(first, 'Copia la carpeta');
  await write(first, 'Borra la carpeta');
  await close(first);
  const next = await reopen(first);
  await runner.stops.clearUserStoppedDurably(next.host);
  await runner.queue.sendInjectedMessage(next.host, 'Pinta', { kbCard: 'k' });
  await clock.advance(0);
  await asked.at(-1)?.answer('Pintado.\n@@ZUV:kanban_done:[k]@@\n@@ZUV:summary:Pintado@@', ACTED);
  await clock.advance(HOUR);
  expect([asked.length, next.panel.queue.length]).toEqual([2, 1]);
});

// The backend hands over a record of a turn that was cut, for the same chat id, and it is loaded
// before the chat opens. Opening asks nothing but reports `r` as stored, and the first request
// after "continúa" carries the recorded action.
test('what a turn had done is told also when the application ended before its panel was through', async () => {
  const left = { reqId: 'r', convId: 'c1', state: 'cut', startedAt: 1, actions: ['Running: mail ana'] };
  const stored: string[] = [];
  const api = { leftTurns: async () => [left], turnStored: (id: string) => void stored.push(id) };
  const { chat, write, reopen, runner, asked, clock } = openChats({ api: api as never });
  await runner.leftTurns.load();
  const first = chat([{ role: 'user', content: TASK, ts: 1, _taskPending: true }], 'c1');
  first.host.setStopMark(true);
  await first.host.save();
  const next = await reopen(first);
  await clock.advance(HOUR);
  expect([asked.length, stored]).toEqual([0, ['r']]);
  await write(next, 'continúa');
  expect(JSON.stringify(asked[0]?.request.messages)).toContain('Running: mail ana');
});
