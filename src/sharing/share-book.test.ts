import { expect, test } from 'vitest';
import { manualClock } from '../../test/clock.ts';
import { memoryStorage } from '../../test/runner.ts';
import type { ChatShareRecord } from './records.ts';
import { openShareBook } from './share-book.ts';

const record = (shareId: string, fields: Partial<ChatShareRecord> = {}): ChatShareRecord => ({
  shareId,
  members: ['ana@example.org'],
  rev: 1,
  owner: true,
  ...fields,
});

const open = (storage = memoryStorage()) => ({ storage, book: openShareBook(storage, manualClock(5)) });

test('a share lasts until it is ended, and then never comes back', () => {
  const { storage, book } = open();
  book.set('c1', record('a'));
  book.set('c2', record('b'));
  // Somebody who shares a withdrawn chat again gets another share.
  book.set('c2', record('c'));
  book.end('c1');
  book.end('c1');

  const again = open(storage).book;
  expect([again.of('c1'), again.of('c2'), again.of(null)]).toEqual([null, record('c'), null]);
  expect(['a', 'b', 'c'].map(again.isEnded)).toEqual([true, true, false]);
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
  const old = { c1: record('a'), c2: { members: [] }, 'tomb:b': { stopped: true, at: 1 } };
  storage.setItem('zuvShares', JSON.stringify(old));
  const { book } = open(storage);
  expect([book.all(), book.isEnded('a'), book.isEnded('b')]).toEqual([[], true, true]);
  book.set('c3', record('d'));
  expect(open(storage).book.of('c3')).toEqual(record('d'));
});

test.each(['', '{', '[]', 'null', '{"c1":7}'])('what cannot be read is an empty book: %s', (text) => {
  const storage = memoryStorage();
  storage.setItem('zuvShares', text);
  expect(open(storage).book.all()).toEqual([]);
});
