/*
 * Drives dictation through an opened chat page, with the test playing the speech program: it emits
 * partial, final, ready, error and stopped events, and answers the api calls that the page waits
 * on. `handsOn` wraps the page with those moves, and the tests compare the field's text, its caret
 * and the number of start and stop calls. Order matters: events count only once `dictateStart` has
 * been called, and a new start waits until the previous `dictateStop` is answered.
 */
import { describe, expect, test } from 'vitest';
import { type ChatPage, chatPages } from '../../../../test/chat-page.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';

const open = chatPages();

function handsOn(opened: ChatPage) {
  const { page, api, inside } = opened;
  const composer = page.locator('.panel textarea').first();
  const emit = (event: object) => api.emit('onDictateEvent', event);
  // Passes no target, so the page chooses one: the focused field if it takes text, else the
  // composer of the chat in front.
  const toggle = () => inside.evaluate(({ chat }) => chat.dictateIntoField());
  return {
    ...opened,
    composer,
    emit,
    toggle,
    partial: (text: string) => emit({ type: 'partial', text }),
    final: (text: string) => emit({ type: 'final', text }),
    count: async (member: Parameters<typeof api.calls>[0]) => (await api.calls(member)).length,
    /** The composer's text, with a bar for the caret. */
    shown: () =>
      composer.evaluate(
        ({ value, selectionEnd }: HTMLTextAreaElement) =>
          `${value.slice(0, selectionEnd)}|${value.slice(selectionEnd)}`,
      ),
    // The html needs a single root element, because the locator takes the last child of the body.
    // The focus makes it the first candidate for the next dictation.
    async addField(html: string) {
      await page.evaluate((html) => document.body.insertAdjacentHTML('beforeend', html), html);
      await page.locator('body > :last-child').focus();
      return page.locator('body > :last-child');
    },
    // The toggle must come first, since it makes the call that is then answered. After `ready`, an
    // error is shown in a toast instead of handing over to the system's dictation.
    async listen() {
      await toggle();
      await api.answer('dictateStart', { ok: true });
      await emit({ type: 'ready' });
    },
  };
}

/**
 * Leaves dictation off, so that a test can still place the caret or add a field before the target
 * is chosen.
 */
const ready = async () => handsOn(await open());

async function listening() {
  const t = await ready();
  await t.listen();
  return t;
}

describe('writing', () => {
  test('results go to the caret, partials replace each other, and the stop keeps the last one', async () => {
    const t = await ready();
    await t.composer.fill('antes después');
    // Selects "antes ", the first six characters. Words go in at the end of a selection and do not
    // replace it, hence "antes un|después" below.
    await t.composer.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(0, 6));
    await t.listen();
    expect(await t.page.textContent('#toast')).toBe('Grabando…');
    await t.partial('u');
    await t.partial('un');
    expect(await t.shown()).toBe('antes un|después');
    // Moves the caret away in mid-sentence: "uno" must still replace "un" where that stood, not
    // land at the start of the line.
    await t.page.keyboard.press('Home');
    await t.final('uno');
    await t.final('dos');
    await t.partial('tre');
    await t.toggle();
    // Comes after the stop, when no dictation is on any more, so it is dropped and the partial
    // "tre" remains.
    await t.final('tres');
    expect([await t.shown(), await t.count('dictateStop')]).toEqual(['antes uno dos tre |después', 1]);
  });

  // Once the user types after "abre el", those words are fixed, and only what the result adds to
  // them is written: " fichero." follows "(ya)", although the final begins with a capital. The
  // later "abre" is a new sentence, so it is written whole at the new caret.
  test('what is typed stays, and so does the partial that was showing, once', async () => {
    const t = await listening();
    await t.partial('abre el');
    await t.page.keyboard.type(' (ya)');
    await t.partial('abre el fichero');
    await t.final('Abre el fichero.');
    await t.page.keyboard.press('Home');
    await t.page.keyboard.type('1. ');
    await t.final('abre');
    expect(await t.shown()).toBe('1. abre |abre el (ya) fichero. ');
  });

  // The sent words "que tal" are recognised again in "¿Qué tal? Bien" despite accent, capital and
  // punctuation, so only "Bien" reaches the emptied composer.
  test('a message that is sent in mid-sentence does not come back', async () => {
    const t = await listening();
    await t.final('hola');
    await t.partial('que tal');
    await t.page.keyboard.press('Enter');
    await expect.poll(t.shown).toBe('|');
    await t.partial('qué tal');
    await t.final('¿Qué tal? Bien');
    await t.toggle();
    expect(await t.shown()).toBe('Bien |');
  });

  // Assigning `value` fires no input event, so only comparing the field with its last known text
  // reveals the change. The second value begins with the dictated words themselves, and must be
  // left alone too.
  test.each(['', 'uno dos\nborrador'])('a text that a script put in silently stays: %j', async (text) => {
    const t = await listening();
    await t.final('uno');
    await t.partial('dos');
    await t.composer.evaluate((field, value) => void Object.assign(field, { value }), text);
    await t.toggle();
    expect(await t.composer.inputValue()).toBe(text);
  });

  test('results wait for an accent that is being composed', async () => {
    const t = await listening();
    const keyboard = await t.page.context().newCDPSession(t.page);
    // Leaves the accent uncommitted, so the final arrives in mid-composition. It may be written
    // only after "á" is inserted, with a space between them.
    await keyboard.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 });
    await t.final('rbol');
    await keyboard.send('Input.insertText', { text: 'á' });
    expect(await t.shown()).toBe('á rbol |');
  });

  test('a long dictation keeps its end in view', async () => {
    const t = await listening();
    // Makes 4800 characters, enough to overflow the composer. The scroll happens in an animation
    // frame, which is why the check below polls.
    await t.final('palabra '.repeat(600));
    await expect
      .poll(() => t.composer.evaluate((field) => field.scrollHeight - field.scrollTop - field.clientHeight))
      .toBeLessThan(2);
  });

  test('rich text keeps its pictures, takes no focus back, and is merged at the stop', async () => {
    const t = await ready();
    const field = await t.addField('<div contenteditable style="white-space: pre-wrap"><img>ab<b>c</b></div>');
    // Child 1 is the text "ab", after the picture, so offset 1 puts the caret between "a" and "b".
    await field.evaluate((field) => getSelection()?.collapse(field.childNodes[1] ?? null, 1));
    await t.inside.evaluate(({ app }) => {
      app.neighbours.board.kbSeguirCaret = (field) => field.classList.add('followed');
    });
    await t.listen();
    await t.partial('un');
    // Must arrive as plain characters: the expected html holds it escaped, not as an element.
    await t.final('<i>');
    await t.page.keyboard.type('x');
    await t.final('dos');
    await t.composer.focus();
    await t.partial('tres');
    await t.toggle();
    // Three child nodes mean picture, one text and the bold part: the pieces that dictation and
    // typing left behind have been joined.
    expect(await field.evaluate((field) => [field.innerHTML, field.childNodes.length, field.className])).toEqual([
      '<img>a &lt;i&gt; x dos tres b<b>c</b>',
      3,
      'followed',
    ]);
    expect(await t.page.locator('.panel textarea:focus').count()).toBe(1);
  });

  // The bar marks the caret. A space precedes "dos" only where a character stands before it on the
  // same line, as after "y"; the "o" of "uno" on the line above does not count.
  test.each([
    ['<div>uno</div><div>|<br></div>', '<div>uno</div><div>dos <br></div>'],
    ['uno<br>|tres', 'uno<br>dos tres'],
    ['<p>uno</p><h2>|</h2>', '<p>uno</p><h2>dos </h2>'],
    ['<ul><li>uno</li></ul>y|', '<ul><li>uno</li></ul>y dos '],
  ])('a new line of rich text begins with the first word: %s', async (before, after) => {
    const t = await ready();
    const field = await t.addField(`<div contenteditable>${before.replace('|', '<i></i>')}</div>`);
    await field.evaluate((field) => {
      const caret = field.querySelector('i') as HTMLElement;
      // The caret is set by parent and index, not inside the marker, so it keeps its place when
      // the marker is removed.
      getSelection()?.collapse(caret.parentNode, [...(caret.parentNode?.childNodes ?? [])].indexOf(caret));
      caret.remove();
    });
    await t.listen();
    await t.final('dos');
    expect(await field.innerHTML()).toBe(after);
  });
});

describe('the field', () => {
  // An e-mail field reports no caret, so the words go to its end. The other three are refused as
  // targets despite the focus, and the composer gets the words.
  test.each([
    ['<input type="email" value="a">', 'a hola', ''],
    ['<input type="number" value="7">', '7', 'hola'],
    ['<input type="checkbox">', 'on', 'hola'],
    ['<textarea readonly>fijo</textarea>', 'fijo', 'hola'],
  ])('with the focus on %s', async (html, own, composer) => {
    const t = await ready();
    const field = await t.addField(html);
    await t.listen();
    await t.partial('hola');
    expect([await field.inputValue(), await t.composer.inputValue()]).toEqual([own, composer]);
  });

  test("the manager's composer comes before the panel's", async () => {
    const t = await ready();
    const ask = await t.addField('<textarea id="zuvAsk"></textarea>');
    // Otherwise the field would be chosen for its focus alone, and the view's chat would never be
    // asked for its input.
    await ask.blur();
    await t.inside.evaluate(({ conversations: { addView, showView } }) => {
      const chat = () => ({ input: document.getElementById('zuvAsk') }) as ChatPanel;
      addView({ name: 'zuv', level: 'ground', element: () => document.createElement('div'), chat });
      showView('zuv');
    });
    await t.listen();
    await t.final('hola');
    expect(await ask.inputValue()).toBe('hola ');
  });

  test('behind a dialog a dictation stops, and none starts', async () => {
    const t = await listening();
    await t.inside.evaluate(({ ui }) => ui.showBusy('Un momento'));
    await t.toggle();
    // A new start would wait for this answer. Without it, the count of one start would prove
    // nothing.
    await t.api.answer('dictateStop');
    await t.toggle();
    expect([await t.count('dictateStart'), await t.count('dictateStop')]).toEqual([1, 1]);
  });

  test('under the lock of a missing folder a dictation ends by itself, and none starts', async () => {
    const t = await listening();
    await t.partial('uno');
    await t.page.locator('#panels').evaluate((panels) => panels.toggleAttribute('inert'));
    // Nobody presses the shortcut here: a periodic check finds the field inert and ends the
    // dictation, hence the poll. That ending leaves the draft as it was, so "uno" gets no trailing
    // space.
    await expect.poll(() => t.count('dictateStop')).toBe(1);
    await t.api.answer('dictateStop');
    await t.toggle();
    expect([await t.shown(), await t.count('dictateStart')]).toEqual(['uno|', 1]);
  });

  test('closing its panel ends the dictation, and the undo brings the words back', async () => {
    const t = handsOn(await open({ panels: 2 }));
    await t.composer.focus();
    await t.listen();
    await t.final('uno');
    await t.partial('dos');
    await t.inside.evaluate(({ conversations: { chatState, closePanel } }) => {
      if (chatState.activePanel) closePanel(chatState.activePanel);
    });
    await expect.poll(() => t.count('dictateStop')).toBe(1);
    // Runs only after the stop was seen. The restored draft must include the partial "dos", not
    // just the finished "uno".
    await t.inside.evaluate(({ conversations }) => conversations.runUndo());
    await expect.poll(() => t.composer.inputValue()).toBe('uno dos');
  });
});

describe('starting and failing', () => {
  // The second toggle already sends the stop, as the program had been asked for. Whatever the
  // start then answers belongs to no current dictation, so even a failure does not call the
  // system's dictation.
  test.each([{ ok: true }, { ok: false, error: 'helper missing' }])(
    'a stop before the answer %j holds',
    async (answer) => {
      const t = await ready();
      await t.toggle();
      await t.toggle();
      await t.api.answer('dictateStart', answer);
      await t.emit({ type: 'ready' });
      await t.final('tarde');
      expect([await t.shown(), await t.count('dictateStop'), await t.count('triggerDictation')]).toEqual(['|', 1, 0]);
    },
  );

  test('what the last program still had on its way is not for the next dictation', async () => {
    const t = await listening();
    await t.toggle();
    await t.toggle();
    // The second dictation has not asked for its program yet, so this word and the `stopped` after
    // it are ignored. Answering `dictateStop` is what lets the new start go out.
    await t.final('viejo');
    await t.emit({ type: 'stopped' });
    await t.api.answer('dictateStop');
    await t.api.answer('dictateStart', { ok: true });
    await t.final('nuevo');
    await t.toggle();
    expect([await t.shown(), await t.count('dictateStop')]).toEqual(['nuevo |', 2]);
  });

  test.each<[string, (t: ReturnType<typeof handsOn>) => Promise<void>]>([
    ['is missing', ({ api }) => api.answer('dictateStart', { ok: false, error: 'helper missing' })],
    ['cannot be asked for', ({ api }) => api.fail('dictateStart', 'gone')],
    ['fails before it listens', ({ emit }) => emit({ type: 'error', error: 'sin micro' })],
  ])("the system's dictation takes over from a program that %s", async (_, fail) => {
    const t = await ready();
    // In the third case the program has been asked for, so failing also sends a stop, and the last
    // toggle's start would wait for its answer.
    await t.api.always('dictateStop');
    await t.toggle();
    await fail(t);
    await t.api.answer('triggerDictation', { ok: false, error: 'Apagado' });
    expect(await t.page.textContent('#toast')).toBe('Apagado');
    await t.toggle();
    expect(await t.count('dictateStart')).toBe(2);
  });

  test('an error after it listened is shown, and what was heard stays', async () => {
    const t = await listening();
    await t.final('uno');
    await t.partial('do');
    await t.emit({ type: 'error', error: 'sin micro' });
    expect([await t.shown(), await t.page.textContent('#toast')]).toEqual(['uno do |', 'sin micro']);
    expect([await t.count('dictateStop'), await t.count('triggerDictation')]).toEqual([1, 0]);
  });

  // A program that reports `stopped` leaves the dictation on, only without a program. The next
  // press clears it, with no stop to send and no new start.
  test('after the program ended by itself, the next press only turns dictation off', async () => {
    const t = await listening();
    await t.emit({ type: 'stopped' });
    await t.toggle();
    expect([await t.count('dictateStart'), await t.count('dictateStop')]).toEqual([1, 0]);
  });
});
