/*
 * Tests the undo photo store and its purge on a test folder whose clock, file contents and refused
 * operations each test can set. `started` saves some photos in order, so later ones count as
 * newer, and the tests then read back through the store or look at the raw text of PHOTOS and its
 * second copy BAK. Expiry is reached by moving `folder.now`, and input/output trouble by `refuse`,
 * which `heal` ends.
 */
import { expect, test } from 'vitest';
import { BOARD, board, PHOTOS, photosOf, storeFolder } from '../../../../test/board-store.ts';
import { DAY, MINUTE } from '../../../base/durations.ts';

const BAK = `${PHOTOS}.bak`;

function started(photos: unknown[], kbMax?: number) {
  const folder = storeFolder();
  const store = folder.open({ kbMax });
  const keep = (photo: unknown, at?: number) => store.guardaRecuerdo({ json: JSON.stringify(photo), at });
  for (const photo of photos) keep(photo);
  return { folder, store, keep };
}

test('the five newest different photos are kept', () => {
  const { store } = started([1, 2, 3, 4, 5, 6, 4]);
  expect(store.guardaRecuerdo()).toEqual({ ok: false, error: 'invalid' });
  // After the 6 the album is 6, 5, 4, 3, 2. The second 4 replaces its equal and moves to the
  // front, so nothing else is pushed out.
  expect(photosOf(store)).toEqual([4, 6, 5, 3, 2]);
});

test('earlier photos give way at half the cap; the new one only at the cap', () => {
  // As JSON these take 3, 402 and 702 bytes, and half the cap is 500. The first two fit together
  // at 405, but the third photo, of 202 bytes, makes 604 with the wide one, so both earlier photos
  // go.
  const [small, wide, large] = ['s', 'ñ'.repeat(200), 'x'.repeat(700)];
  const { store, keep } = started([small, wide, 'y'.repeat(200)], 1000);
  expect(photosOf(store)).toHaveLength(1);
  keep(large);
  expect(keep(large + large)).toEqual({ ok: false, error: 'too-big' });
  expect(photosOf(store)).toEqual([large]);
});

test('no photo outlives two days, nor its files the last photo', () => {
  const { folder, store, keep } = started([]);
  keep('yesterday', folder.now - DAY);
  // The date is cut down to the present. Otherwise this photo would be one day old at the end and
  // its files would remain.
  keep('dated ahead', folder.now + DAY);
  folder.now += DAY;
  expect(photosOf(store)).toEqual(['dated ahead']);
  expect(folder.text(BAK)).not.toContain('yesterday');
  folder.now += DAY;
  expect([store.leeRecuerdo(), folder.names()]).toEqual([null, []]);
});

test('an unreadable copy is neither written over nor deleted; corrupt ones are', () => {
  const { folder, store, keep } = started(['old']);
  const before = folder.text(BAK);
  folder.refuse('open', [BAK]);
  folder.now += 3 * DAY;
  expect(store.leeRecuerdo()).toBeNull();
  // The first text gives a readable album beside the refused copy, the second gives none at all.
  // Both must stop the save.
  for (const main of [before, 'torn']) {
    folder.putText(PHOTOS, main);
    expect(keep('new')).toEqual({ ok: false, error: 'recuerdo ilegible (E/S)' });
  }
  expect(folder.text(BAK)).toBe(before);
  folder.heal();
  folder.putText(BAK, 'torn');
  expect(keep('new')).toEqual({ ok: true });
});

test('a purge removes the given cards and those of the register, and remembers its verdict', () => {
  const renamed = JSON.stringify(board(['key', 'a'])).replace('"id":"key"', '"id":7');
  const { folder, store } = started([board(['registered', 'b']), JSON.parse(renamed), { _zuvUi: true }]);
  store.guardaRecuerdo({ json: 'torn' });
  folder.putBoth(BOARD, 1, board([], { purgadas: { registered: 1 } }));
  expect(store.purgaRecuerdo(['7'])).toBe(true);
  expect(photosOf(store)).toEqual([{ _zuvUi: true }, board(['a']), board(['b'])]);

  // The first pass found dirt and kept no verdict. This one finds both copies clean and remembers
  // it, so the next call is true without opening them, while a new id forces a scan.
  store.purgaRecuerdo(['7']);
  folder.refuse('open', [PHOTOS, BAK]);
  expect(store.purgaRecuerdo(['7'])).toBe(true);
  expect(store.purgaRecuerdo(['a'])).toBe(false);
});

test('beside an unreadable copy the other is cleaned in place, and the verdict waits for both', () => {
  const { folder, store } = started([board(['purged', 'a'])]);
  folder.refuse('open', [BAK]);
  expect(store.purgaRecuerdo(['purged'])).toBe(false);
  expect(JSON.parse(folder.text(PHOTOS))._zuvTgGen).toBe(1);
  expect(photosOf(store)).toEqual([board(['a'])]);
  folder.heal();
  // The doubtful verdict still holds, since neither the files nor the ids have changed. It lapses
  // at exactly ten minutes.
  expect(store.purgaRecuerdo(['purged'])).toBe(false);
  folder.now += 10 * MINUTE;
  expect(store.purgaRecuerdo(['purged'])).toBe(true);
  expect(folder.text(BAK)).not.toContain('purged');
});

test('on a full disk a purge gives up no photo', () => {
  const { folder, store } = started([board(['purged', 'a'])]);
  // This blocks the publication as well as the cleaning in place that follows it.
  folder.refuse('writeFile', [`${PHOTOS}.tmp`, `${PHOTOS}.limpia.tmp`, `${BAK}.limpia.tmp`], 'ENOSPC');
  expect(store.purgaRecuerdo(['purged'])).toBe(false);
  expect(photosOf(store)).toEqual([board(['purged', 'a'])]);
});
