// Choosing, deleting and menus, by mouse and by keyboard.
import { expect, test } from 'vitest';
import { FOUR, paintedBoards } from '../../../../test/painted-board.ts';

const openBoard = paintedBoards();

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
      board.repaintIfShown();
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

test('what is done with chosen cards or a column leaves those alone that the filter hides', async () => {
  const { page, inside, places, press, over } = await openBoard('waiting: a ab b');
  await inside.evaluate(({ app }) => {
    app.neighbours.cards.kbRunCards = (cards) => Object.assign(window, { started: cards.map(({ id }) => id) });
  });
  for (const id of ['a', 'ab', 'b']) await page.click(`[data-id=${id}]`, { modifiers: ['Control'] });
  await page.keyboard.press('Control+f');
  await page.keyboard.type('b');
  await page.locator('[data-col=waiting] .kb-col-head').click({ button: 'right' });
  await page.getByText('Hacer todas estas tareas').click();
  expect(await inside.evaluate(() => Reflect.get(window, 'started'))).toEqual(['ab', 'b']);
  await page.click('[data-id=b]', { button: 'right' });
  expect(await page.locator('#kbCtxMenu button').allInnerTexts()).toContain('Eliminar 2 tarjetas');
  await page.getByText('Copiar referencias').click();
  await page.focus('[data-id=b]');
  await page.keyboard.press('Control+c');
  expect(await page.textContent('#toast')).toBe('2 cards copied');
  await press('ab');
  await over('[data-col=progress] .kb-col-body');
  await page.mouse.up();
  expect(await places()).toMatch('Planificado: a | En proceso: ab b |');

  // Copies that it would hide come into view.
  await page.fill('#kbFilterInput', 'a');
  await page.click('[data-id=a]');
  await page.keyboard.press('Control+v');
  expect(await places()).toMatch('Planificado: a | En proceso: ab ab b b |');
  expect(await page.isVisible('#kbFilterBar')).toBe(false);

  await page.keyboard.press('Control+f');
  await page.keyboard.type('b');
  await page.click('[data-id=b]', { modifiers: ['Control'] });
  await page.keyboard.press('Delete');
  expect(await places()).toMatch('Planificado: a | En proceso: ab ab b |');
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
    board.repaintIfShown();
  });
  expect(await resting()).toEqual([
    'Duplicar columna',
    'Nueva columna',
    'Eliminar columna\nNo en General: abre otro tablero',
  ]);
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
    board.repaintIfShown();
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
