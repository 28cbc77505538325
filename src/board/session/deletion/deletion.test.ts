/*
 * Deletes cards, columns and boards on a page whose disk, clock and save answers the tests
 * control, and checks what stands afterwards. `openBoard` builds the common starting point, and
 * `bury` removes something and hands it to the session together with the state from before. Over
 * the blocking channel the answer comes within the deletion; `openLate` takes that channel away,
 * so that the test decides when the answer arrives. Replaced answers hold for one call, after
 * which the store answers again. Edits need time on the clock to be saved, so the order of edits,
 * advances and deletions matters.
 */
import { expect, test, vi } from 'vitest';
import { type BoardPage, boardFolder, type PageOptions, titlesOf } from '../../../../test/board-session.ts';
import { BOARD, board } from '../../../../test/board-store.ts';
import type { BoardSaveAnswer } from '../../channels.ts';
import { emptyBoard } from '../../live/normalize.ts';
import { putOnTop } from '../../live/order.ts';
import type { Board, KanbanCard } from '../../records.ts';
import type { Removed } from '../state.ts';

const boardOf = ({ session }: BoardPage) => session.live.KB.boards[0] as Board;

const textOf = ({ session }: BoardPage) => JSON.stringify(session.live.KB);

/** What the user sees, column by column. */
const shown = ({ session }: BoardPage) =>
  session.live.KB.boards.map(({ cols, cardOrder, cards }) =>
    cols.map(({ id, title }) => `${title}: ${cardOrder[id]?.map((cardId) => cards[cardId]?.title)}`),
  );

/** Takes something out of the live board, as the user's own command does, and buries it. */
function bury(page: BoardPage, remove: () => Removed) {
  // The board's text and the undo steps have to be taken before `remove` runs, because a refusal
  // is measured against them. `stands` is the session's immediate answer; `alConfirmar` shows
  // whether and how often the deletion was confirmed.
  const { live, kbEntierra } = page.session;
  const antes = JSON.stringify(live.KB);
  const undoAntes = [...page.state.kbUndo];
  const retirados = remove();
  const boards = Object.values(retirados.tableros ?? {});
  // Cards that go with a whole board are still inside it, so their ids are gathered from there. An
  // empty column gives no ids at all.
  const ids = [retirados.tarjetas ?? {}, ...boards.map(({ cards }) => cards)].flatMap((cards) => Object.keys(cards));
  const alConfirmar = vi.fn();
  const stands = kbEntierra({ ids, antes, undoAntes, retirados, alConfirmar });
  return { antes, undoAntes, stands, alConfirmar };
}

const removeCards = (page: BoardPage, titles: string[]) => ({
  tarjetas: Object.fromEntries(titles.map(page.takeAway).map((card) => [card.id, card])),
});

const deleteCards = (page: BoardPage, ...titles: string[]) => bury(page, () => removeCards(page, titles));

/**
 * The card x goes in all three cases, so the shared tests look for x. B stays when just the column
 * is deleted.
 */
const DELETIONS: [string, (page: BoardPage) => Removed][] = [
  ['cards', (page) => removeCards(page, ['a', 'B', 'x'])],
  [
    'a column',
    (page) => {
      // Index 1 is where openBoard puts the column `own`. Its cards x and y are taken away one by
      // one, and so are handed over as cards beside the column.
      const board = boardOf(page);
      const [column] = board.cols.splice(1, 1);
      const removed = removeCards(page, ['x', 'y']);
      delete board.cardOrder.own;
      return column ? { ...removed, columnas: { [column.id]: column } } : removed;
    },
  ],
  [
    'a board',
    ({ session }) => {
      // The board goes with its cards inside, and the page has to show the other one, since the
      // active board no longer exists.
      const [board] = session.live.KB.boards.splice(0, 1);
      session.live.KB.activeId = 'second';
      return board ? { tableros: { [board.id]: board } } : {};
    },
  ],
];

/** Two boards, the first with a column of the user's own, and an undo step for each edit. */
async function openBoard(options?: PageOptions) {
  // Leaves the cards a, B, c and d in the default column and x and y in `own`, all saved. The two
  // waits keep the adding and the renaming of b apart, so that each has its own undo step. Titles
  // are compared in sorted order with capitals first, hence `B,a,c,d,x,y`.
  const folder = boardFolder();
  const page = folder.openPage(options);
  const { KB } = page.session.live;
  const board = boardOf(page);
  KB.boards.push({ ...emptyBoard(folder.clock, 2), id: 'second' });
  KB.activeId = board.id;
  board.cols.splice(1, 0, { id: 'own', title: 'Ideas', color: '#fff' });
  board.cardOrder.own = [];
  page.add(['a', 'b', 'c', 'd']);
  page.add(['x', 'y'], 'own');
  await folder.clock.advance(5000);
  page.rename('b', 'B');
  await folder.clock.advance(5000);
  return { ...folder, page };
}

const refusal = { ok: false, error: 'EIO' } as const;

/** A page without the blocking channel. The next save gets its answer from the test. */
async function openLate(options?: PageOptions) {
  const opened = await openBoard({ api: { kbSaveSync: undefined }, ...options });
  let resolve = (_answer: BoardSaveAnswer) => {};
  // Set after openBoard has finished its own saves, so that the held answer belongs to the test's
  // next save. The saves after that one are answered by the store.
  opened.page.api.kbSave.mockReturnValueOnce(new Promise((settle) => (resolve = settle)));
  async function answer(value: BoardSaveAnswer): Promise<void> {
    resolve(value);
    // Lets the page deal with the answer before the test goes on.
    await opened.clock.advance(0);
  }
  return { ...opened, answer };
}

test.each(DELETIONS)('%s are off the disk at once, and Ctrl+Z puts them back where they stood', async (_, remove) => {
  const { page, disk } = await openBoard();
  const { KB } = page.session.live;
  const before = [shown(page), KB.activeId];
  const ids = ['B', 'x'].map((title) => page.cardCalled(title).id);
  const { stands, alConfirmar } = bury(page, () => remove(page));
  page.session.saveKanban();
  // The clock has not moved since the deletion, so the disk must have been written within the call
  // itself.
  expect([stands, disk().titles.includes('x'), alConfirmar.mock.calls.length]).toEqual([true, false, 1]);
  expect([page.session.kbUndoLast(), shown(page), KB.activeId]).toEqual([true, ...before]);
  expect(disk().titles).toBe('B,a,c,d,x,y');
  expect(KB.tombstones).toMatchObject({ [ids[1] ?? '']: expect.any(Number) });
  // The old id of x keeps its tombstone, so the card that comes back has a new id. With the old
  // one, it would count as deleted.
  expect(ids).not.toContain(page.cardCalled('x').id);
});

test('a card comes back at rest, with its text and its answer, and nothing else is taken back', async () => {
  const { page, clock } = await openBoard();
  const doneAnswer = { text: 'Listo', rk: 'c1|1' };
  // These fields belong to a run that was under way. They must be gone from the card that comes
  // back, while those in `kept` and the answer must still be there.
  const work = { executionId: 'e1', runReqId: 'r1', nudgeCount: 2, waitingForUser: { reason: '?' } };
  const images = [{ path: '/att/a.png' }];
  const kept = { content: '<img src="/att/a.png">', images, agentConvId: 'c1', paradaPorTi: true };
  const card = Object.assign(page.cardCalled('a'), kept, work, { runState: 'running', doneAnswer });
  putOnTop(boardOf(page), 'progress', card);
  page.session.saveKanban();
  await clock.advance(5000);
  // This edit is not saved when the deletion comes. The first undo must bring back a and leave the
  // new title, and the second one then takes the title back.
  page.rename('c', 'last words');
  deleteCards(page, 'a');
  page.session.kbUndoLast();
  const back = page.cardCalled('a');
  expect(back).toMatchObject({ ...kept, doneAnswer, column: 'progress', runState: 'idle' });
  expect(Object.keys(back).filter((field) => field in work)).toEqual([]);
  expect(page.titles()).toBe('B,a,d,last words,x,y');
  page.session.kbUndoLast();
  expect(page.titles()).toBe('B,a,c,d,x,y');
});

test('earlier steps know a card that has come back, also for the second time', async () => {
  const { page } = await openBoard();
  // B is deleted and brought back twice, the second time together with c. The step from before the
  // renaming must then still recognise both cards.
  for (const titles of [['B'], ['B', 'c']]) {
    deleteCards(page, ...titles);
    page.session.kbUndoLast();
  }
  expect([page.session.kbUndoLast(), page.titles()]).toEqual([true, 'a,b,c,d,x,y']);
  // The column has four cards. A step that did not know the returned ones would bring in B or c a
  // second time.
  expect(page.session.live.KB.boards[0]?.cardOrder.waiting).toHaveLength(4);
});

test('a card that another computer or an agent has made comes back for good', async () => {
  const { page, openPage, clock } = await openBoard();
  openPage().add(['theirs']);
  await clock.advance(20_000);
  page.session.onOutsideWrite();
  await clock.advance(20_000);
  deleteCards(page, 'theirs');
  // No earlier step of this page contains the card, so going back through all of them must not
  // remove it again.
  while (page.session.kbUndoLast()) expect(page.titles()).toContain('theirs');
});

test('on a large board, deletions leave room for each other and for the steps before them', async () => {
  const { page, clock } = await openBoard();
  // With this text, a full copy of the board takes over nine million characters, and full copies
  // for the three deletions would take over 27 million. The last undo below shows that the step of
  // the renaming before them has survived too.
  page.cardCalled('c').content = 'x'.repeat(9_000_000);
  page.session.saveKanban();
  await clock.advance(5000);
  page.rename('d', 'D');
  await clock.advance(5000);
  for (const title of ['a', 'B', 'x']) deleteCards(page, title);
  const undone = [1, 2, 3, 4].map(() => page.session.kbUndoLast() && page.titles());
  expect(undone).toEqual(['D,c,x,y', 'B,D,c,x,y', 'B,D,a,c,x,y', 'B,a,c,d,x,y']);
});

test('deleting what another computer has deleted meanwhile is no step', async () => {
  const { page, clock } = await openBoard();
  // Hands over a deletion without any cards. The two undos below must then take back A and B, with
  // no empty step between or before them.
  bury(page, () => ({ tarjetas: {} }));
  page.rename('a', 'A');
  await clock.advance(5000);
  const undone = [1, 2].map(() => page.session.kbUndoLast() && page.titles());
  expect([undone, page.toasts]).toEqual([['B,a,c,d,x,y', 'a,b,c,d,x,y'], []]);
});

// None of these answers confirms the deletion. The last one says ok, but for generation 1, which
// is older than the board that was sent.
test.each([
  ['has no folder yet', { ok: false, pending: true }, 'la carpeta de Telvano aún no está lista'],
  ['cannot be written', { ok: false, readOnly: true, why: 'x' }, 'sólo lectura'],
  ['answers nothing', undefined, 'sin respuesta'],
  ['confirms an older save', { ok: true, gen: 1, docId: 'd', hash: 'h' }, 'error'],
])('the cards are back when the disk %s, and the board is sent again', async (_, answer, reason) => {
  const { page, clock, disk } = await openBoard();
  page.api.kbSaveSync.mockReturnValueOnce(answer as never);
  const { stands, antes, alConfirmar } = deleteCards(page, 'B');
  // Page storage must go back as well, or a restart would open the board without the card.
  expect([stands, textOf(page), page.storage.getItem('kanban')]).toEqual([false, antes, antes]);
  expect(page.toasts).toContain(`No se pudo borrar: el tablero no llegó al disco (${reason})`);
  expect(alConfirmar).not.toHaveBeenCalled();
  // The title is changed without asking for a save, so it can reach the disk only if the page
  // sends the board again by itself.
  page.cardCalled('c').title = 'C';
  await clock.advance(60_000);
  expect(disk().titles).toBe('B,C,a,d,x,y');
});

test.each(DELETIONS)(
  '%s return as the same objects to the same places, with the same undo steps',
  async (_, remove) => {
    const { page } = await openBoard();
    // Taken before the deletion and compared by identity afterwards: a copy with the same text
    // would not do for code that still holds the old card or board.
    const objects = [page.cardCalled('B'), page.cardCalled('x'), boardOf(page)];
    page.api.kbSaveSync.mockReturnValueOnce(refusal);
    const { antes, undoAntes } = bury(page, () => remove(page));
    expect([textOf(page), page.state._kbLastSaved, page.state.kbUndo]).toEqual([antes, antes, undoAntes]);
    for (const [at, object] of [page.cardCalled('B'), page.cardCalled('x'), boardOf(page)].entries()) {
      expect(object).toBe(objects[at]);
    }
  },
);

test.each(DELETIONS)('%s return from a late refusal, and the edits made since stay', async (_, remove) => {
  const { page, clock, answer } = await openLate();
  const { KB } = page.session.live;
  const second = KB.boards[1] as Board;
  const before = shown(page);
  const objects = [page.cardCalled('B'), page.cardCalled('x')];
  const { stands, antes, undoAntes } = bury(page, () => remove(page));
  // No answer has come yet, so the deletion stands for the time being. The refusal arrives after
  // the other board has been renamed.
  expect(stands).toBe(true);
  second.name = 'Renamed';
  page.session.saveKanban();
  await clock.advance(0);
  await answer(refusal);
  // The deleted things are back and so is the empty tombstone record, while the new name stays:
  // the page cannot simply return to its text from before the deletion.
  expect([shown(page), second.name, KB.tombstones]).toEqual([before, 'Renamed', {}]);
  expect([page.cardCalled('B') === objects[0], page.cardCalled('x') === objects[1]]).toEqual([true, true]);
  // The steps from before are followed by one new step, which holds the boards as they were before
  // the deletion. Undoing it takes back the renaming and leaves the returned cards alone.
  expect(page.state.kbUndo.slice(0, -1)).toEqual(undoAntes);
  expect(JSON.parse(page.state.kbUndo.at(-1) ?? '').boards).toEqual(JSON.parse(antes).boards);
  expect([page.session.kbUndoLast(), second.name, shown(page)]).toEqual([true, 'Tablero 2', before]);
});

/** Which cards their agents were told to leave, each time. */
function watchGone() {
  const told: string[] = [];
  const cardsGone = (cards: readonly KanbanCard[]) => void told.push(titlesOf({ boards: [{ cards }] }));
  return { told, cardsGone };
}

test.each(DELETIONS)('agents leave %s that are deleted for good, and none that come back', async (_, remove) => {
  const { told, cardsGone } = watchGone();
  const { page, clock, openPage } = await openBoard({ cardsGone });
  // A second page on the same folder keeps its own list, to show that its agents hear of a
  // deletion made elsewhere.
  const other = watchGone();
  const elsewhere = openPage(other);
  page.api.kbSaveSync.mockReturnValueOnce(refusal);
  bury(page, () => remove(page));
  // Long enough for the page to save again after the refusal. The cards are back by then, so no
  // agent may have been told to leave.
  await clock.advance(20_000);
  expect(told).toEqual([]);
  bury(page, () => remove(page));
  await clock.advance(0);
  // The other page learns of the deletion from the disk, and must tell its agents the same once.
  elsewhere.session.onOutsideWrite();
  await clock.advance(0);
  expect(told).toEqual([expect.stringContaining('x')]);
  expect(other.told).toEqual(told);
});

test('agents leave a card once a later save has brought its deletion to the disk', async () => {
  const { told, cardsGone } = watchGone();
  const { page, clock, answer } = await openLate({ cardsGone });
  deleteCards(page, 'a');
  await clock.advance(0);
  expect(told).toEqual([]);
  // The first save is still waiting for its answer. This second one reaches the store and carries
  // the deletion too, so the refusal of the first must neither bring the card back nor tell the
  // agents again.
  page.session.kbWriteNow('flush');
  await clock.advance(0);
  await answer(refusal);
  expect(told).toEqual(['a']);
});

test('a late refusal undoes nothing once a later save has confirmed the deletion', async () => {
  const { page, clock, disk, answer } = await openLate();
  const { alConfirmar } = deleteCards(page, 'a');
  page.session.kbWriteNow('flush');
  await clock.advance(0);
  expect(disk().titles).toBe('B,c,d,x,y');
  await answer(refusal);
  // The confirmation came with the second save and must not come again. The late refusal leaves
  // the card deleted.
  expect([page.titles(), alConfirmar.mock.calls.length]).toEqual(['B,c,d,x,y', 1]);
});

test('an edit that was not saved yet keeps its undo step when the deletion after it is refused', async () => {
  const { page } = await openBoard();
  // The deletion follows at once, without time for a save. After the refusal C must still be
  // there, and undo must lead back to c.
  page.rename('c', 'C');
  page.api.kbSaveSync.mockReturnValueOnce(refusal);
  deleteCards(page, 'a');
  expect([page.titles(), page.session.kbUndoLast(), page.titles()]).toEqual(['B,C,a,d,x,y', true, 'B,a,c,d,x,y']);
});

test('without the blocking channel, a deletion that meets another writer is confirmed in the end', async () => {
  const { page, openPage, clock, disk } = await openBoard({ api: { kbSaveSync: undefined } });
  openPage().rename('c', 'C');
  await clock.advance(5000);
  const { stands, alConfirmar } = deleteCards(page, 'a');
  // Another writer's C is already on the disk. The deletion stands on the page at once, but it is
  // confirmed only after the asynchronous exchange, when the disk has both changes.
  expect([stands, alConfirmar.mock.calls.length]).toEqual([true, 0]);
  await clock.advance(0);
  expect([alConfirmar.mock.calls.length, disk().titles, page.titles()]).toEqual([1, 'B,C,d,x,y', 'B,C,d,x,y']);
});

test('an empty column comes back from a refusal, also while another writer is ahead', async () => {
  const { page, openPage, clock } = await openBoard();
  page.session.live.KB.boards[1]?.cols.push({ id: 'empty', title: 'Empty', color: '#fff' });
  page.session.saveKanban();
  await clock.advance(5000);
  openPage().rename('c', 'C');
  await clock.advance(5000);
  const before = shown(page);
  page.api.kbSaveSync.mockReturnValueOnce(refusal);
  // No card goes with this column, so there is no tombstone that could tell of the deletion. What
  // `retirados` holds is the record of it.
  const { stands } = bury(page, () => {
    const column = page.session.live.KB.boards[1]?.cols.pop();
    return column ? { columnas: { [column.id]: column } } : {};
  });
  expect([stands, shown(page)]).toEqual([false, before]);
});

test('a deletion whose answer was lost stands when the disk has it', async () => {
  const { page, disk } = await openBoard();
  const save = page.api.kbSaveSync.getMockImplementation();
  page.api.kbSaveSync.mockImplementationOnce((request) => {
    // The save really reaches the store before the error, so the disk has the deletion although
    // the page gets no answer.
    save?.(request);
    throw new Error('The channel is closed.');
  });
  const { stands, alConfirmar } = deleteCards(page, 'a');
  expect([stands, alConfirmar.mock.calls.length, page.titles()]).toEqual([true, 1, disk().titles]);
  // The page must also take over the generation that it was never told, so that its next save
  // starts from what the disk holds.
  expect(page.session.live.KB.rev).toBe(disk().gen);
});

test('a deletion from a board that another folder’s replaces is not carried over', async () => {
  const { page, folder } = await openBoard();
  // A different `docId` makes this another board and not a later state of the same one. The page
  // shows z, and the deletion of a is neither kept nor confirmed.
  folder.putBoth(BOARD, 9, board(['z'], { docId: 'theirs' }));
  const { stands, alConfirmar } = deleteCards(page, 'a');
  expect([stands, page.titles(), alConfirmar.mock.calls.length]).toEqual([false, 'z', 0]);
  expect(page.toasts.at(-1)).toBe('El tablero se ha actualizado desde el disco: repite el borrado');
});

test('a deletion stands while its folder is still to be flushed, and the user hears of it', async () => {
  const { page } = await openBoard();
  const save = page.api.kbSaveSync.getMockImplementation();
  // The store saves as usual, and just the answer is changed to say that the folder was not
  // flushed.
  page.api.kbSaveSync.mockImplementationOnce((request) => ({ ...save?.(request), dirsync: false }) as never);
  expect([deleteCards(page, 'a').stands, page.titles()]).toEqual([true, 'B,c,d,x,y']);
  expect(page.toasts.join()).toContain('Telvano sigue reintentando');
});

test('a deletion meets what another writer did: both hold, also when the disk then refuses it', async () => {
  const { page, disk, openPage, clock } = await openBoard();
  const other = openPage();
  other.rename('c', 'C');
  await clock.advance(5000);
  expect([deleteCards(page, 'a').stands, disk().titles]).toEqual([true, 'B,C,d,x,y']);

  other.rename('d', 'D');
  await clock.advance(5000);
  const save = page.api.kbSaveSync.getMockImplementation();
  // The first attempt goes to the real store, where the other writer's D is ahead. The refusal
  // then meets the second attempt, so x has to return to a board that already contains D.
  if (save) page.api.kbSaveSync.mockImplementationOnce(save).mockReturnValueOnce(refusal);
  expect([deleteCards(page, 'x').stands, page.titles()]).toEqual([false, 'B,C,D,x,y']);
  // However far the user goes back, the other writer's C and D must stay.
  while (page.session.kbUndoLast()) expect(page.titles()).toMatch(/C,D/);
});

test('a refused deletion brings back nothing that another writer has deleted', async () => {
  const { page, openPage } = await openBoard();
  const other = openPage();
  // The other page deletes the whole first board, so a is gone from the disk before this page
  // tries to delete it.
  bury(other, () => DELETIONS[2]?.[1](other) ?? {});
  page.add(['new']);
  const save = page.api.kbSaveSync.getMockImplementation();
  if (save) page.api.kbSaveSync.mockImplementationOnce(save).mockReturnValueOnce(refusal);
  // Both cards were in the refused deletion, but just `new` returns: the other writer has deleted
  // a, and that deletion holds.
  expect([deleteCards(page, 'a', 'new').stands, page.titles()]).toEqual([false, 'new']);
});
