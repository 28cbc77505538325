/*
 * Runs `recoverBoard` and `recoverLayout` over two tables, in which a row names a rule and gives a
 * recovery and the document that must come out, or undefined when the copies add nothing. The live
 * document stands at generation 5, so a row picks its route by the generations of its copies, by
 * `base.gen` and by the document ids. A board copy above 5 of the same document is adopted as the
 * new start while `base.gen` is still 5; otherwise its content is merged into the live board.
 */
import { expect, test } from 'vitest';
import { board, layout } from '../../test/board-store.ts';
import { recoverLayout } from './layout-merge.ts';
import type { Recovery } from './recovery.ts';
import { recoverBoard } from './recovery.ts';

/** The live document is at generation 5; `copies` are by generation. By default nothing was saved since the base. */
function situation<T>(
  value: T | null,
  copies: Record<number, T>,
  base: Partial<Recovery<T>['base']> = {},
  apartada?: number,
): Recovery<T> {
  // Number-like keys are listed in ascending order, however the row wrote them, so the reversal
  // below gives the highest generation first, as `Recovery` demands: `{ 8: …, 6: … }` is listed as
  // 6, 8 and handed over as 8, 6.
  const listed = Object.entries(copies).map(([gen, copy]) => ({ gen: Number(gen), value: copy }));
  // `base` is spread last, so a row names only what differs: `{ gen: 4 }` keeps the ids empty and
  // makes 4 differ from the live 5, which counts as a save since the copy was set aside.
  return { live: { gen: 5, value, apartada }, copies: listed.reverse(), base: { gen: 5, ids: [], ...base } };
}

const templates = (...ids: string[]) => ({ templates: ids.map((id) => ({ id })) });
/**
 * A document with an id but no boards. `recoverBoard` leads with the first copy that has a board,
 * so this one at generation 4 is passed over for one at generation 3, though its templates still
 * count.
 */
const none = { boards: [], docId: 'ours' };
const second = { id: 'b2', name: 'Second', cols: [{ id: 'x' }], cardOrder: { x: [] }, cards: {} };
/**
 * `other` replaces whole fields of the second board: a `cardOrder` given here drops the empty `x`
 * list unless it names `x` again.
 */
const withSecond = (cards: string[], other: object = {}) =>
  board(cards, { boards: [...board(cards).boards, { ...second, ...other }] });

// Two rows show how generations weigh. A tombstone in copy 4 keeps out the `old` of copy 3, since
// 4 >= 3, while one in copy 3 cannot keep out the `k` of copy 4. A purge has no such limit: copy 3
// keeps `purged` out of copy 4.
test.each([
  [
    'a copy that only lacks or edits cards adds nothing',
    situation(board(['a', 'b']), { 5: board(['a=edited']) }),
    undefined,
  ],
  [
    'cards in the trash, purged or of the base stay away',
    situation(
      board(['a'], { tombstones: { t: 1 }, purgadas: { p: 1 } }),
      { 4: board(['t', 'p', 'k']) },
      { ids: ['tarjeta:k'] },
    ),
    undefined,
  ],
  [
    'ids may be the names of built-in members',
    situation(board(['a']), { 4: board(['__proto__', 'constructor']) }),
    board(['a', '__proto__', 'constructor']),
  ],
  [
    'a tombstone counts against copies that are not newer, a purge against all',
    situation(board(['a']), {
      4: board(['purged'], { tombstones: { old: 4 } }),
      3: board(['old'], { tombstones: { old: 3 }, purgadas: { purged: 1 } }),
    }),
    board(['a'], { tombstones: { old: 4 }, purgadas: { purged: 1 } }),
  ],
  [
    'a card that a newer copy restored comes back',
    situation(board(['a']), { 4: board(['k=new']), 3: board([], { tombstones: { k: 3 } }), 2: board(['k=old']) }),
    board(['a', 'k=new'], { tombstones: { k: 3 }, purgadas: {} }),
  ],
  [
    'a board comes back with its own cards; a card without its column lands in the first',
    situation(board(['a']), { 4: withSecond(['a'], { cards: { a: {}, k: {} }, cardOrder: { gone: ['a', 'k'] } }) }),
    withSecond(['a'], { cards: { k: {} }, cardOrder: { x: ['k'] } }),
  ],
  [
    'empty boards and templates come back',
    situation(board(['a'], templates('t1')), { 4: { ...withSecond([]), ...templates('t1', 't2') } }),
    { ...withSecond(['a']), ...templates('t1', 't2') },
  ],
  [
    'but not those of the base',
    situation(board(['a']), { 4: { ...withSecond([]), ...templates('t') } }, { ids: ['t', 'tablero:b2'] }),
    undefined,
  ],
  [
    'a proven descendant is adopted whole: its deletions and restorations hold, and so do our purges',
    situation(
      board(['a', 'removed'], { tombstones: { restored: 1, trashed: 2 }, purgadas: { purged: 3 } }),
      { 8: board(['a=edited', 'restored', 'purged'], { docId: undefined }) },
      {},
      5,
    ),
    board(['a=edited', 'restored'], { tombstones: { trashed: 2 }, purgadas: { purged: 3 } }),
  ],
  [
    'an assumed descendant also keeps what only we hold, and what only other copies hold',
    situation(board(['a', 'ours'], templates('t1')), {
      8: board(['a=edited']),
      6: { ...withSecond(['other']), ...templates('t2') },
    }),
    { ...withSecond(['a=edited', 'ours', 'other']), ...templates('t1', 't2') },
  ],
  [
    'a higher generation does not lead after a save',
    situation(board(['a']), { 8: board(['a=edited', 'k']) }, { gen: 4 }),
    board(['a', 'k']),
  ],
  [
    'nor does that of another document',
    situation(board(['a']), { 8: board(['a=edited', 'k'], { docId: 'theirs' }) }),
    board(['a', 'k']),
  ],
  [
    'a document without boards takes those of the best copy and keeps its own records',
    situation({ ...none, tombstones: { t: 1 } }, { 4: none, 3: board(['a', 't'], { docId: 'theirs' }) }),
    board(['a'], { tombstones: { t: 1 } }),
  ],
  [
    'without any boards the templates still come back',
    situation(null, { 4: { ...none, ...templates('t') } }),
    { boards: [], ...templates('t') },
  ],
])('board: %s', (_, recovery, expected) => {
  // The row's own objects go in, so a text taken beforehand shows whether the recovery changed one
  // of them in place.
  const before = JSON.stringify(recovery);
  // The undefined rows rest on identity: `recoverBoard` answers undefined only if the merge steps
  // hand back the very document they were given when there is nothing to add.
  expect(recoverBoard(recovery)).toEqual(expected);
  expect(JSON.stringify(recovery)).toBe(before);
});

/**
 * The tombstones are JSON text inside a field, so they are compared as a string and the order of
 * keys counts: the live `c` and `d` come first, then the copy's `b`, and `d` keeps 9 over 3.
 */
const deleted = (tombstones: object) => ({ wsBorrados: JSON.stringify(tombstones) });
/**
 * Has the id of the live workspace `a` but another name, so the result tells whose version won:
 * the live one when `base.gen` is 4, the copy's when it is 5.
 */
const renamed = { id: 'a', name: 'renamed' };

// The base ids are bare workspace ids here, without the prefix that cards and boards carry. With
// `a` and `removed` in the base, a copy holding `removed` and `w` gives back `w` alone.
test.each([
  ['an ancestor brings nothing back', situation(layout(['a']), { 4: layout(['a', 'old']) }), undefined],
  [
    'an older generation of another document is no ancestor',
    situation(layout(['a']), { 4: layout(['w'], {}, 'theirs') }),
    layout(['a', 'w']),
  ],
  [
    'a copy of the base generation brings what never was in the base',
    situation(layout(['a']), { 5: layout(['removed', 'w'], { activeWorkspace: 'w' }) }, { ids: ['a', 'removed'] }),
    layout(['a', 'w'], { activeWorkspace: 'w' }),
  ],
  [
    'a tombstone in any copy holds, with its latest time',
    situation(
      layout(['a', 'b'], deleted({ c: 1, d: 9 })),
      { 8: layout([renamed, 'c'], deleted({ b: 2, d: 3 })) },
      { gen: 4 },
    ),
    layout(['a'], deleted({ c: 1, d: 9, b: 2 })),
  ],
  [
    'a newer copy is adopted whole when nothing was saved, but brings no deleted workspace back',
    situation(
      layout(['a', 'removed'], deleted({ c: 1 })),
      { 8: layout([renamed, 'c'], {}, '') },
      { ids: ['a', 'removed'] },
      5,
    ),
    layout([renamed], deleted({ c: 1 })),
  ],
])('layout: %s', (_, recovery, expected) => {
  expect(recoverLayout(recovery)).toEqual(expected);
});
