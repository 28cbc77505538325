import { expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { markStopped } from '../../agents/main/running-turns.ts';
import type { RunQuestion } from '../records.ts';
import { createApprovals } from './approvals.ts';

function open(changes: { mainWin?: () => undefined } = {}) {
  const context = { ...testContext(), ...changes };
  const listening = new Set<string>();
  const { once } = context.registry;
  context.registry.once = (channel, listener) => {
    const remove = once(channel, listener);
    listening.add(channel);
    return () => {
      listening.delete(channel);
      remove();
    };
  };
  const { approveRun, register } = createApprovals(context);
  register();
  const sent = (name: string) =>
    context.window.send.mock.calls.filter(([channel]) => channel === name).map(([, value]) => value as RunQuestion);
  const decide = (at: number, decision: unknown) => context.send(`run:decision:${sent('run:ask')[at]?.id}`, decision);
  return { ...context, approveRun, listening, sent, decide };
}

type Opened = ReturnType<typeof open>;

test('each question takes its own first answer, and only two words approve', async () => {
  const { approveRun, sent, decide, listening } = open();
  const answers = ['once', 'session', 'deny', 'ONCE', true, undefined, ['once']];
  const asked = answers.map((_, at) => approveRun(`echo ${at}`, '/project', 'asking'));
  expect(sent('run:ask')[1]).toEqual({ id: expect.stringMatching(/^[0-9a-z]+$/), command: 'echo 1', cwd: '/project' });
  for (const [at, answer] of [...answers.entries()].reverse()) {
    decide(at, answer);
    decide(at, 'once');
  }
  expect(await Promise.all(asked)).toEqual(['once', 'session', 'deny', 'deny', 'deny', 'deny', 'deny']);
  expect([listening.size, sent('run:withdrawn')]).toEqual([0, []]);
});

test.each<[string, (opened: Opened) => unknown]>([
  ['a reload', ({ window }) => window.emit('navigation-start')],
  ['a crash', ({ window }) => window.emit('process-gone')],
  ['a closed window', ({ window }) => window.emit('closed')],
  ['a quit', ({ shell }) => shell.emit('before-quit')],
])('%s denies every open question', async (_, happen) => {
  const opened = open();
  const watching = vi.spyOn(opened.window, 'on');
  const asked = [opened.approveRun('ls', undefined, 'one'), opened.approveRun('ls', undefined, undefined)];
  happen(opened);
  opened.decide(0, 'once');
  expect(await Promise.all(asked)).toEqual(['deny', 'deny']);
  expect(opened.listening.size).toBe(0);
  expect(watching.mock.calls.filter(([event]) => event === 'closed')).toHaveLength(1);
});

test('a stop withdraws the question of its own turn alone', async () => {
  const { approveRun, sent, decide, clock, listening } = open();
  const [stopped, other] = [approveRun('a', undefined, 'halted_g'), approveRun('b', undefined, 'haltedx')];
  markStopped(clock, 'halted');
  expect(await stopped).toBe('deny');
  expect(sent('run:withdrawn')).toEqual([{ id: sent('run:ask')[0]?.id }]);
  decide(1, 'once');
  expect([await other, listening.size]).toEqual(['once', 0]);
});

test.each<[string, (opened: Opened) => unknown]>([
  ['a loading page', ({ window }) => Object.assign(window.state, { loading: true })],
  ['a crashed page', ({ window }) => Object.assign(window.state, { crashed: true })],
  ['a quit under way', ({ shell }) => shell.emit('before-quit')],
  ['a stopped turn', ({ clock }) => markStopped(clock, 'late')],
])('with %s nobody is asked', async (_, prepare) => {
  const opened = open();
  prepare(opened);
  expect([await opened.approveRun('ls', undefined, 'late'), opened.sent('run:ask')]).toEqual(['deny', []]);
});

test('without a window the answer is no', async () => {
  expect(await open({ mainWin: () => undefined }).approveRun('ls', undefined, 'unseen')).toBe('deny');
});
