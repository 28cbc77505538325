/*
 * Tables of menu texts are put through parseAccelerator, and what it returns goes on to hintOf or
 * isPressed. No browser is needed, since a key press is a plain object here.
 */
import { expect, test } from 'vitest';
import { hintOf, isPressed, parseAccelerator } from './accelerator.ts';

test.each([
  ['CmdOrCtrl+Shift+N', 'Ctrl+Mayús+N', '⇧⌘N'],
  ['CmdOrCtrl+,', 'Ctrl+,', '⌘,'],
  ['Cmd+Ctrl+Alt+ARROWUP', 'Ctrl+Alt+↑', '⌃⌥⌘↑'],
  ['Cmd++', 'Ctrl++', '⌘+'],
  ['Ctrl+ ', 'Ctrl+Espacio', '⌃Espacio'],
  ['F11', 'F11', 'F11'],
])('%s is shown as %s, on macOS as %s', (text, ...hints) => {
  // False comes first, so the hints of a row stand in that order: "Ctrl+Mayús+N", then "⇧⌘N".
  const shown = [false, true].map((mac) => {
    const keys = parseAccelerator(text, mac);
    return keys && hintOf(keys, mac);
  });
  expect(shown).toEqual(hints);
});

test.each(['', '+', 'Ctrl+', 'Ctrl+Shift', 'Hyper+T', 'Ctrl+nonsense', 'Ctrl++T', 'T', 'Shift+T', 'Enter'])(
  '"%s" is no accelerator',
  (text) => expect(parseAccelerator(text, false)).toBeUndefined(),
);

// The Cyrillic "е" lies outside ASCII, so its place KeyT decides. The "a" at KeyQ is Latin, so its
// place is ignored and Cmd+Q does not match.
test.each([
  ['Cmd+T', 't', 'KeyT', 'ctrl', true],
  ['Cmd+T', 'T', 'KeyT', 'ctrl shift', false],
  ['Cmd+T', 't', 'KeyT', 'ctrl alt', false],
  ['Cmd+T', 't', 'KeyT', 'meta', false],
  ['Cmd+T', 'е', 'KeyT', 'ctrl', true],
  ['Cmd+Q', 'a', 'KeyQ', 'ctrl', false],
  ['Cmd+Q', "'", 'KeyQ', 'ctrl', false],
  ['Cmd+Shift+1', '!', 'Digit1', 'ctrl shift', true],
  ['Cmd+/', '/', 'Digit7', 'ctrl shift', true],
])('%s against key %s at %s with %s: %s', (text, key, code, held, expected) => {
  const keys = parseAccelerator(text, false);
  const [ctrlKey, altKey, shiftKey, metaKey] = [
    /ctrl/.test(held),
    /alt/.test(held),
    /shift/.test(held),
    /meta/.test(held),
  ];
  expect(keys && isPressed(keys, { key, code, ctrlKey, altKey, shiftKey, metaKey })).toBe(expected);
});
