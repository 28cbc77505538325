// The board may be painted anew at any moment of what the user does. Boards are written as "column: card card | …".
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { boardWritten, putCards } from '../../../../test/card-editor.ts';
import { chatPages } from '../../../../test/chat-page.ts';
import type { Board } from '../../records.ts';

const openPage = chatPages();

async function openBoard(places: string) {
  const opened = await openPage({
    panels: ['a'],
    chats: [
      { id: 'a', title: 'Diseño' },
      { id: 'b', title: 'Textos' },
    ],
  });
  const { page, inside } = opened;
  const columns = places.split(' | ').map((place) => {
    const [colId = '', ids = ''] = place.split(': ');
    return [colId, ids.split(' ').map((id) => ({ id }))] as const;
  });
  await putCards(inside, Object.fromEntries(columns));
  await inside.evaluate(({ app, conversations }) => {
    const stopped: unknown[] = [];
    Object.assign(window, { stopped });
    app.neighbours.cards.kbStopCard = (card, options) => void stopped.push([card.id, options]);
    conversations.showView('kanban');
  });

  const card = (title: string) => page.locator('#kbBoard .kb-card', { hasText: title });
  return {
    ...opened,
    card,
    /** Changes the board as another agent or another device does. `change` gets the board, by its text. */
    async repaint(change = (_board: Pick<Board, 'cardOrder' | 'cards' | 'cols'>) => {}) {
      await inside.evaluate(({ board }, change) => {
        new Function('board', `(${change})(board)`)(board.bootPorts.board().boards[0]);
        board.redrawBoardTexts();
      }, String(change));
    },
    /** What the document holds. What the screen shows must be the same, with nothing left over. */
    async places() {
      const stored = await inside.evaluate(({ board }) => {
        const one = board.bootPorts.board().boards[0];
        return one?.cols.map(({ id, title }) => [
          title,
          one.cardOrder[id]?.map((cardId) => one.cards[cardId]?.title ?? `${cardId}?`),
        ]);
      });
      const shown = await page.$$eval('#kbBoard > *', (columns) =>
        columns.map((column) => [
          column.querySelector('.kb-col-title')?.textContent,
          [...column.querySelectorAll('.kb-col-body > *')].map(
            (card) => card.querySelector('.kb-card-title')?.textContent,
          ),
        ]),
      );
      expect(shown).toEqual(stored);
      expect(await page.locator('.kb-drag-layer, .kb-col-drag, .kb-lifted, .drop-hot').count()).toBe(0);
      return stored?.map(([title, cards]) => `${title}: ${(cards as string[]).join(' ')}`.trim()).join(' | ');
    },
    selected: () => page.locator('#kbBoard .kb-card.selected .kb-card-title').allTextContents(),
    /** Waits until a title that has lost the focus is in the document. */
    async stored(title: string) {
      const titles = () =>
        inside.evaluate(({ board }) =>
          Object.values(board.bootPorts.board().boards[0]?.cards ?? {}).map(({ title }) => title),
        );
      await expect.poll(titles).toContain(title);
      await boardWritten(inside);
    },
    async press(title: string) {
      // It waits until the cards have been laid out, which moves them.
      await card(title).hover({ position: { x: 30, y: 12 } });
      await page.mouse.down();
    },
    /** Moves the pointer over the upper half of a card, or of a column's free space. */
    async over(selector: string) {
      const box = await page.locator(selector).boundingBox();
      if (!box) throw new Error(`${selector} is not on the screen`);
      await page.mouse.move(box.x + 60, box.y + 4, { steps: 4 });
      await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
    },
  };
}

const FOUR = 'waiting: a b c d | progress: x y z';

test('a drag goes on while others move, add and delete cards, and puts each card down once', async () => {
  const { page, card, press, over, repaint, places, selected } = await openBoard(FOUR);
  await card('b').click();
  await card('d').click({ modifiers: ['Control'] });
  await press('d');
  await over('[data-id=y]');
  await repaint((board) => {
    board.cardOrder = { ...board.cardOrder, waiting: ['a', 'c', 'd'], progress: ['x'], done: ['b', 'z', 'y'] };
    delete board.cards.c;
    board.cardOrder.waiting = ['a', 'd'];
  });
  await page.mouse.up();
  expect(await places()).toBe('Planificado: a | En proceso: x b d | Para revisar: | Completado: z y');
  // The click that ends a drag chooses nothing.
  expect(await selected()).toEqual(['b', 'd']);
});

test('the column under a drag may go, and so may the card', async () => {
  const { page, press, over, repaint, places } = await openBoard(FOUR);
  await repaint((board) => {
    board.cols.push({ id: 'own', title: 'Ideas', color: '#fff' });
    board.cardOrder.own = [];
  });
  await press('b');
  await over('[data-col=own] .kb-col-body');
  await page.mouse.move(600, 20);
  await repaint((board) => {
    board.cols.pop();
    delete board.cardOrder.own;
  });
  await page.mouse.up();
  expect(await places()).toMatch('Planificado: a b c d | En proceso: x y z |');
  await press('a');
  await over('[data-id=y]');
  await repaint((board) => {
    delete board.cards.a;
    board.cardOrder.waiting = ['b', 'c', 'd'];
  });
  await page.mouse.up();
  expect(await places()).toMatch('Planificado: b c d | En proceso: x y z |');
});

test.each([
  ['Escape', (page: Page) => page.keyboard.press('Escape')],
  ['the window loses the focus', (page: Page) => page.evaluate(() => void dispatchEvent(new Event('blur')))],
])('a drag changes nothing when %s', async (_, breakOff) => {
  const { page, card, press, over, places, selected } = await openBoard(FOUR);
  await card('b').click();
  await press('a');
  await over('[data-id=y]');
  await breakOff(page);
  await page.mouse.up();
  expect(await selected()).toEqual(['b']);
  expect(await places()).toBe('Planificado: a b c d | En proceso: x y z | Para revisar: | Completado:');
  expect(await page.isVisible('#kanbanView')).toBe(true);
});

test('cards at work are stopped by a drag out of "En proceso" and by their menu, unless they have ended by then', async () => {
  const { page, press, over, repaint, inside, card } = await openBoard(FOUR);
  await repaint(({ cards }) => {
    for (const card of [cards.x, cards.y, cards.z]) Object.assign(card as object, { runState: 'running' });
  });
  await press('x');
  await over('[data-id=b]');
  await page.mouse.up();
  await card('y').click();
  await card('z').click({ modifiers: ['Control'] });
  await card('z').click({ button: 'right' });
  await repaint(({ cards }) => Object.assign(cards.y as object, { runState: 'done' }));
  await page.getByText('Detener estas tareas').click();
  const stopped = await inside.evaluate(() => (window as unknown as { stopped: unknown }).stopped);
  expect(stopped).toEqual([
    ['x', { forzarCorte: true, tambien: ['x'] }],
    ['z', { tambien: ['z'] }],
  ]);
});

test('of several cards, those that are done are not done again, and a menu names how many it deletes', async () => {
  const { page, inside, card } = await openBoard('waiting: a b | done: x y');
  await inside.evaluate(({ app }) => {
    const started: string[] = [];
    Object.assign(window, { started });
    app.neighbours.cards.kbRunCards = (cards) => void started.push(cards.map(({ id }) => id).join(' '));
  });
  const items = () => page.locator('#kbCtxMenu button').allInnerTexts();
  const columnMenu = (colId: string) => page.locator(`[data-col=${colId}] .kb-col-head`).click({ button: 'right' });
  for (const general of [false, true]) {
    await inside.evaluate(({ board }, general) => {
      const document = board.bootPorts.board();
      document.activeId = general ? '__all__' : (document.boards[0]?.id ?? '');
      board.redrawBoardTexts();
    }, general);
    await columnMenu('done');
    expect(await items()).toContain('Hacer todas estas tareas\nYa están hechas: repite una desde su menú');
    await columnMenu('waiting');
    await page.getByText('Hacer todas estas tareas').click();
  }
  await card('x').click({ button: 'right' });
  expect(await items()).toContain('Eliminar tarjeta');
  await page.getByText('Hacer tarea').click();
  await card('a').click({ modifiers: ['Control'] });
  await card('x').click({ button: 'right' });
  expect(await items()).toContain('Eliminar 2 tarjetas');
  await page.getByText('Hacer tarea').click();
  expect(await inside.evaluate(() => Reflect.get(window, 'started'))).toEqual(['a b', 'a b', 'x', 'a']);
});

test('Delete leaves a chosen card that the filter hides', async () => {
  const { page, card, places } = await openBoard('waiting: a b');
  await card('a').click();
  await page.keyboard.press('Control+f');
  await page.keyboard.type('b');
  await card('b').click({ modifiers: ['Control'] });
  await page.keyboard.press('Delete');
  expect(await places()).toMatch('Planificado: a |');
});

test('a column is dragged by its head with Shift, and by Alt and an arrow', async () => {
  const { page, places, over, card } = await openBoard('waiting: a');
  const head = page.locator('[data-col=waiting] .kb-col-head');
  await page.keyboard.down('Shift');
  await head.hover();
  await page.mouse.down();
  await over('[data-col=done] .kb-col-head');
  await page.mouse.up();
  await page.keyboard.up('Shift');
  expect(await places()).toBe('En proceso: | Para revisar: | Planificado: a | Completado:');
  await card('a').focus();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Alt+ArrowLeft');
  expect(await places()).toBe('En proceso: | Planificado: a | Para revisar: | Completado:');
});

test('a repaint takes no letter from the title of a new column, and doubles no column', async () => {
  const { page, repaint, places, selected, card } = await openBoard('waiting: a b');
  await card('a').click();
  await page.locator('[data-col=progress] .kb-col-head').click({ button: 'right' });
  await page.getByText('Nueva columna').click();
  await page.keyboard.type('Ideas ');
  await repaint((board) => board.cols.reverse());
  await repaint((board) => board.cols.reverse());
  await page.keyboard.type('sueltas');
  await page.keyboard.press('Enter');
  expect(await places()).toBe('Planificado: a b | En proceso: | Ideas sueltas: | Para revisar: | Completado:');
  expect(await selected()).toEqual(['a']);
});

test('General offers nothing for columns, and says where they can be changed', async () => {
  const { page, inside } = await openBoard('waiting: a');
  const resting = async () => {
    await page.locator('[data-col=waiting] .kb-col-head').click({ button: 'right' });
    const items = await page.locator('#kbCtxMenu button:disabled').allInnerTexts();
    await page.keyboard.press('Escape');
    return items;
  };
  expect(await resting()).toEqual([]);
  await inside.evaluate(({ board }) => {
    board.bootPorts.board().activeId = '__all__';
    board.redrawBoardTexts();
  });
  expect(await resting()).toEqual([
    'Duplicar columna',
    'Nueva columna',
    'Eliminar columna\nNo en General: abre otro tablero',
  ]);
});

test('a title is typed on while its card is moved and the board is painted, and is in the document by then', async () => {
  const { page, repaint, places } = await openBoard('waiting: a b | progress: x');
  await page.keyboard.press('Control+n');
  await page.keyboard.press('Tab');
  await page.keyboard.type('Comprar pn');
  await page.keyboard.press('ArrowLeft');
  await repaint(({ cardOrder }) => {
    const made = cardOrder.waiting?.shift() ?? '';
    cardOrder.progress?.push(made);
  });
  const title = page.locator('[data-col=progress] .kb-inline-title');
  expect(await title.inputValue()).toBe('Comprar pn');
  await page.keyboard.type('a');
  await repaint((board) => {
    const [made] = Object.values(board.cards).filter((card) => card.title.startsWith('Comprar'));
    Object.assign(made as object, { title: 'Otra cosa', priority: 'high' });
  });
  await page.keyboard.press('Enter');
  expect(await places()).toMatch('Planificado: a b | En proceso: x Comprar pan |');
});

test('after a title lost its card, Backspace deletes nothing until the user presses the mouse', async () => {
  const { page, repaint, places, card, selected } = await openBoard('waiting: a b');
  await card('a').click();
  await page.keyboard.press('Control+n');
  await page.keyboard.type('Comprar p');
  await repaint(({ cardOrder, cards }) => {
    delete cards[cardOrder.waiting?.shift() ?? ''];
    // At once: the keys are the title's only until the user pauses.
    const event = new KeyboardEvent('keydown', { key: 'Backspace', bubbles: true });
    queueMicrotask(() => document.body.dispatchEvent(event));
  });
  expect([await places(), await selected()]).toEqual([
    'Planificado: a b | En proceso: | Para revisar: | Completado:',
    ['a'],
  ]);
  await card('b').click();
  await page.keyboard.press('Backspace');
  expect(await places()).toMatch('Planificado: a |');
});

test('a press beside a title is for what lies under the pointer, and undoing what it did leaves the title', async () => {
  const { page, press, over, places, selected, card, stored } = await openBoard('waiting: b c k');
  const type = async (title: string) => {
    await page.keyboard.press('Control+n');
    await page.keyboard.press('Tab');
    await page.keyboard.type(title);
  };
  await type('Pan');
  await press('b');
  await stored('Pan');
  await page.mouse.up();
  expect(await selected()).toEqual(['b']);
  await expect.poll(() => card('Pan').count()).toBe(1);
  await type('Sal');
  await press('c');
  await over('[data-col=done] .kb-col-body');
  await page.mouse.up();
  await expect.poll(() => card('Sal').count()).toBe(1);
  expect(await places()).toMatch('Planificado: Sal Pan b k |');
  await page.keyboard.press('Control+z');
  expect(await places()).toMatch('Planificado: Sal Pan b c k |');
});

test('undoing a new card leaves the title that was typed before it, and the one in the other field', async () => {
  const { page, places, stored } = await openBoard('waiting: b');
  await page.keyboard.press('Control+n');
  await page.keyboard.type('Pan');
  await page.keyboard.press('Control+n');
  await page.keyboard.press('Control+z');
  expect(await places()).toMatch('Planificado: Pan b |');
  await page.keyboard.press('Control+n');
  await page.keyboard.press('Tab');
  await page.keyboard.type('Sal');
  await page.keyboard.press('Tab');
  await stored('Sal');
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Enter');
  expect(await places()).toMatch('Planificado: Sal Pan b |');
});

test('Delete does not reach a chosen card that has gone to another board', async () => {
  const { page, inside, card, places } = await openBoard('waiting: a b c');
  await card('a').click();
  await card('b').click({ modifiers: ['Control'] });
  await inside.evaluate(({ board }) => {
    const { boards } = board.bootPorts.board();
    const [one] = boards;
    const moved = one?.cards.b;
    if (!one || !moved) throw new Error('no card to move');
    boards.push({ ...one, id: 'two', cards: { b: moved }, cardOrder: { waiting: ['b'] } });
    delete one.cards.b;
    one.cardOrder.waiting = ['a', 'c'];
    board.redrawBoardTexts();
  });
  await page.keyboard.press('Delete');
  expect(await places()).toMatch('Planificado: c |');
  expect(await inside.evaluate(({ board }) => Object.keys(board.bootPorts.board().boards[1]?.cards ?? {}))).toEqual([
    'b',
  ]);
});

test('Delete is for the card in focus, and for the chosen ones when it is one of them or has just left them', async () => {
  const { page, card, places } = await openBoard(FOUR);
  await card('a').focus();
  for (const key of ['Shift+F10', 'Escape', 'ArrowDown', 'Delete']) await page.keyboard.press(key);
  expect(await places()).toMatch('Planificado: a c d |');
  // The menu has chosen the first one.
  for (const title of ['d', 'c', 'c']) await card(title).click({ modifiers: ['Control'] });
  await page.keyboard.press('Delete');
  expect(await places()).toMatch('Planificado: c |');
  for (const key of ['ArrowUp', 'Delete']) await page.keyboard.press(key);
  expect(await places()).toMatch('Planificado: c |');
});

test('a column or a board asks for the cards that would go with it, and an empty one goes at once', async () => {
  const { page, inside, places, repaint } = await openBoard('waiting: x');
  await repaint((board) => {
    board.cols.push({ id: 'own', title: 'Ideas', color: '#fff' }, { id: 'empty', title: 'Nada', color: '#fff' });
    for (const id of ['a', 'b', 'c']) board.cards[id] = { ...board.cards.x, id, title: id } as never;
    Object.assign(board.cardOrder, { own: ['a', 'b'], empty: [], waiting: ['x', 'c'] });
  });
  const deleteColumn = async (colId: string) => {
    await page.locator(`[data-col=${colId}] .kb-col-head`).click({ button: 'right' });
    await page.getByText('Eliminar columna').click();
  };
  const text = page.locator('#confirmText');
  await deleteColumn('empty');
  expect([await places(), await text.isVisible()]).toEqual([expect.not.stringContaining('Nada'), false]);

  const ask = '¿Eliminar la columna «Ideas» con 2 tarjetas?';
  await deleteColumn('own');
  expect(await text.textContent()).toBe(ask);
  await page.keyboard.press('Escape');
  await deleteColumn('own');
  // An agent adds one while the question is open, which nobody has agreed to delete.
  await repaint(({ cardOrder }) => Object.assign(cardOrder, { own: ['a', 'b', 'c'], waiting: ['x'] }));
  await page.click('#confirmYes');
  await expect.poll(() => text.textContent()).toContain('con 3 tarjetas');
  expect(await places()).toMatch('Ideas: a b c');
  await page.click('#confirmYes');
  await expect.poll(places).not.toContain('Ideas');
  await page.keyboard.press('Control+z');
  expect(await places()).toMatch(/\| Ideas: a b c$/);

  await page.click('#kbBoards');
  await page.click('#kbBmAdd');
  await page.click('#kbBoards');
  await page.locator('.kb-bm-del').first().click();
  expect(await text.textContent()).toMatch('¿Eliminar el tablero «Tablero 1» con 4 tarjetas?');
  await page.click('#confirmCancel');
  await page.waitForSelector('#kbBoards:focus');
  await page.click('#kbBoards');
  await page.locator('.kb-bm-del').first().click();
  await page.click('#confirmYes');
  const boards = () => inside.evaluate(({ board }) => board.bootPorts.board().boards.map(({ name }) => name));
  await expect.poll(boards).toEqual(['Tablero 2']);
});

test('a repaint in the middle of a search for an agent loses none of it', async () => {
  const { page, repaint, places } = await openBoard('waiting: a');
  await page.keyboard.press('Control+n');
  await page.keyboard.type('tex');
  await repaint();
  expect(await page.locator('.kb-agent-item').allTextContents()).toEqual(['Textos — Uno']);
  await page.keyboard.type('tos');
  await page.keyboard.press('Enter');
  expect(await places()).toMatch('Planificado: Textos a |');
});

test.each([
  ['a title', ['Tab', 'Pan', 'Enter'], ['Pan', '']],
  ['nothing', ['Escape'], ['', '']],
  ['a search that finds an agent', ['text', 'Enter'], ['Textos', 'b']],
  ['a search that finds none', ['Comprar  pan', 'Enter'], ['Comprar pan', '']],
  ['an agent and a title', ['Tab', 'Pan', 'Tab', 'dis', 'Enter'], ['Pan', 'a']],
])('a new card gets %s', async (_, keys, expected) => {
  const { page, inside } = await openBoard('waiting: x');
  await page.keyboard.press('Control+n');
  for (const key of keys) {
    if (/^(Tab|Enter|Escape)$/.test(key)) await page.keyboard.press(key);
    else await page.keyboard.type(key);
  }
  const made = await inside.evaluate(({ board }) => {
    const one = board.bootPorts.board().boards[0];
    const made = one?.cards[one.cardOrder.waiting?.[0] ?? ''];
    return [made?.title, made?.agentConvId];
  });
  expect([made, await page.locator('.kb-inline-title').count(), await page.isVisible('#kanbanView')]).toEqual([
    expected,
    0,
    true,
  ]);
});

test('the whole board is in reach of the keyboard', async () => {
  const { page, places, selected } = await openBoard(FOUR);
  const focused = () => page.locator('#kbBoard :focus').textContent();
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.focus('#tbKanban');
  await press('ArrowDown', 'ArrowDown', 'ArrowRight');
  expect(await focused()).toMatch(/^y/);
  await press('Space', 'ArrowDown', 'Shift+Space');
  expect(await selected()).toEqual(['y', 'z']);
  await press('Alt+ArrowLeft');
  expect([await places(), await focused()]).toEqual([
    'Planificado: a y z b c d | En proceso: x | Para revisar: | Completado:',
    expect.stringMatching(/^z/),
  ]);
  await press('Alt+ArrowDown', 'Control+c', 'Control+v');
  expect(await places()).toMatch('Planificado: a b y y z z c d |');
  await press('Delete');
  expect([await places(), await focused()]).toEqual([
    'Planificado: a b y z c d | En proceso: x | Para revisar: | Completado:',
    expect.stringMatching(/^z/),
  ]);
  await press('Shift+F10');
  await page.getByText('Eliminar tarjeta').press('Enter');
  expect(await places()).toMatch('Planificado: a b y c d |');
  await press('Enter');
  expect(await page.inputValue('#kbEdTitle')).toBe('c');
  await press('Escape');
  expect([await page.isVisible('#kanbanView'), await focused()]).toEqual([true, expect.stringMatching(/^c/)]);
  await press('Escape');
  expect(await page.isVisible('#kanbanView')).toBe(false);
});

test('a new card goes to the column in focus, and the keyboard goes on beside a column that is deleted', async () => {
  const { page, places, repaint } = await openBoard('waiting: a');
  await page.locator('[data-col=progress] .kb-col-head').focus();
  for (const title of ['Pan', 'Sal']) {
    await page.keyboard.press('Control+n');
    await page.keyboard.press('Tab');
    await page.keyboard.type(title);
    await page.keyboard.press('Enter');
  }
  expect(await places()).toMatch('Planificado: a | En proceso: Sal Pan |');

  await repaint((board) => {
    board.cols.push({ id: 'own', title: 'Ideas', color: '#fff' });
    board.cardOrder.own = [];
  });
  await page.locator('[data-col=own] .kb-col-head').focus();
  await page.keyboard.press('Shift+F10');
  await page.getByText('Eliminar columna').press('Enter');
  await page.waitForSelector('[data-col=done] .kb-col-head:focus');
});

test('Delete is not for a card of which only a control was clicked', async () => {
  const { page, card, inside, repaint, places } = await openBoard('waiting: a b | done: c');
  await repaint((board) => {
    Object.assign(board.cards.c ?? {}, { doneAnswer: { text: 'Listo' } });
  });
  await card('c').getByText('Desplegar respuesta').click();
  await page.keyboard.press('Delete');

  // ▶ goes once an agent has begun.
  await inside.evaluate(({ app }) => {
    app.neighbours.cards.kbRunCards = () => {
      app.neighbours.cards.kbCardWorking = () => true;
    };
  });
  await card('a').locator('.kb-card-play').click();
  await repaint();
  expect(await page.locator('.kb-card-play').count()).toBe(0);
  await page.keyboard.press('Delete');
  expect(await places()).toBe('Planificado: a b | En proceso: | Para revisar: | Completado: c');
});

test('after a press, neither Delete nor a new card is for what has the focus unmarked', async () => {
  const { page, card, places, repaint } = await openBoard('waiting: a b c d');
  await card('a').click();
  await card('a').click({ modifiers: ['Control'] });
  await page.keyboard.press('Delete');
  await card('b').click({ button: 'right' });
  await page.getByText('Eliminar tarjeta').click();
  await page.keyboard.press('Delete');
  expect(await places()).toMatch('Planificado: a c d |');

  await repaint((board) => {
    board.cols.splice(2, 0, { id: 'own', title: 'Ideas', color: '#fff' });
    board.cardOrder.own = [];
  });
  await page.locator('[data-col=own] .kb-col-head').click({ button: 'right' });
  await page.getByText('Eliminar columna').click();
  for (const key of ['Control+n', 'Tab', 'N', 'Enter']) await page.keyboard.press(key);
  expect(await places()).toMatch('Planificado: N a c d |');
});

test('with a filter, the keyboard goes to the cards that it shows', async () => {
  const { page, card } = await openBoard(FOUR);
  await card('a').focus();
  await page.keyboard.press('Control+f');
  await page.keyboard.type('y');
  await card('a').waitFor({ state: 'hidden' });
  const focused = () => page.locator('#kbBoard :focus').textContent();
  await page.focus('#kbProjects');
  await page.keyboard.press('Tab');
  expect(await focused()).toMatch(/^y/);
  await card('y').blur();
  await page.keyboard.press('ArrowDown');
  expect(await focused()).toMatch(/^y/);
});

test('a deletion that the disk refuses leaves the cards where they were, and chosen', async () => {
  const { page, inside, card, places, selected } = await openBoard(FOUR);
  await inside.evaluate(({ context }) => {
    Object.assign(context.api, { kbSaveSync: () => ({ ok: false, error: 'EIO' }) });
  });
  await card('b').click();
  await card('y').click({ modifiers: ['Control'] });
  await page.keyboard.press('Delete');
  expect([await places(), await selected()]).toEqual([
    'Planificado: a b c d | En proceso: x y z | Para revisar: | Completado:',
    ['b', 'y'],
  ]);
});

test('a double click is for what its first half hit', async () => {
  const { page, card } = await openBoard('waiting: b c k');
  const typing = () => page.locator('.kb-inline-agent:focus').count();
  const ended = () => expect.poll(() => page.locator('.kb-inline-title').count()).toBe(0);
  await page.locator('[data-col=waiting] .kb-col-head').click({ button: 'right' });
  await page.getByText('Nueva tarjeta').dblclick();
  expect(await typing()).toBe(1);
  await page.locator('.kb-agent-item').first().dblclick();
  await ended();
  expect(await page.locator('#kbEdTitle').count()).toBe(0);

  await page.keyboard.press('Control+n');
  await page.keyboard.press('Tab');
  const { x = 0, y = 0 } = (await card('b').boundingBox()) ?? {};
  await page.mouse.move(x + 30, y + 12);
  for (const clickCount of [1, 2]) {
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
    await ended();
  }
  expect(await page.inputValue('#kbEdTitle')).toBe('b');
});

test('Ctrl with P, S or L opens its list from every view, unless a text has the focus', async () => {
  const { page, inside } = await openBoard('waiting: a');
  const pressed = () => page.locator('[id^=tb][aria-pressed=true]').allTextContents();
  await page.keyboard.press('Control+l');
  expect(await pressed()).toEqual(['Loops']);
  await page.locator('#tbLoops').focus();
  await page.keyboard.press('Control+p');
  expect(await pressed()).toEqual(['Prompts']);
  await inside.evaluate(({ conversations }) => conversations.showView('ws'));
  await page.locator('.panel textarea').first().focus();
  await page.keyboard.press('Control+s');
  expect(await pressed()).toEqual([]);
  await page.evaluate(() => {
    const box = Object.assign(document.createElement('input'), { type: 'checkbox' });
    document.querySelector('.panel')?.append(box);
    box.focus();
  });
  await page.keyboard.press('Control+s');
  expect(await pressed()).toEqual(['Skills']);
});
