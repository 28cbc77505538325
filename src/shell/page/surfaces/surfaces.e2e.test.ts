/*
 * Drives a running shell from end to end: a main side sets up menus, dialogs and the clipboard,
 * while a browser connection presses real keys and mouse buttons in the page. Results are read
 * from both ends, as items noted by their click handlers, as answers of dialogs, and as the
 * events, focus and text the page itself saw. What the shell draws cannot be reached by selectors,
 * so the tests click at fixed points and read the accessibility tree. Steps within a test build on
 * each other, so their order matters.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { attach, DEBUGGING_PORT, eventually } from '../../../../test/attach.ts';
import { startDisplay } from '../../../../test/display.ts';
import { startShell } from '../../../../test/shell/harness.ts';
import { browserFolderOf } from '../../main/index.ts';

/**
 * Elements with an id are also globals of the window, so the scripts evaluated below can say
 * `field` and `modal` without a lookup.
 */
const BODY = '<textarea id="field" style="position: fixed; top: 200px"></textarea><dialog id="modal">page</dialog>';
/**
 * Runs in the page's head, so the reserved room is read before the body exists. The listeners
 * capture on the window, which makes `heard` notice an event even where an element further in
 * would stop it.
 */
const HEAD = `
  window.roomAtFirst = getComputedStyle(document.documentElement).getPropertyValue('--shell-top');
  window.heard = [];
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'click', 'keydown', 'keyup', 'paste', 'focus', 'blur'])
    addEventListener(type, (event) => heard.push(type), true);`;

/** The first title of the bar, and the rows of its menu. */
const TITLE = [25, 14] as const;
/**
 * Rows are 28 pixels apart, so `rowAt(2)` is [60, 104]. The same heights serve for a submenu,
 * whose first row is level with the row that opened it.
 */
const rowAt = (index: number) => [60, 48 + index * 28] as const;

async function start(env: Record<string, string> = {}) {
  const app = await startShell({ body: BODY, head: HEAD, env: { ZUV_BROWSER_ARGS: DEBUGGING_PORT, ...env } });
  await app.main(({ shell, window, note }) => {
    const item = (label: string, more = {}) => ({ label, click: () => note('chosen', label), ...more });
    const submenu = [
      item('Nuevo', { accelerator: 'CmdOrCtrl+T' }),
      item('Apagado', { enabled: false, accelerator: 'CmdOrCtrl+D' }),
      item('Importar', { submenu: [item('Uno'), item('Dos', { accelerator: 'CmdOrCtrl+,' })] }),
    ];
    shell.menus.setApplicationMenu([item('Archivo', { submenu }), { role: 'editMenu' }]);
    window.on('context-menu', (at) => shell.menus.popup(window, [{ role: 'paste' }], at));
    // Waits for an answer from the page after the menu has been set, before the test goes on.
    return window.evaluate('0');
  });
  const { page, browser } = await attach(browserFolderOf(app.profile));
  return { ...app, page, browser, chosen: () => app.valuesOf('chosen') };
}

async function press(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

/**
 * The id is that of the focused element, so one look tells whether focus, text and selection all
 * survived.
 */
const fieldOf = (page: Page) =>
  page.evaluate('[document.activeElement.id, field.value, field.selectionStart, field.selectionEnd]');
/**
 * Empties the list while reading it, so each call returns only what was heard since the one
 * before.
 */
const heardBy = (page: Page) => page.evaluate('heard.splice(0)');
/**
 * A point within a shadow tree is reported as its host, here a div directly under the root
 * element, where the test page has none of its own.
 */
const shellCovers = (page: Page, x: number, y: number) =>
  page.evaluate(`document.elementFromPoint(${x}, ${y}).matches('html > div')`);

test('menus work by pointer and by keys, unheard by the page and without touching its focus', async () => {
  const { page, chosen, main } = await start();
  expect(await page.evaluate('roomAtFirst')).toBe('28px');
  await page.fill('#field', 'hola');
  await page.evaluate('field.setSelectionRange(1, 3); heard.length = 0');

  // Row 1 is disabled, so the click on it chooses nothing and leaves the menu open. Moving to row
  // 2 opens its submenu, whose second row is level with row 3: that click chooses "Dos". By keys,
  // the second ArrowDown skips the disabled row, and ArrowRight already selects "Uno" for Enter.
  await page.mouse.click(...TITLE);
  await page.mouse.click(...rowAt(1));
  await page.mouse.move(...rowAt(2));
  await page.mouse.click(260, rowAt(3)[1]);
  await page.mouse.click(...TITLE);
  await press(page, 'ArrowDown', 'ArrowDown', 'ArrowRight', 'Enter');
  await expect.poll(chosen).toEqual(['Dos', 'Uno']);
  // Focus and blur are recorded too, so an empty list also proves that no focus change was heard.
  expect(await heardBy(page)).toEqual([]);

  // ArrowRight and ArrowLeft go to the second title and back, so ArrowDown and Enter choose
  // "Nuevo". The line after it opens the same menu and leaves it with Escape, which must add
  // nothing to the chosen items.
  await press(page, 'F10', 'ArrowRight', 'ArrowLeft', 'ArrowDown', 'Enter');
  await press(page, 'Alt', 'ArrowDown', 'Escape');
  await expect.poll(chosen).toEqual(['Dos', 'Uno', 'Nuevo']);
  expect(await fieldOf(page)).toEqual(['field', 'hola', 1, 3]);
  // The selection from 1 to 3 in "hola" is still there, so the letter replaces "ol" and gives
  // "hxa" with the caret at 2.
  await press(page, 'Alt', 'x');
  expect(await fieldOf(page)).toEqual(['field', 'hxa', 2, 2]);
  // A shortcut acts on what has the focus, so the page must not take it for one outside any field.
  await page.evaluate(`addEventListener('keydown', ({ key, target }) => { window.lastKey = [key, target.id] })`);
  await press(page, 'F10', 'Control+a');
  expect(await page.evaluate('lastKey')).toEqual(['a', 'field']);
  expect(await fieldOf(page)).toEqual(['field', 'hxa', 0, 3]);
  // A dead key is lost where the focus moves before its letter.
  await press(page, 'Alt');
  expect(await fieldOf(page)).toEqual(['field', 'hxa', 0, 3]);
  await press(page, 'Alt');

  // The menu is replaced while it is open. Row 0 is "Borrar" in the new menu but was "Nuevo" when
  // the user opened it, and the expected "Nuevo 2" shows that the click counts for the label that
  // was on view, with the new handler.
  await page.mouse.click(...TITLE);
  await main(({ shell, window, note }) => {
    const submenu = ['Borrar', 'Nuevo'].map((label) => ({ label, click: () => note('chosen', `${label} 2`) }));
    shell.menus.setApplicationMenu([{ label: 'Archivo', submenu }]);
    return window.evaluate('0');
  });
  await page.mouse.click(...rowAt(0));
  await expect.poll(chosen).toEqual(['Dos', 'Uno', 'Nuevo', 'Nuevo 2']);
});

test('a screen reader follows the keys through the menus and back', async () => {
  const { page } = await start();
  await page.focus('#field');
  const session = await page.context().newCDPSession(page);
  async function focused() {
    const { nodes } = await session.send('Accessibility.getFullAXTree');
    // More than one node can say that it is focused, so the last one in the tree is taken.
    const node = nodes.findLast(({ properties }) =>
      properties?.some(({ name, value }) => name === 'focused' && value.value),
    );
    return `${node?.role?.value} ${node?.name?.value ?? ''}`.trim();
  }
  const stops = [];
  for (const key of ['F10', 'ArrowRight', 'ArrowLeft', 'ArrowDown', 'ArrowDown', 'ArrowRight', 'ArrowLeft', 'Escape']) {
    await press(page, key);
    // Cuts the shortcut off the name, so that "Nuevo Ctrl+T" is compared as "Nuevo".
    stops.push((await focused()).replace(/ ?Ctrl.*/, ''));
  }
  // One stop for each of the eight keys. "Apagado" is missing because the arrows pass over
  // disabled items, and Escape ends in the unnamed text field.
  const items = ['Archivo', 'Edición', 'Archivo', 'Nuevo', 'Importar', 'Uno', 'Importar'];
  expect(stops).toEqual([...items.map((name) => `menuitem ${name}`), 'textbox']);
});

test('forced colours show which item Enter would choose', async () => {
  const { page } = await start();
  await page.emulateMedia({ forcedColors: 'active' });
  // A strip 6 pixels wide before the label of the first row. Forced colours replace background
  // colours, so a highlight made of those alone would leave both pictures equal.
  const besideFirstLabel = () => page.screenshot({ clip: { x: 14, y: 40, width: 6, height: 16 } });
  await press(page, 'F10', 'ArrowDown');
  const current = await besideFirstLabel();
  await press(page, 'ArrowDown');
  expect(current.equals(await besideFirstLabel())).toBe(false);
});

test('an accelerator fires once, and only when the page leaves the key alone', async () => {
  const { page, chosen } = await start();
  await page.keyboard.down('Control');
  // Pressing a key again without letting it go counts as auto-repeat, and the three presses may
  // choose "Nuevo" only once.
  for (const _repeat of [1, 2, 3]) await page.keyboard.down('t');
  await page.keyboard.up('t');
  await page.keyboard.up('Control');
  // The page now prevents this key, so Control+t must not choose "Nuevo" again, and Control+d
  // belongs to a disabled item.
  await page.evaluate(`addEventListener('keydown', (event) => event.key === 't' && event.preventDefault())`);
  await press(page, 'Control+t', 'Control+d');
  // Stopping the event is not preventing it: the page has not used the key, so the accelerator for
  // "Dos" must still fire.
  await page.evaluate(`field.onkeydown = (event) => event.stopPropagation(); field.focus()`);
  await press(page, 'Control+,');
  await expect.poll(chosen).toEqual(['Nuevo', 'Dos']);
});

test('a hostile page can neither hide, remove, cover nor work the menus', async () => {
  const { page, chosen } = await start();
  const inside = await page.evaluate(async () => {
    const host = document.querySelector('html > div') as HTMLElement;
    for (const type of ['pointerdown', 'pointerup', 'click']) {
      // The heights of the title and of the first row: if events made by a script counted, these
      // would open the menu and choose "Nuevo".
      for (const clientY of [14, 48])
        host.dispatchEvent(new PointerEvent(type, { clientX: 25, clientY, bubbles: true }));
    }
    host.dispatchEvent(new KeyboardEvent('keydown', { key: 't', ctrlKey: true, bubbles: true }));
    document.head.innerHTML = '<style>div, [popover] { display: none !important; opacity: 0 !important }</style>';
    host.remove();
    // Mutation observers are called in a microtask, so an answer to the removal can run here,
    // before the host's attributes are changed as well.
    await Promise.resolve();
    Object.assign(host, { inert: true, style: 'display: none !important' });
    // A closed shadow root reads as null from outside. The other two values show that neither the
    // menu's text nor a helper global can be reached by the page.
    return [host.shadowRoot, host.textContent, 'surfaceTools' in window];
  });
  expect(inside).toEqual([null, '', false]);
  expect(await shellCovers(page, ...TITLE)).toBe(true);

  // A modal dialog lies in the top layer and makes the rest of the document inert, so the menus
  // have to work above it and in spite of it.
  await page.evaluate('modal.showModal(); heard.length = 0');
  await page.mouse.click(...TITLE);
  await page.mouse.click(...rowAt(2));
  await page.mouse.click(260, rowAt(2)[1]);
  await expect.poll(chosen).toEqual(['Uno']);
  expect(await heardBy(page)).toEqual([]);
});

test('edit items act on the focused field; a context menu stays inside the window', async () => {
  const { page, main } = await start();
  await main(({ shell }) => shell.clipboard.writeText('ñandú 🙂'));
  // With the field in the corner, the right click lands 20 pixels from both edges. The menu has no
  // room to begin there and must end there, which is why its item is clicked up and to the left.
  await page.evaluate(`field.style = 'position: fixed; right: 0; bottom: 0'; field.focus()`);
  const [right, bottom] = await page.evaluate(() => [innerWidth - 20, innerHeight - 20] as const);
  await page.mouse.click(right, bottom, { button: 'right' });
  await expect.poll(() => shellCovers(page, right, bottom)).toBe(true);
  // Drops the events up to here, so that the check below sees only what choosing the item causes:
  // a paste, with no click, focus or blur.
  await heardBy(page);
  await page.mouse.click(right - 100, bottom - 20);
  await expect.poll(() => page.inputValue('#field')).toBe('ñandú 🙂');
  expect(await heardBy(page)).toEqual(['paste']);

  // Each step starts from the text the one before it left: undo takes back the paste, redo
  // restores it, and cutting empties the field only because everything was selected first.
  for (const [label, value] of [
    ['Deshacer', ''],
    ['Rehacer', 'ñandú 🙂'],
    ['Seleccionar todo', 'ñandú 🙂'],
    ['Cortar', ''],
  ] as const) {
    await main(({ control }, item) => control.choose('Edición', item), label);
    await expect.poll(() => page.inputValue('#field')).toBe(value);
  }

  // A page that has its own undo takes the step, and the field keeps its text. No place on the keyboard was pressed.
  await page.evaluate(`field.value = 'hola'; heard.length = 0; document.addEventListener('keydown', (event) => {
    heard.push(event.key, event.code);
    event.preventDefault();
  })`);
  for (const item of ['Deshacer', 'Rehacer']) await main(({ control }, item) => control.choose('Edición', item), item);
  // For each item the listener from the head adds the type, then this one adds the key and an
  // empty code. Redo comes as a capital Z, and no keyup follows.
  await expect.poll(() => page.evaluate('heard')).toEqual(['keydown', 'z', '', 'keydown', 'Z', '']);
  expect(await page.inputValue('#field')).toBe('hola');
});

test('the clipboard carries big values and named flavours, also for a window out of sight', async () => {
  const { main, page } = await startShell({ body: BODY, head: HEAD });
  await main(({ window }) => {
    // Preventing the default keeps the browser from copying the selected text in place of the
    // page's own flavour.
    const fill = `document.oncopy = (event) => { event.clipboardData.setData('text/x-own', 'mine'); event.preventDefault() }`;
    return window.evaluate(`field.value = 'kept'; field.select(); ${fill}; heard.length = 0`);
  });
  await main(({ control, shell }) => {
    shell.menus.setApplicationMenu([{ role: 'editMenu' }]);
    control.choose('Edición', 'Copiar');
  });
  await expect.poll(() => main(({ shell }) => shell.clipboard.readFlavour('text/x-own'))).toBe('mine');
  // Copying from the menu must cause none of the recorded events and leave the text as it was.
  expect(await main(({ window }) => window.evaluate('[heard, field.value]'))).toEqual([[], 'kept']);

  await main(({ window }) => window.hide());
  // The browser's own clipboard calls refuse a document without focus, so what follows has to work
  // where those would fail.
  await expect.poll(() => page(() => document.hasFocus())).toBe(false);
  const outcome = await main(async ({ shell: { clipboard }, window }) => {
    // Noise hardly compresses: 900 by 900 pixels with three random bytes each make about 2.4 MB.
    // Every fourth byte is the alpha value and stays at 255, so the picture is opaque.
    const png = (await window.evaluate(`(async () => {
      const noise = new ImageData(900, 900);
      for (let at = 0; at < noise.data.length; at++) noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 256;
      const canvas = new OffscreenCanvas(900, 900);
      canvas.getContext('2d').putImageData(noise, 0, 0);
      return canvas.convertToBlob().then((blob) => blob.bytes());
    })()`)) as Uint8Array;
    // Five UTF-16 units, repeated to 1.5 million. They include a surrogate pair, a quote and a
    // line break, which an encoding on the way could damage.
    const text = '🙂ñ"\n'.repeat(300_000);
    // The three calls start together, so this also checks their order: the reads must find the new
    // text and, with only text there, no picture.
    const [, textBack, noImage] = await Promise.all([
      clipboard.writeText(text),
      clipboard.readText(),
      clipboard.readPng(),
    ]);
    await clipboard.writePng(png);
    const pngBack = Buffer.from((await clipboard.readPng()) ?? []);
    await clipboard.writeText('');
    // A PNG holds its width in the four bytes from offset 16, so 900 shows that the picture came
    // back whole enough to read. The empty text must have replaced it and read back as an empty
    // string.
    return [textBack === text, noImage, pngBack.readUInt32BE(16), pngBack.length > 2e6, await clipboard.readText()];
  });
  expect(outcome).toEqual([true, null, 900, true, '']);
});

test('dialogs take keys and clicks over the page, after a reload, and in a bare window after a crash', async () => {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const { page, browser, main, reload, world } = await start({ DISPLAY: display.name });
  const ask = () =>
    main(({ shell }) => shell.dialogs.message({ title: 'T', message: '¿?', buttons: ['A', 'B', 'C'], cancelId: 2 }));
  // A point near the left edge, far from the dialog in the middle, so it tells that the whole page
  // is covered.
  const shown = () => expect.poll(() => shellCovers(page, 5, 300)).toBe(true);

  // Not awaited yet, because it settles only when a button is pressed. The same question has to
  // outlive the reload and come up again over the page's own modal dialog.
  const first = ask();
  await shown();
  await reload();
  await shown();
  await page.evaluate('modal.showModal()');
  await shown();
  await heardBy(page);
  // Tab goes from the first button to the second, so Enter answers 1. Control+w must reach neither
  // the page nor the window.
  await press(page, 'Control+w', 'Tab', 'Enter');
  expect(await first).toBe(1);
  expect(await heardBy(page)).not.toContain('keydown');

  await page.evaluate('modal.close()');
  await page.fill('#field', 'hola');
  mkdirSync(join(world.home, 'a'));
  const folder = main(({ shell }) => shell.dialogs.pickFolder({ title: 'Elige', buttonLabel: 'Usar esta carpeta' }));
  await shown();
  const [x, y] = await page.evaluate(() => [innerWidth / 2, innerHeight / 2] as const);
  await press(page, 'Control+a');
  await page.keyboard.type('~/a');
  // The button is found by its distance from the window's centre, where the dialog stands.
  await page.mouse.click(x + 230, y + 220);
  expect(await folder).toBe(join(world.home, 'a'));
  // Filling the field had left the caret at its end. Finding it there, with nothing selected,
  // shows that the dialog's Control+a did not act on the page.
  await expect.poll(() => fieldOf(page)).toEqual(['field', 'hola', 4, 4]);

  const last = ask();
  await shown();
  await main(({ window }) => window.crash());
  // After the crash the question moves to a window of its own. It is used only once the shell
  // covers it, since the page may be listed before the dialog is drawn.
  const bare = await eventually('the bare window', async () => {
    const found = browser
      .contexts()[0]
      ?.pages()
      .find((open) => open.url().endsWith('/dialog.html'));
    return found && (await shellCovers(found, 5, 5)) ? found : undefined;
  });
  // The window may close before the key's answer is back.
  await bare.keyboard.down('Enter').catch(() => {});
  expect(await last).toBe(0);
});

test('an offered new folder takes one key, and a folder in the list is still one click away', async () => {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const { page, main, world } = await start({ DISPLAY: display.name });
  const root = join(world.home, 'datos');
  mkdirSync(join(root, 'a'), { recursive: true });
  const pick = () =>
    main(
      ({ shell }, defaultPath) =>
        shell.dialogs.pickFolder({ title: 'Elige', buttonLabel: 'Usar', defaultPath, newFolder: 'web' }),
      root,
    );
  const session = await page.context().newCDPSession(page);
  // Asks the accessibility tree, which includes the content of closed shadow roots.
  async function isShown(...names: string[]) {
    const { nodes } = await session.send('Accessibility.getFullAXTree');
    return names.every((name) => nodes.some((node) => node.role?.value === 'button' && node.name?.value === name));
  }
  const [x, y] = await page.evaluate(() => [innerWidth / 2, innerHeight / 2] as const);

  const made = pick();
  await expect.poll(() => isShown('Crear y usar')).toBe(true);
  // The result is "tienda" and not "webtienda", so the offered name must be replaced by what is
  // typed.
  await page.keyboard.type('tienda');
  await page.keyboard.press('Enter');
  expect(await made).toBe(join(root, 'tienda'));
  // The first dialog has to be gone, or the next poll could find its buttons and take them for the
  // second one's.
  await expect.poll(() => isShown('Crear y usar')).toBe(false);

  const listed = pick();
  await expect.poll(() => isShown('Crear y usar', 'a')).toBe(true);
  await page.mouse.click(x - 200, y - 135);
  // Choosing a listed folder turns the button from creating into using, so the click after it
  // makes no new folder.
  await expect.poll(() => isShown('Usar')).toBe(true);
  await page.mouse.click(x + 260, y + 220);
  expect(await listed).toBe(join(root, 'a'));
});

test('Escape takes back a refused new name, and Enter opens the folder of a typed path, then takes it', async () => {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const { page, main, world } = await start({ DISPLAY: display.name });
  mkdirSync(join(world.home, 'a'));
  const picked = main(({ shell }) => shell.dialogs.pickFolder({ title: 'Pick', buttonLabel: 'Use', language: 'en' }));
  const session = await page.context().newCDPSession(page);
  async function texts() {
    const { nodes } = await session.send('Accessibility.getFullAXTree');
    return nodes.map(({ name }) => name?.value);
  }
  await expect.poll(texts).toEqual(expect.arrayContaining(['Use', 'Cancel', 'New folder']));
  const [x, y] = await page.evaluate(() => [innerWidth / 2, innerHeight / 2] as const);
  // Opens the field for a new name. The name "a" is taken, so Enter is refused, and Escape takes
  // back only that attempt while the dialog stays open.
  await page.mouse.click(x - 240, y + 220);
  await page.keyboard.type('a');
  await press(page, 'Enter');
  await expect.poll(texts).toContain('Something has that name already.');
  await press(page, 'Escape');
  await expect.poll(texts).not.toContain('Something has that name already.');
  await press(page, 'Control+a');
  await page.keyboard.type('~/a');
  await press(page, 'Enter');
  // The message belongs to the empty folder "a", so it tells that the first Enter opened the typed
  // path. Only the second one takes it.
  await expect.poll(texts).toContain('There are no folders in here.');
  await press(page, 'Enter');
  expect(await picked).toBe(join(world.home, 'a'));
});

test('the folder list goes up with every quick click, and takes a typed new folder for the one that is meant', async () => {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const { page, main, world } = await start({ DISPLAY: display.name });
  const deep = join(world.home, 'a', 'b');
  mkdirSync(deep, { recursive: true });
  const folder = main(
    ({ shell }, defaultPath) => shell.dialogs.pickFolder({ title: 'Elige', buttonLabel: 'Usar', defaultPath }),
    deep,
  );
  const session = await page.context().newCDPSession(page);
  async function shownPath() {
    const { nodes } = await session.send('Accessibility.getFullAXTree');
    // The label and the field share this name, and only the field has a value.
    return nodes.find(({ name, value }) => name?.value === 'Ruta de la carpeta' && value)?.value?.value;
  }
  const [x, y] = await page.evaluate(() => [innerWidth / 2, innerHeight / 2] as const);
  const use = () => page.mouse.click(x + 260, y + 220);

  await expect.poll(shownPath).toBe(deep);
  // Two quick clicks must count as two steps, from "a/b" past "a" to the home folder.
  await page.mouse.dblclick(x - 270, y - 185);
  await expect.poll(shownPath).toBe(world.home);
  await page.mouse.click(x - 240, y + 220);
  await page.keyboard.type('nueva');
  // The first click makes the typed folder and opens it, and the second one takes it as the
  // answer.
  await use();
  await expect.poll(shownPath).toBe(join(world.home, 'nueva'));
  await use();
  expect(await folder).toBe(join(world.home, 'nueva'));
});
