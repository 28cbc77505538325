// Whatever the user does and the disk refuses, each undo goes back by one step, and the cards that agents plan meanwhile
// stay.
import { expect, test, vi } from 'vitest';
import { boardFolder } from '../../../../test/board-session.ts';
import { randomFrom } from '../../../../test/random.ts';
import { newCard } from '../../live/card.ts';
import { allCards, kbRealBoardOf, kbWriteBoard } from '../../live/general.ts';
import { emptyBoard } from '../../live/normalize.ts';
import { listOf, takeOut } from '../../live/order.ts';
import { removeCards } from '../../operations/cards.ts';
import { addColumn, removeColumn } from '../../operations/columns.ts';
import type { Removed } from '../state.ts';

// No power fails here, and the store's flushes would take half of the time.
vi.mock('node:fs', async (original) => ({ ...(await original<object>()), fsyncSync: () => {} }));

const RUNS = 100;
const STEPS = 30;

async function play(seed: number): Promise<void> {
  const { below: random, pick } = randomFrom(seed);
  const { clock, disk, openPage } = boardFolder();
  const page = openPage();
  const { session, state, api } = page;
  const { KB } = session.live;
  KB.boards.push({ ...emptyBoard(clock, 2), id: 'second' });
  page.add(['a', 'b', 'c', 'd', 'e']);
  await clock.advance(5000);
  state.kbUndo = [];
  const log: string[] = [];

  /** All boards, without what agents have planned since that step. Their cards are called "p" and the step. */
  function shown(since = STEPS): string[] {
    const isThere = (title = '') => !title.startsWith('p') || Number.parseInt(title.slice(1), 10) < since;
    return KB.boards.flatMap(({ name, cols, cards, cardOrder }) =>
      cols.map(({ id, title }) => {
        const titles = (cardOrder[id] ?? []).map((cardId) => cards[cardId]?.title);
        return `${name}, ${title}: ${titles.filter(isThere)}`;
      }),
    );
  }

  /** What the user will go back to. */
  const before: { step: number; board: string[] }[] = [];
  /** The last edit has no step of its own yet: the next one joins it. */
  let isOpen = false;

  async function edit(step: number, change: () => void, staysOpen = false): Promise<void> {
    const board = shown();
    change();
    session.saveKanban();
    if (!isOpen && `${shown()}` !== `${board}`) before.push({ step, board });
    isOpen = staysOpen;
    if (!staysOpen) await clock.advance(1);
  }

  /** The disk may refuse the next save, or take it without an answer. */
  function troubleDisk(): void {
    const save = api.kbSaveSync.getMockImplementation();
    const trouble = random(8);
    if (trouble === 0) api.kbSaveSync.mockImplementationOnce(() => ({ ok: false, error: 'EIO' }) as never);
    if (trouble !== 1) return;
    api.kbSaveSync.mockImplementationOnce((request) => {
      save?.(request);
      throw new Error('The answer was lost.');
    });
  }

  function takeAway(): Removed {
    const home = pick(KB.boards);
    const own = home.cols.find(({ title }) => title === 'own');
    const what = random(6);
    if (what === 0 && KB.boards.length > 1) {
      KB.boards.splice(KB.boards.indexOf(home), 1);
      KB.activeId = KB.boards[0]?.id ?? '';
      return { tableros: { [home.id]: home } };
    }
    if (what === 1 && own) return removeColumn(home, own.id);
    const cards = allCards(KB);
    return { tarjetas: removeCards(KB, cards.length > 0 ? [pick(cards).id, pick(cards).id] : []) };
  }

  function remove(step: number): void {
    const [board, antes, undoAntes] = [shown(), JSON.stringify(KB), [...state.kbUndo]];
    const { tarjetas = {}, columnas = {}, tableros = {} } = takeAway();
    const ids = [tarjetas, ...Object.values(tableros).map(({ cards }) => cards)].flatMap((cards) => Object.keys(cards));
    troubleDisk();
    const stands = session.kbEntierra({ ids, antes, undoAntes, retirados: { tarjetas, columnas, tableros } });
    if (!stands) expect(shown(), `${log}`).toEqual(board);
    else if (`${shown()}` !== `${board}`) before.push({ step, board });
    isOpen = false;
  }

  function plan(step: number): void {
    const board = shown();
    troubleDisk();
    const isThere = session.addPlanned(() => {
      const card = newCard(KB, clock, { title: `p${step}` });
      const target = kbWriteBoard(KB);
      if (!target) return;
      target.cards[card.id] = card;
      listOf(target, 'waiting').push(card.id);
    });
    if (!isThere) expect(shown(), `${log}`).toEqual(board);
    isOpen = false;
  }

  function undo(): void {
    const { step, board } = before.pop() ?? { step: STEPS, board: shown() };
    const planned = () => allCards(KB).filter(({ title }) => title.startsWith('p')).length;
    const stood = planned();
    session.kbUndoLast();
    expect(shown(step), `${log}`).toEqual(board);
    expect(planned(), `${log}`).toBeGreaterThanOrEqual(stood);
    isOpen = false;
  }

  for (let step = 0; step < STEPS; step++) {
    const card = pick(allCards(KB));
    const home = card && kbRealBoardOf(KB, card.id);
    const action = pick([
      'add',
      'rename',
      'move',
      'move',
      'column',
      'remove',
      'remove',
      'plan',
      'undo',
      'undo',
      'wait',
    ]);
    log.push(action);
    if (action === 'add') await edit(step, () => page.add([`${step}`]), random(2) === 0);
    if (action === 'rename' && card) await edit(step, () => page.rename(card.title, `${card.title}'`), random(2) === 0);
    if (action === 'move' && card && home) {
      await clock.advance(1);
      isOpen = false;
      await edit(step, () => {
        const target = pick(KB.boards);
        takeOut(home, card.id);
        delete home.cards[card.id];
        target.cards[card.id] = card;
        const list = listOf(target, pick(target.cols).id);
        list.splice(random(list.length + 1), 0, card.id);
      });
    }
    if (action === 'column') {
      await edit(step, () => Object.assign(addColumn(pick(KB.boards), null, clock), { title: 'own' }));
    }
    if (action === 'remove') remove(step);
    if (action === 'plan') plan(step);
    if (action === 'undo') undo();
    if (action === 'wait') {
      await clock.advance(random(5000));
      isOpen = false;
    }
  }
  await clock.advance(60_000);
  expect(disk().titles, `${log}`).toBe(page.titles());
}

test('each undo goes back by one step, and leaves what agents have planned', { timeout: 120_000 }, async () => {
  for (let seed = 1; seed <= RUNS; seed++) {
    await play(seed).catch((failure: Error) => {
      failure.message = `seed ${seed}: ${failure.message}`;
      throw failure;
    });
  }
});
