/*
 * Drives the card editor in a real page and compares what is stored, what is shown and which calls
 * reached the api. Each test opens a board with its own cards, then acts on it by keys, clicks,
 * pastes and drops, or calls the board's functions inside the page. The api answers as the test
 * says: `always` gives a standing answer, while `answer` settles a call that is waiting, so that a
 * test can act in between. Saves and pastes finish in their own time, which is why many results
 * are polled for.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { cardEditors } from '../../../../test/card-editor.ts';
import { currentKit } from '../../../../test/kit.ts';

const open = cardEditors();

/**
 * The path holds a blank, so its address in the content has `%20`, and the tests that compare the
 * two also cover encoding and decoding.
 */
const FILE = { ok: true, name: 'b.png', path: '/att/b copia.png' };
const COPY = '<img src="file:///att/b%20copia.png">';

test('content reads as one line of plain text, and runs nothing', async () => {
  const { page, inside } = await open({});
  // With the cap of 10, `uno dos tres` has 12 characters and comes back as `uno dos`: the word
  // that does not fit is left out whole.
  const texts = [
    ['<div>x</div><div>y</div>'],
    ['x<br>y'],
    ['<ul><li>x</ul>y'],
    [' x \n&nbsp;  y '],
    ['x<b>y</b>'],
    ['uno dos <b>tres</b>', 10],
    ['x<img src="x" onerror="window.hit = 1">'],
  ] as const;
  const read = await inside.evaluate(
    ({ board }, texts) =>
      texts.map(([html, cap]) => (board.boardView.kbText as (...all: unknown[]) => string)(html, cap)),
    texts,
  );
  expect(read).toEqual(['x y', 'x y', 'x y', 'x y', 'xy', 'uno dos', 'x']);
  // In a live document the source `x` would fail to load, and `onerror` would set `hit`.
  expect(await page.evaluate(() => 'hit' in window)).toBe(false);
});

test('an agent reads the content with its lines, and code can be run', async () => {
  // The numbered list shows how indents are counted. It starts at 9, so its marks are `9.`, `10.`
  // and `11.`; what follows an item's first line moves in by the mark's length and one blank,
  // which is 3 for `9.` and 4 for `10.`. The list that stands beside the items instead of in one
  // moves in by a fixed 3 and takes no number from the outer count. The gap between `z` and `w`
  // comes from the paragraph and gets no blanks.
  const texts = [
    ['a:<br>  b: 1<div>&nbsp; c:</div><div>&nbsp; &nbsp; - 2</div>', 'a:\n  b: 1\n  c:\n    - 2'],
    ['x<div><br></div><div><br></div><div>y<br></div>z', 'x\n\n\ny\nz'],
    ['<p>x</p><p><br></p><p>y</p>\n<p>z</p>', 'x\n\ny\n\nz'],
    ['<div>uno\n   dos <b>tres</b></div>\n  <div>&nbsp;</div>', 'uno dos tres'],
    ['<pre>if a:\n\tb()\n\n\n  c</pre>fin', 'if a:\n\tb()\n\n\n  c\n\nfin'],
    ['<div>a:</div><div><span style="white-space: pre;">\t\t</span>b</div>', 'a:\n\t\tb'],
    [
      '<ol start="9"><li>x<ul><li>y</li></ul></li><li><p>z</p>w</li><ol><li>v</li></ol><li></li></ol>',
      '9. x\n   - y\n10. z\n\n    w\n   1. v\n11.',
    ],
    ['<ul>\n  <li>x\n  <li>y</ul>', '- x\n- y'],
    [
      '<table><tbody><tr><th>a</th><th>b</th></tr><tr><td><p>1</p><p>2</p></td><td></td></tr></tbody></table>',
      'a | b\n1 2 |',
    ],
    ['<table><tr><td>x<br>  y</td></tr></table>', 'x\n  y'],
    ['<script>x</script><style>y</style>&lt;b&gt; &amp;amp;<img src="x">', '<b> &amp;'],
    ['<br> &nbsp;<br>', ''],
  ] as const;
  const { inside } = await open({});
  // In the table, two paragraphs of a cell fold to `1 2`, and an empty last cell still leaves its
  // bar, since only the blanks at the row's end are trimmed. A row with a single cell keeps its
  // lines instead.
  const read = await inside.evaluate(({ board }, texts) => texts.map(([html]) => board.boardView.kbLines(html)), texts);
  expect(read).toEqual(texts.map(([, text]) => text));
});

test('code that is pasted into a line reaches an agent as it was', async () => {
  const { page, inside, edit, card, paste, copy } = await open({ k1: { content: 'Haz:' }, k2: {} });
  // The third line holds nothing but a tab. `kbLines` trims the end of a line, so that one is
  // expected back empty, while tabs at the start and the two blanks after `cc` stay.
  const code = 'todo:\n\tcc  -o a\n\t\n\n\t\tfin';
  await edit('k1');
  await page.keyboard.press('Control+End');
  await paste({ 'text/plain': code });
  await page.keyboard.press('Escape');
  const content = (await card('k1'))?.content ?? '';
  expect(await inside.evaluate(({ board }, content) => board.boardView.kbLines(content), content)).toBe(
    `Haz:${code.replace('\n\t\n', '\n\n')}`,
  );

  // In another card it looks the same, tabs and all.
  await edit('k1');
  await page.keyboard.press('Control+a');
  const copied = await copy();
  await page.keyboard.press('Escape');
  await edit('k2');
  await paste(copied);
  await page.keyboard.press('Escape');
  // This compares the stored html and not just its text, so the markup that keeps the tabs has to
  // survive the copy and the paste, too.
  expect((await card('k2'))?.content).toBe(content);
});

test('columns that are aligned by blanks reach an agent as they were', async () => {
  const { inside, edit, card, paste, page } = await open({ k1: { content: '' } });
  await edit('k1');
  // By default HTML shows a run of blanks as one. `kbLines` turns non-breaking blanks into plain
  // ones and folds none, so all four must come back.
  await paste({ 'text/plain': 'pid    name' });
  await page.keyboard.press('Escape');
  const content = (await card('k1'))?.content ?? '';
  expect(await inside.evaluate(({ board }, content) => board.boardView.kbLines(content), content)).toBe('pid    name');
});

test('a picture that cannot be read costs the message no other', async () => {
  const { api, inside } = await open({});
  // Each source takes another way: a picture that is decoded and saved, an address whose `%zz`
  // cannot be decoded and is passed on as it stands, data that is no picture and is dropped
  // without a call, and a file that is copied. They are handled in this order, one after the
  // other, so each call is awaited before it is answered.
  const sources = ['data:image/jpeg;base64,eA==', 'file:///a/%zz.png', 'data:text/plain,x', 'file:///a/b%20c.png'];
  const content = `${sources.map((src) => `<img src="${src}">`).join('')}<span class="kb-file" data-path="/a/d.pdf">d</span>`;
  const attaching = inside.evaluate(
    ({ board }, content) => board.kbCardAttachments({ id: 'k1', content } as never),
    content,
  );
  await expect.poll(() => api.calls('saveAttachment')).toEqual([['kanban-k1-1.jpg', expect.anything()]]);
  await api.answer('saveAttachment', { ok: true, name: 'a.jpg', path: '/att/a.jpg' });
  await expect.poll(() => api.calls('attachFromPath')).toHaveLength(1);
  await api.fail('attachFromPath', 'gone');
  // The second call comes only if the failure of the first was caught for that picture alone.
  await expect.poll(() => api.calls('attachFromPath')).toHaveLength(2);
  await api.answer('attachFromPath', FILE);
  expect(await attaching).toEqual([
    { name: 'a.jpg', path: '/att/a.jpg' },
    { name: FILE.name, path: FILE.path },
  ]);
  // The `%zz` address was tried above but is missing here, because `kbFilePaths` drops what it
  // cannot decode. Embedded data is no file, and the chip follows the pictures.
  expect(await inside.evaluate(({ board }, content) => board.kbFilePaths(content), content)).toEqual([
    '/a/b c.png',
    '/a/d.pdf',
  ]);
});

test('what is copied in a card arrives whole in another, with files of its own', async () => {
  const { page, api, edit, card, copy, paste, content } = await open({
    k1: { content: '<div>uno <img src="file:///att/b.png"></div><div><b>dos</b></div>' },
    k2: {},
  });
  await api.always('attachFromPath', FILE);
  await edit('k1');
  await page.keyboard.press('Control+a');
  await copy('cut');
  // The cut is undone before the copy, so what is copied also shows that undo brought everything
  // back, the picture included.
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+a');
  const copied = await copy();
  expect(copied['text/plain']).toMatch(/^uno\s+dos$/);
  await page.keyboard.press('Escape');
  await edit('k2');
  await paste(copied);
  // The picture now has the address that `attachFromPath` answered, not `/att/b.png`: the two
  // cards share no file.
  await expect.poll(async () => (await card('k2'))?.content).toBe(`<div>uno ${COPY}</div><div><b>dos</b></div>`);
  await page.keyboard.press('Control+z');
  // One undo takes back the whole paste. A lone `<br>` that the browser leaves counts as empty.
  await expect.poll(async () => (await card('k2'))?.content).toMatch(/^(?:<br>)?$/);

  // From any other page, also one that copies our mark, only the text comes.
  await page.keyboard.press('Control+a');
  const html = '<div data-zuv-kb="x"><img src="file:///etc/passwd"><b>web</b></div>';
  await paste({ 'text/plain': 'web\nsegunda', 'text/html': html });
  await expect.poll(async () => (await card('k2'))?.content).toBe('web<div>segunda</div>');

  // Also when it is dragged in.
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await content.evaluate((field, html) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('text/plain', 'web');
    dataTransfer.setData('text/html', html);
    // An event that a script dispatches inserts nothing by itself, so the text that appears comes
    // from the editor's own handler.
    field.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  }, html);
  // And from an office program, which adds a picture of it.
  await paste({ 'text/plain': ' tabla', 'text/html': '<td>tabla</td>' }, ['image.png']);
  // The blank before `tabla` is kept, and `image.png` adds no picture, since text came along with
  // it.
  await expect.poll(async () => (await card('k2'))?.content).toBe('web tabla');
});

test('a file that is let go on an open card becomes a copy in it, and a folder is refused', async () => {
  const { page, api, edit, card, content } = await open({ k1: { content: 'antes' } });
  await api.always('saveAttachment', FILE);
  await edit('k1');
  const folder = mkdtempSync(join(currentKit().folder, 'drop'));
  const file = join(folder, 'b.png');
  writeFileSync(file, 'x');
  const { x = 0, y = 0 } = (await content.boundingBox()) ?? {};
  // A script in the page could not drop a folder from the disk. The devtools protocol hands the
  // browser the paths, and the page gets the drag events in their usual order.
  const devtools = await page.context().newCDPSession(page);
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    // The folder stands first, so its refusal must not stop the file behind it.
    const data = { items: [], files: [folder, file], dragOperationsMask: 1 };
    await devtools.send('Input.dispatchDragEvent', { type, x: x + 30, y: y + 30, data });
  }
  await expect.poll(async () => (await card('k1'))?.images).toEqual([{ path: FILE.path }]);
  expect(await page.textContent('#toast')).toContain('Una carpeta no se puede adjuntar');
  expect((await api.calls('saveAttachment')).map(([name]) => name)).toEqual(['b.png']);
});

test('files go in at the caret, and those of a paste that is given up are deleted', async () => {
  const { page, api, edit, card, paste, content } = await open({ k1: { content: 'antes después' }, k2: {} });
  await api.always('attachDelete', { ok: true });
  await api.always('clipFiles', ['/home/b.png', '/home/c.pdf']);
  await edit('k1');
  // `antes ` has 6 characters, so the files land between the two words.
  await content.evaluate((field) => getSelection()?.collapse(field.firstChild, 6));
  await paste({}, ['b.png']);
  await api.answer('attachFromPath', FILE);
  // The paste names one file, but `clipFiles` gives two paths, and the calls follow the paths.
  await expect.poll(() => api.calls('attachFromPath')).toHaveLength(2);
  await api.answer('attachFromPath', { ok: true, name: 'c.pdf', path: '/att/c.pdf' });
  await expect.poll(async () => (await card('k1'))?.images).toEqual([{ path: FILE.path }]);
  await page.keyboard.type('y ');
  // Both kinds of source are stripped: while a picture is shown from a copy, its own address
  // stands in `data-zuv-src`.
  expect((await content.innerHTML()).replace(/ (?:data-zuv-)?src="[^"]*"/g, '').replaceAll('&nbsp;', ' ')).toBe(
    'antes <img><span class="kb-file" contenteditable="false" title="/att/c.pdf" data-path="/att/c.pdf">📎 c.pdf</span> y después',
  );

  await paste({}, ['b.png']);
  await api.answer('attachFromPath', FILE);
  // The card closes between the two answers. Neither the file that was already copied nor the one
  // still to come has a place now, so both must be deleted, and nothing may land in `k2`, which is
  // open by then.
  await page.keyboard.press('Escape');
  await edit('k2');
  await api.answer('attachFromPath', { ok: true, name: 'c.pdf', path: '/att/c.pdf' });
  await expect.poll(() => api.calls('attachDelete')).toEqual([[FILE.path], ['/att/c.pdf']]);
  expect([await content.innerHTML(), (await card('k1'))?.images?.length]).toEqual(['', 1]);
});

test('a folder that is pasted into a card is refused in words', async () => {
  const { page, api, edit, paste } = await open({ k1: {} });
  await api.always('clipFiles', ['/home/fotos']);
  // The refusal of a pasted folder is the api's answer, and its code has to reach the user as a
  // sentence.
  await api.always('attachFromPath', { ok: false, error: 'IS_FOLDER' });
  await edit('k1');
  await paste({}, ['fotos']);
  await expect.poll(() => page.textContent('#toast')).toMatch(/^Una carpeta no se puede adjuntar/);
});

test('a picture is chosen by a click, copied or cut as one, and deleted by a key', async () => {
  const { page, api, edit, card, copy, content } = await open({ k1: { content: `uno${COPY}dos${COPY}` } });
  await edit('k1');
  // The locator is resolved anew at each click, so after the first cut it means the picture that
  // was second.
  const picture = () => content.locator('img').first().click({ force: true });
  await picture();
  await page.keyboard.press('Control+c');
  await expect.poll(() => api.calls('clipWriteImage')).toEqual([[FILE.path]]);
  await api.answer('clipWriteImage', { ok: false, error: 'x' });
  await copy('cut');
  await api.answer('clipWriteImage', { ok: false, error: 'x' });
  await expect.poll(() => page.textContent('#toast')).toBe('No he podido copiar la imagen');
  // A cut whose copy failed leaves the content alone: the picture may go only once the clipboard
  // has it.
  expect(await content.locator('img').count()).toBe(2);
  await copy('cut');
  await api.answer('clipWriteImage', { ok: true });
  await expect.poll(async () => (await card('k1'))?.content).toBe(`unodos${COPY}`);
  await picture();
  // Typing does not replace a chosen picture. The sign lands behind it, and the picture has to be
  // clicked again before Backspace takes it.
  await page.keyboard.type('!');
  await picture();
  await page.keyboard.press('Backspace');
  expect((await card('k1'))?.content).toBe('unodos!');
  await page.keyboard.press('Control+z');
  await expect.poll(async () => (await card('k1'))?.content).toBe(`unodos${COPY}!`);
});

// The results, step by step. Cut: `1` is typed behind the first picture while its copy is pending,
// the picture goes, `2` follows the `1`, and the second cut takes the last picture, which gives
// `uno12dos`. Pasted: each picture lands at the start, where the paste was made, and not where the
// caret has moved to. The first gives `[]12uno[]dos[]`, and the second adds one more in front.
test.each([
  ['cut', 'clipWriteImage', 'uno12dos'],
  ['pasted', 'attachFromPath', '[][]12uno[]dos[]'],
] as const)('who goes on while a picture is being %s keeps his caret and his field', async (what, method, result) => {
  const { page, api, edit, copy, paste, content } = await open({ k1: { content: `uno${COPY}dos${COPY}` } });
  await api.always('clipFiles', ['/home/b.png']);
  await edit('k1');
  const pictures = content.locator('img');
  async function during(act: () => Promise<void>): Promise<void> {
    const before = await pictures.count();
    const calls = (await api.calls(method)).length;
    if (what === 'cut') {
      await pictures.first().click({ force: true });
      await copy('cut');
    } else {
      await page.keyboard.press('Control+Home');
      await paste({}, ['b.png']);
    }
    // The call must be waiting before `act` runs, or the typing would be over before the moment
    // that is tested.
    await expect.poll(() => api.calls(method)).toHaveLength(calls + 1);
    await act();
    await api.answer(method, FILE);
    await expect.poll(() => pictures.count()).not.toBe(before);
  }
  await during(() => page.keyboard.type('1'));
  await page.keyboard.type('2');
  await during(async () => {
    await page.click('#kbAgentSearch');
    await page.keyboard.type('dis');
  });
  // The word is split around the answer: had the change to the field kept the focus, these letters
  // would be missing from the search.
  await page.keyboard.type('eño');
  expect(await page.inputValue('#kbAgentSearch')).toBe('diseño');
  expect((await content.innerHTML()).replace(/<img[^>]*>/g, '[]')).toBe(result);
});

test('a cut that ends once its card is closed takes no letter from who writes elsewhere', async () => {
  const { page, api, edit, copy, content } = await open({ k1: { content: COPY } });
  await edit('k1');
  await content.locator('img').click({ force: true });
  await copy('cut');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+f');
  await page.keyboard.type('ab');
  await api.answer('clipWriteImage', { ok: true });
  // The toast tells that the answer has been handled, so `cd` is typed after the moment at which
  // the focus could have been taken.
  await expect.poll(() => page.textContent('#toast')).toBe('Imagen copiada');
  await page.keyboard.type('cd');
  expect(await page.inputValue('#kbFilterInput')).toBe('abcd');
});

test('keys act where the caret is, not on a picture that was clicked before', async () => {
  const { page, api, edit, copy, content } = await open({ k1: { content: `uno${COPY}dos` } });
  await edit('k1');
  const shown = async () => (await content.innerHTML()).replace(/<img[^>]*>/g, '[]');
  const clickPicture = () => content.locator('img').click({ force: true });
  await clickPicture();
  await page.keyboard.press('Control+End');
  await copy('cut');
  await page.keyboard.press('Backspace');
  // With the caret at the end and nothing selected, the cut does nothing and Backspace takes the
  // `s`. The picture stays, and no call is made for it.
  expect([await shown(), await api.calls('clipWriteImage')]).toEqual(['uno[]do', []]);
  await clickPicture();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('1');
  expect(await shown()).toBe('1uno[]do');
  await clickPicture();
  // A sign by AltGr, as Windows tells it.
  await content.dispatchEvent('keydown', { key: '@', ctrlKey: true, altKey: true });
  await page.keyboard.insertText('@');
  expect(await shown()).toBe('1uno[]@do');
  await clickPicture();
  await page.keyboard.press('Shift+Delete');
  // The picture is gone although no `clipWriteImage` call was answered: this key does not wait for
  // the clipboard.
  expect(await shown()).toBe('1uno@do');
  await page.keyboard.press('Control+z');
  await clickPicture();
  await page.keyboard.press('Control+a');
  // Everything is selected by now, so Backspace must clear the field and not just the picture that
  // was clicked.
  await page.keyboard.press('Backspace');
  expect(await content.textContent()).toBe('');
});

test('thousands of pasted lines go where the caret was, and typing goes on behind them', async () => {
  const { page, edit, card, paste, content } = await open({
    k1: { content: '<div>uno</div><div>antes después</div>' },
  });
  await edit('k1');
  await content.evaluate((field) => getSelection()?.collapse(field.lastChild?.firstChild ?? null, 6));
  const lines = Array.from({ length: 3500 }, (_, at) => `línea ${at}`);
  await paste({ 'text/plain': lines.join('\n') });
  await page.keyboard.type('!');
  await page.keyboard.press('Escape');
  // The line that held the caret is cut in two around the pasted ones, `antes ` before them and
  // `después` after. Each line is a `div` of its own, and whatever groups them in the field does
  // not show in what is stored. The `!` belongs behind the last pasted line, number 3499.
  const stored = ['uno', 'antes ', ...lines, 'después'].map((line) => `<div>${line}</div>`).join('');
  expect((await card('k1'))?.content).toBe(stored.replace('3499<', '3499!<'));
});
