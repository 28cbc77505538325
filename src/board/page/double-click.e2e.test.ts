import { expect, test } from 'vitest';
import { cardEditors } from '../../../test/card-editor.ts';

const open = cardEditors();

test('a double click on a bin deletes one board, and no template', async () => {
  const { page } = await open({}, [{ id: 't1', title: 'Informe' }]);
  for (let count = 2; count <= 4; count++) {
    await page.click('#kbBoards');
    await page.click('#kbBmAdd');
  }
  await page.click('#kbBoards');
  await page.locator('.kb-bm-del').nth(1).dblclick();
  expect(await page.locator('.kb-bm-name').allTextContents()).toEqual([
    'General',
    'Tablero 1',
    'Tablero 3',
    'Tablero 4',
  ]);
  await page.click('#kbProjects');
  await page.dblclick('.kb-tpl-del');
  expect(await page.locator('.kb-tpl-del').allTextContents()).toEqual(['¿Seguro?']);
});
