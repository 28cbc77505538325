/*
 * Checks that a store act which may have been cut short leaves a folder that the next start can
 * read, repair and write to. A test prepares the files, names the act for the 'board' script and
 * checks what a newly opened store finds. `confirmed` sets how strict that is: a confirmed act
 * must show its result, while an unconfirmed one may show the earlier state or is run again.
 * `survives` then saves all three documents, so a state that reads well but blocks later writes
 * fails too.
 */
import { expect, test, vi } from 'vitest';
import { titlesOf } from '../../../../test/board-session.ts';
import {
  BOARD,
  board,
  cardsOf,
  LAYOUT,
  layout,
  PHOTOS,
  photosOf,
  type StoreFolder,
  storeFolder,
  workspacesOf,
} from '../../../../test/board-store.ts';
import { crashMatrix } from '../../../../test/crash.ts';
import { cardIds } from '../../document.ts';
import type { KanbanStore } from './index.ts';

// Ten minutes a test, in place of Vitest's default of five seconds.
vi.setConfig({ testTimeout: 600_000 });

/** After `check`, whatever happened, the next save of each document must work. */
function survives(
  act: string,
  prepare: (folder: StoreFolder) => void,
  check: (store: KanbanStore, confirmed: boolean, folder: StoreFolder) => void,
) {
  return crashMatrix({
    script: 'board',
    act,
    prepare: (world) => prepare(storeFolder(world)),
    check(world, { confirmed }) {
      const folder = storeFolder(world);
      const store = folder.open();
      // Comes before the saves, which would overwrite what the act left behind.
      check(store, confirmed, folder);
      // The base generation is read afresh, since a recovery may have raised it and an old one
      // would only bring a conflict.
      expect(store.save({ baseGen: store.load().gen, value: board(['next']) })).toMatchObject({ ok: true });
      expect(store.saveUi({ baseGen: store.loadUi().gen, keys: layout(['next']).keys })).toMatchObject({ ok: true });
      expect(store.guardaRecuerdo({ json: '"next"' })).toEqual({ ok: true });
      // Matches names such as `kanban.json.tmp` and `kanban.json.bak.tmp`. Once the saves have
      // succeeded, no temporary copy may remain.
      expect(folder.names().filter((name) => /(json|bak)\.tmp$/.test(name))).toEqual([]);
    },
  });
}

/**
 * Lists the acceptable states, so the tests give this list to `expect` and the state that was read
 * to `toContainEqual`.
 */
const oldOrNew = <T>(confirmed: boolean, old: T, next: T) => (confirmed ? [next] : [old, next]);

const photo = (folder: StoreFolder, cards: string[]) => ({ at: folder.now, json: JSON.stringify(board(cards)) });

test('a save of the board', () =>
  survives(
    'saveBoard',
    (folder) => folder.putBoth(BOARD, 3, board(['old'])),
    (store, confirmed) => expect(oldOrNew(confirmed, ['old'], ['old', 'new'])).toContainEqual(cardsOf(store.load())),
  ));

test('a save of the layout', () =>
  survives(
    'saveLayout',
    (folder) => folder.putBoth(LAYOUT, 3, layout(['old'])),
    (store, confirmed) =>
      expect(oldOrNew(confirmed, ['old'], ['old', 'new'])).toContainEqual(workspacesOf(store.loadUi())),
  ));

test('a save of a photo', () =>
  survives(
    'savePhoto',
    (folder) => folder.putBoth(PHOTOS, 3, { fotos: [photo(folder, ['old'])] }),
    (store, confirmed) =>
      expect(oldOrNew(confirmed, [['old']], [['new'], ['old']])).toContainEqual(photosOf(store).map(cardIds)),
  ));

function hasBothSides(store: KanbanStore, _confirmed: boolean, folder: StoreFolder): void {
  // The first load may only move the loser into a slot, and the next one merges it. That is why
  // the second answer is the one that must hold both sides.
  store.load();
  expect(store.load().value).toEqual(board(['shared=won', 'winner', 'loser']));
  expect(photosOf(store).map(titlesOf).join()).toContain('lost');
  expect(folder.text(BOARD)).toBe(folder.text(`${BOARD}.bak`));
}

test('the repair of a board whose copies disagree', () =>
  survives(
    'loadBoard',
    (folder) => {
      // Both copies have generation 3, so the number alone cannot pick the winner.
      folder.put(`${BOARD}.bak`, 3, board(['shared=lost', 'loser']));
      folder.put(BOARD, 3, board(['shared=won', 'winner']));
    },
    hasBothSides,
  ));

test('the recovery of a set-aside board', () =>
  survives(
    'loadBoard',
    (folder) => {
      // The slot is occupied from the start, so a single load can merge. It writes generation 4,
      // the higher of 3 and 3 plus 1.
      folder.put(`${BOARD}.inaccesible`, 3, board(['shared=lost', 'loser']));
      folder.putBoth(BOARD, 3, board(['shared=won', 'winner']));
    },
    hasBothSides,
  ));

test('the union of a layout whose copies disagree', () =>
  survives(
    'loadLayout',
    (folder) => {
      folder.put(`${LAYOUT}.bak`, 3, layout(['loser']));
      folder.put(LAYOUT, 3, layout(['winner']));
    },
    (store) => {
      // One load is enough here, since the layout unites its copies in `realign` and then reads
      // again.
      expect(workspacesOf(store.loadUi())).toEqual(['winner', 'loser']);
      expect(photosOf(store)).toMatchObject([layout(['loser'])]);
    },
  ));

test('the purge of the photos', () =>
  survives(
    'purgePhotos',
    (folder) => folder.putBoth(PHOTOS, 3, { fotos: [photo(folder, ['purged', 'a']), photo(folder, ['b'])] }),
    (store, confirmed, folder) => {
      if (!confirmed) expect(store.purgaRecuerdo(['purged'])).toBe(true);
      expect(folder.text(PHOTOS) + folder.text(`${PHOTOS}.bak`)).not.toContain('purged');
      expect(photosOf(store)).toEqual([board(['a']), board(['b'])]);
    },
  ));

test('the rewrite after a move of the root', () => {
  const under = (root: string) => [board([`k=${root}/file`]), layout([{ id: 'w', folder: `${root}/w` }])];
  return survives(
    'rebase',
    (folder) => {
      folder.putBoth(BOARD, 3, under('/old')[0]);
      folder.putBoth(LAYOUT, 3, under('/old')[1]);
    },
    (store, confirmed) => {
      // The board may have moved while the layout had not. The second run must finish the rest and
      // leave a path such as `/new/file` as it is.
      if (!confirmed) expect(store.rebasa('/old', '/new')).toEqual({ ok: true });
      expect([store.load().value, store.loadUi().value]).toEqual(under('/new'));
    },
  );
});
