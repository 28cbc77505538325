/*
 * Every row of the table lays some fields over one running card, binds it once through bindCards
 * and compares the card with the fields expected afterwards. bindCards changes the card in place,
 * so the same object is read before and after. The number of saves is checked against whether the
 * card really changed.
 */
import { expect, test } from 'vitest';
import { memoryChat } from '../../../../test/chat-host.ts';
import { memoryBoard } from '../../../../test/runner.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { bindCards } from './cards.ts';

/**
 * Unless a row says otherwise, the card is running in the turn's own chat, in progress, without a
 * request, and of the same execution as the task's snapshot.
 */
const cardWith = (fields: Partial<KanbanCard>) =>
  ({
    id: 'k',
    agentConvId: 'c1',
    executionId: 'e1',
    column: 'progress',
    runState: 'running',
    runReqId: null,
    ...fields,
  }) as KanbanCard;

const task: ChatMessage = {
  role: 'user',
  content: 'Tarea',
  kbCardSnaps: { k: { title: 'K', content: '', executionId: 'e1' } },
};

// After the name come the card's changes, the turn's options and the fields expected. With
// runReqId 'live', bindRunning returns before it touches noAutoRecover, so both fields stay.
test.each<[string, Partial<KanbanCard>, { automatic?: true }, Partial<KanbanCard>]>([
  ['a running card without a request gets the new one', {}, {}, { runReqId: 'new' }],
  ['so does one whose turn has ended', { runReqId: 'ended' }, {}, { runReqId: 'new' }],
  [
    "a card that another turn works on stays that turn's",
    { runReqId: 'live', noAutoRecover: true },
    {},
    { runReqId: 'live', noAutoRecover: true },
  ],
  ['a running card goes to the cards in progress', { column: 'todo' }, {}, { column: 'progress', runReqId: 'new' }],
  ['but not when it is done', { column: 'done' }, {}, { column: 'done', runReqId: 'new' }],
  ['nor when it was played again', { column: 'todo', executionId: 'e2' }, {}, { column: 'todo', runReqId: 'new' }],
  ['a parked card rests', { column: 'review' }, {}, { runReqId: null, column: 'review' }],
  ['so does the card of another chat', { agentConvId: 'c2' }, {}, { runReqId: null }],
  [
    'an idle card goes to work',
    { runState: 'idle', column: 'todo', noAutoRecover: true, paraRevisarAqui: true },
    {},
    { runState: 'running', column: 'progress', noAutoRecover: false, runReqId: 'new', paraRevisarAqui: undefined },
  ],
  ['not one that the user stopped', { runState: 'idle', paradaPorTi: true }, {}, { runState: 'idle' }],
  ['nor one that waits for the user', { runState: 'idle', waitingForUser: { reason: '¿?' } }, {}, { runState: 'idle' }],
  ['nor one of another execution', { runState: 'idle', column: 'todo', executionId: 'e2' }, {}, { runState: 'idle' }],
  [
    'an automatic turn leaves a card its mark against automatic turns',
    { runState: 'idle', column: 'todo', noAutoRecover: true },
    { automatic: true },
    { column: 'progress', noAutoRecover: true, runReqId: 'new' },
  ],
])('%s', (_name, before, { automatic }, after) => {
  const card = cardWith(before);
  const board = memoryBoard([card]);
  const unchanged = JSON.stringify(card);
  // No card has the id 'gone'; bindCards has to pass over it and still bind 'k'.
  const binding = {
    host: memoryChat([], 'c1').host,
    reqId: 'new',
    isAutomatic: automatic === true,
    tasks: [task],
    cardIds: ['k', 'gone'],
  };
  bindCards(board, { ...binding, liveReqIds: new Set(['live', undefined]) });
  // toMatchObject wants an expected undefined to be a present key, and binding deletes
  // paraRevisarAqui, so the spread supplies it.
  expect({ paraRevisarAqui: undefined, ...card }).toMatchObject(after);
  expect(board.saves).toBe(JSON.stringify(card) === unchanged ? 0 : 1);
});
