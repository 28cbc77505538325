/*
 * Opens board pages over a prepared folder and page storage, and checks which of the two boards a
 * start shows, what goes to Undo, what the user is told and whether anything is written. `start`
 * lays out the files and the cached copy; the `open` that it returns begins a page on them, and
 * calling it again is the next start on the same storage. Ordinary saves show up once the manual
 * clock is advanced.
 */
import * as fs from 'node:fs';
import { describe, expect, test } from 'vitest';
import { boardFolder, type PageOptions } from '../../../../test/board-session.ts';
import { BOARD, board } from '../../../../test/board-store.ts';
import { manualClock } from '../../../../test/clock.ts';
import { memoryStorage } from '../../../../test/runner.ts';
import { MINUTE } from '../../../base/durations.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { createRebase } from '../../../base/rebase.ts';
import { kbNormalize } from '../../live/normalize.ts';
import { waits } from '../saves/waits.ts';

const N1 = expect.stringContaining('la copia antigua queda en Deshacer');
const N2 = expect.stringContaining('la copia restaurada no lo sustituye');
const N3 = expect.stringContaining('la copia del navegador era de otra carpeta');
const COPIES = [BOARD, `${BOARD}.bak`];

/**
 * The folder's board and the cached one both pass through kbNormalize, so boards with the same
 * cards do not differ merely in shape.
 */
const normal = (cards: string[], fields = {}) => kbNormalize(board(cards, fields), manualClock());

/** The folder holds the cards "a" and "b" at generation 5, unless told otherwise. */
function start(
  cache: object | null,
  { onDisk = true, seen = false, restored = false, ...options }: PageOptions & Record<string, unknown> = {},
) {
  const { folder, clock, disk, openPage } = boardFolder();
  if (onDisk) folder.putBoth(BOARD, 5, normal(['a', 'b']));
  const storage = memoryStorage();
  if (cache) storage.setItem('kanban', JSON.stringify(cache));
  if (seen) storage.setItem('kanbanHash', `5:${sha256Hex(folder.text(BOARD))}`);
  if (restored) storage.setItem('zuvStateRestoredAt', String(clock.now() - MINUTE / 2));
  const open = (more: PageOptions = {}) => openPage({ storage, ...options, ...more });
  return { folder, clock, disk, open, storage };
}

const cached = (rev: number, cards: string[], fields = {}) => normal(cards, { rev, ...fields });

describe('the disk and the copy in page storage', () => {
  // The last column goes to `start`; a row without `gen` expects the folder to stay at 5. Revision
  // 7 covers both cards and wins, so its write becomes 8. Revision 5 wins only with the matching
  // hash and no card missing: [a, c] lacks b and gives way, while [a] with a tombstone for b wins
  // and is written as 6. A different docId decides before revisions are compared, so 9 does not
  // help there.
  test.each<
    [
      string,
      object | null,
      { shown: string; gen?: number; toasts?: unknown[]; undo?: string[] },
      Record<string, boolean>?,
    ]
  >([
    ['no copy', null, { shown: 'a,b' }],
    ['a newer copy', cached(7, ['a=edited', 'b', 'new']), { shown: 'b,edited,new', gen: 8, undo: ['a'] }],
    ['edits that never left', cached(5, ['a=edited', 'b']), { shown: 'b,edited', gen: 6 }, { seen: true }],
    ['the same, but the disk has changed since', cached(5, ['c']), { shown: 'a,b', toasts: [N1], undo: ['c'] }],
    [
      'edits without a card of the disk',
      cached(5, ['a', 'c']),
      { shown: 'a,b', toasts: [N1], undo: ['c'] },
      { seen: true },
    ],
    ['edits that deleted a card', cached(5, ['a'], { tombstones: { b: 1 } }), { shown: 'a', gen: 6 }, { seen: true }],
    ['an older copy', cached(3, ['a', 'old']), { shown: 'a,b', toasts: [N1], undo: ['old'] }],
    [
      'an older copy, restored',
      cached(3, ['old']),
      { shown: 'a,b', toasts: [N1, N2], undo: ['old'] },
      { restored: true },
    ],
    ['an older copy of the same board', cached(3, ['a', 'b']), { shown: 'a,b' }],
    ["another folder's copy", cached(9, ['c'], { docId: 'x' }), { shown: 'a,b', toasts: [N3] }],
    [
      "another folder's, restored",
      cached(9, ['c'], { docId: 'x' }),
      { shown: 'a,b', toasts: [N2] },
      { restored: true },
    ],
    ['an emptied copy', cached(5, []), { shown: 'a,b' }, { seen: true }],
    ['a damaged copy', { ...cached(9, ['c']), boards: [{ cards: {} }] }, { shown: 'a,b' }],
    ['a copy, and an empty folder', cached(3, ['c']), { shown: 'c', gen: 4 }, { onDisk: false }],
  ])('%s', (_, cache, { shown, gen = 5, toasts = [], undo = [] }, options) => {
    const { disk, open } = start(cache, options);
    const page = open();
    expect({ shown: page.titles(), toasts: page.toasts, undo: page.undoTitles() }).toEqual({ shown, toasts, undo });
    expect(disk()).toMatchObject({ gen, titles: shown });

    // The next start must show the same board and add no generation: the flush would write if the
    // live text differed from the one last sent. The restored mark is still younger than a minute,
    // so in those cases the notice may come again.
    const next = open();
    next.session.kbFlushDisk();
    expect([next.titles(), next.toasts, disk().gen]).toEqual([
      shown,
      toasts.includes(N2) ? expect.anything() : [],
      gen,
    ]);
  });

  test('neither: a fresh board, and no file before the first change', async () => {
    const { clock, disk, folder, open } = start(null, { onDisk: false });
    const page = open();
    await clock.advance(MINUTE);
    // With a readable but empty folder the start records the fresh board as already sent, so even
    // a forced flush finds no difference.
    page.session.kbFlushDisk();
    expect([page.session.live.KB.activeId, folder.names()]).toEqual(['__all__', []]);
    page.add(['first']);
    await clock.advance(0);
    expect([disk().gen, disk().titles]).toEqual([1, 'first']);
    expect(folder.text(BOARD)).toBe(folder.text(`${BOARD}.bak`));
  });
});

test("a start after another computer's edits leaves nothing to undo, but for a card that only this one had", async () => {
  const { clock, disk, folder, open, storage } = start(null);
  const page = open();
  page.rename('a', 'ours');
  await clock.advance(0);
  const other = open({ storage: memoryStorage() });
  // The title is changed directly, so the date is set by hand; unknownTo goes by updatedAt to tell
  // which side's card is older.
  Object.assign(other.cardCalled('ours'), { title: 'theirs', updatedAt: clock.now() });
  other.session.saveKanban();
  await clock.advance(0);
  const next = open();
  expect([next.titles(), next.toasts, next.undoTitles()]).toEqual(['b,theirs', [], []]);

  // Taken before `new` is added. That card is saved as the next generation, then the files return
  // without it at gen + 2: the disk wins by its number, and `new` is the one card set aside, as
  // the others are no newer than the disk's.
  const { gen, value } = disk();
  next.add(['new']);
  await clock.advance(0);
  // A sync client has chosen the other computer's file.
  folder.putBoth(BOARD, gen + 2, value);
  const last = open({ storage });
  expect([last.titles(), last.toasts, last.undoTitles()]).toEqual(['b,theirs', [N1], ['new']]);
  last.session.kbUndoLast();
  expect(last.titles()).toBe('b,new,theirs');
});

test('a card at work stays at work, and waits for its next turn', () => {
  const { disk, folder, open } = start(null);
  const value = normal(['a']);
  Object.assign(value.boards[0]?.cards?.a ?? {}, { runState: 'running', runReqId: 'r1' });
  folder.putBoth(BOARD, 5, value);
  const page = open();
  expect(page.cardCalled('a')).toMatchObject({ runState: 'running', runReqId: null });
  // Freeing the card does not count as an edit: the text as it came is recorded as sent, and the
  // text for the next undo is taken after the change.
  expect([disk().gen, page.undoTitles()]).toEqual([5, []]);
});

test('paths of a moved data root are rewritten, and go to the disk at once', () => {
  const { disk, folder, open } = start(null);
  folder.putBoth(BOARD, 5, board(['/old/root/picture']));
  // The rebase works on the JSON text, so it reaches a title as well. A changed text makes the
  // start write synchronously, hence generation 6 without advancing the clock.
  open({ rebase: createRebase('/old/root', '/new') ?? null });
  expect(disk()).toMatchObject({ gen: 6, titles: '/new/picture' });
});

test.each([
  ['no copy', null, 'a,b'],
  ['a copy with edits', cached(5, ['a', 'b', 'new']), 'a,b,new'],
  ['an older copy', cached(4, ['c']), 'a,b'],
])('one file of two cannot be read: %s', async (_, cache, shown) => {
  const { clock, disk, folder, open } = start(cache);
  // Only the main file is refused, so the board comes from the other copy and counts as uncertain.
  // That lets revision 5 with all the cards win without a matching hash, while revision 4 still
  // gives way.
  folder.refuse('open', COPIES.slice(0, 1), 'EIO');
  const page = open();
  expect(page.titles()).toBe(shown);
  await clock.advance(waits.retry);
  expect(disk().gen).toBe(5);
  folder.heal();
  await clock.advance(2 * MINUTE);
  expect([disk().titles, page.titles()]).toEqual([shown, shown]);
});

describe('both files damaged', () => {
  const spoil = (folder: ReturnType<typeof start>['folder']) => {
    for (const copy of COPIES) folder.putText(copy, 'torn');
  };
  const boardFiles = (folder: ReturnType<typeof start>['folder']) =>
    folder.names().filter((name) => COPIES.includes(name));

  test.each(['page storage', 'the profile'])('the last save comes back from %s', async (place) => {
    const { clock, disk, folder, open, storage } = start(null);
    const page = open();
    page.rename('a', 'last');
    await clock.advance(0);
    spoil(folder);
    // One of the two sources is destroyed, so each run shows that the other is enough.
    if (place === 'the profile') storage.clear();
    else fs.rmSync(folder.profile, { recursive: true });
    const next = open();
    expect(next.titles()).toBe('b,last');
    // The damaged file must stay untouched for nine minutes and be replaced by the twelfth.
    await clock.advance(9 * MINUTE);
    expect(folder.text(BOARD)).toBe('torn');
    await clock.advance(3 * MINUTE);
    next.store.hasNews();
    expect([disk().titles, next.titles()]).toEqual(['b,last', 'b,last']);
    next.rename('last', 'edited');
    await clock.advance(MINUTE);
    expect(disk().titles).toBe('b,edited');
    for (const toast of next.toasts) expect(toast).toContain('sus archivos están dañados');
  });

  test('and nothing known: no file comes before the first change', async () => {
    const { clock, disk, folder, open } = start(null);
    spoil(folder);
    const page = open();
    await clock.advance(20 * MINUTE);
    page.session.kbFlushDisk();
    expect(boardFiles(folder)).toEqual([]);
    page.add(['first']);
    await clock.advance(MINUTE);
    expect(disk().titles).toBe('first');
  });
});
