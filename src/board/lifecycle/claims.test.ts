/*
 * Checks when a reply that calls a card done brings it back to work, how a turn with cards is told
 * to close them, and whether a card's own agent still goes on. `reply` sets up a case that is
 * accepted by default: a parked card, its pending task, and a later user message that carries no
 * card. Most tests then change one condition and look at the card and the number of saves.
 */
import { expect, test } from 'vitest';
import { openCardBoard } from '../../../test/card-board.ts';
import { memoryChat } from '../../../test/chat-host.ts';
import { card, task, user, waitingFor } from '../../../test/tasks.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { KanbanCard } from '../records.ts';
import { createClaims } from './claims.ts';
import { kbSuAgenteSigue } from './own-agent.ts';

const done = (id: string) => `Hecho\n@@ZUV:kanban_done:${id}@@`;
const snapshot = (executionId: string) => ({ kbCardSnaps: { k1: { title: '', content: '', executionId } } });
const pending = (fields: Partial<ChatMessage> = {}) => task('Pinta', { kbCardIds: ['k1'], ...fields });

/** A parked card of the chat "c1", whose turn carried no card. */
function reply(
  text: string,
  fields: Partial<KanbanCard> = {},
  history: ChatMessage[] = [pending(), user('¿Cómo va?')],
  panel: Partial<LiveChat> = {},
) {
  const one = card('k1', { agentConvId: 'c1', column: 'review', aparcadaEn: 5, runState: 'idle', ...fields });
  const { board, ports } = openCardBoard([one]);
  const chat = memoryChat(history, 'c1');
  // An empty map is still truthy, so carriedCards answers "none" from it and does not fall back to
  // selecting tasks from the history.
  Object.assign(chat.panel, { _turnTaskCards: new Map(), ...panel });
  createClaims(ports).kbReclamaHechas({ host: chat.host, answer: { text } });
  return { one, saves: board.saves };
}

test.each([
  ['in brackets', done('[k1]')],
  ['without them, and twice', done('k1') + done('k1')],
])('a card that its agent calls done without having carried it goes back to work: %s', (_what, text) => {
  const { one, saves } = reply(text, { cierreCount: 2, verifyCount: 1, noAutoRecover: true });
  expect(one).toMatchObject({ column: 'progress', runState: 'running', noAutoRecover: false });
  // Both counters start at their caps, 2 and 1, and drop to one below, which leaves one more try
  // of each.
  expect(one).toMatchObject({ cierreCount: 1, verifyCount: 0 });
  expect(one).not.toHaveProperty('aparcadaEn');
  expect(saves).toBe(1);
});

test('what such a card has asked is asked no more', () => {
  const asking = pending(waitingFor(['k1']));
  const { one } = reply(done('k1'), { waitingForUser: { reason: '¿Cuál?' } }, [asking, user('La azul')]);
  // The wait is kept twice, on the card and on the task's message, and both have to end.
  expect([one.runState, one.waitingForUser, asking._taskWaitingUser]).toEqual(['running', undefined, undefined]);
});

// Each case breaks one condition. The done card keeps `runState` 'idle', so its place must rule it
// out, not the check of `runState`. The hidden message for k2 opens a turn of its own, which makes
// the claim not the user's even though k1's task is pending.
test.each<[what: string, ...Parameters<typeof reply>]>([
  ['in code', `\`\`\`\n${done('k1')}\n\`\`\``],
  ['of another agent', done('k1'), { agentConvId: 'c2' }],
  ['that the user stopped', done('k1'), { paradaPorTi: true }],
  ['that is done', done('k1'), { column: 'done', aparcadaEn: undefined }],
  ['that the turn carried', done('k1'), {}, undefined, { _turnTaskCards: new Map([['k1', null]]) }],
  ['whose task is over', done('k1'), {}, [pending({ _taskPending: false }), user('?')]],
  ['that was played again since', done('k1'), {}, [pending(snapshot('e0')), user('?')]],
  ['in a turn for given cards', done('k1'), {}, [pending(), user('Sigue', { _hidden: true, _paraTarjetas: ['k2'] })]],
  ['in the manager’s chat', done('k1'), {}, undefined, { convId: null }],
])('it rests when the claim is one %s', (_what, ...given) => {
  // An undefined history in a case lets the default one of `reply` apply.
  const { one, saves } = reply(...given);
  expect([one.runState, saves]).toEqual(['idle', 0]);
});

test('a note that goes on with the user’s own order speaks for that order', () => {
  // Being hidden, the note could open a turn only through `_redrive`, and `_sigueNota` cancels
  // that. The search for the opening message therefore goes back to '¿Cómo va?', which is the
  // user's own.
  const history = [pending(), user('¿Cómo va?'), user('Sigue', { _hidden: true, _redrive: true, _sigueNota: 'x' })];
  expect(reply(done('k1'), {}, history).one.runState).toBe('running');
});

test('only a turn with cards is told how to close them', () => {
  const { kbCierreSiTarjetas } = createClaims(openCardBoard().ports);
  const { host, panel } = memoryChat();
  expect(kbCierreSiTarjetas(host)).toBe('');
  panel._turnTaskCards = new Map([['k1', null]]);
  // The text is appended to another, hence the two line breaks in front. A dot matches no line
  // break, so the rest must be a single paragraph.
  expect(kbCierreSiTarjetas(host)).toMatch(/^\n\nUna certificación, .+ qué falta exactamente\.$/);
});

test.each<[panel: Partial<LiveChat>, goesOn: boolean]>([
  [{ busy: true }, true],
  [{ _finalizing: true }, true],
  [{ _waitingTokens: true }, true],
  [{}, false],
  [{ busy: true, _turnTaskCards: new Map([['k2', null]]) }, false],
])('whether its agent goes on with a card: %j', (panel, goesOn) => {
  const [other, agent] = [memoryChat([], 'c2'), memoryChat([], 'c1')];
  // This chat comes first, is busy and holds k1, yet it is not the card's agent. If it counted,
  // the two rows that expect false would give true.
  Object.assign(other.panel, { busy: true, _turnTaskCards: new Map([['k1', null]]) });
  Object.assign(agent.panel, { _turnTaskCards: new Map([['k1', null]]), ...panel });
  expect(kbSuAgenteSigue([other.host, agent.host], card('k1', { agentConvId: 'c1' }))).toBe(goesOn);
});
