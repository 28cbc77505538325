/*
 * Checks the page's shared parts in a browser: language, look, motion, labels, toasts, the busy
 * cover and the questions. One bench serves the whole run, and each test opens its own page from
 * it. Most go through `open`, which starts the parts and leaves the focus in `draft`, so that a
 * test can tell whether the focus came back. Questions are asked without waiting for them; their
 * answers gather in an array inside the page and are read at the end, in the order in which they
 * were settled.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type PageBench, startPageBench } from '../../../test/page.ts';
import { FIXED_LOOK } from './appearance.ts';
import type * as ui from './index.ts';

let bench: PageBench<{ ui: typeof ui }>;

beforeAll(async () => {
  bench = await startPageBench(['ui']);
});
// The bench is unset when starting it failed, and closing must not hide that first error.
afterAll(() => bench?.close());

/** A started page in which the user is typing in the field `draft`. */
async function open(options?: { webMode: boolean }) {
  const opened = await bench.open(options);
  const { page, inside } = opened;
  // The array stays in the page and only a handle to it comes back, so answers that arrive later
  // can still be added and read.
  const answers = await inside.evaluateHandle(({ ui, context }) => {
    ui.start(context);
    document.body.append(ui.create('input', { id: 'draft' }), ui.create('input', { id: 'other' }));
    ui.$('draft').focus();
    return [] as unknown[];
  });
  type Asker = 'askConfirm' | 'zuvWebConfirm' | 'zuvWebPrompt';
  const ask = <Name extends Asker>(name: Name, ...args: Parameters<(typeof ui)[Name]>) =>
    inside.evaluate(
      ({ ui }, call) => {
        const asker = ui[call.name] as (...args: unknown[]) => Promise<unknown>;
        // Nothing is returned to wait for: the question settles only after the test has pressed
        // something, so awaiting it here would hang.
        void asker(...call.args).then((answer) => call.answers.push(answer));
      },
      { name: name as Asker, args: args as unknown[], answers },
    );
  // Elements without an id are told by their class.
  const focused = () => page.evaluate(() => document.activeElement?.id || document.activeElement?.className);
  return { ...opened, ask, focused, answers: () => answers.jsonValue() };
}

/** Runs in the page. */
function isInView(line: Element): boolean {
  const { top, bottom } = line.getBoundingClientRect();
  const list = line.closest('ul')?.getBoundingClientRect();
  // One pixel of slack at the bottom allows for fractional sizes. A line outside a list counts as
  // out of view.
  return list !== undefined && top >= list.top && bottom <= list.bottom + 1;
}

test('the language is stored and announced, also when the storage is full', async () => {
  const { page, api, inside } = await open();
  expect(await page.evaluate(() => localStorage.getItem('lang'))).toBe('es');
  await inside.evaluate(({ ui, context }) => {
    // The new object inherits from the real storage but has a `setItem` that throws, since 'full'
    // is no JSON.
    context.storage = Object.create(context.storage, { setItem: { value: () => JSON.parse('full') } });
    ui.start(context);
  });
  // One call for each start: the write that failed the second time did not keep the language from
  // being announced.
  expect(await api.calls('setLang')).toEqual([['es'], ['es']]);
});

test('the look is right before any script, and its faces come from our own files', async () => {
  const { page, inside } = await open();
  // The names are handed over as an argument, because a function that runs in the page cannot see
  // the imports of the test.
  const look = await page.evaluate((names) => {
    const style = getComputedStyle(document.documentElement);
    return Object.fromEntries(names.map((name) => [name, style.getPropertyValue(name)]));
  }, Object.keys(FIXED_LOOK));
  expect(look).toEqual(FIXED_LOOK);

  await inside.evaluate(({ ui }) => ui.loadFaces());
  const loaded = () => [...document.fonts].filter((face) => face.status === 'loaded').map((face) => face.family);
  await expect.poll(() => page.evaluate(loaded)).toEqual(['ABeeZee', 'Ubuntu Mono']);
  // Asks for each face, also those that no text has needed yet. A file that is missing would
  // reject here, and the set shrinks to one entry only if all end alike.
  const everyFile = () => Promise.all([...document.fonts].map(async (face) => (await face.load()).status));
  expect(new Set(await page.evaluate(everyFile))).toEqual(new Set(['loaded']));
});

test.each([
  ['without a graphics card', false, 'none'],
  ['with one', true, 'blur(3px)'],
])('%s, what lies behind a dialog is blurred or not', async (_, hasCard, blur) => {
  // Taken from the bench directly, because `getContext` must be replaced before the parts start.
  const { page, inside } = await bench.open();
  await inside.evaluate(({ ui, context }, hasCard) => {
    // Settles once the graphics have been asked for, so the evaluation ends no sooner than that.
    // The style follows later, hence the poll below.
    const asked = Promise.withResolvers<void>();
    const getContext = () => {
      asked.resolve();
      return hasCard ? { getExtension: () => null } : null;
    };
    Object.assign(OffscreenCanvas.prototype, { getContext });
    ui.start(context);
    return asked.promise;
  }, hasCard);
  const blurred = () => getComputedStyle(document.documentElement).getPropertyValue('--blurred');
  await expect.poll(() => page.evaluate(blurred)).toBe(blur);
});

test('forced colours show whether a switch is on', async () => {
  const { page, inside } = await open();
  await page.emulateMedia({ forcedColors: 'active' });
  await inside.evaluate(({ ui }) => {
    document.body.replaceChildren(ui.create('input', { id: 'box', type: 'checkbox', className: 'switch' }));
  });
  const box = page.locator('#box');
  // With animations disabled, a transition of the switch is brought to its end, so the two
  // pictures differ by state and not by moment.
  const look = () => box.screenshot({ animations: 'disabled' });
  const off = await look();
  await box.evaluate((element: HTMLInputElement) => Object.assign(element, { checked: true }));
  expect(off.equals(await look())).toBe(false);
});

test('animations stand still while the window is unfocused or inactive, and dialogs still show', async () => {
  const { page, api, inside } = await open();
  const motion = () => page.locator('.spinner').evaluate((spinner) => getComputedStyle(spinner).animationPlayState);
  // The real focus of the window is not in the test's hands. The listeners for these events ask
  // `document.hasFocus`, so the answer is replaced before the event is sent.
  const setFocus = (focused: boolean) =>
    page.evaluate((focused) => {
      document.hasFocus = () => focused;
      window.dispatchEvent(new Event(focused ? 'focus' : 'blur'));
    }, focused);

  await setFocus(false);
  await inside.evaluate(({ ui }) => ui.showBusy());
  expect(await motion()).toBe('paused');
  // A fade that is paused at its start would leave the text at opacity 0, which `checkVisibility`
  // counts as hidden only with this option.
  expect(await page.locator('#busyText').evaluate((text) => text.checkVisibility({ opacityProperty: true }))).toBe(
    true,
  );
  // Two separate marks pause the motion. The focus returns while the window is still inactive, so
  // the spinner must stand still until the second mark goes too.
  await api.emit('onMotionActive', false);
  await setFocus(true);
  expect(await motion()).toBe('paused');
  await api.emit('onMotionActive', true);
  expect(await motion()).toBe('running');
});

test('labels reach the elements that exist, but not an open question', async () => {
  const { page, inside, ask } = await open();
  await ask('askConfirm', { text: '¿Borrar todo?', yes: 'Borrar' });
  await inside.evaluate(({ ui }) => {
    if (!document.getElementById('kbBoardName')) document.body.append(ui.create('input', { id: 'kbBoardName' }));
    // Emptied first, so that the text found below can only come from `applyLabels`.
    ui.$('tagline').textContent = '';
    ui.applyLabels();
  });
  expect(await page.textContent('#tagline')).toBe('Muchos agentes. Un solo tú.');
  expect(await page.getAttribute('#kbBoardName', 'placeholder')).toBe('Tablero');
  expect(await page.getAttribute('#kbBoardName', 'title')).toBe('Nombre del tablero — edítalo aquí');
  expect(await page.locator('#confirmText, #confirmYes').allTextContents()).toEqual(['¿Borrar todo?', 'Borrar']);
});

test('a new toast replaces the old one and gets its whole time', async () => {
  const { page, inside } = await open();
  await page.clock.install({ time: 0 });
  // From here time moves only with `runFor`, which makes the limits below exact to the
  // millisecond.
  await page.clock.pauseAt(3_600_000);
  await inside.evaluate(({ ui }) => ui.showToast('uno'));
  await page.clock.runFor(1000);
  await inside.evaluate(({ ui }) => ui.showToast('<b>ZUV</b>'));
  // The first toast would have gone at 1600 ms. The second came at 1000 and lasts until 2600, so
  // it still shows at 2599 and goes with the next millisecond.
  await page.clock.runFor(1599);
  expect(await page.isVisible('#toast')).toBe(true);
  // The tags stay readable because the toast is set as text, while the product's name is replaced
  // on the way.
  expect(await page.textContent('#toast')).toBe('<b>Telvano</b>');
  await page.clock.runFor(1);
  expect(await page.isVisible('#toast')).toBe(false);
});

test('the busy cover offers to cancel only with a callback, and hands the focus on when it goes', async () => {
  const { page, inside, focused } = await open();
  await inside.evaluate(({ ui }) => ui.showBusy());
  expect(await page.textContent('#busyText')).toBe('Trabajando…');
  expect(await page.isVisible('#busyCancel')).toBe(false);

  await inside.evaluate(({ ui }) => ui.showBusy('Leyendo…', () => ui.setBusyText('Cancelando…')));
  // Keys that press a button must not cancel by accident, as the user may still be typing when the
  // cover appears; the unchanged text shows that the callback did not run.
  for (const key of ['Enter', 'Space']) await page.keyboard.press(key);
  expect(await page.textContent('#busyText')).toBe('Leyendo…');
  await page.keyboard.press('Escape');
  expect(await page.locator('#busyText:visible').textContent()).toBe('Cancelando…');

  // Focus asked for behind the cover goes back to the card but is remembered: afterwards `other`
  // gets it, not `draft`, which had it before.
  await page.focus('#other');
  expect(await focused()).toBe('busyCard');
  await inside.evaluate(({ ui }) => ui.hideBusy());
  expect(await page.isVisible('#busyOverlay')).toBe(false);
  expect(await focused()).toBe('other');
});

describe('the confirm dialog', () => {
  const deletion = { text: '¿Eliminar?', yes: 'Solo el espacio', danger: 'Con sus archivos' };

  test('answers every way out, returns the focus and forgets its labels', async () => {
    const { page, ask, answers, focused } = await open();
    // The click at 5, 300 falls beside the card. Space presses the button that has the focus, so
    // its answer shows that the dialog opens on Cancel.
    const waysOut = [
      ['yes', () => page.click('text=Solo el espacio')],
      ['danger', () => page.click('text=Con sus archivos')],
      ['cancel', () => page.click('#confirmCancel')],
      ['cancel', () => page.mouse.click(5, 300)],
      ['cancel', () => page.keyboard.press('Escape')],
      ['cancel', () => page.keyboard.press('Space')],
    ] as const;
    // All ways out run on the same page, so anything left over from one question would show in the
    // next.
    for (const [, leave] of waysOut) {
      await ask('askConfirm', deletion);
      await leave();
      expect(await page.isVisible('#confirmClose')).toBe(false);
      expect(await focused()).toBe('draft');
    }
    expect(await answers()).toEqual(waysOut.map(([answer]) => answer));
    expect(await page.textContent('#confirmYes')).toBe('Sí');
  });

  test('keeps the keyboard, and stays open when a selection ends outside its card', async () => {
    const { page, ask, answers, focused } = await open();
    await ask('askConfirm', deletion);
    const stops = [];
    // Starting from Cancel, three Tabs go once around the buttons and Shift+Tab takes one step
    // back, never reaching the fields of the page.
    for (const key of ['Tab', 'Tab', 'Tab', 'Shift+Tab']) stops.push(await page.keyboard.press(key).then(focused));
    expect(stops).toEqual(['confirmYes', 'confirmYesPurge', 'confirmCancel', 'confirmYesPurge']);

    await page.hover('#confirmText');
    await page.mouse.down();
    await page.mouse.move(5, 300);
    // Pressed in the card and released beside it, the mouse makes a click on their common
    // ancestor. That looks like a click on the backdrop but must not answer.
    await page.mouse.up();
    expect(await answers()).toEqual([]);
  });

  test('a second question settles the first and inherits nothing from it', async () => {
    const { page, ask, answers, focused } = await open();
    await ask('askConfirm', deletion);
    // Outside web mode this goes through `askConfirm` too, so it takes the place of the first
    // question, whose third button must be gone.
    await ask('zuvWebConfirm', '¿Dejar de compartir?');
    expect(await page.locator('#confirmClose button:visible').allTextContents()).toEqual(['Cancelar', 'Sí']);
    await page.click('#confirmYes');
    expect(await answers()).toEqual(['replaced', true]);
    // The focus returns to where it was before the first question, not to a button of the dialog.
    expect(await focused()).toBe('draft');
  });

  test('agrees in the colour of danger to what no undo brings back, and to nothing after it', async () => {
    const { page, ask } = await open();
    // Computed colours can be read from a hidden button as well, so the purge button gives the
    // colour of danger even when it is not offered.
    const colours = () =>
      page
        .locator('#confirmYes, #confirmYesPurge')
        .evaluateAll((buttons) => buttons.map((button) => getComputedStyle(button).color));
    await ask('askConfirm', { text: '¿Eliminar este chat?', forGood: true });
    const [yes, danger] = await colours();
    expect(yes).toBe(danger);
    // Asked while the first question is still open, so the colour must be reset by the replacement
    // and not only by an answer.
    await ask('askConfirm', { text: '¿Duplicar este chat?' });
    expect((await colours())[0]).not.toBe(danger);
  });

  test('names what it is about, as far as there is room, and marks it until it is answered or replaced', async () => {
    const { page, inside } = await open();
    const askAbout = (names: string[], mark: string) =>
      inside.evaluate(({ ui }, { names, mark }) => void ui.askConfirm({ text: '¿?', names, marks: [ui.$(mark)] }), {
        names,
        mark,
      });
    const marked = () => page.locator('.is-asked-about').evaluateAll((all) => all.map(({ id }) => id));
    const lines = () => page.locator('#confirmNames:visible li').allInnerTexts();
    await askAbout(['<b>Uno</b>\ny medio'], 'draft');
    expect([await lines(), await marked()]).toEqual([['<b>Uno</b> y medio'], ['draft']]);
    // Each name is about 600 letters long, so only a few of the 300 fit. The last line counts the
    // rest: 290 to 299 left over means that one to ten are shown.
    const many = Array.from({ length: 300 }, (_, index) => `${index} ${'largo '.repeat(99)}`);
    await askAbout(many, 'other');
    expect((await lines()).at(-1)).toMatch(/^y 29\d más$/);
    expect((await page.locator('#confirmCancel').boundingBox())?.y).toBeLessThan(650);
    expect(await marked()).toEqual(['other']);
    await page.keyboard.press('Escape');
    // An answer clears both the names and the mark, so the next question starts with neither.
    expect([await lines(), await marked()]).toEqual([[], []]);
  });

  test('shows all that is to be read of its subjects to the arrow keys, each time from the top', async () => {
    const { page, ask, answers } = await open();
    const about = [{ name: 'uno', lines: Array.from({ length: 99 }, (_, index) => `línea ${index}.`) }];
    // The first round ends at the bottom of the list. Only a second one can show that the list
    // goes back to the top.
    for (const _time of [1, 2]) {
      await ask('askConfirm', { text: '¿?', about, comesUnasked: true });
      await expect.poll(() => page.getByText('línea 0.').evaluate(isInView)).toBe(true);
      for (const key of ['Space', 'Enter', 'End']) await page.keyboard.press(key);
      await expect.poll(() => page.getByText('línea 98.').evaluate(isInView)).toBe(true);
      await page.keyboard.press('Escape');
    }
    expect(await answers()).toEqual(['cancel', 'cancel']);
  });

  test('leaves the menu bar free and its buttons in sight under a very long text', async () => {
    const { page, ask } = await open();
    await page.evaluate(() => document.documentElement.style.setProperty('--shell-top', '28px'));
    await ask('askConfirm', { ...deletion, text: 'x'.repeat(9000) });
    // The layer begins below the 28 pixels of the bar and fills the remaining 672 of a window 700
    // high.
    expect(await page.locator('#confirmClose').boundingBox()).toEqual({ x: 0, y: 28, width: 1000, height: 672 });
    expect((await page.locator('#confirmCancel').boundingBox())?.y).toBeLessThan(650);
  });
});

describe('the prompt', () => {
  test('answers the text or null, and leaves nothing behind', async () => {
    const { page, ask, answers, focused } = await open();
    // The initial text is selected, so typing 45 replaces the 30. The dispatched Enter is no real
    // key press and submits no form by itself, which leaves the answer to the field's own
    // listener.
    const waysOut = [
      ['45', () => page.keyboard.type('45\n')],
      ['30', () => page.click('text=Aceptar')],
      ['30', () => page.dispatchEvent('.zuv-web-modal input', 'keydown', { key: 'Enter' })],
      [null, () => page.click('.zuv-web-modal >> text=Cancelar')],
      [null, () => page.keyboard.press('Escape')],
    ] as const;
    for (const [, leave] of waysOut) {
      await ask('zuvWebPrompt', '¿Cada cuántos minutos?', '30');
      await leave();
      expect(await focused()).toBe('draft');
    }
    expect(await answers()).toEqual(waysOut.map(([answer]) => answer));
    // Each prompt builds its own layer, so one that was not removed would be counted here.
    expect(await page.locator('.zuv-web-modal').count()).toBe(0);
  });

  test('keeps what was typed while other questions arrive, and keys go to the one in front', async () => {
    const { page, ask, answers } = await open();
    await ask('zuvWebPrompt', 'Correo');
    await page.keyboard.type('ana@');
    // This question lies behind the open prompt and does not take the keyboard, so the letters
    // typed next still land in the first field.
    await ask('askConfirm', { text: '¿Salir?' });
    await page.keyboard.type('example');
    await ask('zuvWebPrompt', 'Minutos');
    // Closes the second prompt alone. The first gets the focus back with its caret where it was,
    // so the rest is added to its text, and the last Escape reaches the question that lay at the
    // back.
    await page.keyboard.press('Escape');
    await page.keyboard.type('.com\n');
    await page.keyboard.press('Escape');
    expect(await answers()).toEqual([null, 'ana@example.com', 'cancel']);
  });

  test('confirms in web mode only with a typed «sí»', async () => {
    const { page, ask, answers } = await open({ webMode: true });
    // Blanks and capitals are forgiven, so the first becomes «sí». Without the accent, or with
    // nothing typed, the answer is no.
    for (const typed of ['  SÍ ', 'si', '']) {
      await ask('zuvWebConfirm', '¿Seguro?');
      await page.getByRole('textbox', { name: '¿Seguro? Escribe «sí» para confirmar.' }).fill(typed);
      await page.keyboard.press('Enter');
    }
    expect(await answers()).toEqual([true, false, false]);
  });
});
