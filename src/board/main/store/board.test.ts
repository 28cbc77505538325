/*
 * Checks how the board store loads, saves and reconciles its copies, over a test folder whose
 * operations can be made to fail. Most tests start from equal copies at generation 5, so their
 * first save names `baseGen: 5` and yields 6 when accepted. What one store leaves in the folder is
 * there for the next `folder.open`, which is how a restart is played. Conflicts are made by
 * writing one copy behind the store's back.
 */
import { createHash } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { titlesOf } from '../../../../test/board-session.ts';
import { BOARD, board, cardsOf, PHOTOS, photosOf, storeFolder, withoutLineage } from '../../../../test/board-store.ts';
import { DAY } from '../../../base/durations.ts';
import type { BoardSaveRequest } from '../../channels.ts';

const SLOT = `${BOARD}.inaccesible`;

function started(value = board(['a', 'b']), kbMax?: number) {
  const folder = storeFolder();
  folder.putBoth(BOARD, 5, value);
  return { folder, store: folder.open({ kbMax }) };
}

test('the first save gives the board its identity, and later ones keep it', () => {
  const folder = storeFolder();
  // A callback that throws must not spoil the load, whose answer is checked in full below.
  const alCargar = vi.fn(() => {
    throw new Error('ignored');
  });
  const store = folder.open({ alCargar });
  expect(store.load()).toStrictEqual({ ok: true, gen: 0, value: null });
  expect(alCargar.mock.calls).toEqual([[null]]);
  const first = store.save({ value: '{ "boards": [] }' });
  const docId = first.ok ? first.docId : '';
  const text = `{"_zuvTgGen":1,"value":{"boards":[],"docId":"${docId}"}}`;
  expect([BOARD, `${BOARD}.bak`].map((name) => withoutLineage(folder.text(name)))).toEqual([text, text]);
  expect(first).toStrictEqual({
    ok: true,
    gen: 1,
    docId,
    hash: createHash('sha256').update(folder.text(BOARD)).digest('hex'),
  });
  // The request carries no `docId`, as a page that never learned it would send, and the stored one
  // is kept.
  expect(store.save({ baseGen: 1, value: { boards: [] } })).toMatchObject({ gen: 2, docId });
});

test.each([
  '{',
  'null',
  '{"boards":{}}',
  '{"boards":[{"id":""}]}',
  '{"boards":[{"id":"b","cards":null}]}',
  '{"boards":[],"tombstones":[]}',
  undefined,
])('%s is no board', (value) =>
  expect(started().store.save({ baseGen: 5, value })).toEqual({ ok: false, error: 'invalid' }),
);

test('a broken card is dropped, not the board', () => {
  const { store } = started();
  // The replacement relies on the exact text of the fixture's card. If that changed, nothing would
  // be replaced and the check below would fail on the surviving b.
  store.save({ baseGen: 5, value: JSON.stringify(board(['a', 'b'])).replace('{"id":"b","title":"b"}', 'null') });
  expect(store.load().value).toEqual(board(['a']));
});

// An empty board passes if the intent explains it, or if each of the three stored cards has a
// fresh record. `constructor` is a card id because a careless lookup finds that name on any plain
// object. `restored` is already in the stored register while its card lives, so that old entry
// proves nothing about its removal.
test.each<[string, Record<string, unknown>, BoardSaveRequest['intent'], boolean]>([
  ['without a reason', {}, '', false],
  ['by a purge', {}, 'purge', false],
  ['by a deletion', {}, 'delete', true],
  ['by an undo', {}, 'undo', true],
  ['with every card buried', { tombstones: { a: 1, restored: 1 }, purgadas: { constructor: 1 } }, '', true],
  ['with one card unaccounted for', { tombstones: { a: 1, restored: 1 } }, '', false],
  [
    'with an old purge record of a restored card',
    { tombstones: { a: 1, constructor: 1 }, purgadas: { restored: 1 } },
    '',
    false,
  ],
])('emptying the board %s', (_, fields, intent, accepted) => {
  const stored = board(['a', 'constructor', 'restored'], { purgadas: { restored: 1 } });
  const answer = started(stored).store.save({ baseGen: 5, intent, value: board([], fields) });
  expect(answer).toMatchObject(accepted ? { ok: true } : { ok: false, rejected: 'empty', gen: 5, value: stored });
});

test('a board above the cap can always be made smaller', () => {
  const { folder, store } = started(undefined, 1000);
  const weighing = (bytes: number) => board([`a=${'x'.repeat(bytes)}`]);
  expect(store.save({ baseGen: 5, value: weighing(1500) })).toEqual({ ok: false, error: 'too-big', gen: 5 });
  // A deletion gets more room than the cap of 1000, but not without limit: 1500 passes and 2000
  // does not.
  expect(store.save({ baseGen: 5, value: weighing(2000), intent: 'delete' }).ok).toBe(false);
  expect(store.save({ baseGen: 5, value: weighing(1500), intent: 'delete' }).ok).toBe(true);
  // No intent is needed here, since 1400 is less than the 1500 stored. The store is newly opened,
  // so it has to learn that size from the folder.
  expect(folder.open({ kbMax: 1000 }).save({ baseGen: 6, value: weighing(1400) }).ok).toBe(true);
});

test('the purge register does not shrink while a copy is set aside', () => {
  const { folder, store } = started(board(['a'], { purgadas: { gone: 1, restored: 2 } }));
  folder.putText(SLOT, 'unseen');
  folder.refuse('open', [SLOT]);
  store.save({ baseGen: 5, value: board(['a', 'restored']) });
  // `restored` leaves the register because its card is on the board again. `gone` stays although
  // the save omitted it, as the unread copy might still hold that card.
  expect(store.load().value?.purgadas).toEqual({ gone: 1 });
  folder.heal();
  store.load();
  store.save({ baseGen: 6, value: board(['a']) });
  expect(store.load().value).toEqual(board(['a']));
});

test('neither a save nor `ultimo` reads the board again while its files are unchanged', () => {
  const { folder, store } = started();
  expect(store.ultimo()).toBeUndefined();
  store.load();
  const parse = vi.spyOn(JSON, 'parse');
  store.save({ baseGen: 5, value: JSON.stringify(board(['c'])) });
  expect(store.ultimo()).toMatchObject({ gen: 6, value: board(['c']) });
  // The one parse is that of the text handed to `save`; the stored board is not parsed again.
  expect(parse).toHaveBeenCalledOnce();
  parse.mockRestore();
  // Same generation, other content: the number alone must not make `ultimo` trust what it
  // remembers.
  folder.put(BOARD, 6, board(['d']));
  expect(store.ultimo()).toBeUndefined();
});

test('a board of another folder put over one copy takes our cards in', () => {
  const { folder, store } = started();
  folder.put(BOARD, 40, board(['theirs'], { docId: 'theirs' }));
  expect(cardsOf(store.load())).toEqual(['theirs']);
  // The first load answers with the newer copy alone. The next one shows the merge, one generation
  // above 40 and under the other board's identity.
  expect(store.load()).toMatchObject({ gen: 41, value: board(['theirs', 'a', 'b'], { docId: 'theirs' }) });
});

test('a card removed while a loser waits in its slot does not come back with it', () => {
  const { folder, store } = started(board(['a', 'b', 'loser']));
  folder.put(BOARD, 5, board(['a', 'b']));
  store.save({ baseGen: 5, value: board(['a']) });
  // The losing copy held b as well, but b was removed by a save in the meantime; only the card
  // that the winner never had returns.
  expect(cardsOf(folder.open().load())).toEqual(['a', 'loser']);
});

test('a copy with another version of a card goes only once it is photographed, without its expired cards', () => {
  const { folder, store } = started(board(['a'], { purgadas: { purged: 1 }, tombstones: { expired: 1 } }));
  folder.put(SLOT, 5, board(['a=edited', 'purged', 'expired']));
  // With no photo written, the copy is the last place that holds the edited version, so it has to
  // stay.
  folder.refuse('writeFile', [`${PHOTOS}.tmp`], 'ENOSPC');
  expect(store.load().gen).toBe(5);
  expect(folder.names()).toContain(SLOT);

  // Now the photo succeeds and the removal fails. The load a day later must finish the removal
  // without taking a second photo, so the time stays that of the first.
  folder.refuse('unlink', [SLOT]);
  const photographedAt = folder.now;
  store.load();
  folder.now += DAY;
  folder.heal();
  store.load();
  expect(folder.names()).not.toContain(SLOT);
  // Only the edited card is left: `purged` is in the register and the tombstone of `expired` has
  // run out.
  expect(photosOf(store).map(titlesOf)).toEqual(['edited']);
  expect(store.leeRecuerdo()?.at).toBe(photographedAt);
});
