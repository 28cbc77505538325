import { expect, test } from 'vitest';
import { openCards } from '../../../test/cards.ts';
import { card } from '../../../test/tasks.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import type { CardPhase, KanbanCard } from '../../board/records.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { FrozenCard } from '../../conversations/live/outcome.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { OwnerQuestion } from '../parts.ts';
import type { CardChats } from '../ports.ts';

const cardOf = (id: string, more?: Partial<KanbanCard>) => card(id, { agentConvId: 'a', ...more });

const frozen = (requestId: string, ...ids: string[]) =>
  new Map(ids.map((id) => [id, { card: {}, scope: '', executionId: null, agentConvId: 'a', requestId } as FrozenCard]));

const taskOf = (kbCard: string): ChatMessage => ({ role: 'user', content: 'Hazla', text: 'Hazla', kbCard, ts: 1 });
const greeting: ChatMessage = { role: 'user', content: 'Hola', text: 'Hola', ts: 2 };

const atWork = { busy: true, reqId: 'r1', _turnTaskCards: frozen('r1', 'c1', 'c2') };
const closing = { ...atWork, busy: false, _finalizing: true };

test.each<[what: string, Partial<LiveChat>, OwnerQuestion, Partial<KanbanCard>, ChatMessage[], isOwner: boolean]>([
  ['took the card as its task', atWork, {}, {}, [], true],
  ['is bound to the card', { busy: true, reqId: 'r1' }, {}, { runReqId: 'r1' }, [], true],
  ['only talks about the card', { busy: true, reqId: 'r1' }, {}, {}, [], false],
  ['follows the one that had the card', { ...atWork, reqId: 'r2' }, {}, { runReqId: 'r0' }, [], false],
  ['has not sent its request', { busy: true, reqId: null }, {}, { runReqId: null }, [], false],
  ['is closing', closing, { cerrando: true }, {}, [], true],
  ['is closing, when it should be cut', closing, {}, {}, [], false],
  ['answers the task of the card', atWork, { conduce: true }, {}, [taskOf('c1')], true],
  ['answers the task of another card that it took', atWork, { conduce: true }, {}, [taskOf('c2')], true],
  ['was moved by a greeting', atWork, { conduce: true }, {}, [taskOf('c1'), greeting], false],
  [
    'goes on with the card after a wait',
    atWork,
    { conduce: true },
    {},
    [greeting, { ...greeting, _hidden: true, _sigueTarjetas: ['c1'] }],
    true,
  ],
  [
    'goes on with its nudge after a question',
    atWork,
    { conduce: true },
    {},
    [taskOf('c1'), greeting, { ...greeting, _hidden: true, _redrive: true, _paraTarjetas: ['c1'] }],
    true,
  ],
  ['is of a chat that was deleted', atWork, {}, { agentConvId: 'gone' }, [], false],
])('A turn that %s: does it hold the card?', (_what, panel, question, card, history, isOwner) => {
  const cards = [cardOf('c1', card), cardOf('c2')] as const;
  const { parts, agent } = openCards([...cards], { agents: { a: history } });
  Object.assign(agent('a').panel, panel);
  expect(parts.owners.kbTurnoDeTarjeta(cards[0], question)?.panel).toBe(isOwner ? agent('a').panel : undefined);
});

test('A card whose agent is gone is the manager’s, even while a panel still shows that chat', () => {
  const card = cardOf('c1');
  const { parts, agent, manager, index } = openCards([card], { agents: { a: [] } });
  for (const { panel } of [agent('a'), manager]) Object.assign(panel, atWork);
  index.length = 0;
  expect(parts.owners.kbTurnoDeTarjeta(card)).toBe(manager.host);
  Object.assign(manager.panel, { busy: false });
  expect(parts.owners.kbTurnoDeTarjeta(card)).toBeNull();
});

test.each([
  ['has not come', undefined, false, false],
  ['lacks chats that could not be read', [], false, false],
  ['is whole', [], true, true],
])('A chat that is not in the index, which %s: is its card the manager’s?', (_what, index, isWhole, isManagers) => {
  const chats = { index: () => index, isWhole: () => isWhole } as Partial<CardChats> as CardChats;
  const { owners } = openCards([], { ports: { chats } }).parts;
  const ask = () => owners.kbIsZuvRouted({ agentConvId: 'a' });
  expect([ask(), owners.inOnePass(ask)]).toEqual([isManagers, isManagers]);
});

test('A parked card is not at work, although the turn that parked it still closes', () => {
  const card = cardOf('c1', { column: 'review' });
  const { parts, agent } = openCards([card], { agents: { a: [] } });
  Object.assign(agent('a').panel, closing);
  expect(parts.owners.kbTurnoDeTarjeta(card, { cerrando: true })).not.toBeNull();
  expect(parts.owners.kbCardWorking(card)).toBe(false);
});

const wait = (executionId?: string) => ({ reason: '¿Cuál?', at: 1, ...(executionId && { executionId }) });

test.each<[what: string, Partial<KanbanCard>, Partial<LiveChat>, phase: string]>([
  ['idle', { runState: 'idle', column: 'waiting' }, {}, 'ninguna'],
  ['idle in "En proceso"', { runState: 'idle' }, {}, 'espera'],
  ['idle there, which the user stopped', { runState: 'idle', paradaPorTi: true }, {}, 'ninguna'],
  ['idle there, of the user himself', { runState: 'idle', agentConvId: '', executionId: undefined }, {}, 'ninguna'],
  [
    'idle there, whose agent has its work from the manager',
    { runState: 'idle', executionId: undefined },
    { busy: true },
    'ninguna',
  ],
  ['idle, but worked', { runState: 'idle' }, atWork, 'trabaja'],
  ['whose turn has not begun', {}, { ...atWork, _waits: 'Queda poca memoria libre' }, 'espera turno'],
  ['that waits for the user', { waitingForUser: wait() as never }, {}, 'espera tuya'],
  [
    'idle, with a question left open',
    { runState: 'idle', column: 'waiting', waitingForUser: wait() as never },
    {},
    'ninguna',
  ],
  ['with a question of an earlier run', { executionId: 'e2', waitingForUser: wait('e1') as never }, {}, 'cola'],
  ['whose agent is not open', {}, { _disposed: true }, 'espera sinagente'],
  ['whose agent was stopped', {}, { _userStopped: 1 }, 'espera parado'],
  ['that rests briefly', { nudgeAfter: 4 * MINUTE }, {}, 'cola'],
  ['that rests for long', { nudgeAfter: 6 * MINUTE }, {}, 'espera descanso'],
  ['whose agent waits for a limit', {}, { _waitingTokens: true, _tokenResetAt: HOUR }, 'espera descanso'],
  ['whose agent has waited for one', {}, { _waitingTokens: false, _tokenResetAt: HOUR }, 'cola'],
  [
    'whose agent was stopped as it waited',
    {},
    { _waitingTokens: true, _tokenResetAt: HOUR, _userStopped: 1 },
    'espera parado',
  ],
])('A card %s: its phase', (_what, more, panel, phase) => {
  const card = cardOf('c1', more);
  const { parts, agent, clock } = openCards([card], { agents: { a: [] } });
  if (card.nudgeAfter) card.nudgeAfter += clock.now();
  Object.assign(agent('a').panel, panel);
  if (panel._tokenResetAt) agent('a').panel._tokenResetAt = clock.now() + panel._tokenResetAt;
  const { fase, motivo, hasta }: CardPhase = parts.owners.kbCardFase(card);
  expect(`${fase} ${motivo}`.trim()).toBe(phase);
  expect(hasta).toBe(motivo === 'descanso' ? (card.nudgeAfter ?? agent('a').panel._tokenResetAt) : 0);
});

test.each<[what: string, history: ChatMessage[]]>([
  ['whose last turn failed', [{ role: 'assistant', content: '⚠ Caído', text: '⚠ Caído' }]],
  [
    'that was stopped and has only answered a phone since',
    [
      { ...greeting, _tg: '42', _aside: true },
      { role: 'assistant', content: 'Buenas', ts: 3 },
    ],
  ],
])('An agent %s stands still: so do its cards', (_what, history) => {
  const card = cardOf('c1');
  const { parts } = openCards([card], { agents: { a: history } });
  expect(parts.owners.kbCardFase(card).motivo).toBe('parado');
});

test('Within a pass an owner is looked up once, and anew in the next', () => {
  const card = cardOf('c1');
  const { parts, agent } = openCards([card], { agents: { a: [] } });
  const { inOnePass, kbCardWorking } = parts.owners;
  const { panel } = agent('a');
  const seen = inOnePass(() => {
    const before = kbCardWorking(card);
    Object.assign(panel, atWork);
    return [before, kbCardWorking(card), inOnePass(() => kbCardWorking(card)), kbCardWorking(card)];
  });
  expect([...seen, kbCardWorking(card)]).toEqual([false, false, true, false, true]);
  expect(() => inOnePass(() => JSON.parse('{'))).toThrow();
  Object.assign(panel, { busy: false });
  expect(kbCardWorking(card)).toBe(false);
});
