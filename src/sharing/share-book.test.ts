/*
 * Drives openShareBook over page storage held in memory. Shares lie there as one JSON text under
 * "zuvShares", by conversation id, and ended ones under "tomb:" with their share id. Where a test
 * opens a second book on the same storage, it asks what was really saved, not what the first book
 * still has in memory.
 */
import { expect, test } from 'vitest';
import { manualClock } from '../../test/clock.ts';
import { memoryStorage } from '../../test/runner.ts';
import { MiB } from '../base/sizes.ts';
import type { ChatShareRecord } from './records.ts';
import { openShareBook } from './share-book.ts';

const record = (shareId: string, fields: Partial<ChatShareRecord> = {}): ChatShareRecord => ({
  shareId,
  members: ['ana@example.org'],
  rev: 1,
  owner: true,
  ...fields,
});

/**
 * The clock stands at 5, which is the `at` of the tombs expected below.
 */
const open = (storage = memoryStorage()) => ({ storage, book: openShareBook(storage, manualClock(5)) });

test('a share lasts until it is ended, and then never comes back', () => {
  const { storage, book } = open();
  book.set('c1', record('a'));
  book.set('c2', record('b'));
  // Somebody who shares a withdrawn chat again gets another share.
  book.set('c2', record('c'));
  book.end('c1');
  // Ending a chat that has no share any more must change nothing.
  book.end('c1');

  const again = open(storage).book;
  expect([again.of('c1'), again.of('c2'), again.of(null)]).toEqual([null, record('c'), null]);
  expect(['a', 'b', 'c'].map(again.isEnded)).toEqual([true, true, false]);
  // Tombs go by share id, so a chat can be shared anew while its former share stays ended.
  expect(JSON.parse(storage.getItem('zuvShares') ?? '')).toEqual({
    'tomb:a': { shareId: 'a', tomb: true, at: 5 },
    'tomb:b': { shareId: 'b', tomb: true, at: 5 },
    c2: record('c'),
  });
});

test('nobody sees a share that was withdrawn, but the passes do', () => {
  const { book } = open();
  book.set('c1', record('a', { withdrawn: true }));
  expect([book.of('c1'), book.all().length]).toEqual([null, 1]);
});

test('the shares of older versions are retired once', () => {
  const storage = memoryStorage();
  // The storage lacks the "shareUnitProjectV1" entry that a later test sets, so these shares count
  // as old. The one without a share id leaves nothing behind.
  const old = { c1: record('a'), c2: { members: [] }, 'tomb:b': { stopped: true, at: 1 } };
  storage.setItem('zuvShares', JSON.stringify(old));
  const { book } = open(storage);
  expect([book.all(), book.isEnded('a'), book.isEnded('b')]).toEqual([[], true, true]);
  // A share made after the retirement has to survive the next opening.
  book.set('c3', record('d'));
  expect(open(storage).book.of('c3')).toEqual(record('d'));
});

test('shares are not taken for old ones because page storage was full when the book was opened', () => {
  const storage = memoryStorage();
  let isFull = true;
  function setItem(key: string, text: string): void {
    if (isFull) throw new Error('QuotaExceededError');
    storage.setItem(key, text);
  }
  const { book } = open({ ...storage, setItem });
  // A failed save is reported as false, not thrown.
  expect(book.set('c1', record('a'))).toBe(false);
  isFull = false;
  expect(book.set('c1', record('a'))).toBe(true);
  // If the later save did not also note that the old shares are dealt with, this opening would
  // retire the new one.
  expect(open(storage).book.of('c1')).toEqual(record('a'));
});

test('the prompt and rules of a workspace are kept once, however many of its chats came', () => {
  // The prompt has 10 × 3000 = 30,000 characters, and the two contexts differ in one rule only.
  // Two copies would already exceed the 50,000 allowed below, so the prompt is shared even between
  // different contexts.
  const contextOf = (rule: string) => ({ prompt: 'Sé breve. '.repeat(3000), rules: ['Sin emojis', rule] });
  const received = (at: number) => record(`s${at}`, { owner: false, ownerCtx: contextOf(at % 2 ? 'Una' : 'Otra') });
  const storage = memoryStorage();
  // As earlier versions left it.
  storage.setItem(
    'zuvShares',
    JSON.stringify({ c0: received(0), c1: received(1), none: record('n', { ownerCtx: null }) }),
  );
  storage.setItem('shareUnitProjectV1', '1');
  const { book } = open(storage);
  for (let at = 2; at < 100; at++) book.set(`c${at}`, received(at));

  expect(storage.getItem('zuvShares')?.length).toBeLessThan(50_000);
  const again = open(storage).book;
  expect([0, 1, 2, 99].map((at) => again.of(`c${at}`))).toEqual([0, 1, 2, 99].map(received));
  // The hundred chats c0 to c99 and "none" make 101. A null context stays null.
  expect([again.of('none')?.ownerCtx, again.all().length]).toEqual([null, 101]);
});

test('strangers who send ever new texts leave room in page storage', () => {
  const { storage, book } = open();
  const received = (at: number) =>
    record(`s${at}`, {
      ownerCtx: { prompt: `${at}`.padEnd(32_000, 'x'), rules: [] },
      settled: { mine: 1, theirs: 'a' },
    });
  for (let at = 0; at < 100; at++) book.set(`c${at}`, received(at));
  // A precision of -5 allows a difference below 50,000. All hundred prompts would take 3.2 million
  // characters, about three times the limit, yet the open book still has the last one whole.
  expect([storage.getItem('zuvShares')?.length, book.of('c99')]).toEqual([expect.closeTo(MiB, -5), received(99)]);
  // What finds no room is saved without its context and without `settled`. Were `settled` kept,
  // both sides would seem to have nothing left to exchange, and the words would not be read again.
  expect([0, 99].map((at) => open(storage).book.of(`c${at}`))).toEqual([received(0), record('s99')]);
});

test.each(['', '{', '[]', 'null', '{"c1":7}'])('what cannot be read is an empty book: %s', (text) => {
  const storage = memoryStorage();
  storage.setItem('zuvShares', text);
  expect(open(storage).book.all()).toEqual([]);
});
