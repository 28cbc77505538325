import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card, user } from '../../../test/tasks.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';

const REASON = 'quedó a medias';
const report = (counts: string, id: string) => `@@ZUV:progreso:[${id}]:${counts}@@`;
const counted = (id: string) => card(id, { title: 'Revisa 300 fichas', agentConvId: 'c1' });

/** Opens a chat whose turn works on these tasks. */
async function working(cards: KanbanCard[], ...history: ChatMessage[]) {
  const board = memoryBoard(cards);
  const opened = openRunner({ outcome: {}, board });
  const talk = opened.chat(history);
  opened.runner.runs.start(talk.host, { automatic: false });
  await opened.clock.advance(0);
  const { outcome } = opened.runner;
  return {
    ...opened,
    ...talk,
    board,
    completion: (reply = '') => outcome.completionForTurn(reply, talk.host),
    advanced(reply: string): string[] {
      const completion = outcome.completionForTurn(reply, talk.host);
      expect(outcome.countedTurnAdvanced(completion)).toBe(Boolean(completion._advancedScopes?.size));
      return [...(completion._advancedScopes ?? [])];
    },
  };
}

test('a count advances above its highest mark only, and each card has its own', async () => {
  const order = user('Haz esto', { kbCardIds: ['k1', 'k2'] });
  const { advanced } = await working([counted('k1'), counted('k2')], order);
  expect(advanced(report('100/300', 'k1') + report('0/300', 'k2'))).toEqual(['k1']);
  const steps = ['100/300', '99/300', '301/300', '200/250', '200/400', '300/300', '400/400'];
  expect(steps.map((step) => advanced(report(step, 'k1')).length)).toEqual([0, 0, 0, 0, 1, 0, 1]);
  expect(advanced(report('50/300', 'k2'))).toEqual(['k2']);
  expect(order._countHighWater).toEqual({ 'k1:e1': { done: 400, total: 400 }, 'k2:e1': { done: 50, total: 300 } });
});

test('a report that names nothing is on the only count, not on what stands beside it', async () => {
  const plain = card('k2', { agentConvId: 'c1' });
  const { advanced } = await working([counted('k1'), plain], user('Haz esto', { kbCardIds: ['k1', 'k2'] }));
  expect(advanced('@@ZUV:progreso:100/300@@')).toEqual(['k1']);
});

test('a task without cards has its mark under its own key, and none once it is stopped', async () => {
  const order = user('Revisa 300 fichas');
  const { advanced } = await working([], order);
  const key = order._taskExecution ?? '';
  expect(advanced(report('100/300', key))).toEqual([key]);
  order._taskStopped = true;
  expect(advanced(report('200/300', key))).toEqual([]);
});

test('what stands still is parked, and the long plan over it closes', async () => {
  const [one, order] = [counted('k1'), user('Haz esto', { kbCardIds: ['k1'] })];
  const { host, panel, runner, completion, clock, board } = await working([one], order);
  const at = clock.now();
  const saves = board.saves;
  host.setPlan(PLAN_LARGO.nuevo({ total: 300 }));
  let cancelled = 0;
  panel._planTimer = () => void cancelled++;

  expect(runner.outcome.stopCountedContinuation(host, completion(), REASON)).toEqual({ movidas: 1, ajenas: 0 });
  expect(one).toMatchObject({ column: 'review', revisarMotivo: REASON, runState: 'idle', noAutoRecover: true });
  expect(order).toMatchObject({
    ...{ _taskCountStalled: true, _countStalledAt: at },
    _countStallCardPrior: { k1: { noAutoRecover: false, executionId: 'e1' } },
  });
  expect([cancelled, panel._planTimer, host.plan()?.abierto, board.saves - saves]).toEqual([1, null, false, 1]);
});

test.each<[what: string, changes: Partial<KanbanCard>, movidas: number, ajenas: number]>([
  ['played again', { executionId: 'e2' }, 0, 0],
  ['played again, and worked on by another chat', { executionId: 'e2', runReqId: 'r2' }, 0, 1],
  ['taken by another chat that works', { runReqId: 'r2' }, 0, 1],
  ['taken by a request that has ended', { runReqId: 'r3' }, 1, 0],
  ['edited', { content: 'y la cocina' }, 0, 0],
  ['completed', { runState: 'done' }, 0, 0],
])('of a card that was %s meanwhile', async (_what, changes, movidas, ajenas) => {
  const one = counted('k1');
  const { host, chat, runner, completion } = await working([one], user('Haz esto', { kbCardIds: ['k1'] }));
  host.setPlan(PLAN_LARGO.nuevo({ total: 300 }));
  Object.assign(chat().panel, { busy: true, reqId: 'r2' });
  Object.assign(chat().panel, { reqId: 'r3' });
  const before = completion();
  Object.assign(one, changes);
  expect(runner.outcome.stopCountedContinuation(host, before, REASON)).toEqual({ movidas, ajenas });
  expect([one.column, host.plan()?.abierto]).toEqual(movidas ? ['review', false] : ['progress', true]);
});
