/*
 * Pins how shortcuts are compared with key presses, written out and read back from storage.
 * Platform-dependent cases are run with the `mac` flag both on and off.
 */
import { expect, test } from 'vitest';
import {
  formatSc,
  isRecordable,
  matchSc,
  readShortcuts,
  SC_DEFAULTS,
  type Shortcut,
  shortcutText,
  toAccelerator,
} from './shortcuts.ts';

const CLOSE = { meta: true, code: 'KeyW' };
const NO_KEYS = { code: 'KeyW', metaKey: false, ctrlKey: false, altKey: false, shiftKey: false };

test.each([
  [{ metaKey: true }, true, true],
  [{ ctrlKey: true }, false, true],
  [{ metaKey: true, shiftKey: true }, false, false],
  [{ ctrlKey: true, altKey: true }, false, false],
  [{ metaKey: true, code: 'KeyQ' }, false, false],
  [{}, false, false],
])('%o matches Cmd+W on a Mac: %s, elsewhere: %s', (held, onMac, elsewhere) => {
  const press = { ...NO_KEYS, ...held };
  expect([matchSc(press, CLOSE, true), matchSc(press, CLOSE, false)]).toEqual([onMac, elsewhere]);
});

// The texts come from shortcutText on a Mac, shortcutText elsewhere, and toAccelerator. With both
// meta and ctrl set, the second folds them into one Ctrl, while the third keeps Cmd and Ctrl
// apart. "constructor" must come back as it is: looked up in a plain object instead of a Map, it
// would find an inherited function.
test.each<[Shortcut, string, string, string]>([
  [CLOSE, '⌘W', 'Ctrl+W', 'Cmd+W'],
  [{ ctrl: true, code: 'Enter' }, '⌃↩', 'Ctrl+Return', 'Ctrl+Return'],
  [
    { meta: true, ctrl: true, alt: true, shift: true, code: 'Digit4' },
    '⌃⌥⇧⌘4',
    'Ctrl+Alt+Shift+4',
    'Cmd+Ctrl+Alt+Shift+4',
  ],
  [{ alt: true, code: 'BracketLeft' }, '⌥[', 'Alt+[', 'Alt+['],
  [{ code: 'constructor' }, 'constructor', 'constructor', 'constructor'],
])('%o reads %s on a Mac, %s elsewhere and %s for the menu', (shortcut, ...texts) => {
  expect([shortcutText(shortcut, true), shortcutText(shortcut, false), toAccelerator(shortcut)]).toEqual(texts);
});

test('no shortcut has no text and no key', () => {
  expect([formatSc(null), toAccelerator(null), matchSc(NO_KEYS, null, true)]).toEqual(['—', '', false]);
});

// None of these gives an action a usable `code`: 3 is no string, and readShortcuts skips an empty
// one.
test.each([null, '{', '[]', 'null', '{"close":7,"dictate":{"code":3},"newPanel":{"code":""},"__proto__":{"close":1}}'])(
  'the stored value %s gives the defaults',
  (stored) => expect(readShortcuts(stored)).toEqual(SC_DEFAULTS),
);

// `meta` is not stored here, so it becomes false. Merged with the default, the shortcut would
// wrongly be Cmd+Alt+K.
test('a stored shortcut replaces its own default, whole', () => {
  const close = { meta: false, ctrl: false, alt: true, shift: false, code: 'KeyK' };
  expect(readShortcuts('{"close":{"alt":true,"code":"KeyK"}}')).toEqual({ ...SC_DEFAULTS, close });
});

// Either field can rule a key out: "Control" does so by its key, "ShiftLeft" by its code. A dead
// key passes, as its code still identifies it.
test.each([
  ['Escape', 'Escape', true],
  ['Dead', 'Quote', true],
  ['AltGraph', 'AltRight', false],
  ['Control', 'CapsLock', false],
  ['GroupNext', 'ShiftLeft', false],
  ['ñ', '', false],
])('the key %s at "%s" can be recorded: %s', (key, code, expected) => {
  expect(isRecordable({ key, code })).toBe(expected);
});
