/*
 * Checks pictureAfter against a table of key combinations written as text, such as `Ctrl+Alt+@`.
 */
import { expect, test } from 'vitest';
import { pictureAfter } from './picture-keys.ts';

test.each([
  ['a', 'left'],
  ['ArrowLeft', 'left'],
  ['Process', 'left'],
  ['Alt+å', 'left'],
  ['Alt+Dead', 'left'],
  ['Ctrl+Alt+@', 'left'],
  ['Shift', 'selected'],
  ['Ctrl+Control', 'selected'],
  ['Ctrl+c', 'selected'],
  ['Meta+x', 'selected'],
  ['Alt+ArrowLeft', 'selected'],
  ['Delete', 'gone'],
  ['Ctrl+Backspace', 'gone'],
])('a selected picture is after %s: %s', (keys, after) => {
  // The last part is the key and the rest are held modifiers: `Ctrl+Alt+@` gives key `@` with
  // ctrlKey and altKey true.
  const held = keys.split('+');
  const key = held.pop() ?? '';
  const modifiers = {
    ctrlKey: held.includes('Ctrl'),
    metaKey: held.includes('Meta'),
    altKey: held.includes('Alt'),
  };
  expect(pictureAfter({ key, ...modifiers })).toBe(after);
});
