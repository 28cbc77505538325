/*
 * Runs the layout's loads and saves through a whole store on a test folder, with faults set where
 * a read or a write has to fail. The cases cover what a save may change or empty, how two copies
 * are united, and how the documents follow a moved root.
 */
import { expect, test } from 'vitest';
import { BOARD, board, LAYOUT, layout, PHOTOS, photosOf, storeFolder } from '../../../../test/board-store.ts';

function started(value = layout(['a'], { activeWorkspace: 'a' })) {
  const folder = storeFolder();
  folder.putBoth(LAYOUT, 5, value);
  return { folder, store: folder.open() };
}

test('the first save needs a list, makes the identity itself and keeps only known keys', () => {
  const folder = storeFolder();
  const store = folder.open();
  expect(store.loadUi()).toStrictEqual({ ok: true, gen: 0, value: null, docId: null });
  // With nothing stored the guard against emptying does not apply, so it is `validaUi` that has to
  // refuse these.
  for (const keys of [undefined, { workspaces: '{}' }, { workspaces: '[{"id":1}]' }]) {
    expect(store.saveUi({ keys })).toEqual({ ok: false, rejected: 'invalid', error: 'invalid' });
  }
  // `theme` is not a known key and falls away, and the sent identity 'mine' gives way to a random
  // one.
  const keys = { wsBorrados: '{}', theme: 'dark', workspaces: '[]' };
  expect(store.saveUi({ baseGen: 0, keys, docId: 'mine' }).ok).toBe(true);
  expect(folder.text(LAYOUT)).toMatch(
    /^{"_zuvTgGen":1,"value":{"keys":{"workspaces":"\[]","wsBorrados":"{}"},"docId":"[\da-f-]{36}"}}$/,
  );
});

test.each(['[]', 'null', '0', '""', ''])('the list is not emptied by %j', (workspaces) => {
  const { store } = started();
  const { value } = store.loadUi();
  expect(store.saveUi({ keys: { workspaces } })).toEqual({
    ok: false,
    rejected: 'empty',
    kept: ['workspaces'],
    gen: 5,
    value,
  });
});

test('a key left out keeps its value, except in a reset', () => {
  const { store } = started();
  store.saveUi(layout(['b']));
  expect(store.loadUi().value).toEqual(layout(['b'], { activeWorkspace: 'a' }));
  // A reset takes nothing from the stored keys, so `activeWorkspace` goes too and the list may
  // become empty.
  store.saveUi({ ...layout([]), intent: 'reset' });
  expect(store.loadUi().value).toEqual(layout([]));
});

test('two copies of one generation are united, but not before the loser is photographed', () => {
  const loser = layout([{ id: 'a', name: 'lost', panels: ['p1', 'p3'], folder: '/a' }, 'extra']);
  const { folder, store } = started(loser);
  folder.put(LAYOUT, 5, layout([{ id: 'a', name: 'won', panels: ['p1', 'p2'] }]));
  folder.refuse('writeFile', [`${PHOTOS}.tmp`], 'ENOSPC');
  // Without the photo the union does not start, so the copies still disagree when the save reads
  // them again.
  expect(store.saveUi(layout(['x']))).toEqual({ ok: false, readOnly: true, why: 'copia divergente sin ranura libre' });

  folder.heal();
  const value = layout([{ id: 'a', name: 'won', panels: ['p1', 'p2', 'p3'], folder: '/a' }, 'extra']);
  // The union is written as generation 5 + 1 = 6, so a save based on 5 is answered with it instead
  // of replacing it.
  expect(store.saveUi({ ...layout(['x']), baseGen: 5 })).toMatchObject({ externo: true, gen: 6, value });
  expect(photosOf(store)).toEqual([{ _zuvUi: true, docId: 'ours', keys: { ...loser.keys, activeWorkspace: '' } }]);
});

test('after a move of the root both documents follow, once, and a save on the old base gets a plain conflict', () => {
  // Only the first path lies under the root. The quote is escaped in JSON and `$&` is special in a
  // replacement string, yet both must come through literally.
  const paths = (root: string) => [`${root}/plan.pdf`, '/da"ta-backup/x', '/srv/da"ta/x'];
  const { folder, store } = started(layout([{ id: 'w', paths: paths('/da"ta') }]));
  folder.putBoth(BOARD, 2, board(['a'], { paths: paths('/da"ta') }));

  folder.refuse('open', [LAYOUT]);
  expect(store.rebasa('/da"ta/', '/$&new')).toEqual({ ok: false });
  folder.heal();
  // The board is rewritten before the layout. Its generation 3 below, 2 + 1, shows that the two
  // calls together wrote it once.
  expect(store.rebasa('/da"ta', '/$&new/')).toEqual({ ok: true });

  const conflict = { ok: false, conflict: true, hash: expect.any(String) };
  expect(store.save({ baseGen: 2, value: board(['a']) })).toEqual({
    ...conflict,
    gen: 3,
    value: board(['a'], { paths: paths('/$&new') }),
  });
  expect(store.saveUi({ baseGen: 5 })).toEqual({
    ...conflict,
    gen: 6,
    value: layout([{ id: 'w', paths: paths('/$&new') }]),
  });
});
