// Boards are written as "column: card card | column: card". A copy shows as its card's name and a "'".
import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { newCard } from '../live/card.ts';
import { KB_ALL_ID, kb } from '../live/general.ts';
import { emptyBoard, kbNormalize } from '../live/normalize.ts';
import type { Board, BoardDocument, KanbanCard } from '../records.ts';
import { doneLinesOf, openLines } from './answers.ts';
import { addCard, duplicateCards, moveCardsToBoard, removeCards } from './cards.ts';
import { addColumn, duplicateColumn, moveColumn, removeColumn, renameColumn, whyColumnStays } from './columns.ts';
import { dropCards } from './drop.ts';
import { edgePull, placeInRow } from './place.ts';
import { chooseCard, type Selection } from './selection.ts';
import { sortByWork } from './work.ts';

/**
 * The tests share this clock and none of them moves it, so a stamp that an operation sets can be
 * compared with NOW.
 */
const clock = manualClock();
const NOW = clock.now();

/**
 * A column that `emptyBoard` does not bring is added behind those that it does, so "extra" comes
 * last wherever it stands in the text.
 */
function boardOf(id: string, places: string): Board {
  const board = { ...emptyBoard(clock, 1), id, name: id };
  // "waiting: a b | extra: e" becomes the pairs "waiting", "a b" and "extra", "e".
  for (const [colId = '', cards = ''] of places.split(' | ').map((place) => place.split(': '))) {
    if (!board.cols.some((column) => column.id === colId)) board.cols.push({ id: colId, title: colId, color: '#fff' });
    // Splitting an empty text yields one empty string, which would otherwise become a card without
    // an id.
    board.cardOrder[colId] = cards.split(' ').filter(Boolean);
    for (const cardId of board.cardOrder[colId]) {
      const document = { boards: [], templates: [], activeId: '', version: 3 } as BoardDocument;
      // The title equals the id, by which `placesOf` later tells a card from its copy.
      board.cards[cardId] = newCard(document, clock, { id: cardId, title: cardId, column: colId, updatedAt: 1 });
    }
  }
  return board;
}

/** The first is the active one, unless General is. */
function documentOf(places: Record<string, string>, general = false): BoardDocument {
  const boards = Object.entries(places).map(([id, columns]) => boardOf(id, columns));
  // What the operations get is the normalized document. There, a card in review already carries a
  // parking stamp, which later tests count on.
  return kbNormalize({ boards, activeId: general ? KB_ALL_ID : boards[0]?.id }, clock);
}

/**
 * Lists follow `cardOrder`, names come from `cards`. A card whose title is not its id gets a "'",
 * and this includes one that a test has renamed.
 */
function placesOf(board: Board | undefined): string {
  const columns = board?.cols.map(({ id }) => {
    const cards = board.cardOrder[id]?.map((cardId) => {
      const title = board.cards[cardId]?.title;
      return title === cardId ? cardId : `${title}'`;
    });
    return `${id}: ${cards?.join(' ')}`;
  });
  // Empty columns are left out, so that expectations name only those with cards. A column without
  // any list reads "undefined" instead and stays visible, so a lost list fails the test.
  return columns?.filter((column) => !/^\w+: $/.test(column)).join(' | ') ?? '';
}

const shape = ({ boards }: BoardDocument) => Object.fromEntries(boards.map((board) => [board.id, placesOf(board)]));

/**
 * Looks on all boards at once through a shallow copy with General active, which leaves the
 * document's own `activeId` alone. The card is the document's own object, so tests prepare a state
 * by writing to it.
 */
const cardOf = (document: BoardDocument, id: string) =>
  kb({ ...document, activeId: KB_ALL_ID }).cards[id] as KanbanCard;

const nobody = () => false;

// Each row gives the dropped cards, the column, the cards below the place, and the boards that
// differ afterwards. An empty object means that nothing may change. In the second row the column
// is "b c d" once a is out, and a goes in before d.
test.each([
  ['into a column, above a card', 'b', 'progress', 'x y', { one: 'waiting: a c d | progress: b x y | extra: e' }],
  ['within its column, downwards', 'a', 'waiting', 'd', { one: 'waiting: b c a d | progress: x y | extra: e' }],
  ['a block, kept together', 'a c', 'progress', 'y', { one: 'waiting: b d | progress: x a c y | extra: e' }],
  ['at the end', 'a', 'progress', '', { one: 'waiting: b c d | progress: x y a | extra: e' }],
  [
    'what was below has left meanwhile',
    'a',
    'progress',
    'gone y',
    { one: 'waiting: b c d | progress: x a y | extra: e' },
  ],
  [
    'a card deleted during the drag stays deleted',
    'gone a',
    'progress',
    'x',
    { one: 'waiting: b c d | progress: a x y | extra: e' },
  ],
  ['a card of another board stays there', 'k', 'waiting', 'a', {}],
  ['into a column that was deleted meanwhile', 'a', 'none', '', {}],
])('a drop %s', (_, ids, colId, following, expected) => {
  const document = documentOf({ one: 'waiting: a b c d | progress: x y | extra: e', two: 'waiting: k' });
  const before = shape(document);
  // An empty `following` arrives here as one empty id. No column holds it, so the cards go to the
  // end.
  dropCards(document, { ids: ids.split(' '), colId, following: following.split(' ') }, clock, nobody);
  expect(shape(document)).toEqual({ ...before, ...expected });
});

test('a drop on General moves each card on its own board, and loses none that the screen did not show', () => {
  const document = documentOf({ one: 'waiting: a b | extra: e', two: 'waiting: k l | progress: m n' }, true);
  // Card l stands only on board two. There m lands before it, while on board one, where nothing of
  // `following` is found, b goes to the end.
  const drop = { ids: ['b', 'm'], colId: 'waiting', following: ['l'] };
  expect(dropCards(document, drop, clock, nobody).someStayed).toBe(false);
  expect(shape(document)).toEqual({ one: 'waiting: a b | extra: e', two: 'waiting: k m l | progress: n' });

  // Board two has no column "extra", so one of two groups can move: a goes, k stays, and
  // `someStayed` is true.
  const { moved, someStayed } = dropCards(document, { ids: ['a', 'k'], colId: 'extra', following: [] }, clock, nobody);
  expect([moved, someStayed]).toEqual([['a'], true]);
  expect(shape(document)).toEqual({ one: 'waiting: b | extra: e a', two: 'waiting: k m l | progress: n' });
});

test('a drop stops the cards at work that leave "En proceso", and ends the parking of those that change column', () => {
  // Card a is at work by its `runState`, b only by the callback below, so both ways of being at
  // work are covered.
  const document = documentOf({ one: 'waiting: w | progress: a b | review: p q' });
  cardOf(document, 'a').runState = 'running';
  const drop = (id: string, colId: string) =>
    dropCards(document, { ids: [id], colId, following: [] }, clock, (card) => card.id === 'b').toStop.map(
      (card) => card.id,
    );
  // The drops run from left to right on the same document. The first keeps a in "progress", so
  // nothing stops. The second takes it out, and as its `runState` is still "running", it is named.
  expect([drop('a', 'progress'), drop('a', 'done'), drop('b', 'review'), drop('w', 'progress')]).toEqual([
    [],
    ['a'],
    ['b'],
    [],
  ]);
  // p changes column and loses its stamp. q is dropped on the column where it already stands, and
  // keeps it.
  drop('p', 'waiting');
  drop('q', 'review');
  const stamps = ['p', 'q'].map((id) => cardOf(document, id).aparcadaEn);
  expect(stamps).toEqual([undefined, NOW]);
  expect(cardOf(document, 'p')).toMatchObject({ column: 'waiting', updatedAt: NOW });
});

test('a new card is on top of its column; from General it is born on the first board', () => {
  const document = documentOf({ one: 'waiting: a', two: 'extra: k' }, true);
  // The write board is one, which lacks "extra", so the card falls back to its first column,
  // "waiting".
  const { board, card } = addCard(document, 'extra', clock) ?? {};
  card && Object.assign(card, { title: 'new' });
  expect([board?.id, card?.column, shape(document).one]).toEqual(['one', 'waiting', "waiting: new' a"]);
});

test('copies stand right after their cards, clean and on their own', () => {
  const document = documentOf({ one: 'waiting: a b | done: c', two: 'review: k' }, true);
  // The card gets all that a copy must shed, next to images and a priority, which it must keep.
  Object.assign(cardOf(document, 'c'), {
    runState: 'done',
    doneAnswer: { text: 'Hecho', rk: 'chat|1' },
    images: [{ path: '/p.png' }],
    priority: 'high',
    waitingForUser: { reason: '¿Rojo?' },
    revisarMotivo: 'responde en su chat: ¿Rojo?',
  });
  // The ids are out of board order, one is unknown, and they span two boards. None of this may
  // affect where the copies stand.
  duplicateCards(document, ['c', 'gone', 'a', 'k'], clock);
  expect(shape(document)).toEqual({ one: "waiting: a a' b | done: c c'", two: "review: k k'" });
  // The copy has a new id, so it is found by the title that it shares with its card.
  const copy = Object.values(document.boards[0]?.cards ?? {}).find(({ id, title }) => title === 'c' && id !== 'c');
  expect(copy).toMatchObject({ runState: 'idle', doneAnswer: null, priority: 'high', createdAt: NOW });
  // The images must be cloned too, or a change to the copy's would show on the card.
  expect(copy?.images[0]).not.toBe(cardOf(document, 'c').images[0]);
  expect(copy).not.toHaveProperty('waitingForUser');
  // The reason goes only because the card was waiting for the user: it repeats the question.
  expect(copy).not.toHaveProperty('revisarMotivo');
  // k was on the board before its copy, so it comes first, with its stamp. The copy has none.
  expect(Object.values(document.boards[1]?.cards ?? {}).map(({ aparcadaEn }) => aparcadaEn)).toEqual([NOW, undefined]);
});

// The clock stands still here, so ids must differ by more than the time. Two equal ones would make
// the set smaller than 1000 cards and 1000 copies.
test('a thousand copies made at one moment are a thousand cards', () => {
  const ids = Array.from({ length: 1000 }, (_, at) => `c${at}`);
  const document = documentOf({ one: `waiting: ${ids.join(' ')}` });
  duplicateCards(document, ids, clock);
  expect(new Set(document.boards[0]?.cardOrder.waiting).size).toBe(2000);
});

test('cards go to another board as they are, into the column of the same name or the first', () => {
  const document = documentOf({
    one: 'waiting: a b | progress: c | extra: e same',
    two: 'waiting: k same | progress: l',
  });
  const card = cardOf(document, 'c');
  expect(moveCardsToBoard(document, ['a'], 'none', clock)).toBe(false);
  // c finds "progress" on board two, and e, without "extra" there, goes to the end of "waiting".
  // The target already has k and an id "same", so k keeps its place and the other "same" stays on
  // board one.
  moveCardsToBoard(document, ['c', 'e', 'same', 'k', 'gone'], 'two', clock);
  expect(shape(document)).toEqual({ one: 'waiting: a b | extra: same', two: 'waiting: k same e | progress: l c' });
  expect(document.boards[1]?.cards.c).toBe(card);
});

test('deleted cards leave every list, and are answered as the very objects', () => {
  const document = documentOf({ one: 'waiting: a b c', two: 'done: k' });
  const card = cardOf(document, 'b');
  const removed = removeCards(document, ['k', 'b', 'gone']);
  // The keys follow the ids asked for, not the order of the boards. Board two has only empty
  // columns left and shows as an empty text.
  expect([Object.keys(removed), removed.b === card, shape(document)]).toEqual([
    ['k', 'b'],
    true,
    { one: 'waiting: a c', two: '' },
  ]);
});

test('only the answers of done cards are accepted by a deletion, unless an open card shows the same line', () => {
  const document = documentOf({ one: 'waiting: a | done: b c d' });
  // The open card a and the done card b share the line "x|1". The done card d has no answer and
  // must add no line.
  for (const [id, rk] of Object.entries({ a: 'x|1', b: 'x|1', c: 'x|2' })) {
    cardOf(document, id).doneAnswer = { text: 'Hecho', rk };
  }
  // a is passed over because it is not done; "x|1" is here through b.
  expect([...doneLinesOf(document, ['a', 'b', 'c', 'd', 'gone'])]).toEqual(['x|1', 'x|2']);
  expect([...openLines(document)]).toEqual(['x|1']);
});

test('columns are added, copied with clean cards, moved, named and removed', () => {
  const document = documentOf({ one: 'waiting: a b' });
  const [board] = document.boards;
  if (!board) throw new Error('no board');
  const titles = () => board.cols.map(({ title }) => title).join();
  const added = addColumn(board, 'progress', clock);
  // The colour goes by the number of columns before the addition, four here, so it is the one at
  // index 4, wrapped round if the list is shorter.
  expect([added.color, titles()]).toEqual(['#ff7ab6', 'Planificado,En proceso,Nueva columna,Para revisar,Completado']);
  expect([renameColumn(added, ' '), renameColumn(added, 'Nueva columna'), renameColumn(added, ' Ideas ')]).toEqual([
    false,
    false,
    true,
  ]);
  // This works on the active board of the document, which is `board` here.
  const copy = duplicateColumn(document, 'waiting', clock);
  expect(titles()).toBe('Planificado,Planificado copia,En proceso,Ideas,Para revisar,Completado');
  expect(placesOf(board)).toBe(`waiting: a b | ${copy?.id}: a' b'`);

  // "gone" is skipped, so "Ideas" goes before "waiting", from index 3 to 0. Then "waiting" is
  // taken out from index 1 and put back at 2, before "progress".
  expect([moveColumn(board, added.id, ['gone', 'waiting']), moveColumn(board, 'waiting', ['progress'])]).toEqual([
    true,
    true,
  ]);
  expect(titles()).toBe('Ideas,Planificado copia,Planificado,En proceso,Para revisar,Completado');
  // "done" is already last: taken from index 5 of six, it returns to 5, which counts as no change.
  // An unknown column is refused before anything moves.
  expect([moveColumn(board, 'done', []), moveColumn(board, 'gone', ['done'])]).toEqual([false, false]);

  const removed = removeColumn(board, copy?.id ?? '');
  expect([removed.ids.length, Object.keys(removed.tarjetas), Object.values(removed.columnas)]).toEqual([
    2,
    removed.ids,
    [copy],
  ]);
  // The original cards are untouched. "Ideas" is still on the board, but empty and therefore not
  // shown.
  expect(shape(document)).toEqual({ one: 'waiting: a b' });
});

// An undefined reason means that the column may go. General is asked about first, so there even
// "extra" stays.
test.each([
  [false, 'extra', undefined],
  [false, 'done', 'kbColFija'],
  [true, 'extra', 'kbNotInAll'],
])('on General: %s, the column "%s" stays because of %s', (general, colId, reason) => {
  expect(whyColumnStays(documentOf({ one: 'extra: e' }, general), colId)).toBe(reason);
});

test('a card that can start is neither at work, nor in review, nor done; a stopped one can, whatever its turn does', () => {
  const document = documentOf({ one: 'waiting: a stopped again | progress: run turn | review: p | done: d' }, true);
  cardOf(document, 'run').runState = 'running';
  // The user has dragged it back to be done anew.
  cardOf(document, 'again').runState = 'done';
  // Its `runState` still says "running", yet the stop by the user outweighs it, and the card
  // counts as ready.
  Object.assign(cardOf(document, 'stopped'), { runState: 'running', paradaPorTi: true });
  const ids = ['run', 'a', 'd', 'stopped', 'again', 'p', 'turn', 'gone'];
  const { ready, done, busy } = sortByWork(document, ids, ({ id }) => id === 'turn');
  // p, which is in review, and the unknown id appear in none of the three groups.
  expect([ready, done, busy].map((cards) => cards.map(({ id }) => id).join())).toEqual([
    'a,stopped,again',
    'd',
    'run,turn',
  ]);
});

// The chosen cards are listed in the order in which they joined the set: after d, Shift+b adds b
// and c behind it. A range that starts from a card outside the list takes only the clicked one.
test.each([
  ['a', 'a'],
  ['a Ctrl+c', 'a c'],
  ['a b', 'b'],
  ['b Shift+d', 'b c d'],
  ['d Shift+b Shift+e', 'd b c e'],
  ['a Ctrl+b Ctrl+b Shift+c', 'a b c'],
  ['Shift+c', 'c'],
  ['hidden Shift+c', 'c'],
  ['hidden Ctrl+Shift+c', 'hidden c'],
])('the clicks %s choose %s', (clicks, chosen) => {
  // A column is chosen at the start, and each row expects null at the end: choosing a card gives
  // up the column.
  const selection: Selection = { kbSelCards: new Set(), kbSelectedCol: 'waiting', _kbLastClicked: null };
  for (const click of clicks.split(' ')) {
    const id = click.split('+').at(-1) ?? '';
    const choice = { range: click.includes('Shift'), toggle: click.includes('Ctrl') };
    chooseCard(selection, id, choice, () => ['a', 'b', 'c', 'd', 'e']);
  }
  expect([[...selection.kbSelCards].join(' '), selection.kbSelectedCol]).toEqual([chosen, null]);
});

test('the place in a row is found among things that do not count, with few measurements', () => {
  const rows = ['10 20 30', '- 20 -', '- - 30 - -', '10 - 20 - - 30', '-', ''].map((row) =>
    row.split(' ').filter(Boolean),
  );
  for (const row of rows) {
    for (const pointer of [0, 10, 15, 25, 40]) {
      const middleOf = (at: number) => (row[at] === '-' ? undefined : Number(row[at]));
      // A "-" becomes NaN, which is never greater than the pointer, so it is passed over. In "10 -
      // 20 - - 30" the pointer 15 gives index 2. A middle exactly at the pointer does not count as
      // beyond it.
      const expected = row.findIndex((middle) => Number(middle) > pointer);
      expect(placeInRow(row.length, middleOf, pointer)).toBe(expected < 0 ? row.length : expected);
    }
  }
  const measured: number[] = [];
  // `push` answers the new length, which is never 0, so the expression yields `at`: each thing has
  // its index as its middle. The first beyond 1234 is 1235, and fewer than 15 measurements among
  // 2000 rule out a walk through the row.
  const place = placeInRow(2000, (at) => measured.push(at) && at, 1234);
  expect([place, measured.length < 15]).toEqual([1235, true]);
});

test('a list scrolls while the pointer is near its edge, the faster the nearer', () => {
  // The list reaches from 100 to 500. The points are both edges, 30 inside each of them, and the
  // middle.
  const [top = 0, above = 0, middle, below = 0, bottom = 0] = [100, 130, 300, 470, 500].map((at) =>
    edgePull(at, 100, 500),
  );
  // The pull is negative towards the top and equally strong at equal distances from either edge.
  expect([top, above, middle]).toEqual([-bottom, -below, 0]);
  expect(bottom).toBeGreaterThan(below);
  expect(below).toBeGreaterThan(0);
});
