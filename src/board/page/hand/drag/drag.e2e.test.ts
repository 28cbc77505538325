// Dragging cards and columns, while the board may be painted anew.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { FOUR, paintedBoards } from '../../../../../test/painted-board.ts';

const openBoard = paintedBoards();

test('a drag goes on while others move, add and delete cards, and puts each card down once', async () => {
  const { page, card, press, over, repaint, places, selected } = await openBoard(FOUR);
  await card('b').click();
  await card('d').click({ modifiers: ['Control'] });
  // Both b and d are chosen by now, so a press on d takes the two along.
  await press('d');
  await over('[data-id=y]');
  // While the drag goes on, b moves to the last column, c is deleted, and y and z leave the column
  // under the pointer. Only x is left there, so b and d must land behind it, and b must not also
  // stay in the last column.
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
  // Takes the pointer away first, so that just the placeholder is still in the column when it
  // goes. It then returns to its place before b, and the drop changes nothing.
  await page.mouse.move(600, 20);
  await repaint((board) => {
    board.cols.pop();
    delete board.cardOrder.own;
  });
  await page.mouse.up();
  expect(await places()).toMatch('Planificado: a b c d | En proceso: x y z |');
  await press('a');
  await over('[data-id=y]');
  // This time the dragged card itself goes. Letting go must not bring it back in either column.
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
  // The choice is b while a is dragged, so a click that slipped through at the end would show as a
  // changed choice.
  await card('b').click();
  await press('a');
  await over('[data-id=y]');
  await breakOff(page);
  // The button goes up only after the drag was broken off, and the click that follows has to be
  // swallowed too.
  await page.mouse.up();
  expect(await selected()).toEqual(['b']);
  expect(await places()).toBe('Planificado: a b c d | En proceso: x y z | Para revisar: | Completado:');
  // Escape ends the drag alone and must not close the board as well.
  expect(await page.isVisible('#kanbanView')).toBe(true);
});

test('cards at work are stopped by a drag out of "En proceso" and by their menu, unless they have ended by then', async () => {
  const { page, press, over, repaint, stopped, card } = await openBoard(FOUR);
  await repaint(({ cards }) => {
    for (const card of [cards.x, cards.y, cards.z]) Object.assign(card as object, { runState: 'running' });
  });
  await press('x');
  await over('[data-id=b]');
  await page.mouse.up();
  await card('y').click();
  await card('z').click({ modifiers: ['Control'] });
  await card('z').click({ button: 'right' });
  // y ends while the menu is already open, so the stop must go by the state at the click: z is
  // stopped and y is not.
  await repaint(({ cards }) => Object.assign(cards.y as object, { runState: 'done' }));
  await page.getByText('Detener estas tareas').click();
  expect(await stopped()).toEqual([
    ['x', { forzarCorte: true, tambien: ['x'] }],
    ['z', { tambien: ['z'] }],
  ]);
});

test('a column is dragged by its head with Shift, and by Alt and an arrow', async () => {
  const { page, places, over, card } = await openBoard('waiting: a');
  const head = page.locator('[data-col=waiting] .kb-col-head');
  // Shift has to be down before the press, because a plain press on the head does not start a
  // column drag.
  await page.keyboard.down('Shift');
  await head.hover();
  await page.mouse.down();
  await over('[data-col=done] .kb-col-head');
  await page.mouse.up();
  await page.keyboard.up('Shift');
  expect(await places()).toBe('En proceso: | Para revisar: | Planificado: a | Completado:');
  await card('a').focus();
  // From the topmost card, the arrow leads up to the column's head, where Alt and an arrow move
  // the column by one place.
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Alt+ArrowLeft');
  expect(await places()).toBe('En proceso: | Planificado: a | Para revisar: | Completado:');
});
