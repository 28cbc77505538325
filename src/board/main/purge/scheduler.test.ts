/*
 * Runs the purge timer and its passes against a test clock, so that due times can be checked to
 * the millisecond. Saving a board arms the timer, `clock.advance` lets it fire, and the outcome
 * shows in the cards on disk, the `kb:purged` messages to the window or the recorded pass times.
 * The chats are mocks, which lets a test fail a write, keep the chats unloaded or slip a save into
 * the middle of a pass.
 */
import { expect, test } from 'vitest';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { boardWith, replaceBoard, startBoard } from '../../../../test/trash.ts';
import { createWorld } from '../../../../test/world.ts';
import { DAY, HOUR, MINUTE } from '../../../base/durations.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';

/** Chats that never load: every pass asks for them, and so tells its time. */
function withPassTimes(board = startBoard()) {
  const passes: number[] = [];
  board.chats.isLoaded.mockReturnValue(false);
  // A pass asks for this load when the chats are neither loaded nor read-only. `isLoaded` stays
  // false afterwards, so these passes purge nothing and bring no news, which makes the idle waits
  // visible.
  board.chats.loadWithoutPage.mockImplementation(async () => void passes.push(board.clock.monotonic()));
  return { ...board, passes };
}

// A tombstone 45 hours old has 48 - 45 = 3 hours left and is met exactly; one of 18 hours has 30
// left, which is cut to 6. An expired one and one dated in the future both get the 5 second wait.
test.each([
  ['3 hours before its expiry', -45 * HOUR, 3 * HOUR],
  ['30 hours before its expiry', -18 * HOUR, 6 * HOUR],
  ['expired', -49 * HOUR, 5000],
  ['dated 10 days ahead', 10 * DAY, 5000],
])('the first pass for a tombstone that is %s', async (_, age, due) => {
  const { save, clock, passes } = withPassTimes();
  await save({ tombstones: { k1: clock.now() + age } });
  await clock.advance(due);
  expect(passes).toEqual([due]);
});

test('a card is purged at its 48th hour and the page is told until it lets go', async () => {
  const { save, clock, window, cardsOnDisk } = startBoard({}, ['k1']);
  const deletedAt = clock.now();
  await save({ tombstones: { k1: deletedAt } });
  await clock.advance(48 * HOUR - 1);
  expect(cardsOnDisk()).toEqual(['k1']);
  expect(window.send).not.toHaveBeenCalled();
  await clock.advance(1);
  expect(cardsOnDisk()).toEqual([]);
  // After news the scheduler waits 5 seconds, finds the tombstone still expired and waits 5 more.
  // The second pass repeats the confirmed id with the same mark, hence two equal notices.
  await clock.advance(10_000);
  const notice = [
    'kb:purged',
    { ids: ['k1'], marcas: { k1: deletedAt }, registro: [], incoherentes: [], bloqueada: false },
  ];
  expect(window.send.mock.calls).toEqual([notice, notice]);
  // The card moves from the tombstones to the register. Its chats are husks already, so the
  // register has nothing to empty and `registro` gives no reason for a third notice.
  await save({ purgadas: { k1: clock.now() } });
  await clock.advance(DAY);
  expect(window.send).toHaveBeenCalledTimes(2);
});

test.each([
  ['read-only chats', [], { bloqueada: true }],
  ['the tombstone of a living card', ['k1'], { incoherentes: ['k1'] }],
])('the page hears of %s although nothing was purged', async (_, cards, notice) => {
  const { save, clock, chats, window } = startBoard();
  chats.isReadOnly.mockReturnValue(cards.length === 0);
  await save({ cards, tombstones: { k1: 0 } });
  await clock.advance(5000);
  expect(window.send.mock.calls).toMatchObject([['kb:purged', { ids: [], ...notice }]]);
});

test('a timed pass spares a card that a save brings back during its walk', async () => {
  const { save, clock, chats, list, cardsOnDisk } = startBoard({}, ['k1']);
  await save({ tombstones: { k1: 0 } });
  // This is the durable purge's walk: the register step skips k1 as long as its tombstone stands.
  // The edit runs after the save, so it has to consult the latest board, not the one the pass
  // began with.
  chats.editEach.mockImplementationOnce(async (edit) => {
    await save({ cards: ['k1'] });
    return list.reduce((sum, chat) => sum + edit(chat), 0);
  });
  await clock.advance(5000);
  expect(chats.writeConvFull).toHaveBeenCalledOnce();
  expect(cardsOnDisk()).toEqual(['k1']);
});

test('passes without news grow apart, up to 32 minutes, but never past another expiry', async () => {
  const { save, clock, passes } = withPassTimes();
  await save({ tombstones: { k1: 0, k2: clock.now() - 48 * HOUR + 100 * MINUTE } });
  await clock.advance(101 * MINUTE);
  // Each gap is the idle wait plus the 5 seconds that `schedule` adds for an expired tombstone, so
  // those are taken off.
  const gaps = passes.slice(1, -1).map((time, at) => (time - (passes[at] ?? 0) - 5000) / MINUTE);
  expect(gaps).toEqual([1, 2, 4, 8, 16, 32, 32]);
  // The eighth pass ends at 95 minutes and 40 seconds. Another 32 minutes would overshoot k2, so
  // the wait is cut to 4 minutes 20 and the pass follows 5 seconds later.
  expect(passes.at(-1)).toBe(100 * MINUTE + 5000);
});

test('saves never postpone a pass, and bring one forward that waits', async () => {
  const { save, clock, passes } = withPassTimes();
  for (let second = 0; second < 12; second += 2) {
    await save({ tombstones: { k1: 0 } });
    await clock.advance(2000);
  }
  // The save at 0 sets the pass for 5 s, and those at 2 and 4 s leave it alone. The idle wait
  // would then last until 65 s, but the save at 6 s replaces it with a pass at 11 s.
  expect(passes).toEqual([5000, 11_000]);
});

test('a board that cannot be read, or has no root yet, is looked at again every minute', async () => {
  let refuses = true;
  const world = createWorld();
  const fs = watchedFs(({ path }) => {
    if (refuses && path.includes('kanban.json')) throw systemError('EIO');
  });
  const { clock, passes } = withPassTimes(startBoard({ world, services: { fs } }));
  replaceBoard(world, 1, { tombstones: { k1: 0 } });
  await clock.advance(2 * MINUTE);
  refuses = false;
  dataRoot.zuvRootPath = null;
  await clock.advance(MINUTE);
  dataRoot.zuvRootPath = world.root;
  await clock.advance(MINUTE + 5000);
  // Minute 3 found no root, minute 4 reads the board, and the expired tombstone adds its 5
  // seconds.
  expect(passes).toEqual([4 * MINUTE + 5000]);
});

test('a register keeps passes coming until the chats are written, even one that arrives during a pass', async () => {
  const { clock, chats, window, save, cardsOnDisk } = startBoard({}, ['k1', 'k2']);
  await save({ purgadas: { k1: 1 } });
  chats.convWriteFailed.mockReturnValue(true);
  await clock.advance(10 * MINUTE);
  expect(window.send).not.toHaveBeenCalled();
  chats.convWriteFailed.mockReset();
  // This save lands after the pass has cleared `registerIsNew`, so the flag must outlive the pass
  // for k2 to get one of its own.
  chats.convFlushedRef.mockImplementationOnce(async () => void (await save({ purgadas: { k1: 1, k2: 1 } })));
  await clock.advance(HOUR);
  // k1 is listed twice because a walk that changes anything marks all the registered cards it was
  // given as unwritten, not just k2.
  expect(window.send.mock.calls.map(([, notice]) => notice)).toMatchObject([
    { registro: ['k1'] },
    { registro: ['k1', 'k2'] },
  ]);
  expect(cardsOnDisk()).toEqual([]);
  chats.editEach.mockClear();
  await clock.advance(DAY);
  expect(chats.editEach).not.toHaveBeenCalled();
});

test('undo photos that could not be cleaned are tried again without a tombstone', async () => {
  let refuses = false;
  const fs = watchedFs(({ name, path }) => {
    if (refuses && name === 'rename' && path.includes('recuerdo')) throw systemError('EIO');
  });
  const { clock, save, call, invoke } = startBoard({ services: { fs } });
  await call('kb:recuerdo-save', { json: JSON.stringify(boardWith({ cards: ['live', 'gone'] })) });
  await save({ purgadas: { gone: 1 } });
  refuses = true;
  await invoke('kb:purge');
  refuses = false;
  expect(JSON.stringify(await call('kb:recuerdo-load'))).toContain('gone');
  // The failed clean-up left `photosDirty` set, so `isOwed` keeps a pass coming although the board
  // has no tombstone.
  await clock.advance(MINUTE);
  expect(JSON.stringify(await call('kb:recuerdo-load'))).not.toContain('gone');
});
