/*
 * Types into a browser tab that mirrors a page elsewhere, over a line that can be slow or down,
 * and checks where the letters end up. `page` is the user's tab and `worker` the page behind it,
 * whose script opens fields and notes keys in `heard` and, at each Enter, the field and its value
 * in `entered`. A test presses something that leads to another field and types on before the tab
 * can show it. The words then have to stand in the right field of the worker, once and in order,
 * and often the tab is compared too. `openWithoutControl` adds the case in which the tab must
 * first get control back.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMirrored } from '../../../test/mirrored.ts';
import { sharedBrowser } from '../../../test/web.ts';

/** A key opens a small field, which goes when the focus leaves it. So does an entry of a menu, to rename something. */
const MARKUP = `<!doctype html><body>
<div id="board" tabindex="0" style="height: 100px">tablero</div>
<div class="panel"><button class="sendBtn">Enviar</button><textarea id="composer" rows="1"></textarea></div>
<input id="note"><button id="open">Abrir</button><button id="rename">Renombrar</button>
<script>
  const heard = [];
  const entered = [];
  addEventListener('keydown', ({ key, target }) => key === 'Enter' && entered.push([target.id, target.value]));
  document.getElementById('rename').addEventListener('click', () => {
    const field = Object.assign(document.createElement('input'), { id: 'name', value: 'Tienda' });
    field.addEventListener('keydown', ({ key }) => key === 'Enter' && field.remove());
    document.getElementById('board').append(field);
    field.select();
  });
  addEventListener('keydown', (event) => {
    heard.push(event.key);
    if (event.key === 'ArrowDown') document.getElementById('rename').focus();
    if (event.key === 'Escape') document.getElementById('title')?.remove();
    if (event.key !== 'm' || !event.ctrlKey) return;
    const field = Object.assign(document.createElement('input'), { id: 'title', onblur: () => field.remove() });
    document.getElementById('board').append(field);
    field.focus();
  });
</script>`;

const browser = await sharedBrowser();

/** A tab on a slow line that has lost control, with these words in its composer. */
async function openWithoutControl(words = '') {
  // The words go in while the tab still has control and the line is quick. They have to be in the
  // worker before control is given up, or the tests would start from an uncertain text.
  const { page, worker, line } = await openMirrored(browser, MARKUP);
  await page.locator('#composer').click();
  await page.keyboard.type(words);
  await expect.poll(() => worker.locator('#composer').inputValue()).toBe(words);
  await page.keyboard.press('F10');
  await page.getByRole('button', { name: 'Detener todo' }).click();
  await page.getByRole('button', { name: 'Cerrar' }).click();
  line.delay = 250;
  // The request for control is held back as well, which leaves a stretch of time in which keys are
  // pressed but may not be sent yet.
  await page.route('**/control', async (route) => {
    await page.waitForTimeout(250);
    await route.continue();
  });
  return { page, worker };
}

// The delay decides how much of the first words is still on its way when the line breaks 150 ms
// after them.
test.each([
  ['in a word', 60],
  ['at its end', 0],
])('words for a field that a key has opened outlive a line that breaks %s', async (_, delay) => {
  const { page, worker, line } = await openMirrored(browser, MARKUP);
  await page.locator('#board').focus();
  line.delay = delay;
  await page.keyboard.press('Control+m');
  // The text comes in three parts: "una pal" before the break, "abra" while the line is down and "
  // nueva" once it is up. A letter lost or sent twice would spoil "una palabra nueva".
  await page.keyboard.type('una pal');
  await page.waitForTimeout(150);
  line.isUp = false;
  await page.keyboard.type('abra');
  await page.waitForTimeout(1000);
  line.isUp = true;
  await page.keyboard.type(' nueva');
  await page.locator('#web-root[aria-busy="false"]').waitFor({ state: 'attached' });
  // The short timeout lets the poll ask again when the field does not exist yet, instead of
  // waiting in one call.
  await expect.poll(() => worker.locator('#title').inputValue({ timeout: 1000 })).toBe('una palabra nueva');
  await expect.poll(() => page.locator('#title').inputValue({ timeout: 1000 })).toBe('una palabra nueva');
  // The script in the worker removes the field on Escape, so its going from the tab shows that
  // keys get through again.
  await page.keyboard.press('Escape');
  await page.locator('#title').waitFor({ state: 'detached' });
});

test.each([
  ['#board', 'palabra'],
  ['#composer', 'canción'],
])('on a slow line, words typed in %s after a shortcut go into the field that it opens', async (from, word) => {
  const { page, worker, line, inputs } = await openMirrored(browser, MARKUP);
  await page.locator(from).focus();
  line.delay = 300;
  await page.keyboard.press('Control+m');
  await page.keyboard.type('uno');
  // This takes back a letter that still waits in the tab: "uno" becomes "un", and "a palabra" then
  // makes it "una palabra".
  await page.keyboard.press('Backspace');
  await page.keyboard.type(`a ${word}`, { delay: 50 });
  // From here on the field has the focus in the tab too, so the rest is typed straight into it,
  // behind the letters that waited.
  await page.locator('#title:focus').waitFor();
  await page.keyboard.type(' más, año', { delay: 50 });
  await expect.poll(() => worker.locator('#title').inputValue()).toBe(`una ${word} más, año`);
  expect(await page.locator('#composer').inputValue()).toBe('');
  // Only the shortcut crosses as a key. The letters are put into the field as text once it shows,
  // and the Backspace is settled in the tab.
  expect(inputs.filter(({ event }) => event === 'keydown').length).toBe(1);
});

// Each row holds where the focus is, what is pressed, the field and value noted at Enter, and what
// the composer holds in the end. Control+j opens nothing, so the words go on behind "a medias".
// The field "name" opens with "Tienda" selected, so "Proyecto" replaces it.
test.each([
  ['#composer', 'Control+m', ['title', 'Proyecto'], 'a medias'],
  ['#board', 'Control+m', ['title', 'Proyecto'], 'a medias'],
  ['#rename', 'a click', ['name', 'Proyecto'], 'a medias'],
  ['#composer', 'Control+j', ['composer', 'a mediasProyecto'], 'a mediasProyecto'],
])('from %s, words typed after %s, which has to take control first, go into %j', async (from, press, entered, left) => {
  const { page, worker } = await openWithoutControl('a medias');
  // Another tab was used since.
  await worker.locator(from === '#composer' ? '#board' : '#composer').focus();
  await page.locator(from).focus();
  await (press === 'a click' ? page.locator(from).click() : page.keyboard.press(press));
  await page.keyboard.type('Proyecto', { delay: 40 });
  await page.keyboard.press('Enter');
  // The list has a single entry, so the Enter has arrived once, and behind the whole word.
  await expect.poll(() => worker.evaluate('entered')).toEqual([entered]);
  expect(await worker.locator('#composer').inputValue()).toBe(left);
  await expect.poll(() => page.locator('#composer').inputValue()).toBe(left);
  expect(await page.locator('#web-tools textarea').count()).toBe(0);
});

// Tab leads from the composer to the next field, "note". The click opens "name", whose selected
// text is typed over.
test.each([
  ['a key', (page: Page) => page.keyboard.press('Tab'), '#note'],
  ['a click', (page: Page) => page.locator('#rename').click(), '#name'],
])('words stay where %s has led their user since the click that takes control', async (_, goOn, place) => {
  const { page, worker } = await openWithoutControl();
  // This click asks for control, and "hola" is typed while the request is still held back.
  await page.locator('#composer').click();
  await page.keyboard.type('hola');
  await goOn(page);
  // Twelve letters at 80 ms take about a second, far longer than the 250 ms for which the request
  // is held, so control can come in the middle of the words.
  await page.keyboard.type('Nueva tienda', { delay: 80 });
  await expect.poll(() => worker.locator(place).inputValue({ timeout: 1000 })).toBe('Nueva tienda');
  expect(await worker.locator('#composer').inputValue()).toBe('hola');
});

test('words typed right after the press on "Enviar" that brings control back are the next message', async () => {
  const { page, worker } = await openWithoutControl('hola');
  // Empties the field on Enter, as a composer does that sends its text. It is added after the
  // page's own listener, so `entered` still gets the value from before.
  await worker.evaluate(
    `addEventListener('keydown', ({ key, target }) => { if (key === 'Enter') target.value = ''; })`,
  );
  await page.getByRole('button', { name: 'Enviar' }).click();
  await page.keyboard.type('y luego', { delay: 40 });
  // The press on the button arrives as an Enter in the composer. Had "y luego" overtaken it, the
  // entry would read "holay luego", and the words would be gone with the message.
  await expect.poll(() => worker.evaluate('entered')).toEqual([['composer', 'hola']]);
  await expect.poll(() => worker.locator('#composer').inputValue()).toBe('y luego');
  expect(await page.locator('#composer').inputValue()).toBe('y luego');
});

test('while a tab takes control, each word stays between the presses before and after it', async () => {
  const { page, worker } = await openWithoutControl();
  await page.keyboard.press('Control+m');
  await page.keyboard.type('uno');
  await page.keyboard.press('Enter');
  await page.keyboard.type('dos');
  await page.locator('#rename').click();
  await page.keyboard.type('tres');
  await page.keyboard.press('Enter');
  await page.locator('#composer').click();
  await page.keyboard.type('cuatro');
  // "dos" is missing on purpose: it comes after the Enter, and its field goes when the click takes
  // the focus away. If it ran ahead of the Enter, the first entry would be "unodos".
  const entered = [
    ['title', 'uno'],
    ['name', 'tres'],
  ];
  await expect.poll(() => worker.evaluate('entered')).toEqual(entered);
  await expect.poll(() => worker.locator('#composer').inputValue()).toBe('cuatro');
  expect(await page.locator('#web-tools textarea').count()).toBe(0);
});

test.each([
  ['has', '#board'],
  ['has yet to take', '#board'],
  ['has yet to take', '#composer'],
])(
  'in a tab that %s control, words for a field that a key opens from %s do not follow a click into the composer',
  async (has, from) => {
    const { page, worker } = await openWithoutControl('hola');
    // Only the first row gets control back before the shortcut. In the others the shortcut itself
    // has to ask for it.
    if (has === 'has') {
      await page.locator('#board').click();
      await page.locator('#web-root[aria-busy="false"]').waitFor({ state: 'attached' });
    }
    await page.locator(from).focus();
    await page.keyboard.press('Control+m');
    await page.keyboard.type('uno');
    await page.locator('#composer').click();
    // " doss" less one letter is " dos", so the composer has to end as "hola dos", with nothing of
    // "uno" in it.
    await page.keyboard.type(' doss');
    await page.keyboard.press('Backspace');
    // The click came before the field could show, so the letters go to the worker as keys, right
    // behind the "m" of the shortcut.
    await expect.poll(() => worker.evaluate(`heard.join('')`)).toContain('muno');
    await expect.poll(() => worker.locator('#composer').inputValue()).toBe('hola dos');
    await page.locator('#title').waitFor({ state: 'detached' });
    expect(await page.locator('#composer').inputValue()).toBe('hola dos');
  },
);

test('a letter for no field reaches the page at once', async () => {
  const { page, worker } = await openMirrored(browser, MARKUP);
  // No shortcut came before and no field has the focus, so there is nothing that the letter could
  // wait for.
  await page.keyboard.press('x');
  await expect.poll(() => worker.evaluate('heard')).toEqual(['x']);
});

test('on a slow line, the space that opens a field for a name stays out of it, and Escape after the name is for what lies behind', async () => {
  const { page, worker, line } = await openMirrored(browser, MARKUP);
  await page.locator('#open').focus();
  line.delay = 200;
  // In the worker this moves the focus to "rename", while the tab still shows it on "open". The
  // space that follows has to press the button there and not wait as a letter, or the name would
  // be " Taller".
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Space');
  await page.locator('#name:focus').waitFor();
  await page.keyboard.type('Taller');
  await expect.poll(() => worker.locator('#name').inputValue()).toBe('Taller');
  await page.keyboard.press('Enter');
  // Its field still stands here.
  await page.keyboard.press('Escape');
  // The worker's field went with the Enter, so the Escape must reach the page behind it although
  // the tab still shows the field.
  await expect.poll(() => worker.evaluate('heard.slice(-2)')).toEqual(['Enter', 'Escape']);
});

test('on a slow line, a letter with an accent that is composed follows the others into the field', async () => {
  const { page, worker, line } = await openMirrored(browser, MARKUP);
  const keys = await page.context().newCDPSession(page);
  await page.locator('#composer').focus();
  await page.keyboard.type('hola');
  line.delay = 300;
  await page.keyboard.press('Control+m');
  await page.keyboard.type('canci');
  // The browser composes in whatever has the focus, which is still the composer here. That is why
  // its text is checked on both sides below.
  await keys.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 });
  await keys.send('Input.insertText', { text: 'ó' });
  await page.keyboard.type('n');
  await expect.poll(() => worker.locator('#title').inputValue()).toBe('canción');
  expect(await page.locator('#composer').inputValue()).toBe('hola');
  await expect.poll(() => worker.locator('#composer').inputValue()).toBe('hola');
});

test('an accent is not lost where no field has the focus yet', async () => {
  const { page, worker, line } = await openMirrored(browser, MARKUP);
  const keys = await page.context().newCDPSession(page);
  await page.locator('#board').focus();
  line.delay = 300;
  await page.keyboard.press('Control+m');
  await page.keyboard.type('canci');
  // As a keyboard tells it that has a key for the accent.
  for (const key of ['Dead', 'o']) await keys.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key });
  // The key before it says only "o"; the accented letter comes with this event. Taking the key for
  // the letter would give "cancion".
  await keys.send('Input.dispatchKeyEvent', { type: 'char', key: 'ó', text: 'ó' });
  await page.keyboard.type('n');
  await expect.poll(() => worker.locator('#title').inputValue()).toBe('canción');
});
