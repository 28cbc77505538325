/*
 * Checks how a page's own index entries are merged with those from the store: which ids survive
 * and in what order, and which fields and object identities are kept.
 */
import { expect, test } from 'vitest';
import type { ConversationIndexEntry } from '../records.ts';
import { mergedIndex } from './merged-index.ts';

const entry = (id: string, more: Partial<ConversationIndexEntry> = {}): ConversationIndexEntry => ({
  id,
  title: id,
  titleCustom: false,
  updatedAt: 1,
  ...more,
});

function merge(mine: ConversationIndexEntry[], theirs: ConversationIndexEntry[], isPartial = false) {
  return mergedIndex(mine, theirs, {
    isDeleted: (id) => id === 'deleted',
    isAhead: (id) => id === 'busy' || id === 'unsaved',
    isPartial,
  });
}

test.each([
  [false, 'new idle busy unsaved'],
  [true, 'new idle busy gone unsaved'],
])('the list follows the store, and keeps what the store cannot know (partial: %s)', (isPartial, ids) => {
  // 'gone' is neither in the store nor ahead, so it stays only when the store's list may be
  // partial. 'unsaved' is ahead and stays either way, behind the store's order.
  const mine = ['idle', 'gone', 'busy', 'unsaved'].map((id) => entry(id));
  const theirs = ['new', 'idle', 'deleted', 'busy'].map((id) => entry(id));
  expect(
    merge(mine, theirs, isPartial)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(ids);
});

test('an entry stays the same object, and of a chat at work only its name follows', () => {
  const own = { updatedAt: 7, userStopped: 1, model: 'mío' } as const;
  const mine = [entry('idle', own), entry('busy', own)];
  const merged = merge(mine, [entry('idle', { title: 'Otro' }), entry('busy', { title: 'Otro' })]);
  expect(merged.map((one, at) => one === mine[at])).toEqual([true, true]);
  // Strict equality tells a deleted key from an undefined one: 'idle' must lose userStopped and
  // model altogether.
  expect(merged).toStrictEqual([entry('idle', { title: 'Otro' }), entry('busy', { ...own, title: 'Otro' })]);
});
