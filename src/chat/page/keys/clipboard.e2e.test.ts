/*
 * Plays copy, cut, paste and select all in a page where the test itself answers the clipboard
 * calls. That lets a test type, or move the focus, between the key and the answer. Some cases
 * start from one focused field, whose title shows the last value that its input listener heard;
 * others select inside chats or a dialog.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';

const open = chatPages();

/** A focused field that notes in its title what its listener last heard. */
async function openField(type: string, value: string, range?: [number, number]) {
  const opened = await open();
  const { page, inside } = opened;
  await inside.evaluate(
    ({ ui }, { type, value, range }) => {
      const field = document.body.appendChild(ui.create('input', { id: 'field', type, value }));
      field.addEventListener('input', () => field.setAttribute('title', field.value));
      field.focus();
      if (range) field.setSelectionRange(...range);
    },
    { type, value, range },
  );
  return {
    ...opened,
    press: (key: string) => page.keyboard.press(`Control+${key}`),
    value: () => page.inputValue('#field'),
    heard: () => page.getAttribute('#field', 'title'),
  };
}

test('a cut removes only what reached the clipboard, and can be undone', async () => {
  const { page, api, press, value, heard } = await openField('text', 'uno dos', [0, 4]);
  await press('x');
  await api.fail('clipWrite', 'busy');
  expect(await value()).toBe('uno dos');
  await press('x');
  await api.answer('clipWrite');
  expect([await value(), await heard()]).toEqual(['dos', 'dos']);
  // The first cut left no selection, so the whole value is copied but nothing is removed.
  await press('x');
  await api.answer('clipWrite');
  expect([await value(), await api.calls('clipWrite')]).toEqual(['dos', [['uno '], ['uno '], ['dos']]]);
  // The removal went through the browser's editing command, so the field's own undo brings it
  // back.
  await press('z');
  expect(await value()).toBe('uno dos');

  // The typing replaces the text while the write is still pending, so the value no longer equals
  // the marked one and nothing is removed.
  for (const key of ['a', 'x']) await press(key);
  await page.keyboard.type('otra cosa');
  await api.answer('clipWrite');
  expect(await value()).toBe('otra cosa');
});

test('in the text of a chat, select all means that chat', async () => {
  const { page, inside } = await open({ panels: 2 });
  await inside.evaluate(({ conversations }) => {
    // Both chats hold the same words, so a selection that took in both would repeat them.
    for (const { messages } of conversations.chatState.panels) messages.append('Hola ', 'mundo');
  });
  const selected = () => page.evaluate(() => String(getSelection()));
  await page
    .locator('.messages')
    .last()
    .dblclick({ position: { x: 30, y: 25 } });
  expect(await selected()).toBe('Hola');
  await page.keyboard.press('Control+a');
  expect(await selected()).toBe('Hola mundo');
});

test('nothing is copied out of a password field', async () => {
  const { api, press, value } = await openField('password', 'secreto', [0, 7]);
  for (const key of ['c', 'x']) await press(key);
  expect([await api.calls('clipWrite'), await value()]).toEqual([[], 'secreto']);
});

// In the first row the line breaks leave a, b and two empty parts; the empty ones are dropped, and
// 'a b' replaces 'uno'. A number field does not tell its selection, so the paste replaces all of
// it. Eight digits are no colour for a swatch, which stays as it was.
test.each<[string, string, [number, number] | undefined, string, string]>([
  ['text', 'uno dos', [0, 3], 'a\r\nb\n', 'a b dos'],
  ['text', 'uno dos', [0, 3], '', 'uno dos'],
  ['number', '12', undefined, '7', '7'],
  ['color', '#000000', undefined, ' AABBCC\n', '#aabbcc'],
  ['color', '#000000', undefined, '#aabbccdd', '#000000'],
])('a %s field with %s selected at %j takes the paste %j as %s', async (type, before, range, copied, after) => {
  const { api, press, value, heard } = await openField(type, before, range);
  await press('v');
  await api.answer('clipRead', copied);
  // An unchanged field must hear no input event, so its title stays null.
  expect([await value(), await heard()]).toEqual([after, after === before ? null : after]);
});

test('a slow paste lands where it was asked for, and overwrites nothing typed since', async () => {
  const { page, api, press, value } = await openField('text', 'uno dos', [0, 3]);
  await press('v');
  await page.keyboard.type('12');
  // '12' has replaced 'uno', so the text goes in at 0, where the mark began. The caret moves from
  // 2 to 6, which puts the 3 right after '12'.
  await api.answer('clipRead', 'tres');
  await page.keyboard.type('3');
  expect(await value()).toBe('tres123 dos');

  await press('v');
  // With the focus elsewhere the editing command cannot be used, so the text is set directly, and
  // the focus stays in the composer.
  await page.focus('.panel textarea');
  await api.answer('clipRead', '!');
  expect([await value(), await page.inputValue('textarea:focus')]).toEqual(['tres123! dos', '']);
});

test('a composer gets the paste event of the browser', async () => {
  const { page, api } = await open();
  await page.keyboard.press('Control+v');
  expect([await api.calls('clipRead'), await api.calls('clipFiles')]).toEqual([[], [[]]]);
});

test('outside a field, all is the answer or the chat that has the focus, never the whole window', async () => {
  const { page, inside } = await open({ panels: ['a', 'b'] });
  await inside.evaluate(({ conversations }) => {
    const said = ['Uno', 'Dos\n\n```\ncopia\n```'].map((content) => ({ role: 'assistant' as const, content, ts: 1 }));
    for (const panel of conversations.chatState.panels) conversations.renderConversation(panel, said);
  });
  const chat = page.locator('.panel .messages').first();
  const all = async (selector?: string) => {
    await (selector ? chat.locator(selector).first() : chat).focus();
    await page.keyboard.press('Control+a');
    return page.evaluate(() =>
      String(getSelection())
        .split(/\s+/)
        .filter((word) => /^(Uno|Dos|copia)$/.test(word)),
    );
  };
  // The messages element gives the whole first chat and nothing of the second. From the copy
  // button, the answer around it is selected, without 'Uno'.
  expect([await all(), await all('.code-copy')]).toEqual([
    ['Uno', 'Dos', 'copia'],
    ['Dos', 'copia'],
  ]);
});

test('what takes no focus is selected as a whole from a part of it', async () => {
  const { page, inside } = await open({ panels: 1 });
  await inside.evaluate(({ ui }) => void ui.askConfirm({ text: 'Uno dos', yes: 'Ya' }));
  const all = async () => {
    await page.keyboard.press('Control+a');
    return page.evaluate(() => String(getSelection()).trim());
  };
  // Nothing is selected yet, so there is no text to widen the selection to.
  expect(await all()).toBe('');
  await page.dblclick('#confirmText', { position: { x: 5, y: 10 } });
  expect(await all()).toMatch(/^Uno dos/);
});
