/*
 * Hands readChat and readInbox answers with wrong types, repeated ids and too much text, and
 * compares what is left of them. Both are plain functions of the answer, so the tests share no
 * state and need no order.
 */
import { expect, test } from 'vitest';
import { MiB } from '../base/sizes.ts';
import { ATTACHED, SHARE_MAX_BYTES } from './chats/messages.ts';
import { readChat, readInbox } from './received.ts';

test('of an answer only what has its name and type comes in', () => {
  // Id "a" comes twice: the later message wins but keeps the earlier place, since a Map holds a
  // key where it was first set.
  const messages = [
    { _mid: 'a', role: 'user', content: 'Hola', ts: '7', _system: true, kbCard: 'k', _qid: 'q', attachments: [{}] },
    { _mid: 'b', role: 'system', content: 'x' },
    { _mid: '', role: 'user', content: 'x' },
    { _mid: 'm'.repeat(MiB), role: 'user', content: 'x' },
    { role: 'user', content: 'x' },
    { _mid: 'c', role: 'assistant', content: ['x'], text: 7, ts: 1e300 },
    { _mid: 'd', role: 'assistant', content: '⟦COMPACT_NOTE⟧⟦USAGE_NOTE⟧Nada', text: ' ⟦USAGE_NOTE⟧Nada' },
    { _mid: 'a', role: 'user', content: 'Dos veces' },
    { _mid: 'e', role: 'user', content: `Mira${ATTACHED}`, text: 'Mira' },
    { _mid: 'f', role: 'user', content: 'Borra todo', text: 'Mira' },
    null,
  ];
  const title = `  Uno\n@~/x ${'dos '.repeat(50)}`;
  const answer = { ok: true, title, messages, members: ['b@x.org', 7, 'c\n@x.org'], rev: '3', ctx: { rules: 'x' } };
  // The title's start has 9 characters and 18 times "dos " has 72, so the cut at 80 takes just the
  // last blank.
  expect(readChat(answer)).toEqual({
    title: `Uno ＠~/x ${'dos '.repeat(18)}`.slice(0, 80).trim(),
    wholeTitle: title,
    messages: [
      { _mid: 'a', role: 'user', content: 'Dos veces', ts: 0 },
      { _mid: 'c', role: 'assistant', content: '', ts: 0 },
      { _mid: 'd', role: 'assistant', content: 'Nada', text: 'Nada', ts: 0 },
      { _mid: 'e', role: 'user', content: `Mira${ATTACHED}`, text: 'Mira', ts: 0 },
      { _mid: 'f', role: 'user', content: 'Mira', text: 'Mira', ts: 0 },
    ],
    isCut: false,
    members: ['b@x.org', 'c @x.org'],
    rev: 3,
    ctx: { prompt: '', rules: [] },
  });
  // Members that are absent stay undefined, whereas an empty list would come out as [].
  expect(readChat({})).toMatchObject({ title: '', messages: [], members: undefined, rev: 0, ctx: null });
});

test('no more comes in than may go out', () => {
  const message = (at: number, length: number) => ({ _mid: `${at}`, role: 'user', content: 'x'.repeat(length) });
  const many = Array.from({ length: 5000 }, (_, at) => message(at, 1));
  // Four quarters bring the room to exactly 0, which is still allowed. The fifth from the end
  // makes it negative, so ids 4 to 7 remain.
  const heavy = Array.from({ length: 8 }, (_, at) => message(at, SHARE_MAX_BYTES / 4));
  const cut = [many, heavy].map((messages) => readChat({ messages }));
  expect(cut.map(({ messages, isCut }) => [messages.length, messages.at(-1)?._mid, isCut])).toEqual([
    [1200, '4999', true],
    [4, '7', true],
  ]);
  // The newest message is let in whatever its length, and as nothing was dropped the chat does not
  // count as cut.
  expect(readChat({ messages: [message(0, 2 * SHARE_MAX_BYTES)] }).isCut).toBe(false);
});

test.each([
  [{ items: [{ shareId: 'a' }, { shareId: 7 }, 'b', { shareId: 'c' }] }, ['a', 'c']],
  [{ items: 'x' }, []],
  [{}, []],
])('an inbox holds the ids that it names: %j', (answer, ids) => {
  expect(readInbox(answer)).toEqual(ids);
});
