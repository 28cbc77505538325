/*
 * Pins down three rules for texts that wait to be sent: where a long one is cut, which stored
 * entries are accepted, and what remains when two outboxes with a common past are merged.
 */
import { expect, test } from 'vitest';
import type { OutboxEntry } from './channels.ts';
import { tgChunks } from './chunks.ts';
import { mergeOutboxes, tgOutValid } from './outbox.ts';

/**
 * With pieces of at most 3800, the 9000 letters make three (3800, 3800, 1400), so 3 is the highest
 * `sent` that fits this text.
 */
const entry = (id: string, sent = 0, more = {}): OutboxEntry => ({
  id,
  chat: '42',
  text: 'a'.repeat(9000),
  sent,
  at: 1,
  bot: '',
  ...more,
});

// An emoji takes two UTF-16 units. After 3799 letters it would end at 3801, so the piece stops at
// 3799 and the emoji moves on whole.
test.each([
  ['', []],
  ['a'.repeat(3800), [3800]],
  ['a'.repeat(3801), [3800, 1]],
  [`${'a'.repeat(3799)}😀`, [3799, 2]],
  [`${'a'.repeat(3798)}😀`, [3800]],
  ['😀'.repeat(3800), [3800, 3800]],
  [`a${'😀'.repeat(3800)}`, [3799, 3800, 2]],
])('no piece splits a sign', (text, lengths) => {
  expect(tgChunks(text).map((piece) => piece.length)).toEqual(lengths);
  expect(tgChunks(text).join('')).toBe(text);
});

test('an outbox holds no progress beyond its text', () => {
  expect([0, 3, 4, -1, 0.5].map((sent) => tgOutValid([entry('a', sent)]))).toEqual([true, true, false, false, false]);
  expect([{}, [null], [{ ...entry('') }], [{ ...entry('a'), chat: 42 }]].some(tgOutValid)).toBe(false);
});

test('two installations write one outbox, and no reply is lost or comes back', () => {
  const before = [entry('settled here'), entry('settled there'), entry('on its way')];
  const here = [entry('settled there'), entry('on its way', 1, { ambiguousAt: 5 }), entry('new here')];
  const there = [entry('settled here'), entry('on its way', 2), entry('new there')];
  expect(mergeOutboxes(before, here, there)).toEqual([
    entry('on its way', 2, { ambiguousAt: 5 }),
    entry('new there'),
    entry('new here'),
  ]);
});
