/*
 * Opens pages on one shared folder, lets another writer get there first, and checks what a page
 * shows, what is on disk, which notices appear and what Undo gives back. An edit is made in a
 * page's live board and reaches the file when `save` moves the clock, so the order of edits and
 * `save` calls decides who wrote first. Writers that are not pages are played by putting a file
 * into the folder, at times followed by `onOutsideWrite`. A restart is a new page opened with the
 * storage of the old one.
 */
import { expect, test } from 'vitest';
import { type BoardPage, boardFolder } from '../../../../test/board-session.ts';
import { BOARD } from '../../../../test/board-store.ts';
import { putOnTop } from '../../live/order.ts';
import type { Board } from '../../records.ts';

/**
 * Gives the live array and not a copy, so the table below can reverse a board's order through it.
 */
const orderOf = ({ live }: BoardPage['session']) => live.KB.boards[0]?.cardOrder.waiting ?? [];

const columnsOf = ({ session }: BoardPage) => session.live.KB.boards[0]?.cols.map(({ title }) => title);

/**
 * The bare notice. When an own edit had to give way the text goes on to mention Undo, so an exact
 * match with this one also shows that no such loss was reported.
 */
const TOLD = 'El tablero se ha actualizado desde la carpeta';

/** Two pages that both show the cards "a" and "b". */
async function twoPages() {
  const folder = boardFolder();
  const other = folder.openPage();
  other.add(['a', 'b']);
  // The first page's cards must be on disk before the second page opens, or the two would not
  // start from the same board.
  await folder.clock.advance(5000);
  const page = folder.openPage();
  // Both pages hang on this one clock, so a single `save` gives both of them time to write.
  return { ...folder, page, other, save: () => folder.clock.advance(5000) };
}

// The expected title strings are in alphabetical order, not in board order: `a` renamed to `ours`
// comes after `b`.
test('what another computer adds comes in, and the own edit outlives the next undo', async () => {
  const { disk, page, other, save } = await twoPages();
  other.add(['theirs']);
  await save();
  page.rename('a', 'ours');
  await save();
  expect(page.titles()).toBe('b,ours,theirs');
  expect(disk().titles).toBe('b,ours,theirs');
  expect(page.toasts).toEqual([TOLD]);
  // The step takes back the rename and leaves `theirs` alone. The disk is checked without moving
  // the clock, so an undo has to be written at once.
  page.session.kbUndoLast();
  expect(page.titles()).toBe('a,b,theirs');
  expect(disk().titles).toBe('a,b,theirs');
});

test('what was made here is undone, though another computer has written since', async () => {
  const { disk, page, other, save } = await twoPages();
  // Read anew on every call, so the count stays right even if an adoption or an undo puts another
  // array in place.
  const columns = () => page.session.live.KB.boards[0]?.cols ?? [];
  page.add(['new']);
  await save();
  other.add(['theirs']);
  await save();
  columns().push({ id: 'own', title: 'own', color: '#fff' });
  page.add(['newer'], 'own');
  await save();
  expect(page.titles()).toBe('a,b,new,newer,theirs');
  // The column and `newer` were saved together and form one step: five columns become four, and
  // `new`, from an earlier save, stays.
  page.session.kbUndoLast();
  expect([page.titles(), columns().length]).toEqual(['a,b,new,theirs', 4]);
  other.rename('a', 'also theirs');
  await save();
  // This step is older than both writes of the other page, so it must remove `new` without
  // touching `theirs` or the new title of `a`.
  page.session.kbUndoLast();
  await save();
  expect([page.titles(), disk().titles]).toEqual(['also theirs,b,theirs', 'also theirs,b,theirs']);
});

test('what was written here is undone, though another computer has moved the card since', async () => {
  const { page, other, save } = await twoPages();
  const [board] = other.session.live.KB.boards;
  page.rename('a', 'ours');
  await save();
  // The move comes after the rename is on disk, so the other page changes the place of a card
  // whose title was written here.
  if (board) putOnTop(board, 'done', other.cardCalled('a'));
  other.session.saveKanban();
  await save();
  page.add(['new']);
  await save();
  page.session.kbUndoLast();
  expect([page.titles(), page.cardCalled('ours').column]).toEqual(['b,ours', 'done']);
  // The first undo took back `new`; this one reaches the rename. The title returns to `a`, but the
  // card stays in `done`, because the move was not made here.
  page.session.kbUndoLast();
  expect([page.titles(), page.cardCalled('a').column]).toEqual(['a,b', 'done']);
});

test('where both changed a card, the own version is one undo away, and takes nothing else back', async () => {
  const { disk, page, other, save } = await twoPages();
  // Kept to compare identity: a running turn knows its card by the object, so adoption and undo
  // must both write into this one instead of replacing it.
  const held = page.cardCalled('a');
  other.rename('a', 'theirs');
  // Only the other page changes `b`, so `a` is the one conflict. Undo must bring back `ours` and
  // still leave `also theirs` in place.
  other.rename('b', 'also theirs');
  await save();
  page.rename('a', 'ours');
  await save();
  expect(page.titles()).toBe('also theirs,theirs');
  expect(page.cardCalled('theirs')).toBe(held);
  expect(page.toasts).toEqual([`${TOLD}; lo que tenías sin guardar queda en Deshacer`]);
  // The photo holds only the card that gave way; `b`, which was not changed here, is not in it.
  expect(page.keptPhotos()).toEqual(['ours']);
  page.session.kbUndoLast();
  expect(page.titles()).toBe('also theirs,ours');
  expect(held.title).toBe('ours');
  expect(disk().titles).toBe('also theirs,ours');
});

test('what gave way comes back alone after a restart, whatever was written since', async () => {
  const { folder, page, other, openPage, save } = await twoPages();
  page.add(['c']);
  await save();
  other.rename('a', 'theirs');
  await save();
  page.rename('a', 'ours');
  await save();
  expect(page.titles()).toBe('b,c,theirs');
  // Later work on another card, on the very card that gave way and on the board itself. The old
  // step may restore the title only, so the priority and the board's name have to survive it.
  page.rename('b', 'much later work');
  Object.assign(page.cardCalled('theirs'), { priority: 'high' });
  const [board] = page.session.live.KB.boards;
  Object.assign(board ?? {}, { name: 'Casa' });
  page.session.saveKanban();
  await save();
  folder.heal();
  const next = openPage({ storage: page.storage });
  next.add(['new']);
  await save();
  // Drops the step made by adding `new`, so that the next undo meets the one kept from before the
  // restart.
  next.state.kbUndo.pop();
  expect(next.session.kbUndoLast()).toBe(true);
  expect(next.titles()).toBe('c,much later work,new,ours');
  expect([next.cardCalled('ours').priority, next.session.live.KB.boards[0]?.name]).toEqual(['high', 'Casa']);
});

// Each row gives a change and a way to look at its result. The order row leaves out `k9`, which
// the other computer puts into the same list, and compares only the cards both sides had.
test.each<[string, (page: BoardPage) => unknown, (page: BoardPage) => unknown]>([
  ['a title', (page) => page.rename('a', 'ours'), (page) => page.cardCalled('ours').title],
  [
    'a place',
    (page) => putOnTop(page.session.live.KB.boards[0] as Board, 'done', page.cardCalled('a')),
    (page) => page.cardCalled('a').column,
  ],
  [
    'an order',
    ({ session }) => orderOf(session).reverse(),
    ({ session }) => orderOf(session).filter((id) => id !== 'k9'),
  ],
  ['a deleted column', ({ session }) => session.live.KB.boards[0]?.cols.pop(), (page) => columnsOf(page)],
  [
    'a new template',
    ({ session }) => session.live.KB.templates.push({ id: 't', title: 't' } as never),
    ({ session }) => session.live.KB.templates.length,
  ],
])('%s outlives a file that was built before it, in a page and in its next start', async (_what, change, look) => {
  const { disk, folder, page, openPage, save } = await twoPages();
  // Saved before the older file is copied, so that file still has the column. The row that pops
  // the last column therefore deletes one that the arriving file would bring back.
  page.session.live.KB.boards[0]?.cols.push({ id: 'own', title: 'own', color: '#fff' });
  page.session.saveKanban();
  await save();
  const { gen } = disk();
  const before = JSON.parse(folder.text(BOARD));
  change(page);
  page.session.saveKanban();
  await save();
  const saved = look(page);
  // The other computer went on from the older board, and its clock is years ahead.
  const [board] = before.value.boards;
  // The stamp is centuries ahead, so a merge that trusted `updatedAt` would prefer this file to
  // the change made here.
  board.cards.k9 = { id: 'k9', title: 'theirs', updatedAt: 9e12 };
  board.cardOrder.waiting.push('k9');
  const lineage = before._zuvTgLinaje;
  // The lineage gains one writer, `wb`, and one change, the new card. The rest stands as it was
  // before `change` ran, so it does not claim to have seen that change.
  const theirs = {
    ...lineage,
    vistos: { ...lineage.vistos, wb: 1 },
    cambios: { ...lineage.cambios, 'tarjeta:k9': 'wb.1' },
  };
  // Nine generations above the file it was built from, so the generation number speaks for it as
  // well, though it lacks the change.
  const arrive = () => folder.putBoth(BOARD, gen + 9, before.value, { _zuvTgLinaje: theirs });
  arrive();
  page.session.onOutsideWrite();
  await save();
  // Shows that the file was really taken in; without this, an unchanged result would prove
  // nothing.
  expect(page.titles()).toContain('theirs');
  expect(look(page)).toEqual(saved);
  // The page may have written its merged board over the file, so the older one is put back for the
  // next start to meet.
  arrive();
  const next = openPage({ storage: page.storage });
  expect(next.titles()).toContain('theirs');
  expect(look(next)).toEqual(look(page));
});

test('an answer that gave way to a stop on another computer is one undo away', async () => {
  const { page, other, save } = await twoPages();
  Object.assign(other.cardCalled('a'), { paradaPorTi: true });
  other.session.saveKanban();
  await save();
  const card = page.cardCalled('a');
  const delivered = { runState: 'done', executionId: 'e1', doneAnswer: { text: 'Hecho' } } as const;
  // The page fills in the answer without having taken in the stop, so the two meet in the next
  // save. The stop wins, and undo must bring back the state, the execution and the answer
  // together.
  Object.assign(card, delivered);
  page.session.saveKanban();
  await save();
  expect([card.doneAnswer, card.paradaPorTi]).toEqual([undefined, true]);
  page.session.kbUndoLast();
  expect(card).toMatchObject(delivered);
});

test('a priority set here and what was written there both stay, and undo takes back the own one alone', async () => {
  const { disk, page, other, save } = await twoPages();
  const lastColumn = ({ session }: BoardPage) => session.live.KB.boards[0]?.cols.at(-1);
  // Leaves an older step below the one under test; an undo that went too far would take this card
  // away too.
  page.add(['before']);
  await save();
  Object.assign(other.cardCalled('a'), { content: 'theirs' });
  Object.assign(lastColumn(other) ?? {}, { title: 'theirs', tituloPropio: true });
  other.session.saveKanban();
  await save();
  const card = page.cardCalled('a');
  // The other page wrote `content` and this one writes `priority` of the same card. Different
  // fields do not compete, so both stay and the notice is the bare one.
  Object.assign(card, { priority: 'high' });
  page.session.saveKanban();
  await save();
  expect(card).toMatchObject({ content: 'theirs', priority: 'high' });
  expect(page.toasts).toEqual([TOLD]);
  page.session.kbUndoLast();
  expect(card).toMatchObject({ content: 'theirs', priority: 'none' });
  expect(lastColumn(page)?.title).toBe('theirs');
  expect(disk().titles).toBe('a,b,before');
});

test('two computers that follow each other come to rest, also while an agent works on a card', async () => {
  const { disk, page, other, save } = await twoPages();
  Object.assign(other.cardCalled('a'), { runState: 'running', executionId: 'e1', runReqId: 'r1' });
  other.session.saveKanban();
  await save();
  const { gen } = disk();
  // If taking over a board counted as a change, each page would answer the other's write with one
  // of its own. After three rounds the generation must still be the one read before the loop.
  for (let look = 0; look < 3; look++) {
    for (const { session } of [page, other]) {
      session.onOutsideWrite();
      await save();
    }
  }
  expect([disk().gen, page.cardCalled('a').runState, other.cardCalled('a').runReqId]).toEqual([gen, 'running', 'r1']);
});

test('the board of another folder is shown, and never mixed with the own one', async () => {
  const { folder, page, save } = await twoPages();
  const boards = [{ id: 'b9', cards: { k9: { id: 'k9', title: 'foreign' } } }];
  // The other `docId` marks this as a different board, so it replaces the shown one and none of
  // the own cards are merged into it.
  folder.putBoth('kanban.json', 50, { boards, docId: 'another' });
  page.rename('a', 'ours');
  await save();
  expect(page.titles()).toBe('foreign');
  expect(page.toasts).toEqual([
    'Esta carpeta tiene su propio tablero: es el que se muestra (el anterior era de otra carpeta)',
  ]);
  // Here the whole own board is kept, with its unsaved rename, but it is not offered as an undo
  // step on top of the foreign board.
  expect(page.keptPhotos()).toEqual(['b,ours']);
  expect(page.session.kbUndoLast()).toBe(false);
  expect(page.titles()).toBe('foreign');
});

test('an older copy in the folder changes no card, and gives back those that only it has', async () => {
  const { disk, folder, page, save } = await twoPages();
  const { gen, value } = disk();
  page.rename('a', 'ours');
  await save();
  page.rename('b', 'ours, too');
  await save();
  const [board] = value.boards;
  // The card is added to `cards` but to no column's order, and must be given back all the same.
  Object.assign(board?.cards ?? {}, { k9: { id: 'k9', title: 'only there' } });
  folder.putBoth('kanban.json', gen, value);
  page.add(['new']);
  await save();
  expect(page.titles()).toBe('new,only there,ours,ours, too');
  expect(disk().titles).toBe(page.titles());
  // Two saves had taken the page to `gen + 2` before the older file came. The next write must go
  // above that, not merely above the generation found in the folder.
  expect(disk().gen).toBeGreaterThan(gen + 2);
  expect(page.undoTitles()[0]).toBe('a,b');
});

test('of an older copy that only adds cards, nothing is said to be in Undo', async () => {
  const { disk, folder, page, save } = await twoPages();
  const { gen, value } = disk();
  page.add(['new']);
  await save();
  const [board] = value.boards;
  // Apart from this card the copy holds `a` and `b` as the page has them, so no version of a card
  // gives way and the notice has no reason to mention Undo.
  Object.assign(board?.cards ?? {}, { k9: { id: 'k9', title: 'only there' } });
  folder.putBoth('kanban.json', gen, value);
  page.add(['newer']);
  await save();
  expect([page.titles(), page.toasts]).toEqual([
    expect.stringContaining('only there'),
    [expect.stringContaining('están en el tuyo')],
  ]);
});

test('a backup put back while the application was closed is one undo away, and the user is told so', async () => {
  const { folder, page, openPage, save } = await twoPages();
  const backup = folder.text(BOARD);
  page.rename('a', 'later');
  await save();
  // The `.bak` is replaced as well, so the later title survives only in the page's storage, which
  // the next page is opened with.
  for (const copy of [BOARD, `${BOARD}.bak`]) folder.putText(copy, backup);
  const next = openPage({ storage: page.storage });
  expect([next.titles(), next.toasts]).toEqual(['b,later', [expect.stringContaining('la copia queda en Deshacer')]]);
  next.session.kbUndoLast();
  expect(next.titles()).toBe('a,b');
});

// The second way sets the field to undefined, and `JSON.stringify` then leaves it out of the file
// altogether.
test.each([
  ['keeps', (file: object) => file],
  ['leaves out', (file: object) => ({ ...file, _zuvTgLinaje: undefined })],
])('what a script wrote that %s the lineage gives way to no file without a trace', async (_how, written) => {
  const { folder, page, save } = await twoPages();
  function arrive(title: string, change: (file: object) => object) {
    // Parsed afresh from the text taken at the start, so the second file does not contain the
    // script's title. `before` and `id` are declared further down, which works because `arrive` is
    // first called after them.
    const file = JSON.parse(before);
    file.value.boards[0].cards[id].title = title;
    for (const copy of [BOARD, `${BOARD}.bak`]) folder.putText(copy, JSON.stringify(change(file)));
    page.session.onOutsideWrite();
    return save();
  }
  const before = folder.text(BOARD);
  const { id } = page.cardCalled('a');
  await arrive('by script', written);
  expect(page.titles()).toBe('b,by script');
  const { vistos, cambios } = JSON.parse(before)._zuvTgLinaje;
  // Claims a newer title by `wb` without any trace of the script's write. The script's title was
  // not typed in this page either, yet it must remain one undo away.
  const theirs = { vistos: { ...vistos, wb: 1 }, cambios: { ...cambios, [`title:${id}`]: 'wb.1' } };
  await arrive('theirs', (file) => ({ ...file, _zuvTgGen: 9, _zuvTgLinaje: theirs }));
  expect(page.titles()).toBe('b,theirs');
  page.session.kbUndoLast();
  expect(page.titles()).toBe('b,by script');
});

test('a program without a lineage may write on and on: only the own edit that it replaced goes to Undo', async () => {
  const { disk, folder, openPage, page, save } = await twoPages();
  page.rename('a', 'ours');
  await save();
  const steps = page.undoTitles();
  const { id } = page.cardCalled('ours');
  for (let draft = 1; draft <= 3; draft++) {
    const { gen, value } = disk();
    // `Object` turns a missing board's cards into an empty object; the card is then undefined and
    // `Object.assign` throws, so the test cannot pass without having written the draft.
    Object.assign(Object(value.boards[0]?.cards)[id], { title: `draft ${draft}` });
    folder.putBoth(BOARD, gen + 1, value);
    page.session.onOutsideWrite();
    await save();
  }
  // Three drafts add a single step, for `ours`. The drafts that replaced each other were not made
  // here and leave none.
  expect([page.titles(), page.undoTitles()]).toEqual(['b,draft 3', [...steps, 'ours']]);
  expect(page.toasts).toHaveLength(1);
  // A large board has no copy in page storage.
  page.storage.removeItem('kanban');
  // With no stored board the page starts from the file alone; the step for `ours` must still be
  // found, and nothing is announced again.
  const next = openPage({ storage: page.storage });
  expect([next.titles(), next.undoTitles(), next.toasts]).toEqual(['b,draft 3', ['ours'], []]);
});

test('a deletion holds when another computer has written meanwhile', async () => {
  const { disk, page, other, save } = await twoPages();
  other.rename('a', 'theirs');
  other.add(['new']);
  await save();
  // Taken before the cards are lifted out, since the burial needs the text of the board as it was
  // with them.
  const antes = JSON.stringify(page.session.live.KB);
  const cards = [page.takeAway('a'), page.takeAway('b')];
  const tarjetas = Object.fromEntries(cards.map((card) => [card.id, card]));
  const burial = { ids: Object.keys(tarjetas), antes, undoAntes: [], retirados: { tarjetas } };
  // The deletion beats the other page's rename of `a`, while its `new` comes in. The disk is
  // checked without moving the clock, so the burial has to write by itself.
  expect(page.session.kbEntierra(burial)).toBe(true);
  expect([page.titles(), disk().titles]).toEqual(['new', 'new']);
});

test.each([
  ['a page without changes of its own', () => {}],
  ['one that does not know what both had', ({ state }: BoardPage) => Object.assign(state, { _kbBase: null })],
])('%s takes the board over, and has nothing to save or to undo', async (_which, prepare) => {
  const { disk, page, other, save } = await twoPages();
  other.add(['theirs']);
  await save();
  const { gen, value } = disk();
  prepare(page);
  // Handed over directly instead of through the folder. False means that nothing is left to save,
  // which the checks on the disk and on Undo bear out.
  expect(page.session.kbAdoptaConAviso(value, gen)).toBe(false);
  expect(page.toasts).toEqual([TOLD]);
  expect(page.isOnDisk()).toBe(true);
  expect(page.session.kbUndoLast()).toBe(false);
});
