// Two computers change one board in any order, and each undoes its own steps. Whatever happens, no card is lost or doubled.
import { expect, test, vi } from 'vitest';
import { type BoardPage, boardFolder } from '../../../../test/board-session.ts';
import { randomFrom } from '../../../../test/random.ts';
import { cardIds, isPurged, isTombstoned } from '../../document.ts';
import { TRASH_TTL_MS } from '../../limits.ts';
import { newCard } from '../../live/card.ts';
import { allCards, kbRealBoardOf, kbWriteBoard } from '../../live/general.ts';
import { emptyBoard } from '../../live/normalize.ts';
import { putOnTop, takeOut } from '../../live/order.ts';
import type { BoardDocument, KanbanCard } from '../../records.ts';

// No power fails here, and the store's flushes would take half of the time.
vi.mock('node:fs', async (original) => ({ ...(await original<object>()), fsyncSync: () => {} }));

const RUNS = 100;
const STEPS = 25;
/**
 * Differs from both page indices, 0 and 1, so the ownership check in `undo` fails whenever a card
 * with this maker disappears.
 */
const BY_AGENT = -1;
const COLUMNS = ['waiting', 'progress', 'done'];

/**
 * Duplicates stay in `listed` but not in the set it is compared with: columns holding a, a, b fail
 * against cards a, b. A card that no column lists, or a listed id without a card, fails as well.
 */
function listedOnce({ session }: BoardPage): string[] {
  const { boards } = session.live.KB;
  const listed = boards.flatMap(({ cardOrder }) => Object.values(cardOrder).flat()).sort();
  expect(listed).toEqual([...new Set(cardIds(session.live.KB))].sort());
  return listed;
}

async function play(seed: number): Promise<void> {
  const { below: random } = randomFrom(seed);
  const { clock, disk, openPage } = boardFolder();
  const pages = [openPage()];
  const made = new Map<string, number>();
  const deleted = new Set<string>();
  const undone = new Set<string>();
  /** Which page gave a title, or went back to it. */
  const given = new Set<string>();
  // The page is part of the key, so a title that one page gave does not count as the other's.
  const byPage = (page: BoardPage, title: string | undefined) => `${pages.indexOf(page)}: ${title}`;

  function add(page: BoardPage, title: string): void {
    for (const { id } of page.add([title])) made.set(id, pages.indexOf(page));
    given.add(byPage(page, title));
  }

  /** An agent's card belongs to no page, so no undo may take it away. */
  function plan({ session: { live, addPlanned } }: BoardPage, title: string): void {
    addPlanned(() => {
      const card = newCard(live.KB, clock, { title });
      const board = kbWriteBoard(live.KB);
      if (!board) return;
      board.cards[card.id] = card;
      putOnTop(board, 'waiting', card);
      made.set(card.id, BY_AGENT);
    });
  }

  // `antes` and `undoAntes` have to be taken before `takeOut`, while the card is still on the
  // board. As a string and a copied array, they are untouched by the changes that follow.
  function remove(page: BoardPage, card: KanbanCard): void {
    const { session, state } = page;
    const board = kbRealBoardOf(session.live.KB, card.id);
    if (!board) return;
    const antes = JSON.stringify(session.live.KB);
    const undoAntes = [...state.kbUndo];
    takeOut(board, card.id);
    delete board.cards[card.id];
    const retirados = { tarjetas: { [card.id]: card } };
    if (session.kbEntierra({ ids: [card.id], antes, undoAntes, retirados })) deleted.add(card.id);
    session.saveKanban();
  }

  const titlesById = (document: BoardDocument) => new Map(allCards(document).map(({ id, title }) => [id, title]));

  function undo(page: BoardPage): void {
    const { live, kbUndoLast, state } = page.session;
    const before = cardIds(live.KB);
    const titles = titlesById(live.KB);
    const onDisk = titlesById(disk().value as never);
    // This must run before `kbUndoLast`, which pops photos off the ring. If page 1 renamed "first"
    // to "renamed 3", its photo still says "first", so "1: first" becomes a title that page 1 may
    // go back to.
    for (const [id, title] of state.kbUndo.flatMap((photo) => [...titlesById(JSON.parse(photo))])) {
      // Of most cards, a deletion's photo only knows the place.
      if (title !== undefined && given.has(byPage(page, titles.get(id)))) given.add(byPage(page, title));
    }
    kbUndoLast();
    // A deleted card can come back under a new id. It inherits the maker of the former one, so
    // that a later undo that removes it is judged by the right page.
    for (const [former, id] of state._kbVueltas) if (!made.has(id)) made.set(id, made.get(former) ?? BY_AGENT);
    for (const [id, title] of titlesById(live.KB)) {
      const former = titles.get(id);
      // Undoing writes at once, and so may bring in what the other has just done.
      if (former === undefined || former === title || onDisk.get(id) === title) continue;
      // One of the two titles is enough: undo may replace the page's own words, or go back to
      // them, but not swap one foreign title for another.
      const isOwn = [former, title].some((one) => given.has(byPage(page, one)));
      expect(isOwn, `undo put "${title}" in the place of "${former}"`).toBe(true);
    }
    const after = new Set(cardIds(live.KB));
    for (const id of before.filter((one) => !after.has(one) && !deleted.has(one) && !undone.has(one))) {
      expect(made.get(id), `undo took away ${id}, which came from the disk`).toBe(pages.indexOf(page));
      undone.add(id);
    }
  }

  /** The trash of two days ago, as the main process reports it. */
  async function purge({ session }: BoardPage): Promise<void> {
    // Copied before the clock moves, so that only cards already in the trash are reported, and
    // each has then been there for the whole term.
    const tombstones = { ...session.live.KB.tombstones };
    await clock.advance(TRASH_TTL_MS);
    session.kbAplicaPurga(Object.keys(tombstones), tombstones);
  }

  // Only one page is open yet, so this runs once and "first" is a title of page 0 alone.
  for (const page of pages) {
    page.session.live.KB.boards.push({ ...emptyBoard(clock, 2), id: 'second' });
    add(page, 'first');
  }
  await clock.advance(5000);
  pages.push(openPage());
  for (let step = 0; step < STEPS; step++) {
    const page = pages[random(2)] as BoardPage;
    const { session } = page;
    const cards = allCards(session.live.KB);
    // Undefined on an empty board, hence the checks for `card` below.
    const card = cards[random(cards.length)];
    const board = card && kbRealBoardOf(session.live.KB, card.id);
    // Of ten values, two add a card and two only let time pass; a purge comes up once in forty
    // steps.
    const action = random(10);
    if (action < 2) add(page, `made ${step}`);
    if (action === 2 && card) {
      page.rename(card.title, `renamed ${step}`);
      given.add(byPage(page, `renamed ${step}`));
    }
    if (action === 3 && card && board) {
      const { boards } = session.live.KB;
      const target = boards[random(boards.length)] ?? board;
      // Taking out comes first because `target` may be the same board: deleting afterwards would
      // remove the card just put there.
      takeOut(board, card.id);
      delete board.cards[card.id];
      target.cards[card.id] = card;
      putOnTop(target, COLUMNS[random(COLUMNS.length)] ?? '', card);
      session.saveKanban();
    }
    if (action === 4 && card) remove(page, card);
    if (action === 5) undo(page);
    if (action === 6 && random(4) === 0) await purge(page);
    if (action === 7) plan(page, `planned ${step}`);
    if (action > 7) await clock.advance(random(4000));
    for (const one of pages) listedOnce(one);
  }

  // Two rounds, so that each page adds and saves again after the other has.
  for (const page of [...pages, ...pages]) {
    add(page, 'last');
    await clock.advance(60_000);
  }
  // The second page adds last, so the disk must equal its board, while the first may still lack
  // that final card.
  const [one, two] = pages.map(listedOnce);
  const stored = disk().value;
  expect(cardIds(stored).sort()).toEqual(two);
  expect(two).toEqual(expect.arrayContaining(one ?? []));
  for (const id of undone) expect(two, `${id} was undone`).not.toContain(id);
  for (const id of deleted) expect(two, `${id} was deleted`).not.toContain(id);
  // Absence is not enough: without a trace of the deletion, another computer's copy could bring
  // the card back.
  for (const id of deleted) expect(isTombstoned(stored, id) || isPurged(stored, id)).toBe(true);
  for (const id of made.keys()) if (!deleted.has(id) && !undone.has(id)) expect(two, `${id} is lost`).toContain(id);
}

// The seed goes into the message because `play` with that number repeats the failing history.
test('random histories of two computers', { timeout: 120_000 }, async () => {
  for (let seed = 1; seed <= RUNS; seed++) {
    await play(seed).catch((failure: Error) => {
      failure.message = `seed ${seed}: ${failure.message}`;
      throw failure;
    });
  }
});
