/*
 * Checks how a chat line that only points to a card gets the full reply back, from the card or
 * else from hidden parts in the history. Each row brings its own pointer message, as the function
 * changes it in place.
 */
import { expect, test } from 'vitest';
import { memoryBoard } from '../../../../test/runner.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { createCardReplies } from './card-replies.ts';

const TASK: ChatMessage = { role: 'user', content: 'Escribe' };
const POINTER = 'Hecho.\n(la entrega entera queda en la tarjeta) ';
const pointer = (more?: Partial<ChatMessage>): ChatMessage => ({ role: 'assistant', content: POINTER, ...more });
const part = (text: string, ts?: number): ChatMessage => ({
  role: 'assistant',
  content: '',
  ts,
  _hidden: true,
  _deliveryChunk: text,
  _countedDraftOwners: ['t1'],
});

const answered = (text: string, line: object) => ({ id: text, doneAnswer: { text, ...line } }) as KanbanCard;
/**
 * The blank answer has the matching `rk` but must be passed over, so the text comes from the
 * second card by its `rkPend`.
 */
const cards = [answered(' ', { rk: 'k1' }), answered('De la tarjeta', { rkPend: 'k1' })];

// In the third row the reply's time is 5: the part of 4 is kept, that of 9 is too late, and the
// one behind the next task is out of reach, so "Uno" alone is left.
test.each<[name: string, history: ChatMessage[], content: string]>([
  ['stands on its card', [TASK, part('Uno', 5), pointer({ ts: 5, appRk: 'k1' })], 'De la tarjeta'],
  ['is on no card any more', [TASK, part('Uno', 5), pointer({ ts: 5, appRk: 'k2' }), part('Dos', 5)], 'Uno\n\nDos'],
  ['has later parts', [TASK, part('Uno', 4), pointer({ ts: 5 }), part('Tres', 9), TASK, part('Otra', 5)], 'Uno'],
  ['has no time', [TASK, part('Uno'), pointer(), part('Dos')], 'Uno'],
  ['held directives', [TASK, part('Uno\n```\n@@ZUV:open_panels:2@@\n```'), pointer()], 'Uno\n```\n\n```'],
  ['was of an earlier task', [TASK, part('Uno', 4), TASK, pointer({ ts: 5 })], POINTER],
  ['is nowhere', [TASK, pointer({ appRk: 'k2' })], POINTER],
])('a reply that was left on its card, and %s', (_name, history, content) => {
  const respuestaDeTarjetaEnChat = createCardReplies(memoryBoard(cards));
  expect(respuestaDeTarjetaEnChat(history)).toBe(content === POINTER ? 0 : 1);
  expect(history.find(({ role, _hidden }) => role === 'assistant' && !_hidden)?.content).toBe(content);
});
