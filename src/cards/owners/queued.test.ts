import { expect, test } from 'vitest';
import { parseKbTaskText } from '../../board/page/embeds/task-text.ts';
import type { QueuedMessage } from '../../conversations/records.ts';
import { kbEncargoEnCola, kbSacaDeLaCola } from './queued.ts';

const message = (text: string, more: Partial<QueuedMessage> = {}): QueuedMessage => ({
  role: 'user',
  text,
  content: text,
  ts: 1,
  ...more,
});

const SINGLE =
  'Kanban board task — actually do it now:\n\n[a1] Pintar\nCon cuidado\n\nWhen you TRULY finish, emit @@ZUV:kanban_done:[a1]@@';

test.each<[what: string, QueuedMessage, ReturnType<typeof kbEncargoEnCola>]>([
  ['its own mark', message('Pinta', { kbCard: 'a1' }), 'sola'],
  ['marks of several cards', message('Pinta', { kbCardIds: ['a1', 'b2'] }), 'compartido'],
  ['marks of others, whatever the text says', message(SINGLE, { kbCardIds: ['b2'] }), null],
  ['one bullet of the application', message('Sigue:\n • [a1] Pintar', { _hidden: true }), 'sola'],
  ['bullets of the application', message('• [a1] Pintar\n• [b2] Lijar', { _hidden: true }), 'compartido'],
  ['a bullet that the user wrote', message('• [a1] ¿qué es esto?'), null],
  ["a single card's task", message(SINGLE), 'sola'],
])('A waiting message with %s is that much of a card task', (_what, waiting, carries) => {
  expect(kbEncargoEnCola({ parseKbTaskText }, waiting, 'a1')).toBe(carries);
});

test('Cards leave a waiting message one by one, each with all of its own text', () => {
  const text = [
    'Haz estas tarjetas:',
    '• [a1] Pintar',
    'Como en:',
    '• [c3] Otra, de otro mensaje',
    '• [b2] Lijar',
    'Antes:',
    '',
    '• [b2] repasa los cantos',
  ];
  const waiting = message(text.join('\n'), { kbCardIds: ['a1', 'b2'], _hidden: true });
  expect(kbSacaDeLaCola(waiting, 'a1')).toBe(true);
  const left = [text[0], ...text.slice(4)].join('\n');
  expect(waiting).toMatchObject({ text: left, content: left, kbCardIds: ['b2'], _retiredCardIds: ['a1'] });
  expect(kbSacaDeLaCola(waiting, 'b2')).toBe(false);
  expect(waiting).toMatchObject({ text: text[0], kbCardIds: [], _retiredCardIds: ['a1', 'b2'] });
});
