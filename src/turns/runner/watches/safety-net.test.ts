import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';
import { task, waitingFor } from '../../../../test/tasks.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { LiveChat } from '../../../conversations/live/chat.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { LeftTurn, TurnAnswer } from '../../records.ts';
import type { RunnerPorts } from '../ports.ts';

const START = openRunner().clock.now();
const asked = (minutesAgo: number): ChatMessage => ({
  role: 'user',
  content: 'Pinta',
  ts: START - minutesAgo * MINUTE,
});
const answered: ChatMessage = { role: 'assistant', content: 'Hecho', ts: START };

interface Case {
  history?: ChatMessage[];
  panel?: Partial<LiveChat>;
  /** What its host answers in place of the real one. */
  host?: Partial<ChatHost>;
  goesOn?: true;
}

const soon = () => () => {};

test.each<[what: string, chat: Case]>([
  ['a task that nobody works on', { goesOn: true }],
  ['one that was at work until late', { history: [asked(400)], panel: { _lastActivity: START }, goesOn: true }],
  [
    'one below a note without a time',
    { history: [asked(5), { role: 'user', content: '', _hidden: true }], goesOn: true },
  ],
  // The undo of a close brings the chat back, but not its wait.
  ['one that waited for its limit in a panel that was closed', { host: { state: () => 'waiting' }, goesOn: true }],
  ['an old conversation in which the user spoke last', { history: [asked(7 * 60)] }],
  ['one to which another person has just added a word', { history: [asked(7 * 60), { ...asked(1), _shared: true }] }],
  ['an imported chat, whose messages have no time', { history: [{ role: 'user', content: 'Pinta' }] }],
  ['an answered chat', { history: [asked(5), answered] }],
  ['an empty chat', { history: [] }],
  ['a chat that the user stopped', { panel: { _userStopped: 1 } }],
  ['one whose stop is stored', { host: { hasStopMark: () => true } }],
  ['one that was cut and says so', { host: { state: () => 'stopped' } }],
  ['one that waits for its limit to lift', { panel: { _waitingTokens: true } }],
  ['one that will try again', { panel: { _apiRetryTimer: soon() } }],
  ['one whose engine is being updated', { panel: { _cliIntento: { model: '', at: START, enCurso: true } } }],
  ['one that has had too many turns of its own', { panel: { _autoChain: 7 } }],
  ['one that asks the user', { history: [task('Pinta', { ...waitingFor([]), ts: START })] }],
  ['one whose reply is being applied', { panel: { _finalizing: true } }],
  ['one whose next message is being saved', { panel: { _queueCommitting: {} } }],
  ['one that is still opening', { panel: { _hydrating: true } }],
  ['one that makes room for another', { panel: { _cargandoConv: 'c2' } }],
  ['one whose panel was closed', { panel: { _disposed: true } }],
])(
  'a task is resumed only when nothing else is there for it: %s',
  async (_what, { history = [asked(5)], panel: fields, host: answers, goesOn }) => {
    const { runner, clock, chat, asked: requests } = openRunner();
    const { panel, host } = chat(structuredClone(history));
    Object.assign(panel, fields);
    Object.assign(host, answers);
    const before = panel.history.length;
    runner.watches.start();
    await clock.advance(3 * MINUTE);
    expect(requests.length).toBe(goesOn ? 1 : 0);
    const note = { _hidden: true, content: expect.stringContaining('NO consta qué llegó a ejecutar') };
    expect(panel.history.slice(before)).toMatchObject(goesOn ? [note] : []);
    expect(panel._cortesExternos ?? 0).toBe(goesOn ? 1 : 0);
  },
);

test('a chat whose agent works on from before a reload is taken up, not run beside it', async () => {
  const left: LeftTurn = { reqId: 'r', convId: 'c1', state: 'running', startedAt: START - HOUR, actions: [] };
  const api = {
    leftTurns: async () => [left],
    turnAnswer: () => new Promise<TurnAnswer>(() => {}),
  } as Partial<RunnerPorts['api']>;
  const { runner, clock, chat, asked: requests } = openRunner({ api: api as RunnerPorts['api'] });
  await runner.leftTurns.load();
  const { panel } = chat([asked(60)], 'c1');
  runner.watches.start();
  await clock.advance(10 * MINUTE);
  expect([panel.reqId, panel.busy, requests, panel.history.length]).toEqual(['r', true, [], 1]);
});
