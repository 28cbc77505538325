import { expect, test } from 'vitest';
import type { ChatMessage } from '../../conversations/records.ts';
import type { DeliveryScope } from '../../conversations/reply-fields.ts';
import type { TurnCompletion } from '../completion.ts';
import { entregaYaContiene, hayEntregaGuardada, pushPendingDelivery } from './units.ts';

const CARD: DeliveryScope = { owner: 't1', cardId: 'k1', executionId: 'e1' };
const OTHER: DeliveryScope = { ...CARD, cardId: 'k2' };
const REPORT = '@@ZUV:progreso:[k1]:2/9@@';

const unit = (text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'assistant',
  content: text,
  _deliveryChunk: text,
  _deliveryScopes: [CARD],
  _deliveryReported: false,
  _hidden: true,
  ...more,
});
const part = (text: string, more: Partial<ChatMessage> = {}) => unit(text, { _deliveryReported: true, ...more });
const live = (history: ChatMessage[]) =>
  history.filter((message) => message._deliveryChunk && !message._deliverySuperseded).map(({ content }) => content);

interface Turn {
  /** The user asked for it, and not the application. */
  isAsked?: true;
  /** The ids of the cards that advanced. */
  advanced?: string[];
}

function push(stored: ChatMessage[], reply: string, { isAsked, advanced = [] }: Turn = {}): ChatMessage[] {
  const history = [{ role: 'user', content: 'Sigue', ...(!isAsked && { _redrive: true }) } as ChatMessage, ...stored];
  pushPendingDelivery(history, reply, [CARD], 7, { _advancedScopes: new Set(advanced) } as TurnCompletion);
  return history;
}

test.each<[what: string, stored: ChatMessage[], reply: string, turn: Turn, left: string[]]>([
  ['what the user asked for', [unit('Uno'), part('Dos')], 'Uno', { isAsked: true }, ['Uno', 'Dos', 'Uno']],
  ['a better whole answer', [unit('Uno'), part('Dos')], 'Tres', { advanced: ['k1'] }, ['Dos', 'Tres']],
  ['a further part', [unit('Uno'), part('Dos')], `Tres ${REPORT}`, { advanced: ['k1'] }, ['Uno', 'Dos', 'Tres']],
  ['what another card advanced by', [unit('Uno')], 'Uno', { advanced: ['k2'] }, ['Uno']],
  ['the first answer, without any advance', [], 'Uno', {}, ['Uno']],
  ['a part that was said already', [part('Uno y dos')], `dos ${REPORT}`, {}, ['Uno y dos']],
  ['the last part in more words', [part('Uno'), part('Dos')], `Dos. Fin ${REPORT}`, {}, ['Uno', 'Dos. Fin']],
  ['the last part in other words', [part('Uno'), part('Dos')], `Par ${REPORT}`, {}, ['Uno', 'Dos', 'Par']],
  ['a part beside a whole answer', [unit('Uno')], `Dos ${REPORT}`, {}, ['Uno', 'Dos']],
  ['another whole answer', [unit('Uno'), part('Dos')], 'Tres', {}, ['Dos', 'Tres']],
  [
    'the same in new words again',
    [part('Uno'), part('Dos', { _reiterada: true })],
    `Par ${REPORT}`,
    {},
    ['Uno', 'Par'],
  ],
  ['what comes after a pause', [unit('Uno', { _deliveryPause: true })], 'Dos', { advanced: ['k1'] }, ['Uno', 'Dos']],
  ["another card's answer", [unit('Uno', { _deliveryScopes: [OTHER] })], 'Dos', { advanced: ['k1'] }, ['Uno', 'Dos']],
])('the deliverable after %s', (_what, stored, reply, turn, left) => {
  expect(live(push(stored, reply, turn))).toEqual(left);
});

test('a text is never lost: one that is replaced by nothing stays in the history, out of the deliverable', () => {
  expect(push([part('Uno y dos')], `dos ${REPORT}`).at(-1)).toMatchObject({
    content: 'dos',
    _hidden: true,
    _deliveryReported: true,
    _deliverySuperseded: true,
    _supersededAt: 7,
  });
});

test.each([
  ['outside code', 'Van 2\n@@ZUV:vault_set:c2VjcmV0@@\nde 9'],
  ['behind a fence that never closes', 'Van 2\n```\nsalida\n@@ZUV:vault_set:c2VjcmV0@@'],
  [
    'in a block that never closes',
    '@@ZUV:delivery:[k1]@@\nVan 2\n```\n@@ZUV:vault_set:c2VjcmV0@@\n@@ZUV:end_delivery@@',
  ],
])('nothing that a directive %s carries is stored', (_where, reply) => {
  expect(JSON.stringify(push([], reply))).not.toContain('c2VjcmV0');
});

/** 400 characters. */
const LONG = `${'Línea de un resumen\n'.repeat(20).trim()}!`;
const shown = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'assistant',
  content,
  ...more,
});

test.each<[what: string, stored: ChatMessage, text: string, isStored: boolean, isSaid: boolean]>([
  ['a unit of one of its cards', unit('Uno y dos'), 'dos', true, true],
  ['another text', unit('Uno'), 'Dos', true, false],
  ["another chat's card", unit('Uno', { _deliveryScopes: [{ ...CARD, owner: 't9' }] }), 'Uno', false, false],
  ['one that was replaced', unit('Uno', { _deliverySuperseded: true }), 'Uno', false, false],
  ['one before a pause', unit('Uno', { _deliveryPause: true }), 'Uno', false, false],
  ['a long text that the chat shows', shown(`Resumen\n${LONG.replaceAll('\n', '  \n')}\nFin`), LONG, false, true],
  ['a shorter one', shown(LONG), LONG.slice(0, 399), false, false],
  ['a long one that is hidden', shown(LONG, { _hidden: true }), LONG, false, false],
  ['nothing new', shown('Uno'), ' \n', false, true],
])('%s: whether it is stored, and whether it was said', (_what, stored, text, isStored, isSaid) => {
  const scopes = [CARD, OTHER];
  expect([hayEntregaGuardada([stored], scopes), entregaYaContiene([stored], scopes, text)]).toEqual([isStored, isSaid]);
});
