import { expect, test } from 'vitest';
import { actionPages } from '../../../../test/chat-actions.ts';

const open = actionPages();

test('the close key closes one chat however long it is held, and the undo key brings it back', async () => {
  const { page, inView } = await open(['a', 'b', 'c']);
  await page.keyboard.down('Control');
  for (let held = 0; held < 3; held++) await page.keyboard.down('w');
  for (const key of ['w', 'Control']) await page.keyboard.up(key);
  expect(await inView()).toEqual(['a', 'b']);

  await page.keyboard.type('x');
  await page.keyboard.down('Control');
  for (let held = 0; held < 3; held++) await page.keyboard.down('z');
  for (const key of ['z', 'Control']) await page.keyboard.up(key);
  expect([await inView(), await page.inputValue('textarea:focus')]).toEqual([['a', 'b'], '']);
  await page.keyboard.press('Control+z');
  expect(await inView()).toEqual(['a', 'b', 'c']);
});

test('on a keyboard whose Z lies in the place of W, undo closes no chat', async () => {
  const { page, inView } = await open(['a', 'b']);
  await page.keyboard.type('x');
  await page.dispatchEvent('textarea:focus', 'keydown', { key: 'z', code: 'KeyW', ctrlKey: true });
  expect(await inView()).toEqual(['a', 'b']);
});

test('closing the last chat asks whether to quit', async () => {
  const { page, api, inView } = await open(['a']);
  await page.keyboard.press('Control+w');
  expect(await page.textContent('#confirmText')).toBe('¿Seguro que quieres salir de Telvano?');
  expect(await api.calls('quit')).toEqual([]);
  await page.click('#confirmYes');
  expect([await api.calls('quit'), await inView()]).toEqual([[[]], ['a']]);
});

test.each([
  ['nothing', ['close', 'step', 'undoLook', 'redoLook']],
  ['a dialog', []],
  ['an update', []],
  ['the settings', ['discardLook', 'discardLook', 'discardLook']],
  ['the card editor', ['board', 'board']],
])('with %s in front, the keys do: %j', async (front, expected) => {
  const { page, inside } = await open([null, null]);
  const log = await inside.evaluateHandle(({ app: { neighbours }, conversations, ui }, front) => {
    const log: string[] = [];
    const { settings, board, updates } = neighbours;
    for (const name of ['discardLook', 'undoLook', 'redoLook'] as const) settings[name] = () => log.push(name);
    board.undo = () => log.push('board');
    settings.isOpen = () => front === 'the settings';
    board.isEditorOpen = () => front === 'the card editor';
    updates.holdsInput = () => front === 'an update';
    if (front === 'a dialog') void ui.askConfirm({ text: '¿?' });
    conversations.pushUndo('step', () => log.push('step'));
    return log;
  }, front);
  for (const key of ['Meta+z', 'Control+z', 'Control+Shift+z', 'Control+w']) await page.keyboard.press(key);
  const closed = (await page.locator('#panels .messages').count()) === 1 ? ['close'] : [];
  expect([...closed, ...(await log.jsonValue())]).toEqual(expected);
});
