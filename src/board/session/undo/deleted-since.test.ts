// An older copy of the board comes back into its folder: the user has restored a backup, or a sync client is late.
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type BoardPage, boardFolder } from '../../../../test/board-session.ts';
import { BOARD } from '../../../../test/board-store.ts';
import { DAY, MINUTE } from '../../../base/durations.ts';

/**
 * Lists the titles of the waiting columns in their stored order, with a bar between boards. A card
 * in another column would not appear.
 */
const inOrder = ({ session }: BoardPage) => {
  const { boards } = session.live.KB;
  return boards.map(({ cards, cardOrder }) => cardOrder.waiting?.map((id) => cards[id]?.title).join()).join(' | ');
};

/** A board with "one", "two", "three" and "four", and its backup. */
async function withBackup() {
  const { clock, disk, folder, openPage } = boardFolder();
  const page = openPage();
  page.add(['four', 'three', 'two', 'one']);
  // The backup catches this card at work, so the tests can tell whether a card that comes back
  // would start again.
  Object.assign(page.cardCalled('two'), { runState: 'running', runReqId: 'r1', executionId: 'e1', content: 'words' });
  await clock.advance(0);
  const backup = folder.text(BOARD);

  async function remove(shown: BoardPage, ...titles: string[]) {
    // The text must be taken before takeAway removes the cards, as it is the board before the
    // deletion.
    const antes = JSON.stringify(shown.session.live.KB);
    const cards = titles.map(shown.takeAway);
    shown.session.kbEntierra({
      ids: cards.map(({ id }) => id),
      antes,
      undoAntes: [],
      retirados: { tarjetas: Object.fromEntries(cards.map((card) => [card.id, card])) },
    });
    await clock.advance(5000);
  }
  const restore = () => {
    for (const copy of [BOARD, `${BOARD}.bak`]) folder.putText(copy, backup);
  };
  /** Quits, does something to the files, such as putting the backup into their place, and starts. */
  async function restart(shown: BoardPage, meanwhile = restore) {
    // The old page must send what is pending before the files are exchanged, since a later send
    // would overwrite them.
    shown.session.kbFlushDisk();
    shown.session.cancelTick();
    meanwhile();
    const next = openPage({ storage: shown.storage });
    await clock.advance(5000);
    return next;
  }
  return { clock, disk, folder, page, remove, restore, restart };
}

/**
 * The opening word and the final full stop enclose the list, so a missing or an extra name fails
 * the match.
 */
const told = (...names: string[]) => [
  expect.stringContaining(`Ctrl+Z en el tablero recupera lo que borraste después: ${names.join(', ')}.`),
];

test.each([
  ['the next day', DAY],
  ['after the trash was emptied', 5 * DAY],
])(
  'one Ctrl+Z brings back what was deleted since, %s, at rest and in its place, and nothing else',
  async (_, later) => {
    const { clock, disk, page, remove, restart } = await withBackup();
    await remove(page, 'two', 'three');
    page.rename('one', 'today');
    await clock.advance(later);
    // Only the five-day case runs its tombstones through the purge; the outcome must be the same
    // after it.
    if (later > 2 * DAY) {
      const marks = { ...page.session.live.KB.tombstones };
      page.session.kbAplicaPurga(Object.keys(marks), marks);
      await clock.advance(5000);
    }

    const next = await restart(page);
    expect([inOrder(next), disk().titles, next.news, next.toasts]).toEqual([
      'today,four',
      'four,today',
      told('«two»', '«three»'),
      [],
    ]);
    next.session.kbUndoLast();
    await clock.advance(5000);
    expect([inOrder(next), disk().titles]).toEqual(['today,two,three,four', 'four,three,today,two']);
    const two = next.cardCalled('two');
    // In the backup this card was running as e1; it returns with its words but without that
    // execution.
    expect(two).toMatchObject({ content: 'words', runState: 'idle' });
    expect(two).not.toHaveProperty('executionId');

    // The same backup returns twice more. With both cards back there is nothing to tell, but a
    // fresh deletion of `two` is told anew, although this file was met before.
    const last = await restart(next);
    expect([inOrder(last), last.news]).toEqual(['today,two,three,four', []]);
    await remove(last, 'two');
    expect((await restart(last)).news).toEqual(told('«two»'));
  },
);

test.each(['page storage', 'the profile'])('it takes no more than %s to know what was deleted', async (kept) => {
  const { folder, page, remove, restore, restart } = await withBackup();
  await remove(page, 'two');
  page.rename('one', 'today');
  const next = await restart(page, () => {
    restore();
    if (kept === 'the profile') page.storage.clear();
    else for (const name of fs.readdirSync(folder.profile)) fs.rmSync(join(folder.profile, name));
  });
  expect([inOrder(next), next.news]).toEqual(['today,three,four', told('«two»')]);
  // Also after another start, where the disk holds today's board.
  const last = await restart(next, () => {});
  expect(last.news).toEqual([]);
  // The offer survives a further start. The first undo brings `two` back; the second takes back
  // only the rename and leaves the card in place.
  last.session.kbUndoLast();
  expect(inOrder(last)).toBe('today,two,three,four');
  last.session.kbUndoLast();
  expect(inOrder(last)).toBe('one,two,three,four');
});

test('a card that was deleted so long ago that no record of it is left does not come back to work by itself', async () => {
  const { clock, page, remove, restart } = await withBackup();
  await remove(page, 'two');
  // The document and the page state each hold a record of purged cards. Both are cleared, so no
  // mark is left to explain why `two` is absent.
  Object.assign(page.session.live.KB, { tombstones: {}, purgadas: {} });
  page.state._kbPurgadas = new Map();
  page.session.saveKanban();
  await clock.advance(5000);
  const next = await restart(page);
  expect([inOrder(next), next.news]).toEqual(['one,three,four', told('«two»')]);
});

test('a card that the user has stopped since does not go back to work with the words of the copy', async () => {
  const { clock, page, restart } = await withBackup();
  Object.assign(page.cardCalled('two'), { runState: 'idle', runReqId: null, paradaPorTi: true, content: 'since' });
  page.session.saveKanban();
  await clock.advance(5000);
  const next = await restart(page);
  next.session.kbUndoLast();
  // The undo takes the content from the copy but not its run state: the user's later stop outranks
  // the `running` that the copy holds.
  expect(next.cardCalled('two')).toMatchObject({ content: 'words', runState: 'idle', paradaPorTi: true });
});

test('a card that Ctrl+Z had brought back before is not offered', async () => {
  const { clock, page, remove, restart } = await withBackup();
  await remove(page, 'two');
  // An undo may give the card a new id, while the backup holds it under the former one. It must
  // count as present all the same, or it would be offered again.
  page.session.kbUndoLast();
  await clock.advance(5000);
  const next = await restart(page);
  expect([inOrder(next), next.news]).toEqual(['one,two,three,four', []]);
});

test('a deleted board comes back with its columns and cards, and is shown', async () => {
  const { clock, folder, openPage } = boardFolder();
  const page = openPage();
  page.add(['first']);
  const { KB } = page.session.live;
  const [board] = KB.boards;
  if (!board) throw new Error('There is no board.');
  const card = { ...page.cardCalled('first'), id: 'k2', title: 'second' };
  const other = { ...structuredClone(board), id: 'b2', name: 'Casa', cards: { k2: card } };
  other.cardOrder = { waiting: ['k2'] };
  KB.boards.push(other);
  page.session.saveKanban();
  await clock.advance(5000);
  const backup = folder.text(BOARD);
  // The board is removed by hand, which leaves a tombstone for its card but none for the board
  // itself. The notice must still name both, and the undo must switch from the remaining board to
  // b2.
  KB.boards.pop();
  Object.assign(KB, { activeId: board.id, tombstones: { k2: clock.now() } });
  page.session.saveKanban();
  await clock.advance(5000);
  page.session.kbFlushDisk();
  for (const copy of [BOARD, `${BOARD}.bak`]) folder.putText(copy, backup);

  const next = openPage({ storage: page.storage });
  expect(next.news).toEqual(told('«second»', '«Casa»'));
  next.session.kbUndoLast();
  expect([inOrder(next), next.session.live.KB.activeId]).toEqual(['first | second', 'b2']);
});

test('a late file in the middle of work: own steps are undone before what it says of other cards, and that can be undone', async () => {
  const { clock, page, remove, restore } = await withBackup();
  await remove(page, 'two');
  page.cardCalled('four').content = 'written since';
  page.session.saveKanban();
  await clock.advance(5000);
  // The ring is emptied, so the steps below come only from the rename and the late file.
  page.state.kbUndo = [];
  page.rename('one', 'renamed');
  await clock.advance(5000);
  restore();
  page.session.onOutsideWrite();
  await clock.advance(5000);
  expect(page.news).toEqual([expect.stringMatching(/después: «two»\.$/)]);
  const steps = ['one', 'two', 'three'].map(() => {
    page.session.kbUndoLast();
    return [inOrder(page), page.cardCalled('four').content];
  });
  // The newest step brings back the deleted card, the next takes back the user's own rename, and
  // only the third gives `four` the empty content of the old copy. One more undo returns to the
  // second state.
  expect(steps).toEqual([
    ['renamed,two,three,four', 'written since'],
    ['one,two,three,four', 'written since'],
    ['one,two,three,four', ''],
  ]);
  page.session.kbUndoLast();
  expect([inOrder(page), page.cardCalled('four').content]).toEqual(steps[1]);
});

test('an old copy without a past brings back no card that is at work, and says that it brings back any', async () => {
  const { clock, folder, page, remove, restart } = await withBackup();
  const { _zuvTgLinaje: _past, ...old } = JSON.parse(folder.text(BOARD));
  // The order sets the two cards apart: `two` loses its records, while `three` is deleted after
  // the clearing and keeps its own. As the copy lacks `_zuvTgLinaje`, `two` now comes back by
  // itself, at rest, whereas `three` stays deleted and is merely offered.
  await remove(page, 'two');
  Object.assign(page.session.live.KB, { tombstones: {}, purgadas: {} });
  page.state._kbPurgadas = new Map();
  page.session.saveKanban();
  await clock.advance(5000);
  await remove(page, 'three');
  const next = await restart(page, () => {
    for (const copy of [BOARD, `${BOARD}.bak`]) folder.putText(copy, JSON.stringify(old));
  });
  expect(next.cardCalled('two')).toMatchObject({ runState: 'idle', content: 'words' });
  expect([inOrder(next), next.news]).toEqual(['one,four,two', told('«three»')]);
  expect(next.news[0]).toContain('Se conserva el tuyo, con las tarjetas que solo ella tenía. Ctrl+Z');
});

test('however much was deleted, a late file is told of once', async () => {
  const { clock, folder, openPage } = boardFolder();
  const page = openPage();
  page.add(Array.from({ length: 1200 }, (_, at) => `card ${at}`));
  await clock.advance(5000);
  const late = folder.text(BOARD);
  const { KB } = page.session.live;
  const [board] = KB.boards;
  // All 1200 cards are marked as deleted, then the same old file arrives twice, a minute apart;
  // the second arrival must add no news.
  KB.tombstones = Object.fromEntries(Object.keys(board?.cards ?? {}).map((id) => [id, clock.now()]));
  Object.assign(board ?? {}, { cards: {}, cardOrder: {} });
  page.session.saveKanban();
  for (let time = 0; time < 2; time++) {
    await clock.advance(MINUTE);
    for (const copy of [BOARD, `${BOARD}.bak`]) folder.putText(copy, late);
    page.session.onOutsideWrite();
  }
  await clock.advance(MINUTE);
  expect(page.news).toHaveLength(1);
});

test('a file that comes right after a deletion brings no card back twice', async () => {
  const { clock, page, remove, restore } = await withBackup();
  await remove(page, 'two');
  restore();
  page.session.onOutsideWrite();
  await clock.advance(5000);
  // The deletion has an undo step of its own, and the late file holds the same card. Once one undo
  // has restored it, the next must not add a second `two`.
  for (let steps = 0; steps < 2; steps++) {
    page.session.kbUndoLast();
    expect(inOrder(page)).toBe('one,two,three,four');
  }
});

test('a late file that a sync client brings over and over is told of once', async () => {
  const { clock, disk, page, remove, restart, restore } = await withBackup();
  await remove(page, 'two');
  // Each round the file brings the deleted card and the old content of `four`; the page must keep
  // its own state and speak only once.
  for (let day = 0; day < 5; day++) {
    page.cardCalled('four').content = `day ${day}`;
    page.session.saveKanban();
    await clock.advance(5000);
    restore();
    page.session.onOutsideWrite();
    await clock.advance(DAY);
  }
  expect([page.news, page.toasts]).toEqual([told('«two»'), []]);
  expect([page.titles(), disk().titles]).toEqual(['four,one,three', 'four,one,three']);
  const next = await restart(page);
  expect([next.news, next.toasts]).toEqual([[], []]);
  next.session.kbUndoLast();
  // One undo restores the card and keeps the last edit: the five rounds count from 0 to 4, so `day
  // 4` is the newest content.
  expect([next.titles(), next.cardCalled('four').content]).toEqual(['four,one,three,two', 'day 4']);
});
