/*
 * Checks that kbNormalize turns documents of earlier shapes, damaged ones included, into one where
 * each card stands once, and that a second pass changes nothing. Tables fix single repairs as
 * short strings such as waiting:ab, the card ids of a column joined in order; random documents
 * then try combinations that no table names. kbNormalize mostly works in place on its input, which
 * is why the random test parses the stored text anew for an independent pass.
 */
import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { randomFrom } from '../../../test/random.ts';
import type { Board, BoardDocument } from '../records.ts';
import { kbAllBoard } from './general.ts';
import { kbNormalize } from './normalize.ts';

/**
 * No test moves this clock, so ids made from its time come out the same in every pass.
 */
const clock = manualClock();
const FIXED = ['waiting', 'progress', 'review', 'done'];

/** Cards "a", "b" and so on, each with these fields. */
const cards = (ids: string, fields = {}) =>
  Object.fromEntries([...ids].map((id) => [id, { id, title: id, ...fields }]));

const cols = (...ids: string[]) => ids.map((id) => ({ id, title: id, color: '#fff' }));

function onlyBoard(stored: unknown): Board & { document: BoardDocument } {
  const document = kbNormalize(stored, clock);
  expect(document.boards).toHaveLength(1);
  return { ...(document.boards[0] as Board), document };
}

const boardOf = (board: object) => onlyBoard({ boards: [{ id: 'b', name: 'B', ...board }], activeId: 'b' });

const orderOf = ({ cols, cardOrder }: Board) => cols.map(({ id }) => [id, cardOrder[id]?.join('')]);

test.each([
  ['none', null],
  ['no record', 'texto'],
  ['one without boards', { boards: [], templates: 'x' }],
  ['one of damaged boards', { boards: [null, 7] }],
])('%s becomes a fresh board', (_what, stored) => {
  const { name, cols, cards, document } = onlyBoard(stored);
  expect([name, cols.map(({ id }) => id), cards]).toEqual(['Tablero 1', FIXED, {}]);
  expect(document).toMatchObject({ activeId: '__all__', version: 3, templates: [] });
});

test('the first version becomes one board, and nothing else of it stays', () => {
  const columns = { todo: ['a'], waiting: ['b'], done: ['c'] };
  const board = onlyBoard({ columns, cards: cards('abc'), rev: 4 });
  expect(orderOf(board)).toEqual([
    ['waiting', 'ba'],
    ['progress', ''],
    ['review', ''],
    ['done', 'c'],
  ]);
  expect(board.cards.a?.column).toBe('waiting');
  // The first version is rebuilt as a new document, which is how rev disappears.
  expect(Object.keys(board.document)).toEqual(['boards', 'templates', 'activeId', 'version']);
});

// In the third case the lists decide, not the card's `column`: b says done but stands in no list,
// so it goes to the first column. Review goes right after progress when progress is before done,
// otherwise to the place of done: with waiting, done, progress that is index 1, and progress stays
// last.
test.each<[what: string, board: object, order: string]>([
  [
    'a former list under another name ends in the first column',
    { columns: { done: ['a'], later: ['b', 'c'] }, cards: cards('abc') },
    'waiting:bc progress: review: done:a',
  ],
  [
    'a card in two columns stays in the first, and once',
    { cols: cols(...FIXED), cardOrder: { progress: ['a', 'b', 'a'], done: ['b', 'gone'] }, cards: cards('ab') },
    'waiting: progress:ab review: done:',
  ],
  [
    'a card in no column becomes the last of the first one',
    { cols: cols(...FIXED), cardOrder: { waiting: ['a'] }, cards: cards('ab', { column: 'done' }) },
    'waiting:ab progress: review: done:',
  ],
  [
    'the last column of an old board becomes the done column',
    { cols: cols('todo', 'mine'), cardOrder: { todo: ['a', 'b'], mine: ['c'] }, cards: cards('abc') },
    'waiting:ab progress: review: done:c',
  ],
  [
    'but only on the first pass',
    { kbCols22: true, cols: cols('todo', 'mine'), cardOrder: { todo: ['a'], mine: ['c'] }, cards: cards('ac') },
    'waiting:a progress: review: mine:c done:',
  ],
  [
    '"Para revisar" comes after "En proceso"',
    { cols: cols('waiting', 'progress', 'mine', 'done'), cards: {} },
    'waiting: progress: review: mine: done:',
  ],
  [
    'or before "Completado", never last',
    { cols: cols('waiting', 'done', 'progress'), cards: {} },
    'waiting: review: done: progress:',
  ],
  [
    'what also stood outside the former first column stays there',
    {
      cols: cols('todo', ...FIXED),
      cardOrder: { todo: ['a', 'b'], progress: ['a'] },
      cards: cards('abc', { column: 'todo' }),
    },
    'waiting:bc progress:a review: done:',
  ],
])('%s', (_what, board, order) => {
  const normal = boardOf(board);
  expect(orderOf(normal).map((entry) => entry.join(':'))).toEqual(order.split(' '));
});

test('of two columns with one id, the second gets a new one and no cards', () => {
  const { cols: columns, cardOrder } = boardOf({
    cols: cols(...FIXED.slice(0, 3), 'x', 'x', 'done'),
    cardOrder: { x: ['a'] },
    cards: cards('a'),
  });
  // x is met a second time and becomes the stem with the first free number, col2. The card stays
  // with the first x.
  const second = columns[4]?.id ?? '';
  expect(second).toMatch(/^col[0-9a-z]+$/);
  expect([cardOrder.x, cardOrder[second]]).toEqual([['a'], []]);
});

test('of two boards with one id, the second gets its own; a number is an id as well', () => {
  const board = {
    id: 'b',
    cols: [{ id: 7 }, ...cols(...FIXED)],
    cardOrder: { done: [5], 7: [6] },
    cards: { 5: {}, 6: {} },
  };
  // A clone, since the repair works in place and one shared record would get both ids in turn.
  const { boards } = kbNormalize({ boards: [board, structuredClone(board)] }, clock);
  expect(boards.map(({ id, cardOrder }) => [id, cardOrder.done, cardOrder['7']])).toEqual([
    ['b', ['5'], ['6']],
    ['b2', ['5'], ['6']],
  ]);
});

test('an adopted column keeps its own name', () => {
  const { cols: columns } = boardOf({ cols: cols('todo', 'Listo'), cards: {} });
  // tituloPropio keeps kbColTitle from replacing this title by the standard one.
  expect(columns.at(-1)).toMatchObject({ id: 'done', title: 'Listo', tituloPropio: true });
});

test('names of the language itself are ordinary keys', () => {
  // JSON.parse makes __proto__ an own key, as a stored file would. In an object literal it would
  // set the prototype instead.
  const text = `{"boards":[
    {"id":"b","cols":[{"id":"__proto__"},{"id":"done"}],"cards":{"__proto__":{},"a":{}},"cardOrder":{"__proto__":["a"]}},
    {"id":"c","columns":{"todo":["__proto__","constructor"]}}]}`;
  const [board, former] = kbNormalize(JSON.parse(text), clock).boards as [Board, Board];
  expect(Object.entries(board.cardOrder).find(([id]) => id === '__proto__')).toEqual(['__proto__', ['a']]);
  expect(board.cardOrder.waiting).toEqual(['__proto__']);
  // This board has no cards, so both names must fail an own-key test; a plain lookup would find
  // something inherited.
  expect(former.cardOrder.waiting).toEqual([]);
  // Setting `column` on cards['__proto__'] without an own-key test would write to Object.prototype
  // and show on this empty object.
  expect(({} as { column?: string }).column).toBeUndefined();
});

test('a board that is gone leaves the first one active', () => {
  const stored = { boards: [{ id: 'b' }, { id: 'c' }], activeId: 'gone' };
  expect(kbNormalize(stored, clock).activeId).toBe('b');
  expect(kbNormalize({ ...stored, activeId: '__all__' }, clock).activeId).toBe('__all__');
});

/** Boards of every version, with whatever may have gone wrong in a file. */
function randomDocument(seed: number): unknown {
  const { below: roll } = randomFrom(seed);
  const pick = <T>(...values: T[]) => values[roll(values.length)] as T;
  const some = <T>(most: number, make: () => T) => Array.from({ length: roll(most + 1) }, make);
  const colId = () => pick(...FIXED, ...FIXED, 'todo', 'x', 'y', '', '__proto__');
  const cardId = () => pick(...'abcdefgh', '__proto__');
  // Lists may repeat a card, name one that does not exist or be null.
  const lists = () =>
    Object.fromEntries(some(8, () => [colId(), pick<unknown>(some(6, cardId), some(6, cardId), null)]));
  const card = () => ({
    id: pick<unknown>('a', undefined),
    column: colId(),
    runState: pick('idle', 'running', 'done'),
    ...pick({}, {}, { aparcadaEn: 5 }, { paraRevisarAqui: true }),
  });
  const column = () =>
    pick<unknown>(...some(3, () => ({ id: colId(), title: pick<unknown>('T', 3), color: pick('', '#fff') })), null);
  const board = () => ({
    id: pick('', 'b1', 'b2'),
    cards: Object.fromEntries(some(9, () => [cardId(), pick<unknown>(card(), card(), card(), null)])),
    ...pick<object>({ cols: some(7, column), cardOrder: lists() }, { columns: lists() }, { cols: 5 }),
    ...pick({}, { kbCols22: true }),
  });
  return { boards: some(3, board), activeId: pick('', 'b1', '__all__'), templates: pick<unknown>([null, {}], 0) };
}

test('any board ends with each card once in one column, and a second pass keeps its very text', () => {
  for (let seed = 1; seed <= 1000; seed++) {
    // Kept as text, because a pass changes its input; parsing it again gives an untouched copy.
    const stored = JSON.stringify(randomDocument(seed));
    const document = kbNormalize(JSON.parse(stored), clock);
    const text = JSON.stringify(document);
    // A difference here would turn a save without any edit into a changed document.
    expect(JSON.stringify(kbNormalize(document, clock)), `seed ${seed}`).toBe(text);
    expect(JSON.stringify(kbNormalize(JSON.parse(text), clock)), `seed ${seed}, read back`).toBe(text);
    // A repair by chance, such as a random id, would differ here though it could pass the two
    // checks above.
    const elsewhere = kbNormalize(JSON.parse(stored), clock);
    expect(JSON.stringify(elsewhere), `seed ${seed}, on another computer`).toBe(text);

    expect(new Set(document.boards.map(({ id }) => id)).size, `seed ${seed}`).toBe(document.boards.length);
    for (const { cols: columns, cardOrder, cards } of document.boards) {
      const ids = columns.map(({ id }) => id);
      expect(Object.keys(cardOrder).sort(), `seed ${seed}`).toEqual([...ids].sort());
      expect(ids, `seed ${seed}`).toEqual(expect.arrayContaining(FIXED));
      // Only the user puts it there.
      if (!stored.includes('"id":"review"')) expect(ids.at(-1), `seed ${seed}`).not.toBe('review');
      // Equal sorted lists show three things at once: no card is lost, none is listed twice and no
      // list names a missing one.
      expect(Object.values(cardOrder).flat().sort(), `seed ${seed}`).toEqual(Object.keys(cards).sort());
    }
  }
});

test('General joins the columns of all boards, with their very records', () => {
  const own = { cols: cols(...FIXED), cardOrder: { done: ['a'] }, cards: cards('a') };
  const other = { cols: cols('waiting', 'x', 'done'), cardOrder: { done: ['b'], x: ['c'] }, cards: cards('bc') };
  const document = kbNormalize(
    {
      boards: [
        { id: 'b', ...own },
        { id: 'c', ...other, kbCols22: true },
      ],
    },
    clock,
  );
  const general = kbAllBoard(document);
  // Columns join in the order they are first met: four from b, then x from c. Both done lists meet
  // in one, a before b by the order of the boards.
  expect(orderOf(general).map((entry) => entry.join(':'))).toEqual([
    ...['waiting:', 'progress:', 'review:', 'done:ab', 'x:c'],
  ]);
  // The same object, not a copy, so an edit made through General reaches the real board.
  expect(general.cards.b).toBe(document.boards[1]?.cards.b);
  expect(general.cols[0]).toBe(document.boards[0]?.cols[0]);
});
