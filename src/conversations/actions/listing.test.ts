import { expect, test } from 'vitest';
import type { ConversationIndexEntry } from '../records.ts';
import { listChats } from './listing.ts';

const CHATS = [
  { id: 'old', title: 'Informe (v1)', updatedAt: 1 },
  { id: 'damaged', title: 7, updatedAt: 'ayer' },
  { id: 'twin1', title: 'Otro INFORME', updatedAt: 5 },
  { id: 'twin2', updatedAt: 5 },
  { id: 'new', title: 'Plan', updatedAt: 9 },
] as ConversationIndexEntry[];

test.each([
  ['  ', 'new twin1 twin2 old damaged'],
  [' informe ', 'twin1 old'],
  ['(V', 'old'],
  ['twin', ''],
])('the text "%s" lists: %s', (filter, ids) => {
  expect(
    listChats(Object.freeze(CHATS) as never, filter)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(ids);
});
