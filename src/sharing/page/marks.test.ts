import { expect, test, vi } from 'vitest';
import { memoryStorage } from '../../../test/runner.ts';
import { systemClock } from '../../base/clock.ts';
import { chatState } from '../../conversations/page/index.ts';
import { outside as aroundChats } from '../../conversations/page/panels/outside.ts';
import type { ConversationIndexEntry, ConversationPatch } from '../../conversations/records.ts';
import { workspaceState } from '../../workspaces/page/index.ts';
import type { ChatShareRecord } from '../records.ts';
import { openShareBook } from '../share-book.ts';
import { isShared, markShares } from './marks.ts';
import { outside } from './outside.ts';
import { withdrawAll } from './withdrawing.ts';

vi.stubGlobal('navigator', { platform: 'Linux' });

const own: ChatShareRecord = { shareId: 's1', members: ['eva@example.org'], rev: 1, owner: true, account: 'ana@x.es' };

/** Computers of one user, each with its own page storage, on one data root. */
function openDesk() {
  const root: ConversationIndexEntry[] = ['a', 'b'].map((id) => ({ id, title: id, titleCustom: true, updatedAt: 1 }));
  const writes: ConversationPatch[] = [];
  const revoked: string[] = [];
  const api = {
    convUpsert: async (patch: ConversationPatch) => void writes.push(patch),
    shareService: async () => ({ name: 'x.es', missing: '', email: 'ana@x.es', home: '/home/ana' }),
    shareRevoke: async (shareId: string) => ({ ok: revoked.push(shareId) > 0 }),
  };
  Object.assign(aroundChats, { api });
  chatState.conversations = root;
  workspaceState.WORKSPACES = [];
  const desk = {
    writes,
    revoked,
    shared: () => root.filter(({ id }) => isShared(id)).map(({ id }) => id),
    /** From here on, the user sits at this one. */
    computer(storage = memoryStorage()) {
      const book = openShareBook(storage, systemClock, markShares);
      const sit = () => void Object.assign(outside, { api, book });
      sit();
      return { book, sit, storage };
    },
  };
  return desk;
}

test('a chat counts as shared on every computer of its user, from its share to the end of that', async () => {
  const desk = openDesk();
  const first = desk.computer();
  first.book.set('a', { ...own });
  first.book.set('b', { ...own, shareId: 's2', account: 'ana@trabajo.es' });
  const second = desk.computer();
  expect(desk.shared()).toEqual(['a', 'b']);

  const failure = expect.stringContaining('Lo compartiste como ana@trabajo.es');
  expect(await withdrawAll(['a', 'b'])).toEqual({ gone: ['a'], failure });
  expect([desk.revoked, desk.shared()]).toEqual([['s1'], ['b']]);

  // The first one hears of that from the service, by its next pass.
  first.sit();
  Object.assign(first.book.of('a') ?? {}, { withdrawn: true });
  first.book.end('b');
  expect(desk.shared()).toEqual([]);
  second.sit();
  expect(desk.shared()).toEqual([]);
});

test('a share from before, or whose mark got lost, is marked by the next save, and two computers never take turns', () => {
  const desk = openDesk();
  const shared = { ...own, shareId: 's3' };
  const first = desk.computer();
  first.book.set('a', shared);
  chatState.conversations = chatState.conversations.map(({ share: _lost, ...chat }) => chat);
  const again = desk.computer(first.storage);
  again.book.save();
  expect(chatState.conversations[0]?.share).toEqual({ shareId: 's3', account: 'ana@x.es' });

  // The second one has it, too, as when somebody was added there. The first one ends it for itself alone.
  const second = desk.computer();
  second.book.set('a', shared);
  again.sit();
  again.book.end('a');
  const before = desk.writes.length;
  for (const one of [second, again, second, again]) {
    one.sit();
    one.book.save();
  }
  expect([desk.writes.length - before, desk.shared()]).toEqual([1, ['a']]);
});
