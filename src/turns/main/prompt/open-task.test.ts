/*
 * Checks which messages `openTaskOf` picks out of a history, and in which order. Each row gives a
 * short history, the keys of the turn's tasks and the contents expected back; one test body runs
 * the rows and compares contents alone. The histories also hold messages that do not belong, such
 * as other tasks, hidden drafts and notes on other cards, so a row fails when too much is taken as
 * well as too little.
 */
import { expect, test } from 'vitest';
import { task, user } from '../../../../test/tasks.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { openTaskOf } from './open-task.ts';

/**
 * `more` is spread last, so a row can add marks or override the role.
 */
const said = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'assistant',
  content,
  ...more,
});
/**
 * `openTaskOf` takes a note as a card's edit when it has both marks and the card's id in brackets
 * in its content.
 */
const edit = (content: string) => user(content, { _hidden: true, _aviso: true });
/**
 * Names one id in both fields. The ids go into a set, so its edit is still found once.
 */
const card = { kbCard: 'k1', _ownedCardIds: ['k1'] };

// The first row names B before A and gets A before B: the order is that of the history, not that
// of the keys.
test.each<[what: string, history: ChatMessage[], tasks: string[] | undefined, openTask: string[]]>([
  [
    'each task once, in their order',
    [task('A'), said('…'), task('B'), user('C'), said('…', { _hidden: true })],
    ['B', 'A'],
    ['A', 'B'],
  ],
  [
    'what was steered into it, and no other card that came on that road',
    [task('A'), user('B', { _duenos: ['A'] }), user('C', { _duenos: ['A'], kbCard: 'k2' }), user('D')],
    ['A'],
    ['A', 'B'],
  ],
  [
    'an answer with its question',
    [
      task('A'),
      said('¿Borro la vieja?', { waitingForUser: true }),
      said('…'),
      user('Sí', { _respondeA: ['A'], _waitReplyApplied: true }),
    ],
    ['A'],
    ['A', '¿Borro la vieja?', 'Sí'],
  ],
  [
    'a second answer with the question of its own task',
    [
      ...[task('A'), said('¿Borro la vieja?', { waitingForUser: true })],
      ...[task('B'), said('¿Cuento las ocultas?', { waitingForUser: true })],
      user('Sí', { _respondeA: ['B'], _waitReplyApplied: true }),
      user('Y a lo otro también', { _respondeA: ['A'], _waitReplyApplied: true }),
    ],
    ['A'],
    ['A', '¿Borro la vieja?', 'Y a lo otro también'],
  ],
  [
    "a phone's answer with the question that the phone showed then",
    [
      task('A'),
      said('¿Borro la vieja?', { waitingForUser: true, _tgSeen: { 42: [1, 4] } }),
      said('¿Borro todas?', { waitingForUser: true }),
      user('Sí', { _tg: '42', ts: 3, _respondeA: ['A'], _waitReplyApplied: true }),
    ],
    ['A'],
    ['A', '¿Borro la vieja?', 'Sí'],
  ],
  [
    'a yes with what it was said to',
    [task('A'), said('Hecho. ¿La publico?'), said('…', { _hidden: true }), task('Adelante', { _respondeA: ['A'] })],
    ['Adelante'],
    ['Hecho. ¿La publico?', 'Adelante'],
  ],
  [
    'the newest words of its card, not those of an earlier run',
    [edit('[k1] old'), said('…'), edit('[k1] while it waited'), task('A', card), edit('[k2] x'), edit('[k1] now')],
    ['A'],
    ['A', '[k1] now'],
  ],
  ['what its card said when it left the queue', [edit('[k1] now'), task('A', card)], ['A'], ['[k1] now', 'A']],
  ["the user's last word when no task is named", [user('A'), said('…'), user('B'), edit('x')], undefined, ['B']],
])('an open task is %s', (_what, messages, tasks, openTask) => {
  expect(openTaskOf({ messages, tasks }).map(({ content }) => content)).toEqual(openTask);
});
