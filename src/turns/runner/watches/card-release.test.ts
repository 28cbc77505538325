import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../../test/runner.ts';
import { card } from '../../../../test/tasks.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { QueuedMessage } from '../../../conversations/records.ts';
import type { RunnerPorts } from '../ports.ts';

const REASON = 'el proceso terminó sin devolver respuesta: revisa lo hecho y pulsa ▶ para seguir';

/** The turn "r" of a chat is lost. */
async function loseTurn(cards: KanbanCard[], ofHost: Partial<ChatHost> = {}, tasks: string[] = []) {
  const board = memoryBoard(cards);
  const written: unknown[] = [];
  const { runner, clock, chat } = openRunner({
    api: { liveReqs: async () => [] } as Partial<RunnerPorts['api']> as RunnerPorts['api'],
    board,
    cardLines: { kbLineasPendientes: (host) => void written.push(host) } as RunnerPorts['cardLines'],
  });
  runner.watches.start();
  const { panel, host } = chat();
  Object.assign(host, ofHost);
  const message = (kbCard: string): QueuedMessage => ({ role: 'user', content: kbCard, text: kbCard, ts: 1, kbCard });
  Object.assign(panel, { busy: true, reqId: 'r', _sentAt: clock.now(), _userStopped: 1 });
  Object.assign(panel, { _turnTaskUsers: tasks.map(message), queue: [{ msg: message('queued') }] });
  await clock.advance(4 * MINUTE);
  expect(panel.busy).toBe(false);
  return { board, isWritten: written.includes(host) };
}

test.each<[what: string, before: Partial<KanbanCard>, after: Partial<KanbanCard>]>([
  ['one in progress goes there', {}, { column: 'review', revisarMotivo: REASON, lineaRevisarPendiente: true }],
  [
    'one that stands there already gets its line, and keeps its reason',
    { column: 'review', revisarMotivo: 'Otro' },
    { revisarMotivo: 'Otro', lineaRevisarPendiente: true },
  ],
  [
    'one that has its line gets no second one',
    { column: 'review', doneAnswer: { text: '', rkPend: 'k' } },
    { lineaRevisarPendiente: undefined, revisarMotivo: undefined },
  ],
  ['one that is done only rests', { column: 'done' }, { column: 'done', lineaRevisarPendiente: undefined }],
])('a card of a lost turn is left for the user to review: %s', async (_what, before, after) => {
  const lost = card('k', { runReqId: 'r', ...before });
  const { board, isWritten } = await loseTurn([lost]);
  expect({ lineaRevisarPendiente: undefined, revisarMotivo: undefined, ...lost }).toMatchObject({
    runState: 'idle',
    runReqId: null,
    noAutoRecover: true,
    ...after,
  });
  expect([board.saves, isWritten]).toEqual([1, after.lineaRevisarPendiente === true]);
});

test('others of its chat wait for their own turn, also one that was played again meanwhile', async () => {
  const others = [
    card('queued'),
    card('again', { executionId: 'e2', runReqId: null }),
    card('other', { runReqId: 'o' }),
  ];
  let resets = 0;
  const cardGroup = { kbResetZuvNudge: () => void resets++, renew() {} };
  await loseTurn([card('mine', { runReqId: 'r' }), ...others], { cardGroup, isAgentOf: () => true }, ['mine', 'again']);
  expect(others.map(({ runState, column }) => [runState, column])).toEqual(Array(3).fill(['running', 'progress']));
  expect(resets).toBe(1);
});
