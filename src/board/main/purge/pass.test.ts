/*
 * Runs purge passes through `kb:purge` and checks the report, the snapshots that remain and the
 * number of writes. The chats are mocks, and faults or saves are slipped in through the members
 * that a pass awaits, because the board may change between emptying a chat and confirming its
 * card. A pass that confirms nothing must leave the work open for the next one, so many tests run
 * a second pass and compare.
 */
import { writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { boardWith, cardMessage, replaceBoard, startBoard } from '../../../../test/trash.ts';
import { HOUR } from '../../../base/durations.ts';
import { yieldToLoop } from '../../../base/main/loop.ts';
import { zuvPaths } from '../../../workspaces/main/index.ts';

/**
 * The report of a pass with nothing to tell. The tests spread it and override what they expect to
 * differ, so a stray entry in another field fails them too.
 */
const NOTHING = { ids: [], marcas: {}, registro: [], incoherentes: [], bloqueada: false, nuevos: 0 };
const LONG_AGO = 1000;

async function withExpiredCard(options?: Parameters<typeof startBoard>[0]) {
  const board = startBoard(options, ['live', 'gone', 'recent']);
  // With a limit of 48 hours, `gone` expired long ago, while `recent` has a single millisecond
  // left and must still be kept.
  await board.save({ cards: ['live'], tombstones: { gone: LONG_AGO, recent: board.clock.now() - 48 * HOUR + 1 } });
  return board;
}

test('an expired card is emptied in chats and photos, and reported until its tombstone goes', async () => {
  const { invoke, call, chats, cardsOnDisk, save } = await withExpiredCard();
  await call('kb:recuerdo-save', { json: JSON.stringify(boardWith({ cards: ['live', 'gone'] })) });
  const report = { ...NOTHING, ids: ['gone'], marcas: { gone: LONG_AGO } };
  expect(await invoke('kb:purge')).toEqual({ ...report, nuevos: 1 });
  expect(cardsOnDisk()).toEqual(['live', 'recent']);
  // The lookahead rejects any trace of `gone` in the photo, and the rest demands that `live` is
  // still in it.
  expect(JSON.stringify(await call('kb:recuerdo-load'))).toMatch(/^(?!.*gone).*live/);

  // The tombstone is still on the board, so the card is reported again, but it is confirmed
  // already: `nuevos` is back at 0 and no chat is written.
  expect(await invoke('kb:purge')).toEqual(report);
  // The page records the card in `purgadas` and drops its tombstone, which ends the reporting.
  await save({ cards: ['live'], purgadas: { gone: 1 } });
  expect(await invoke('kb:purge')).toEqual(NOTHING);
  expect(chats.writeConvFull).toHaveBeenCalledOnce();
});

test('a confirmation holds for one tombstone, whatever its id and value', async () => {
  const { invoke, save, chats } = startBoard();
  // Neither value is a usable time, and both count as expired.
  for (const mark of [null, 'yesterday']) {
    // `Object.fromEntries` makes `__proto__` a property of its own, where an object literal would
    // set the prototype and lose the tombstone.
    const tombstones = Object.fromEntries([['__proto__', mark]]);
    await save({ tombstones });
    expect(await invoke('kb:purge')).toEqual({ ...NOTHING, ids: ['__proto__'], marcas: tombstones, nuevos: 1 });
  }
  // The second mark differs from the confirmed one, so the same id is purged and written afresh.
  expect(chats.writeConvFull).toHaveBeenCalledTimes(2);
});

type Chats = ReturnType<typeof startBoard>['chats'];

// Each row breaks one member of the chats and gives the report that must follow. Only read-only
// chats set `bloqueada`. In the row about the walk, `mockReturnValue` returns the mock itself, so
// `&& 0` makes the edit resolve to 0.
test.each<[string, (chats: Chats) => unknown, object]>([
  ['are read-only', (chats) => chats.isReadOnly.mockReturnValue(true), { ...NOTHING, bloqueada: true }],
  ['cannot be loaded', (chats) => chats.isLoaded.mockReturnValue(false), NOTHING],
  ['cannot be written', (chats) => chats.convWriteFailed.mockReturnValue(true), NOTHING],
  [
    'turn read-only during the walk',
    (chats) => chats.editEach.mockImplementation(async () => chats.isReadOnly.mockReturnValue(true) && 0),
    { ...NOTHING, bloqueada: true },
  ],
  [
    'fail to reach the device',
    (chats) => chats.convFlushedRef.mockRejectedValue(new Error('EIO')),
    { ids: [], error: 'EIO' },
  ],
])('nothing is confirmed while the chats %s, and the next pass makes up for it', async (_, spoil, answer) => {
  const { invoke, chats, cardsOnDisk } = await withExpiredCard();
  spoil(chats);
  expect(await invoke('kb:purge')).toEqual(answer);
  // Takes the fault away, so the next pass meets working chats.
  for (const member of Object.values(chats)) member.mockReset();
  // `nuevos` is 1 here, which shows that the failed pass had not confirmed the card.
  expect(await invoke('kb:purge')).toMatchObject({ ids: ['gone'], nuevos: 1 });
  expect(cardsOnDisk()).toEqual(['live', 'recent']);
});

// The same EINVAL counts as a failure on the file but not on the folder, where it means that the
// system cannot flush folders at all. EIO on the folder is a real fault and holds the confirmation
// back.
test.each([
  ['the file', 'conversations.json', 'EINVAL', []],
  ['its folder', '.zuv', 'EIO', []],
  ['a folder that no system call can flush', '.zuv', 'EINVAL', ['gone']],
])('on the desktop a pass waits for the flush of %s', async (_, failing, code, ids) => {
  const fs = watchedFs(({ name, path }) => {
    if (name === 'fsync' && path.endsWith(failing)) throw systemError(code);
  });
  const { invoke, world } = await withExpiredCard({ modes: {}, services: { fs } });
  // Puts a file in place for the pass to flush, here and in the next test.
  writeFileSync(zuvPaths(world.root).conv, '[]');
  expect(await invoke('kb:purge')).toMatchObject({ ids });
});

test('a write that starts during the flush does not hide that the pass’s own failed', async () => {
  const fs = watchedFs(({ name, path }) => {
    // Plays a later write that clears the failure mark in the middle of the flush. `board` is
    // declared below, but it is not read before the path matches, which happens during the pass.
    if (name === 'fsync' && path.endsWith('conversations.json')) board.chats.convWriteFailed.mockReturnValue(false);
  });
  const board = await withExpiredCard({ modes: {}, services: { fs } });
  writeFileSync(zuvPaths(board.world.root).conv, '[]');
  board.chats.convWriteFailed.mockReturnValue(true);
  // Asking about the failure after the flush alone would find it cleared and wrongly confirm
  // `gone`.
  expect(await board.invoke('kb:purge')).toEqual(NOTHING);
});

test('a card that is deleted again while the pass waits is not confirmed', async () => {
  const { invoke, chats, save } = await withExpiredCard();
  // The pass awaits this member after emptying the chats, so the save lands just before the
  // confirmation. The new tombstone has expired too, but it is not the one that the pass worked
  // for.
  chats.convFlushedRef.mockImplementationOnce(async () => void (await save({ tombstones: { gone: LONG_AGO + 1 } })));
  expect(await invoke('kb:purge')).toEqual(NOTHING);
});

test('a card that comes back with its old tombstone while the pass waits is not confirmed', async () => {
  const { invoke, chats, save } = await withExpiredCard();
  chats.convFlushedRef.mockImplementationOnce(
    async () => void (await save({ cards: ['gone'], tombstones: { gone: LONG_AGO } })),
  );
  // The tombstone's value is unchanged, so comparing marks would not notice the return. The card
  // is on the board, which makes its tombstone an incoherence, and that is the one piece of news.
  expect(await invoke('kb:purge')).toEqual({ ...NOTHING, incoherentes: ['gone'], nuevos: 1 });
});

test('a card that comes back during the walk keeps the snapshots that were not reached', async () => {
  const { invoke, chats, list, save, cardsOnDisk } = await withExpiredCard();
  chats.editEach.mockImplementationOnce(async (edit) => {
    for (const chat of list) {
      edit(chat);
      // From here on the card is alive, so the next edit sees another board and drops it from the
      // ids to empty.
      await save({ cards: ['live', 'gone'] });
    }
    // The card ends as expired as it began. It must still not be confirmed, because the chats
    // passed meanwhile kept its snapshot.
    await save({ tombstones: { gone: LONG_AGO } });
    return 0;
  });
  expect(await invoke('kb:purge')).toEqual(NOTHING);
  expect(cardsOnDisk()).toContain('gone');
});

test('the tombstone of a living card empties nothing, and is news once', async () => {
  const { invoke, save, chats } = startBoard({}, ['live']);
  await save({ cards: ['live'], tombstones: { live: LONG_AGO } });
  expect(await invoke('kb:purge')).toEqual({ ...NOTHING, incoherentes: ['live'], nuevos: 1 });
  expect(await invoke('kb:purge')).toEqual({ ...NOTHING, incoherentes: ['live'] });
  // A living card is kept, so no id is left to purge and the pass ends before it walks the chats.
  expect(chats.editEach).not.toHaveBeenCalled();
});

test('a task keeps its snapshot until its last card has left the trash', async () => {
  const { invoke, list, clock, cardsOnDisk } = await withExpiredCard();
  list.push({
    id: 'task',
    messages: [{ ...cardMessage('task'), kbCard: undefined, _ownedCardIds: ['gone', 'recent'] }],
  });
  await invoke('kb:purge');
  // `gone` is purged, but `recent` is still in the trash and keeps the task that both own.
  expect(cardsOnDisk()).toEqual(['live', 'recent', 'task']);
  // No pass is asked for here. The one planned for the moment when `recent` expires runs by itself
  // and takes the task along.
  await clock.advance(5000);
  expect(cardsOnDisk()).toEqual(['live']);
});

test('the register leaves a task its snapshot while another of its cards is alive or in the trash', async () => {
  const { invoke, list, save, clock, cardsOnDisk } = startBoard();
  const task = (id: string) => ({ ...cardMessage(id), kbCard: undefined, _ownedCardIds: ['old', id] });
  // All three tasks also belong to the purged `old`. The other owner decides: one is on the board,
  // one in the trash, and `vanished` is in neither, so its task is emptied.
  list.push({ id: 'tasks', messages: ['live', 'recent', 'vanished'].map(task) });
  await save({ cards: ['live'], tombstones: { recent: clock.now() }, purgadas: { old: 1 } });
  await invoke('kb:purge');
  expect(cardsOnDisk()).toEqual(['live', 'recent']);
});

test('the register empties restored chats, and says so only once they are written', async () => {
  const { invoke, chats, world, clock, cardsOnDisk } = startBoard({}, ['old', 'back', 'again']);
  const purgadas = { old: 1, back: 1, again: 1 };
  // All three are in the register, but `back` is on the board and `again` is freshly in the trash,
  // so only `old` may be emptied.
  replaceBoard(world, 5, { cards: ['back'], tombstones: { again: clock.now() }, purgadas });
  chats.convWriteFailed.mockReturnValue(true);
  expect(await invoke('kb:purge')).toEqual(NOTHING);
  chats.convWriteFailed.mockReset();
  // The failed write left `old` unreported, and this pass makes up for it. Once reported, it does
  // not appear again.
  expect(await invoke('kb:purge')).toEqual({ ...NOTHING, registro: ['old'] });
  expect(cardsOnDisk()).toEqual(['back', 'again']);
  expect(await invoke('kb:purge')).toEqual(NOTHING);
});

test('a card that came back while its register waited for a write is not reported, and stays in the photos', async () => {
  const { invoke, call, chats, clock, save } = startBoard({}, ['old', 'back', 'again']);
  await save({ purgadas: { old: 1, back: 1, again: 1 } });
  chats.convWriteFailed.mockReturnValue(true);
  await invoke('kb:purge');
  chats.convWriteFailed.mockReset();
  const json = JSON.stringify(boardWith({ cards: ['back', 'again'] }));
  await call('kb:recuerdo-save', { json });
  // Two of the three cards that were waiting for a write are kept again, so what the failed pass
  // had set out to purge no longer holds for them.
  await save({ cards: ['back'], tombstones: { again: clock.now() }, purgadas: { old: 1 } });
  expect(await invoke('kb:purge')).toEqual({ ...NOTHING, registro: ['old'] });
  // The photo comes back unchanged: cleaning it by the earlier register would have emptied both
  // cards.
  expect(await call('kb:recuerdo-load')).toMatchObject({ json });
});

test('passes never overlap', async () => {
  const { invoke, chats } = await withExpiredCard();
  let release = () => {};
  // Holds the first pass at its flush until `release` is called.
  chats.convFlushedRef.mockImplementationOnce(() => new Promise((resolve) => (release = resolve)));
  const passes = Promise.all([invoke('kb:purge'), invoke('kb:purge')]);
  // Lets the first pass reach the flush. Before that `release` is still the empty function, and
  // calling it would leave the pass waiting forever.
  await yieldToLoop();
  release();
  // The second pass starts after the first has confirmed `gone`, so it reports the card without
  // counting it as new and writes nothing.
  expect(await passes).toMatchObject([{ nuevos: 1 }, { ids: ['gone'], nuevos: 0 }]);
  expect(chats.writeConvFull).toHaveBeenCalledOnce();
});
