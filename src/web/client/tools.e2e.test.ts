import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMirrored } from '../../../test/mirrored.ts';
import { isSettled, sharedBrowser } from '../../../test/web.ts';

const browser = await sharedBrowser();

/** A card's text, a rule, a composer that sends at Enter, and a menu that opens a field for a name. */
const FORM = `<!doctype html><body><div id="card" contenteditable="true"></div><textarea id="rule" rows="3"></textarea>
<textarea id="composer" rows="1"></textarea>
<div id="box"></div>
<script>
  const said = [];
  const composer = document.getElementById('composer');
  composer.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    said.push(composer.value);
    composer.value = '';
  });
  const heard = [];
  function rename() {
    document.getElementById('box').innerHTML = '<input id="title">';
    const title = document.getElementById('title');
    title.addEventListener('keydown', ({ key }) => key === 'Enter' && heard.push(title.value));
    title.focus();
  }
</script>`;

const MENU = [
  { id: 'rename', label: 'Renombrar' },
  { id: 'gone', label: 'Nada' },
];

async function open() {
  let rename = async () => {};
  const mirrored = await openMirrored(browser, FORM, {
    state: () => ({ native: null, links: [], menu: MENU }),
    validate: async () => {},
    dismiss() {},
    async perform({ id }) {
      if (id === 'gone') throw new Error('Menú obsoleto');
      await rename();
      return { ok: true };
    },
  });
  const { page, worker } = mirrored;
  rename = () => worker.evaluate('rename()');
  const choose = async (id: string) => {
    await page.locator('#web-tools-open').click();
    await page.locator('#web-tools select').selectOption(id);
  };
  return { ...mirrored, choose, said: () => worker.evaluate('said') };
}

test('the first letter after the tools goes to where the caret of a rich text was', async () => {
  const { page, worker } = await open();
  const card = worker.locator('#card');
  await page.locator('#card').click();
  await page.keyboard.type('uno');
  await page.keyboard.press('Enter');
  await page.keyboard.type('dos cuatro');
  for (let left = 0; left < ' cuatro'.length; left++) await page.keyboard.press('ArrowLeft');
  await expect.poll(() => card.innerText()).toBe('uno\ndos cuatro');
  await expect.poll(() => isSettled(page)).toBe(true);
  await page.locator('#web-tools-open').click();
  // Both in one task: on a busy machine the letter comes before the browser has told that the dialog is closed.
  await page.getByRole('button', { name: 'Cerrar' }).evaluate((button) => {
    (button as HTMLElement).click();
    document.execCommand('insertText', false, ' ');
  });
  await page.keyboard.type('tres');
  await expect.poll(() => card.innerText()).toBe('uno\ndos tres cuatro');
});

/** As a phone, a dictation or the clipboard brings them. */
const wholeWords = (page: Page, kind: string) =>
  kind === 'dictated'
    ? page.keyboard.insertText('Proyecto nuevo')
    : page.evaluate(() => {
        const clipboardData = new DataTransfer();
        clipboardData.setData('text/plain', 'Proyecto nuevo');
        const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
        document.activeElement?.dispatchEvent(event);
      });

test.each([
  ['typed', 'composer', 'with earlier words on their way'],
  ['typed', 'composer', 'in a tab that has just lost control'],
  ['typed', 'rule', 'with earlier words on their way'],
  ['dictated', 'card', 'with earlier words on their way'],
  ['pasted', 'card', 'with earlier words on their way'],
  ['pasted', 'rule', 'in a tab that has just lost control'],
])('what is %s after a choice in the menu leaves the %s for the field that it opens, %s', async (kind, from, when) => {
  const { page, worker, line, choose, said } = await open();
  const textOf = (id: string) =>
    worker.locator(`#${id}`).evaluate((field) => Reflect.get(field, 'value') ?? field.textContent);
  await page.locator(`#${from}`).click();
  line.delay = 250;
  await page.keyboard.type('a medias');
  if (when.startsWith('in a tab')) {
    await expect.poll(() => textOf(from)).toBe('a medias');
    await page.locator('#web-tools-open').click();
    await page.getByRole('button', { name: 'Detener todo' }).click();
    await page.getByRole('button', { name: 'Cerrar' }).click();
  }
  await choose('rename');
  if (kind === 'typed') await page.keyboard.type('Proyecto nuevo', { delay: 30 });
  else await wholeWords(page, kind);
  await page.keyboard.press('Enter');
  await expect.poll(() => worker.evaluate('heard')).toEqual(['Proyecto nuevo']);
  await expect.poll(() => isSettled(page)).toBe(true);
  expect([await said(), await textOf(from)]).toEqual([[], 'a medias']);
});

test('Enter right after a choice sends nothing that stands half written, also while this tab still waits for control', async () => {
  const { page, worker, line, choose } = await open();
  await page.locator('#composer').click();
  await page.keyboard.type('a medias');
  await expect.poll(() => worker.locator('#composer').inputValue()).toBe('a medias');
  await page.locator('#web-tools-open').click();
  await page.getByRole('button', { name: 'Detener todo' }).click();
  await page.getByRole('button', { name: 'Cerrar' }).click();
  line.delay = 250;
  await choose('rename');
  await page.keyboard.press('Enter');
  await expect.poll(() => worker.evaluate('[said, heard]')).toEqual([[], ['']]);
  expect(await page.locator('#composer').inputValue()).toBe('a medias');
});

test('the key that chooses in the menu writes nothing into the field that it leaves', async () => {
  const { page } = await open();
  await page.locator('#composer').click();
  await page.keyboard.press('F10');
  await page.locator('#web-tools select').focus();
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await page.locator('#title:focus').waitFor();
  expect(await page.locator('#composer').inputValue()).toBe('');
});

test('what was typed for a choice that came to nothing is a draft, and each notice of it can be read', async () => {
  const { page, line, choose, said } = await open();
  await page.locator('#composer').click();
  line.delay = 250;
  await choose('gone');
  await page.keyboard.type('Proyecto');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('#web-tools textarea').count()).toBe(1);
  expect(await page.locator('#web-tools textarea').inputValue()).toBe('Proyecto');
  await page.keyboard.press('F10');
  await page.getByRole('button', { name: 'Detener todo' }).click();
  const notices = () => page.locator('#web-notice p').allInnerTexts();
  await expect.poll(notices).toContain('Agentes detenidos.');
  expect((await notices()).join()).toMatch(/Borradores recuperados.*Agentes detenidos/);
  expect((await notices()).join()).not.toContain('Deteniendo');
  expect(await said()).toEqual([]);
});
