/*
 * Checks what a page does with a turn that an earlier page left behind, handed to `runs.takeUp` as
 * a record with a state. A running or ended turn gets its answer from the engine without a new
 * request, a cut one is sent again under its old id, and one already answered or stopped by the
 * user is refused. The boolean comes back at once, while the answer or the new request follows
 * when the clock lets the asynchronous steps run. The last test joins both ends: it halts one page
 * at each wait and lets a second one finish from what was stored.
 */
import { expect, test } from 'vitest';
import { RAN } from '../../../../test/runner.ts';
import { chatWithTask, FREE, said } from '../../../../test/runs.ts';
import { MARCA_REINICIO } from '../../../agents/main/continuation/notes.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { LeftTurn, TurnAnswer } from '../../records.ts';
import type { RunnerPorts } from '../ports.ts';

/**
 * Fields in `more` win over these defaults. `startedAt` is 1, so the replies dated `ts: 2` in the
 * histories below come after the start of the turn.
 */
const leftTurn = (state: LeftTurn['state'], more: Partial<LeftTurn> = {}): LeftTurn => ({
  ...{ reqId: 'r', convId: 'c1', state, startedAt: 1, model: 'claude-x', actions: [] },
  ...more,
});

/** A page that finds a turn of an earlier one, whose engine still gives `answer`. */
function takenUp(left: LeftTurn, answer: TurnAnswer | null = RAN, history?: ChatMessage[]) {
  const turnAnswer = async () => answer;
  const opened = chatWithTask({ api: { turnAnswer } as unknown as RunnerPorts['api'] }, history);
  const resumed: boolean[] = [];
  // Notes whether the panel was busy when the resume was called, so `[false]` means one call, made
  // after the turn had let go of the chat.
  opened.runner.resume.maybeResume = ({ panel }) => void resumed.push(panel.busy);
  // `takeUp` runs last, once the stub is in place. The clock has not moved yet, so a test can look
  // at the panel before the engine's answer arrives.
  return { ...opened, resumed, isTaken: opened.runner.runs.takeUp(opened.host, left) };
}

test.each(['running', 'ended'] as const)('a turn that an earlier page left %s ends in its chat', async (state) => {
  const progress = { tokens: 3, summary: 'Editando' };
  const { isTaken, panel, seen, clock, asked, texts, stored, left } = takenUp(leftTurn(state, { progress }));
  // The panel carries the old id and model before the answer is there.
  expect([isTaken, panel.busy, panel.reqId, panel._turnModel]).toEqual([true, true, 'r', 'claude-x']);
  expect(seen).toContainEqual(['showNews', { summary: 'Editando', models: undefined }]);
  await clock.advance(0);
  // The reply was fetched, not asked for again: no request went out and 'Hecho' stands in the chat
  // once.
  expect([asked, texts(), stored, left()]).toEqual([[], ['Pinta', 'Hecho'], ['r'], FREE]);
});

// The reason for waiting holds only while the turn runs; for an ended one the same progress record
// must come out without it.
test.each([
  ['running', 'Queda poca memoria libre'],
  ['ended', undefined],
] as const)('of a turn that waited, one that is %s tells why: %s', (state, waits) => {
  const progress = { tokens: 0, waits: 'Queda poca memoria libre' };
  expect(takenUp(leftTurn(state, { progress })).seen).toContainEqual(['showNews', { summary: '', waits }]);
});

test('a long plan that was closed during the turn stays closed', () => {
  const origen = 'Implementa las 2000 reglas del manual';
  const { runner, host } = chatWithTask({}, [said(origen)]);
  // The closed plan has the very words of the chat's message as its origin, so a take-up that made
  // a new plan out of that message would be seen here.
  host.setPlan(PLAN_LARGO.cierra(PLAN_LARGO.nuevo({ titulo: origen, total: 2000, origen })));
  expect(runner.runs.takeUp(host, leftTurn('running'))).toBe(true);
  expect(host.plan()).toMatchObject({ abierto: false });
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
  // The model comes from the record and counts as not pinned, unlike one chosen on the panel.
  expect(turn?.request).toMatchObject({ reqId: 'r', model: 'claude-x', modelPinned: false });
  expect(turn?.request.ctxTail).toContain(MARCA_REINICIO);
  expect(turn?.request.messages?.map(({ content }) => content)).toEqual(['Pinta', expect.stringContaining('a.ts')]);

  // Another restart, before it was answered.
  const again = takenUp(left, RAN, chat.disk.chats.get('c1')?.messages);
  await again.clock.advance(0);
  // The second page starts from the messages the first one saved. Equal texts mean the note about
  // the work done is not added once more at each restart.
  expect(again.texts()).toEqual(panel.history.map(({ content }) => content));
});

// The last column is what `takeUp` must return. Only a visible reply of the chat's own agent
// settles a turn: a hidden note of intent and a message marked `_shared` both leave it open.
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
  [
    "to whose chat only another person's agent has added a reply",
    leftTurn('ended'),
    [said('Pinta'), { role: 'assistant', content: 'Hecho', ts: 2, _shared: true }],
    true,
  ],
  ['that the user had stopped', leftTurn('cut'), [said('Pinta')], false],
])('a turn %s is taken up, or not', (_name, left, history, isTaken) => {
  const opened = chatWithTask({}, history);
  if (left.state === 'cut') opened.runner.stops.markUserStopped(opened.host);
  expect(opened.runner.runs.takeUp(opened.host, left)).toBe(isTaken);
  // No request in either case, because the clock has not been moved; a refused turn must also
  // leave the panel idle.
  expect([opened.panel.busy, opened.asked]).toEqual([isTaken, []]);
});

test.each([
  [[], 'lo detuviste tú'],
  [['Editing a.ts'], 'ya ejecutó acciones reales'],
])('a stopped turn that was cut tells only what is known of it, and why its queue waits: %j', (actions, told) => {
  // With no recorded action the chat says only that the user stopped it; with 'Editing a.ts' it
  // says that real actions had been carried out.
  const { runner, host, panel } = chatWithTask({}, [said('Pinta', { _taskPending: true })]);
  host.setStopMark(true);
  panel.queue = [{ msg: { role: 'user', content: 'Barre', text: 'Barre', ts: 1 } }];
  runner.runs.takeUp(host, leftTurn('cut', { actions }));
  expect(panel.history.at(-1)).toMatchObject({ content: expect.stringContaining(told), _unsafe: true });
  // The queued message must not leave by itself after a stop, so the next try is marked as waiting
  // for the user.
  expect(panel._nextTry).toMatchObject({ awaitsUser: true });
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

// The six waits fall into two groups. In the first three the engine never got the request, so the
// state is undefined and the second page has to start the turn; in the others the request had left
// and must not be sent again.
test.each(KILLS)(
  'a page that dies while a turn waits for its %s leaves one answer to one message',
  async (wait, state) => {
    const first = chatWithTask();
    // A promise that never settles stands for the death of the page: nothing after that step takes
    // place.
    const never = () => new Promise<never>(() => {});
    if (wait === 'context') first.host.context = never;
    if (wait === 'save') first.host.saveProven = never;
    if (wait === 'folder') first.chats.hasRunFolder = never;
    if (wait === 'reply') first.runner.checkpoints.preserveDirectiveIntent = never;
    // Puts the chat on disk before the turn starts, so the second page finds the user's message
    // however early the first one halts.
    void first.host.save();
    const startedAt = first.clock.now();
    first.start();
    await first.clock.advance(1);
    // For 'receipt' no step is held, so the first page finishes the reply while the engine still
    // lists the turn as ended. The second page must then neither take it up nor start anew.
    if (wait === 'reply' || wait === 'receipt') await first.asked[0]?.answer('Hecho');

    const stored = first.disk.chats.get('c1')?.messages;
    const next = chatWithTask({ api: { turnAnswer: async () => RAN } as unknown as RunnerPorts['api'] }, stored);
    const isTaken = state && next.runner.runs.takeUp(next.host, leftTurn(state, { startedAt }));
    // Mirrors a page that opens a chat: an automatic start follows only if nothing was taken up
    // and the last message has no answer.
    if (!isTaken && lastIsUnanswered(next.panel.history)) next.start(true);
    await next.clock.advance(0);
    await next.asked[0]?.answer('Hecho');
    // The requests of both pages are added up: 0 + 1 when the first halted at 'folder', 1 + 0 when
    // it halted at 'answer'.
    expect([next.texts(), first.asked.length + next.asked.length]).toEqual([['Pinta', 'Hecho'], 1]);
  },
);
