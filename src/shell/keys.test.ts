/*
 * Key combinations written as text become key presses, and isBrowserKey must claim or leave each
 * one as its row says.
 */
import { expect, test } from 'vitest';
import { isBrowserKey } from './keys.ts';

function press(combination: string) {
  const words = combination.split('+');
  const key = words.at(-1) as string;
  // A Cyrillic letter reports the key code of the Latin letter on the same key: "ц" gives 87, the
  // code of W.
  const latin = { ц: 'w', с: 'c' }[key] ?? key;
  const [ctrlKey, metaKey, altKey, shiftKey] = ['Ctrl', 'Cmd', 'Alt', 'Shift'].map((word) => words.includes(word));
  const keyCode = key.length === 1 ? latin.toUpperCase().charCodeAt(0) : 0;
  return { key, keyCode, ctrlKey: !!ctrlKey, metaKey: !!metaKey, altKey: !!altKey, shiftKey: !!shiftKey };
}

test.each([
  [false, true, 'Ctrl+w Ctrl+ц Ctrl+Shift+C Ctrl+Shift+Delete Ctrl+- Ctrl+Tab F5 F12 Alt+ArrowLeft Shift+Escape'],
  [
    false,
    false,
    'w Escape Ctrl+c Ctrl+с Ctrl+Shift+Z Ctrl+Backspace Ctrl+Shift+End Ctrl+Alt+@ Ctrl+0 Shift+F10 Alt+F4',
  ],
  [true, true, 'Cmd+w Cmd+Alt+i Cmd+Shift+Backspace'],
  [true, false, 'Cmd+v Cmd+h Ctrl+e Alt+ArrowLeft Alt+e'],
])("on macOS: %s, the browser's: %s, %s", (mac, expected, combinations) => {
  // Only wrongly judged combinations are kept, so a failure names them.
  expect(combinations.split(' ').filter((keys) => isBrowserKey(press(keys), mac) !== expected)).toEqual([]);
});
