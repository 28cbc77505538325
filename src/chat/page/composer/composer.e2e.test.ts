import { expect, test, vi } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';

const open = chatPages();

const BYTES = new Uint8Array([1, 2]);
const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=';
const copyOf = (name: string) => ({ ok: true, name, path: `/copies/${name}` });

async function composer() {
  const opened = await open();
  const { page, api, inside } = opened;
  // A standing reply, so that the chips of pictures do not leave each test with a call to answer.
  await api.always('attachDataUrl', { ok: true, url: PIXEL });
  // A handle to the live object in the page, not a copy: what a test changes through it, the page
  // sees.
  const panel = await inside.evaluateHandle(({ conversations }) => conversations.chatState.panels[0] as ChatPanel);
  return {
    ...opened,
    panel,
    /** Answers whether the text field's own paste may go ahead. */
    paste: (clipboard: { text?: string; files?: [name: string, type: string][] }) =>
      panel.evaluate(({ input }, { text, files = [] }) => {
        const clipboardData = new DataTransfer();
        if (text) clipboardData.setData('text/plain', text);
        for (const [name, type] of files) clipboardData.items.add(new File(['ab'], name, { type }));
        // `dispatchEvent` gives false once a listener has prevented the default, which it can do
        // only if the event is cancelable.
        return input.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true, bubbles: true }));
      }, clipboard),
    /** As soon as such a call waits. */
    answer: (...reply: Parameters<typeof api.answer>) => vi.waitFor(() => api.answer(...reply), 10_000),
    chips: () => page.locator('.attach-name').allTextContents(),
    savedNames: async () => (await api.calls('saveAttachment')).map(([name]) => name),
  };
}

test('copied files are attached as themselves, once, and their names stay out of the field', async () => {
  const { api, inside, paste, answer, chips, savedNames } = await composer();
  expect(await paste({ text: 'Mi <i>plan.pdf', files: [['icon.png', 'image/png']] })).toBe(false);
  expect(await inside.evaluate(({ chat }) => chat.pasteState.lastPasteHandled)).toBeGreaterThan(0);
  // The event itself carries just icon.png. These paths take its place, so that name must turn up
  // neither among the chips nor among the saved files.
  await answer('clipFiles', ['/home/Mi <i>plan.pdf', '/home/foto.HEIC', '/home/huge.png']);
  await answer('attachFromPath', copyOf('Mi <i>plan.pdf'));
  await answer('readFileBuffer', BYTES);
  await answer('saveAttachment', copyOf('foto.HEIC'));
  // This picture gives no bytes, so it is copied by its path instead. Only foto.HEIC goes through
  // saveAttachment.
  await answer('readFileBuffer', null);
  await answer('attachFromPath', copyOf('huge.png'));

  expect(await chips()).toEqual(['📎 Mi <i>plan.pdf', 'foto.HEIC', 'huge.png']);
  expect(await savedNames()).toEqual(['foto.HEIC']);
  // One read for each picture: the chip of foto.HEIC is kept when huge.png joins it. The PDF needs
  // none.
  expect(await api.calls('attachDataUrl')).toEqual([['/copies/foto.HEIC'], ['/copies/huge.png']]);
  expect(await api.calls('readClipboardImage')).toEqual([]);
});

test("without paths the event's data is saved, and one failure does not stop the rest", async () => {
  const { api, page, paste, answer, chips, savedNames } = await composer();
  await paste({
    files: [
      ['a.txt', 'text/plain'],
      ['', 'image/svg+xml'],
      ['', ''],
      ['image.png', 'image/png'],
    ],
  });
  // Without an answer about paths, the page falls back on the files within the event.
  await api.fail('clipFiles', 'no clipboard');
  await answer('saveAttachment', { ok: false, error: 'NO_SPACE' });
  expect(await page.textContent('#toast')).toBe('No hay espacio suficiente para guardar este archivo');
  await answer('saveAttachment', copyOf('x.svgxml'));
  await answer('saveAttachment', copyOf('x.bin'));
  await answer('saveAttachment', copyOf('x.png'));
  // A file without a name gets one from its type, with the plus sign left out, or "bin" if it has
  // no type either. The picture is renamed although it came as image.png, while a.txt keeps its
  // name.
  expect((await savedNames()).join()).toMatch(/^a\.txt,pasted-\d+\.svgxml,pasted-\d+\.bin,pasted-\d+\.png$/);
  expect(await chips()).toEqual(['📎 x.svgxml', '📎 x.bin', 'x.png']);
});

// The lack of space is recognised within a longer system message too. A code without a text of its
// own, such as EISDIR, gets the general one.
test.each([
  ['EISDIR', 'No se pudo guardar el adjunto'],
  ['ENOSPC: no space left on device, copyfile', 'No hay espacio suficiente para guardar este archivo'],
  ['IS_FOLDER', 'Una carpeta no se puede adjuntar. Adjunta sus archivos o escribe su ruta.'],
])('what cannot be copied is said so: %s', async (error, text) => {
  const { page, paste, answer } = await composer();
  await paste({ files: [['folder', '']] });
  await answer('clipFiles', ['/home/folder']);
  await answer('attachFromPath', { ok: false, error });
  expect(await page.textContent('#toast')).toBe(text);
  // Nothing was attached, so the row of chips stays hidden.
  expect(await page.isVisible('.attachs')).toBe(false);
});

test('a picture on the clipboard is attached by an empty paste, never by one of text', async () => {
  const { api, paste, answer, chips, savedNames } = await composer();
  await api.always('clipFiles', []);
  await api.always('readClipboardImage', { ok: true, data: BYTES });
  // True means that the field may insert the text itself, although the clipboard offers a picture
  // as well.
  expect(await paste({ text: 'selected elsewhere' })).toBe(true);
  expect(await savedNames()).toEqual([]);
  await paste({});
  await answer('saveAttachment', copyOf('shot.png'));
  // The pattern allows a single name, so it also shows that the earlier paste of text has saved
  // nothing in the meantime.
  expect((await savedNames()).join()).toMatch(/^pasted-\d+\.png$/);
  expect(await chips()).toEqual(['shot.png']);
});

test('a paste ends with its panel', async () => {
  const { api, panel, paste, answer } = await composer();
  await paste({ files: [['a', '']] });
  await answer('clipFiles', ['/a', '/b']);
  // The panel closes while the first copy is still under way. The reply that follows must add no
  // attachment, and /b must not be asked for.
  await panel.evaluate((closed) => void Object.assign(closed, { _disposed: true }));
  await answer('attachFromPath', copyOf('a'));
  expect(await panel.evaluate(({ attachments }) => attachments)).toEqual([]);
  expect(await api.calls('attachFromPath')).toEqual([['/a']]);
});

test('chips open and go by keyboard, and leave the focus in the field', async () => {
  const { api, page, inside, panel, chips } = await composer();
  await inside.evaluate(({ chat }, panel) => {
    // Equal names with different paths show whether a chip acts on its own attachment or on the
    // first of that name. Pushing alone draws nothing, hence the call that follows.
    panel.attachments.push({ name: 'a.pdf', path: '/1' }, { name: 'a.pdf', path: '/2' });
    chat.renderAttachs(panel);
  }, panel);
  await page.locator('.attach-name').last().press('Enter');
  expect((await api.calls('openPath')).map(([path]) => path)).toEqual(['/2']);
  await page.getByLabel('Quitar a.pdf').last().press('Enter');
  // The chip that had the focus is gone, so the field must have it, and /1 must be the one that is
  // left.
  expect(await panel.evaluate(({ attachments, input }) => [attachments, input.matches(':focus')])).toEqual([
    [{ name: 'a.pdf', path: '/1' }],
    true,
  ]);
  await page.getByLabel('Quitar a.pdf').click();
  // Removing a chip only takes the file off the message; no deletion is asked for.
  expect([await chips(), await page.isVisible('.attachs'), await api.calls('attachDelete')]).toEqual([[], false, []]);
});

test('the field is one line under any title, and grows with its text up to a limit', async () => {
  const { page, panel } = await composer();
  const height = () => panel.evaluate(({ input }) => input.offsetHeight);
  const oneLine = await height();
  // A placeholder long enough to wrap must not make the empty field taller.
  await panel.evaluate(({ input }) => input.setAttribute('placeholder', 'Un título muy largo '.repeat(40)));
  expect(await height()).toBe(oneLine);
  await page.fill('.composer textarea', 'a\nb');
  expect(await height()).toBeGreaterThan(oneLine);
  await page.fill('.composer textarea', 'a\n'.repeat(40));
  // Forty lines would need more than this, so the height stops at the limit of 160 pixels.
  expect(await height()).toBe(160);
});

test.each(['confirms', 'refuses', 'throws'])('the button stops the turn before the store %s', async (outcome) => {
  const { api, page, inside, panel } = await composer();
  // The test settles this promise itself, so it can look at the page while the store has not
  // answered yet.
  const store = await inside.evaluateHandle(({ app, chat }, panel) => {
    const store = Promise.withResolvers<boolean>();
    app.neighbours.turns.markUserStoppedDurably = () => store.promise;
    // A failure here must not keep the turn from being stopped either.
    app.neighbours.turns.markUserStopped = () => {
      throw new Error('broken');
    };
    Object.assign(panel, { reqId: 'r1', _waitingTokens: true });
    chat.setPanelBusy(panel, true);
    chat.showStatus(panel);
    return store;
  }, panel);
  expect([await page.textContent('.sendBtn.stop'), await panel.evaluate((busy) => busy._waitingTokens)]).toEqual([
    '✕',
    false,
  ]);
  await page.getByRole('button', { name: 'Detener' }).click();
  // The promise is still open at this point: the abort and the new status word must not wait for
  // it.
  expect(await api.calls('abort')).toEqual([['r1', 'lo detuviste tú']]);
  expect(await page.textContent('.tword')).toBe('Deteniendo');

  await store.evaluate(
    (store, outcome) => (outcome === 'throws' ? store.reject(new Error()) : store.resolve(outcome === 'confirms')),
    outcome,
  );
  // A refusal and an error both lead to the warning. Only a confirmed stop goes without it.
  expect((await page.textContent('#toast'))?.startsWith('Tarea interrumpida, pero')).toBe(outcome !== 'confirms');
  await inside.evaluate(({ chat }, panel) => chat.setPanelBusy(panel, false), panel);
  expect(await page.locator('.sendBtn:not(.stop)[aria-label=Enviar] span').textContent()).toBe('↑');
});

/** The button of a chat whose messages start a turn at once, and what was done with it. */
async function sendButton() {
  const { page, inside, panel } = await composer();
  const log = await inside.evaluateHandle(({ app: { neighbours }, chat }) => {
    const log: string[] = [];
    // Empties the field and turns the button into one that stops before the click is over, so the
    // second click of a double click meets the other button. With an empty field it logs nothing.
    neighbours.turns.sendMessage = (panel) => {
      if (!panel.input.value) return;
      log.push(`sent ${panel.input.value}`);
      panel.input.value = '';
      chat.setPanelBusy(panel, true);
    };
    neighbours.turns.markUserStopped = (panel) => {
      log.push('stopped');
      chat.setPanelBusy(panel, false);
    };
    return log;
  });
  await page.fill('.composer textarea', 'uno');
  // Ends the turn from outside, as when a reply is complete, so "stopped" does not appear in the
  // log.
  const end = () => inside.evaluate(({ chat }, panel) => chat.setPanelBusy(panel, false), panel);
  return { page, panel, button: page.locator('.sendBtn'), end, done: () => log.jsonValue() };
}

test('a double click sends or stops, never both, and the next words go to the field', async () => {
  const { page, button, done } = await sendButton();
  await button.dblclick();
  // Typed without a click on the field: the button must have handed the focus over.
  await page.keyboard.type(' a medias');
  expect(await done()).toEqual(['sent uno']);
  // Now the first click stops and the second meets a button that sends. The draft must stay where
  // it is.
  await button.dblclick();
  expect([await done(), await page.inputValue('textarea:focus')]).toEqual([['sent uno', 'stopped'], ' a medias']);
  await button.click();
  // Two blanks, since the draft itself begins with one.
  expect(await done()).toEqual(['sent uno', 'stopped', 'sent  a medias']);
});

test('a turn that ends under the pointer does not send the draft', async () => {
  const { page, button, done } = await sendButton();
  await button.click();
  await page.keyboard.type('a medias');
  await button.hover();
  await page.mouse.down();
  // A `detail` of 0 marks a click that no pointer made. It falls between press and release, so by
  // the release the turn is over and the button would send, yet "a medias" must remain a draft.
  await button.evaluate((element) => element.dispatchEvent(new MouseEvent('click', { detail: 0 })));
  await page.mouse.up();
  expect(await done()).toEqual(['sent uno', 'stopped']);
});

test('whoever presses the button just as a turn ends by itself wanted to stop it', async () => {
  const { page, button, end, done } = await sendButton();
  await button.click();
  await page.keyboard.type('a medias');
  await button.evaluate((element) => {
    const press = (_: unknown, observer: MutationObserver) => {
      // Letting go of the observer first keeps the presses below from calling this again through a
      // further change of class.
      observer.disconnect();
      for (const type of ['mousedown', 'click']) element.dispatchEvent(new MouseEvent(type, { detail: 1 }));
      element.dispatchEvent(new MouseEvent('click', { detail: 0 }));
    };
    // An observer's callback runs as soon as the current script is done, so the presses arrive
    // right after the button has changed its class, sooner than a real pointer could manage.
    new MutationObserver(press).observe(element, { attributeFilter: ['class'] });
  });
  await end();
  expect(await done()).toEqual(['sent uno']);
  // The button ignores presses only for a short while. After this pause the same click sends the
  // draft.
  await page.waitForTimeout(500);
  await button.click();
  expect(await done()).toEqual(['sent uno', 'sent a medias']);
});

test('a key on the button presses it once, however long it is held', async () => {
  const { page, button, done } = await sendButton();
  await button.focus();
  // Further downs without an up count as repeats of a held key. If they were obeyed, the second
  // would stop the turn that the first began.
  for (let count = 0; count < 4; count++) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  expect(await done()).toEqual(['sent uno']);
  // Goes to whatever has the focus, so it also shows that a key, unlike the mouse, leaves the
  // focus on the button.
  await page.keyboard.press('Space');
  expect(await done()).toEqual(['sent uno', 'stopped']);
});

test('a file that is copied for long enough reaches the chat that it was pasted for', async () => {
  const { page, inside, panel, paste, answer, chips } = await composer();
  const show = (convId: string) =>
    inside.evaluate(
      async ({ conversations }, { panel, convId }) => {
        const entry = { id: convId, title: convId, titleCustom: true, updatedAt: 1, folder: '/data/uno' };
        // The first chat is shown twice but must be listed once.
        if (!conversations.convOf(convId)) conversations.chatState.conversations.push(entry);
        await conversations.loadConversation(panel, conversations.convOf(convId) ?? entry);
      },
      { panel, convId },
    );
  await page.evaluate(() => Reflect.get(window, 'fakeAnswers').set('convGet', []));
  await show('a');
  await paste({ files: [['plan.pdf', '']] });
  await answer('clipFiles', ['/home/plan.pdf']);
  // The panel changes to another chat while the copy is still under way.
  await show('b');
  await answer('attachFromPath', copyOf('plan.pdf'));
  // The reply came while "b" was on screen. Its chip must not appear there, but be waiting when
  // "a" is shown again.
  expect(await chips()).toEqual([]);
  await show('a');
  expect(await chips()).toEqual(['📎 plan.pdf']);
});
