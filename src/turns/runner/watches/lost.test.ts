import { expect, test } from 'vitest';
import { memoryBoard, openRunner, restart } from '../../../../test/runner.ts';
import { card } from '../../../../test/tasks.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { LiveChat } from '../../../conversations/live/chat.ts';
import type { RunnerPorts } from '../ports.ts';
import { judgeLost, type LostVerdict } from './lost.ts';

const NOW = 100 * MINUTE;
const SENT: Partial<LiveChat> = { _sentAt: NOW - 90_000, _turnStartedAt: NOW - 10 * MINUTE };
const HUNG: Partial<LiveChat> = { _sentAt: 0, _turnStartedAt: NOW - 300_001 };

test.each<[what: string, panel: Partial<LiveChat>, live: string[], verdict: LostVerdict]>([
  ['one that the engine does not know is missing', SENT, [], 'missing'],
  ['one that it runs is not', SENT, ['r'], 'fine'],
  ['nor one whose review it runs', SENT, ['r_nnfix'], 'fine'],
  ['another id that begins alike says nothing', SENT, ['rest'], 'missing'],
  ['just sent', { ...SENT, _sentAt: NOW - 89_999 }, [], 'fine'],
  ['its answer is being applied', { ...SENT, _finalizing: true }, [], 'fine'],
  ['it waits for a limit to lift', { ...SENT, _waitingTokens: true }, [], 'fine'],
  ['it never got to the engine', HUNG, [], 'unsent'],
  ['it is still on its way there', { ...HUNG, _turnStartedAt: NOW - 300_000 }, [], 'fine'],
])('of a busy chat: %s', (_what, panel, live, verdict) => {
  expect(judgeLost({ busy: true, reqId: 'r', ...panel } as LiveChat, live, NOW)).toBe(verdict);
});

type Live = (reqId: string, look: number) => unknown;

/** A chat, and an engine that answers with `live` what it runs. */
function watched(live: Live, ports: Partial<RunnerPorts> = {}) {
  const working: boolean[] = [];
  let looks = 0;
  const api = { liveReqs: async () => live(chat.panel.reqId ?? '', ++looks) } as Partial<RunnerPorts['api']>;
  const opened = openRunner({
    ...ports,
    api: api as RunnerPorts['api'],
    showWorking: (isWorking) => void working.push(isWorking),
  });
  opened.runner.watches.start();
  const chat = opened.chat();
  return { ...opened, ...chat, chat, other: opened.chat, working };
}

const said = ({ history }: LiveChat) => history.filter(({ _system }) => !_system).map(({ content }) => content);
const LOST = expect.stringMatching(/^⚠ El proceso terminó sin devolver respuesta.* No repito nada automáticamente/);

test('a turn that its engine has lost is given up at the third look, and its late answer changes nothing', async () => {
  const cards: KanbanCard[] = [];
  const board = memoryBoard(cards);
  const opened = watched(() => [], { board });
  const { clock, panel, chat, asked, sent, working, disk, write } = opened;
  await write(chat, 'Pinta');
  const { reqId } = panel;
  cards.push(card('mine', { runReqId: reqId }), card('next', { runReqId: null }), card('other', { runReqId: 'x' }));
  chat.host.setPendingContinuation({ acts: ['Edita a.ts'], dirs: [] });

  await clock.advance(4 * MINUTE - 1);
  expect([panel.busy, panel.reqId, board.saves]).toEqual([true, reqId, 0]);
  await clock.advance(1);
  expect([panel.busy, panel.reqId, working]).toEqual([false, null, [true, false]]);
  expect(sent).toContainEqual(['abort', reqId]);
  expect(disk.chats.get('c1')).toMatchObject({ messages: [{}, { content: LOST, _unsafe: true }] });
  expect(sent).toContainEqual(['turnStored', reqId]);
  expect(cards).toMatchObject([
    { column: 'review', runState: 'idle', runReqId: null, noAutoRecover: true, lineaRevisarPendiente: true },
    { column: 'progress', runState: 'running' },
    { column: 'progress', runState: 'running', runReqId: 'x' },
  ]);

  await write(chat, 'Sigue');
  const stored = structuredClone([panel.history, cards]);
  await asked[0]?.answer('Tarde');
  expect([panel.busy, panel.history, cards, working]).toEqual([true, ...stored, [true, false, true]]);
  await asked[1]?.answer('Hecho');
  expect([said(panel), working.at(-1)]).toEqual([['Pinta', LOST, 'Sigue', 'Hecho'], false]);
});

test('the chat of a lost turn goes on with what the user does, and never with the lost task by itself', async () => {
  const opened = watched(() => []);
  const { clock, chat, panel, asked, write } = opened;
  await write(chat, 'Pinta');
  chat.host.setPendingContinuation({ acts: ['Edita a.ts'], dirs: [] });
  await clock.advance(10 * MINUTE);
  const next = restart(opened, chat);
  await next.clock.advance(10 * MINUTE);
  expect([asked.length, next.asked.length, said(next.panel)]).toEqual([1, 0, ['Pinta', LOST]]);

  await write(chat, 'Barre');
  await write(chat, 'Friega');
  await clock.advance(4 * MINUTE);
  // "Friega" may count on what nobody knows to be done.
  expect([asked.length, said(panel).slice(2), panel.queue.length]).toEqual([2, ['Barre', LOST], 1]);
});

test.each<[answer: string, live: Live]>([
  ['that it failed', () => null],
  ['nothing at all', () => new Promise(() => {})],
  ['with a failure', () => Promise.reject(new Error('gone'))],
  ['now and then that the turn runs', (reqId, look) => (look % 3 === 0 ? [reqId] : [])],
])('no turn is given up while the engine answers %s', async (_answer, live) => {
  const { clock, chat, panel, write } = watched(live);
  await write(chat, 'Pinta');
  await clock.advance(20 * MINUTE);
  expect(panel.busy).toBe(true);
});

test.each([
  ['begins again, and what waited follows it', false, ['Pinta', 'Barre']],
  ['stays stopped when the user has stopped it', true, []],
])('a turn that hangs before its engine has it %s', async (_what, isStopped, tasks) => {
  const { clock, chat, chats, panel, host, runner, asked, working, write } = watched(() => []);
  let goOn = (_isThere: boolean) => {};
  chats.hasRunFolder = () =>
    new Promise((resolve) => {
      goOn = resolve;
    });
  await write(chat, 'Pinta');
  await write(chat, 'Barre');
  await clock.advance(5 * MINUTE);
  const { reqId } = panel;
  if (isStopped) runner.stops.markUserStopped(host);
  const answerLate = goOn;
  chats.hasRunFolder = async () => true;
  await clock.advance(MINUTE);
  answerLate(true);
  await clock.advance(300);
  await asked[0]?.answer('Hecho');
  await asked[1]?.answer('Hecho');
  expect(asked.map(({ request: { messages = [] } }) => messages.at(-1)?.content)).toEqual(tasks);
  expect(asked.map(({ request }) => request.reqId)).not.toContain(reqId);
  expect([said(panel).filter((text) => text.startsWith('⚠')), panel.busy, working.at(-1)]).toEqual([[], false, false]);
  expect(runner.stops.isUserStopped(host)).toBe(isStopped);
});

test('of two chats only the one whose turn is lost is given up', async () => {
  const { clock, chat, panel, other, write, working } = watched((reqId) => [reqId]);
  const lost = other();
  await write(chat, 'Pinta');
  await write(lost, 'Barre');
  await clock.advance(10 * MINUTE);
  expect([panel.busy, lost.panel.busy, working.at(-1)]).toEqual([true, false, true]);
});

test.each([
  ['slept for an hour', HOUR],
  ['was set back by a day', -24 * HOUR],
])('when the clock %s, a turn has its whole time again, and no more', async (_what, jump) => {
  const { clock, chat, chats, panel, other, write } = watched(() => []);
  const hung = other();
  await write(chat, 'Pinta');
  chats.hasRunFolder = () => new Promise(() => {});
  await write(hung, 'Barre');
  const requests = () => [panel.reqId, hung.panel.reqId];
  const [lost, unsent] = requests();
  await clock.advance(MINUTE);
  clock.setNow(clock.now() + jump);
  await clock.advance(4 * MINUTE);
  expect(requests()).toEqual([lost, unsent]);
  await clock.advance(MINUTE);
  expect(requests()).toEqual([null, unsent]);
  await clock.advance(2 * MINUTE);
  expect(hung.panel.reqId).not.toBe(unsent);
});
