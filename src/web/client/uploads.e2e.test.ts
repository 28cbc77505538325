import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { held } from '../../../test/held.ts';
import { type Mirrored, openMirrored } from '../../../test/mirrored.ts';
import { isSettled, sharedBrowser } from '../../../test/web.ts';

/** A chat and a card, which take files as the application's do. */
const MARKUP = `<!doctype html><body>
<div class="panel"><p id="messages">hola</p><textarea rows="1" id="words"></textarea><button class="sendBtn">Enviar</button></div>
<div id="kbEditor"><button class="code-close">✕</button><input id="title">
<div id="kbEdContent" contenteditable="true">uno tres</div></div>
<script>
  const said = [];
  let attached = [];
  const get = (id) => document.getElementById(id);
  const say = () => { said.push([get('words').value, ...attached]); get('words').value = ''; attached = []; };
  get('words').addEventListener('paste', ({ clipboardData }) => attached.push(...Array.from(clipboardData.files, ({ name }) => name)));
  get('words').addEventListener('keydown', (event) => event.key === 'Enter' && (event.preventDefault(), say()));
  get('kbEdContent').addEventListener('paste', ({ clipboardData, target }) => {
    target.focus();
    for (const { name, type } of clipboardData.files) {
      const isPicture = type.startsWith('image/');
      const made = document.createElement(isPicture ? 'img' : 'span');
      Object.assign(made, isPicture ? { alt: name } : { className: 'kb-file', textContent: name });
      target.append(made);
    }
  });
</script>`;

const browser = await sharedBrowser();

const open = () => openMirrored(browser, MARKUP);

interface Carried {
  files?: [name: string, type: string][];
  text?: string;
  html?: string;
}

/** Where the focus is, or onto `selector` by a drop: on its text, as some browsers tell it. */
const give = (page: Page, { files = [], text, html }: Carried, selector?: string) =>
  page.evaluate(
    ([files, text, html, selector]) => {
      const carried = new DataTransfer();
      for (const [name, type] of files) carried.items.add(new File([name], name, { type }));
      if (text) carried.setData('text/plain', text);
      if (html) carried.setData('text/html', html);
      const init = { bubbles: true, cancelable: true };
      const event = selector
        ? new DragEvent('drop', { ...init, dataTransfer: carried })
        : new ClipboardEvent('paste', { ...init, clipboardData: carried });
      const target = selector ? document.querySelector(selector)?.firstChild : document.activeElement;
      target?.dispatchEvent(event);
    },
    [files, text, html, selector] as const,
  );

/** Words and pictures in their order. */
const contentOf = (page: Page) =>
  page.locator('#kbEdContent').evaluate((text) =>
    text.innerHTML
      .replace(/<img[^>]*alt="([^"]*)"[^>]*>/g, '[$1]')
      .replace(/<[^>]*>/g, '')
      .replaceAll('&nbsp;', ' '),
  );

async function putCaretAfterUno(page: Page): Promise<void> {
  await page.locator('#kbEdContent').click();
  await page.keyboard.press('Control+Home');
  for (let count = 0; count < 3; count++) await page.keyboard.press('ArrowRight');
}

const both = async ({ page, worker }: { page: Page; worker: Page }) => [await contentOf(page), await contentOf(worker)];

test('pictures stand at once where they were pasted, in their order, and the words typed since stay around them', async () => {
  const web = await open();
  const { page, worker, line } = web;
  line.delay = 200;
  await putCaretAfterUno(page);
  const files: Carried['files'] = [
    ['a.png', 'image/png'],
    ['b.png', 'image/png'],
  ];
  await give(page, { files });
  await page.keyboard.type(' dos');
  expect(await contentOf(page)).toBe('uno[a.png][b.png] dos tres');
  expect(await page.locator('#web-uploads').innerText()).toContain('Subiendo a.png');
  // The caret on the server follows the user, not the file.
  await page.locator('#title').click();
  await page.keyboard.type('valla');
  await expect.poll(() => contentOf(worker), { timeout: 15_000 }).toBe('uno[a.png][b.png] dos tres');
  await expect.poll(() => page.locator('#web-uploads').isVisible()).toBe(false);
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('title');
  await expect.poll(() => worker.locator('#title').inputValue()).toBe('valla');
  expect(await page.locator('#web-tools textarea').count()).toBe(0);
});

test('a picture that is undone, brought back, cut, pasted and copied is the same in browser and server', async () => {
  const web = await open();
  const { page } = web;
  await putCaretAfterUno(page);
  await give(page, { files: [['a.png', 'image/png']] });
  const stands = (content: string) => expect.poll(() => both(web), { timeout: 15_000 }).toEqual([content, content]);
  await stands('uno[a.png] tres');
  await page.keyboard.press('Control+z');
  await stands('uno tres');
  await page.keyboard.press('Control+Shift+z');
  await stands('uno[a.png] tres');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+x');
  await stands('');
  await page.keyboard.press('Control+v');
  await stands('uno[a.png] tres');

  await page.locator('#kbEdContent img').click();
  expect(await page.locator('.kb-img-sel').count()).toBe(1);
  await page.keyboard.press('Delete');
  await stands('uno tres');
  await page.keyboard.press('Control+z');
  await stands('uno[a.png] tres');
});

test('a picture stays where it is when its copy is pasted before it, also once its writer has left the text', async () => {
  const web = await open();
  const { page, worker } = web;
  const stands = (content: string) => expect.poll(() => both(web), { timeout: 15_000 }).toEqual([content, content]);
  await putCaretAfterUno(page);
  await give(page, { files: [['a.png', 'image/png']] });
  await stands('uno[a.png] tres');
  for (const key of ['a', 'c', 'Home', 'v']) await page.keyboard.press(`Control+${key}`);
  await stands('uno[a.png] tresuno[a.png] tres');
  await page.locator('#title').click();
  await page.keyboard.type('valla');
  await expect.poll(() => worker.locator('#title').inputValue()).toBe('valla');
  await expect.poll(() => isSettled(page)).toBe(true);
  await page.locator('#kbEdContent').click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('!');
  await stands('uno[a.png] tresuno[a.png] tres!');
});

test('words from elsewhere come as words, and an office program’s picture of them is left out', async () => {
  const { page, worker } = await open();
  await putCaretAfterUno(page);
  const html = '<b style="color: red">dos</b><img src="https://elsewhere.example/x.png">';
  await give(page, { files: [['image.png', 'image/png']], text: ' dos', html });
  await expect.poll(() => contentOf(worker)).toBe('uno dos tres');
  expect(await worker.locator('#kbEdContent').innerHTML()).not.toMatch(/<b|<img/);
  await page.locator('#words').focus();
  await give(page, { files: [['image.png', 'image/png']], text: 'dos', html });
  expect(await page.locator('#web-uploads').isVisible()).toBe(false);
});

test('code and columns that are pasted keep their blanks and tabs', async () => {
  const { page, worker } = await open();
  const words = async () => (await worker.locator('#kbEdContent').innerText()).replaceAll('\u00a0', ' ');
  for (const text of ['if x:\n\t\ty = 1\tz', 'pid    name\n1      <init> &amp;', 'a\tb']) {
    await page.locator('#kbEdContent').click();
    await page.keyboard.press('Control+a');
    await give(page, { text });
    await expect.poll(words).toBe(text);
  }
});

test('a file that is chosen after its card was closed goes nowhere, and its user hears what to do', async () => {
  const { page, worker } = await open();
  await putCaretAfterUno(page);
  await worker.evaluate(`get('kbEditor').style.display = 'none'`);
  await page.locator('#kbEditor').waitFor({ state: 'hidden' });
  await page.click('#web-tools-open');
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Adjuntar archivos' }).click();
  await (await choosing).setFiles({ name: 'a.txt', mimeType: 'text/plain', buffer: Buffer.from('a') });
  await expect.poll(() => page.locator('#web-notice').innerText()).toContain('Entra primero en el mensaje');
  expect(await contentOf(page)).toBe('uno tres');
});

test('a picture that is pasted right after the key that opens a card goes into the card, not into the message', async () => {
  const web = await open();
  const { page, worker, line } = web;
  await worker.evaluate(
    `get('words').addEventListener('keydown', ({ ctrlKey }) => ctrlKey && get('kbEdContent').focus())`,
  );
  await page.locator('#words').click();
  await expect.poll(() => isSettled(page)).toBe(true);
  line.delay = 300;
  await page.keyboard.press('Control+m');
  await give(page, { files: [['a.png', 'image/png']] });
  await expect.poll(() => both(web), { timeout: 10_000 }).toEqual(Array(2).fill(expect.stringContaining('[a.png]')));
  expect(await worker.evaluate('attached')).toEqual([]);
});

test('a picture that arrives after its writer has signed in anew stays in the text that he writes on', async () => {
  const web = await open();
  const { page } = web;
  const line = held<void>();
  await page.route(/upload/, async (route) => {
    if (route.request().headers()['x-zuv-seq']) await line.promise;
    await route.continue();
  });
  await putCaretAfterUno(page);
  await give(page, { files: [['a.png', 'image/png']] });
  await expect.poll(() => page.locator('#web-uploads').innerText()).toContain('100 %');
  await page.route(/session|control/, (route) => route.fulfill({ status: 401, json: {} }));
  await page.getByLabel('usuario').fill('ana');
  await page.unroute(/session|control/);
  await page.getByLabel('contraseña').fill('secreta');
  await page.keyboard.press('Enter');
  await page.locator('#web-root[aria-busy="false"]').waitFor({ state: 'attached' });
  if (await page.locator('#web-tools').isVisible()) await page.keyboard.press('Escape');
  await page.locator('#kbEdContent').click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type(' cua');
  line.end();
  await page.keyboard.type('tro y cinco', { delay: 100 });
  await expect.poll(() => page.locator('#web-uploads').isVisible()).toBe(false);
  await page.locator('#title').click();
  const text = 'uno tres cuatro y cinco[a.png]';
  await expect.poll(() => both(web), { timeout: 10_000 }).toEqual([text, text]);
});

/** A message that is sent while its file is on the way. */
async function sendEarly({ page, line }: Mirrored): Promise<void> {
  await page.locator('#words').click();
  await page.keyboard.type('mira');
  await expect.poll(() => isSettled(page)).toBe(true);
  line.delay = 800;
  await give(page, { files: [['informe.pdf', 'application/pdf']] }, '#messages');
  await page.keyboard.press('Enter');
  expect(await page.locator('#web-notice').innerText()).toContain('saldrá cuando informe.pdf termine');
}

test('a message waits for its file and then goes by itself, from behind another view and without later words', async () => {
  const web = await open();
  const { page, worker } = web;
  await sendEarly(web);
  await page.keyboard.type('dos');
  await page.keyboard.press('Enter');
  await page.keyboard.type('tres');
  await worker.evaluate(`document.querySelector('.panel').inert = true`);
  await expect.poll(() => worker.evaluate('said'), { timeout: 15_000 }).toEqual([['mira', 'informe.pdf'], ['dos']]);
  const words = () => Promise.all([page, worker].map((side) => side.locator('#words').inputValue()));
  await expect.poll(words, { timeout: 10_000 }).toEqual(['tres', 'tres']);
  expect(await page.locator('#web-uploads:not([hidden]), #web-notice:popover-open').count()).toBe(0);
});

test('a message waits for its file also after its chat was out of the page', async () => {
  const { page, worker } = await open();
  const line = held<void>();
  await page.route(/upload/, async (route) => {
    if (route.request().headers()['x-zuv-seq']) await line.promise;
    await route.continue();
  });
  await give(page, { files: [['informe.pdf', 'application/pdf']] }, '#messages');
  await expect.poll(() => page.locator('#web-uploads').innerText()).toContain('100 %');
  await worker.evaluate(`globalThis.chat = document.querySelector('.panel'); chat.remove()`);
  await page.locator('#words').waitFor({ state: 'detached' });
  await worker.evaluate('document.body.prepend(chat)');
  await page.locator('#words').click();
  await page.keyboard.type('mira');
  await page.keyboard.press('Enter');
  expect(await page.locator('#web-notice').innerText()).toContain('saldrá cuando informe.pdf termine');
  line.end();
  await expect.poll(() => worker.evaluate('said')).toEqual([['mira', 'informe.pdf']]);
});

test('a message goes without its file when its writer insists, and stays with him when the file does not come', async () => {
  const web = await open();
  const { page, worker } = web;
  let isRefused = false;
  await page.route(/upload/, async (route) => {
    await page.waitForTimeout(3000);
    await (isRefused ? route.fulfill({ status: 409, json: { error: 'stale node' } }) : route.continue());
  });
  await sendEarly(web);
  await page.waitForTimeout(1100);
  await page.keyboard.press('Enter');
  await expect
    .poll(() => worker.evaluate('[said, attached]'), { timeout: 15_000 })
    .toEqual([[['mira']], ['informe.pdf']]);
  isRefused = true;
  await sendEarly(web);
  await expect
    .poll(() => page.locator('#web-notice').innerText(), { timeout: 10_000 })
    .toMatch(/^informe\.pdf: .* Tu mensaje sigue sin enviar\.$/);
  expect([await worker.evaluate('said'), await page.locator('#words').inputValue()]).toEqual([[['mira']], 'mira']);
});

test('a file arrives once, also when the answers to it are lost', async () => {
  const { page, worker } = await open();
  let lost = 0;
  await page.route(/upload|receipt/, async (route) => {
    const isLast = route.request().headers()['x-zuv-seq'] !== undefined || /receipt/.test(route.request().url());
    if (lost >= 3 || (lost > 0 && !isLast)) return route.continue();
    lost++;
    await route.fetch();
    await route.abort();
  });
  await page.locator('#words').click();
  await give(page, { files: [['a.pdf', 'application/pdf']] });
  await expect.poll(() => worker.evaluate('attached'), { timeout: 20_000 }).toEqual(['a.pdf']);
  await expect.poll(() => page.locator('#web-uploads').isVisible(), { timeout: 20_000 }).toBe(false);
  expect([lost, await worker.evaluate('attached')]).toEqual([3, ['a.pdf']]);
});

test('Escape from a button of a card waits for its file, also while the server still works on a press before', async () => {
  const { page, worker, line } = await open();
  await worker.evaluate(`get('kbEditor').addEventListener('keydown', ({ key }) => key === 'Escape' && said.push(key))`);
  await putCaretAfterUno(page);
  await expect.poll(() => isSettled(page)).toBe(true);
  line.delay = 800;
  await give(page, { files: [['a.png', 'image/png']] });
  await page.locator('#messages').dispatchEvent('click');
  await page.locator('.code-close').focus();
  await page.keyboard.press('Escape');
  expect(await page.locator('#web-notice').innerText()).toContain('a.png aún se está subiendo');
  await expect.poll(() => isSettled(page), { timeout: 15_000 }).toBe(true);
  expect(await worker.evaluate('said')).toEqual([]);
});

test('a card that is closed too early is named once, and a file that is too large says how much there is room for', async () => {
  const { page, worker, line } = await open();
  await putCaretAfterUno(page);
  line.delay = 300;
  await give(page, { files: [['a.png', 'image/png']] });
  const notice = () => page.locator('#web-notice').innerText();
  await page.locator('.code-close').click();
  expect(await notice()).toContain('a.png aún se está subiendo');
  await worker.evaluate(`get('kbEditor').remove()`);
  await expect.poll(notice, { timeout: 15_000 }).toMatch(/^a\.png: /);
  await page.evaluate(() => {
    const carried = new DataTransfer();
    carried.items.add(new File([new Uint8Array(65 * 2 ** 20)], 'b.zip'));
    const init = { bubbles: true, cancelable: true, dataTransfer: carried };
    document.querySelector('#words')?.dispatchEvent(new DragEvent('drop', init));
  });
  expect(await notice()).toContain('b.zip (65 MB). Caben 64 MB');
});
