import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card, task, user } from '../../../test/tasks.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const order = { cardId: 'k1', scope: '["k1",""]', executionId: 'e1', agentConvId: 'c1', requestId: 'r1' };
const delivery: ChatMessage = {
  role: 'assistant',
  content: 'Pintada',
  _qid: 'delivery:1',
  _completionDelivery: {
    requestId: 'r1',
    conversationId: 'c1',
    owners: ['Pinta'],
    cards: [{ ...order, answer: 'Pintada' }],
  },
};

test.each<[what: string, changes: Partial<KanbanCard>, later: ChatMessage[], isClosed: boolean]>([
  ['nobody has touched', {}, [], true],
  ['was edited', { content: 'Azul' }, [], false],
  ['was played again', { executionId: 'e2' }, [], false],
  ['was stopped', { paradaPorTi: true, runState: 'idle' }, [], false],
  ['another turn works on', { runReqId: 'r2' }, [], false],
  ['was done, and put back', { completionReceipt: { ...order, deliveryMessageId: 'delivery:1' } }, [], false],
  ['has a new task in its chat', {}, [user('Mejor azul')], false],
])('a new page closes a card whose delivery it finds, if it is one that %s', (_what, changes, later, isClosed) => {
  const one = card('k1', { agentConvId: 'c1', ...changes });
  const { runner, chat } = openRunner({ board: memoryBoard([one]), outcome: {} });
  const { host } = chat([task('Pinta', { kbCardIds: ['k1'] }), delivery, ...later]);
  runner.outcome.finishDelivery(host);
  expect([one.column, host.history()[0]?._taskPending]).toEqual(isClosed ? ['done', false] : ['progress', true]);
});
