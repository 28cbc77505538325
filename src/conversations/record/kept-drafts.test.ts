/*
 * Plays through several lives of a page: drafts are saved to a storage in memory, and opening the
 * same storage again shows what the next page would find. Shared cases run for the desktop and for
 * a server, which store changes differently. Later tests count the characters written, move the
 * file paths inside the stored texts, and let writes fail or stay undone. A draft has to be taken
 * before a save can drop it, because drafts that were not taken are kept and saved again.
 */
import { describe, expect, test, vi } from 'vitest';
import { memoryStorage } from '../../../test/runner.ts';
import type { Draft } from './draft.ts';
import { draftNames, openDrafts } from './kept-drafts.ts';

const file = { name: 'a.png', path: '/a.png' };
const draft = (text: string, ...attachments: Draft['attachments']): Draft => ({ text, attachments });

const { chat, newChat, manager } = draftNames;

/** A page that begins with what the one before has left. */
function open(storage = memoryStorage(), { isServer = false, gone = '' } = {}) {
  const onDamage = vi.fn();
  const drafts = openDrafts(storage, { isServer, isChatGone: (id) => id === gone, onDamage });
  return { ...drafts, storage, onDamage };
}

describe.each([
  ['on the desktop', false],
  ['on a server', true],
])('%s what stands in the composers', (_name, isServer) => {
  // Only the storage passes from one page to the next, so whatever a later page finds was really
  // stored.
  const next = ({ storage }: ReturnType<typeof open>, gone = '') => open(storage, { isServer, gone });

  test('is there for its chat after any number of starts, and goes once it was sent or its chat deleted', () => {
    const first = open(undefined, { isServer });
    first.save([
      [chat('a'), draft('words', file)],
      [chat('b'), draft('sent')],
      [chat('c'), draft('deleted')],
      [manager, draft('', file)],
    ]);
    const second = next(first);
    expect(second.take(chat('b'))).toEqual(draft('sent'));
    second.save([[chat('b'), draft('')]]);
    const third = next(second, 'c');
    third.save([]);
    // This page is not told that chat `c` is gone, so its missing draft proves that the save
    // before removed it from storage.
    const last = next(third);
    expect(['a', 'b', 'c'].map((id) => last.take(chat(id)))).toEqual([draft('words', file), undefined, undefined]);
    expect(last.take(manager)).toEqual(draft('', file));
  });

  test('joins what was written for a chat that is still loading', () => {
    const first = open(undefined, { isServer });
    first.save([[chat('a'), draft('older', file)]]);
    const loading = next(first);
    // The older draft was not taken, so the save joins it behind the newer words instead of
    // replacing it.
    loading.save([[chat('a'), draft('newer')]]);
    expect(next(loading).take(chat('a'))).toEqual(draft('newer\nolder', file));
  });

  test('keeps its place where there is no chat yet, also while its workspace is not opened', () => {
    const first = open(undefined, { isServer });
    // The empty first panel is stored too, as long as one draft of the list is filled. Without it,
    // the second draft would move into the first panel.
    const panels = [draft(''), draft('second'), draft('', file)];
    first.save(panels.map((one) => [newChat('ws'), one]));
    const unopened = next(first);
    unopened.save([[newChat('other'), draft('else')]]);
    const last = next(unopened);
    expect([last.takeNew('ws'), last.takeNew('ws'), last.takeNew('other')]).toEqual([panels, [], [draft('else')]]);
    last.save([[newChat('ws'), draft('')]]);
    expect(next(last).takeNew('ws')).toEqual([]);
  });
});

test.each([
  ['a server', { isServer: true }, undefined],
  ['the desktop as it ends', {}, true],
])('%s stores all in one text', (_name, options, isLast) => {
  const { save, storage } = open();
  save([[chat('a'), draft('words', file)]]);
  // The save before left its draft among the changes alone. This one has to fold it into the main
  // text and remove the key of the changes, hence a storage length of 1.
  open(storage, options).save([[newChat('ws'), draft('new')]], isLast);
  expect([storage.getItem('zuvWebDrafts'), storage.length]).toEqual([
    '{"conv:a":{"text":"words","attachments":[{"name":"a.png","path":"/a.png"}]},"new:ws":[{"text":"new","attachments":[]}]}',
    1,
  ]);
});

/** Tells how much was written to it. */
function meteredStorage() {
  const storage = memoryStorage();
  const { setItem } = storage;
  let written = 0;
  storage.setItem = (key, value) => {
    written += value.length;
    setItem(key, value);
  };
  return { storage, written: () => written };
}

test('a long draft is stored when it comes, and not again with each word there or in another chat', () => {
  const { storage, written } = meteredStorage();
  const log = 'x'.repeat(1_000_000);
  const { save } = open(storage);
  for (let count = 0; count < 100; count++) {
    const words = '€'.repeat(count);
    save([
      [chat('log'), draft(log + words + log, file)],
      [chat('b'), draft(words)],
    ]);
  }
  // The first save writes the two logs, 2,000,000 characters. That leaves under 100,000 for the
  // other 99 saves, which is enough for splices that hold just the new words, but not for one more
  // copy of a log.
  expect(written()).toBeLessThan(2_100_000);
  const words = '€'.repeat(99);
  const next = open(storage);
  expect([next.take(chat('b')), next.take(chat('log'))]).toEqual([draft(words), draft(log + words + log, file)]);

  // As when the data root was moved after a crash.
  storage.setItem('zuvWebDrafts', storage.getItem('zuvWebDrafts')?.replace('/a.png', '/moved/a.png') ?? '');
  const path = '/moved/a.png';
  // The longer path adds 6 characters to the main text, so its length no longer matches the
  // `since` of the splice. The splice is dropped, and the draft comes back as first stored,
  // without the words in the middle.
  expect(open(storage).take(chat('log'))).toEqual(draft(log + log, { ...file, path }));
});

test('a server stores a long draft anew only with its own changes, and its data may move after any of them', () => {
  const { storage, written } = meteredStorage();
  const { save } = open(storage, { isServer: true });
  const log = draft('x'.repeat(1_000_000), file);
  for (const words of ['', 'w', 'wo', 'words']) {
    save([
      [chat('log'), log],
      [chat('b'), draft(words, file)],
    ]);
  }
  // After the first save only the draft of `b` differs. A server stores it in full and not as a
  // splice, so it can still be read after the paths have moved.
  expect(written()).toBeLessThan(1_001_000);
  for (const key of ['zuvWebDrafts', 'zuvDraftChanges']) {
    storage.setItem(key, storage.getItem(key)?.replaceAll('/a.png', '/moved/a.png') ?? '');
  }
  const next = open(storage, { isServer: true });
  const moved = { ...file, path: '/moved/a.png' };
  expect([next.take(chat('b')), next.take(chat('log'))]).toEqual([
    draft('words', moved),
    { ...log, attachments: [moved] },
  ]);
  next.save([]);
  expect([storage.getItem('zuvWebDrafts'), storage.length]).toEqual(['{}', 1]);
});

test('sent words stay away when the page ends between two writes', () => {
  const { save, storage } = open();
  save([[chat('a'), draft('sent')]]);
  // Stands for a page that ends before the changes are removed. They were overwritten ahead of the
  // main text, or the sent draft of `a` would still be among them and return.
  storage.removeItem = () => {};
  const log = draft('x'.repeat(200_000));
  save([
    [chat('a'), draft('')],
    [chat('b'), log],
  ]);
  const next = open(storage);
  expect([next.take(chat('a')), next.take(chat('b'))]).toEqual([undefined, log]);
});

test('a full page storage is told, and a text that is too long for it costs the others nothing', () => {
  const { save, storage } = open();
  const { setItem } = storage;
  storage.setItem = () => {
    throw new Error('full');
  };
  const words = [chat('a'), draft('words')] as const;
  expect(save([words])).toBe(false);
  storage.setItem = setItem;
  // 5,000,000 characters exceed the limit of 4 MiB, which is 4,194,304. The save leaves out that
  // draft alone and returns false, though the short one is stored.
  expect(save([words, [chat('huge'), draft('x'.repeat(5_000_000))]])).toBe(false);
  expect(save([words])).toBe(true);
  expect(open(storage).take(chat('a'))).toEqual(draft('words'));
});

test.each([
  ['a server', 'zuvWebDrafts', true],
  ['the desktop', 'zuvDraftChanges', false],
])('%s puts aside what it cannot read, tells it once, and goes on', (_name, key, isServer) => {
  const storage = memoryStorage();
  storage.setItem(key, '[{"text":"torn');
  const { setItem } = storage;
  storage.setItem = () => {
    throw new Error('full');
  };
  const { save, onDamage } = open(storage, { isServer });
  const words = [chat('a'), draft('words')] as const;
  // While the copy cannot be written, the save stops before it touches the unreadable text, and
  // the damage is not told yet. The next save tries again.
  expect([save([words]), storage.getItem(key), onDamage.mock.calls.length]).toEqual([false, '[{"text":"torn', 0]);
  storage.setItem = setItem;
  expect([save([words]), save([words]), onDamage.mock.calls.length]).toEqual([true, true, 1]);
  expect(storage.getItem(`${key}:damaged:1`)).toBe('[{"text":"torn');
  const next = open(storage, { isServer });
  expect([next.isDamaged, next.take(chat('a'))]).toEqual([false, draft('words')]);
});
