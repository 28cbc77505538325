/*
 * Pins which shortcuts are refused, in what words, and how refused ones from storage return to
 * their standard. The first tables ask objectionTo about one action against the defaults. The
 * later tests pass what readShortcuts gives to returnTakenKeys, which changes that object in place
 * and returns the messages.
 */
import { expect, test } from 'vitest';
import { readShortcuts, SC_DEFAULTS, type Shortcut } from './shortcuts.ts';
import { objectionTo, returnTakenKeys } from './taken-keys.ts';

const ctrl = (code: string, more: Partial<Shortcut> = {}): Shortcut => ({ ctrl: true, code, ...more });

// The second column is what the key types, which can differ from its code. Ctrl+BracketLeft typing
// "w" is compared as KeyW and so meets the standard shortcut for closing, though the message names
// the physical key, "[".
test.each<[Shortcut, string, string | undefined]>([
  [{ code: 'KeyX' }, 'x', '«X» hace falta para escribir'],
  [{ code: 'KeyX', shift: true }, 'X', '«Shift+X» hace falta para escribir'],
  [{ code: 'Space' }, ' ', '«Space» hace falta para escribir'],
  [{ code: 'F8' }, 'F8', undefined],
  [{ code: 'F6', ctrl: true }, 'F6', '«Ctrl+F6» ya es el atajo de «Moverse»'],
  [ctrl('KeyF'), 'f', '«Ctrl+F» ya es el atajo de «Buscar»'],
  [{ code: 'KeyF', meta: true }, 'f', '«Ctrl+F» ya es el atajo de «Buscar»'],
  [ctrl('KeyF', { shift: true }), 'F', undefined],
  [ctrl('KeyN', { shift: true }), 'N', '«Ctrl+Shift+N» ya es el atajo de «Nuevo espacio de trabajo»'],
  [ctrl('KeyF', { alt: true }), 'f', undefined],
  [ctrl('Digit3'), '3', '«Ctrl+3» ya es el atajo de «Cambiar de espacio de trabajo»'],
  [ctrl('Backspace'), 'Backspace', '«Ctrl+Backspace» ya es el atajo de «Borrar»'],
  [ctrl('Enter'), 'Enter', undefined],
  [ctrl('KeyK', { shift: true }), 'K', undefined],
  [ctrl('KeyW'), 'w', '«Ctrl+W» ya es el atajo de «Cerrar chat»'],
  // On a French keyboard, and on one whose W lies elsewhere.
  [ctrl('Semicolon'), 'm', undefined],
  [ctrl('BracketLeft'), 'a', '«Ctrl+[» ya es el atajo de «Seleccionar todo»'],
  [ctrl('BracketLeft'), 'w', '«Ctrl+[» ya es el atajo de «Cerrar chat»'],
])('%j, which types %j, as the key of a new panel: %s', (shortcut, typed, objection) => {
  expect(objectionTo(shortcut, 'newPanel', SC_DEFAULTS, false, typed)).toBe(objection);
});

// Ctrl+W is free here because on a Mac it is not folded into ⌘W. Ctrl+F is refused all the same,
// since fixedCommand accepts either modifier.
test('on a Mac, Ctrl and ⌘ are two keys, and the fixed commands have both', () => {
  const onMac = (shortcut: Shortcut) => objectionTo(shortcut, 'newPanel', SC_DEFAULTS, true);
  expect([ctrl('KeyW'), ctrl('KeyF'), { code: 'KeyW', meta: true }].map(onMac)).toEqual([
    undefined,
    '«⌃F» ya es el atajo de «Buscar»',
    '«⌘W» ya es el atajo de «Cerrar chat»',
  ]);
});

// "@" is printable ASCII and "Dead" is listed by name, so both are needed for writing. "∆" is a
// symbol, not a letter, and passes. Elsewhere than on a Mac, what Alt types is not asked.
test.each<[string, string, string | undefined]>([
  ['Digit2', '@', '«⌥2» hace falta para escribir'],
  ['KeyN', 'Dead', '«⌥N» hace falta para escribir'],
  ['KeyJ', '∆', undefined],
  ['Space', '\u00a0', undefined],
])('on a Mac, ⌥ and %s type "%s": %s', (code, typed, objection) => {
  const shortcut = { alt: true, code };
  expect(objectionTo(shortcut, 'dictate', SC_DEFAULTS, true, typed)).toBe(objection);
  expect(objectionTo(shortcut, 'dictate', SC_DEFAULTS, false, typed)).toBeUndefined();
});

const J = { alt: true, code: 'KeyJ' };

// Results are in the order newPanel, close, dictate. In the last row newPanel may at first keep
// Ctrl+W, as close has X. Once X is refused and close gets Ctrl+W back, the next round finds
// newPanel in conflict and returns it to Ctrl+T.
test.each<[string, object, string[]]>([
  ['a letter', { close: { code: 'KeyX' } }, ['Ctrl+T', 'Ctrl+W', 'Ctrl+D']],
  ['the keys of a command', { dictate: ctrl('KeyZ'), close: J }, ['Ctrl+T', 'Alt+J', 'Ctrl+D']],
  ['one key for two', { newPanel: J, dictate: J }, ['Ctrl+T', 'Ctrl+W', 'Alt+J']],
  ['two that changed places', { newPanel: ctrl('KeyW'), close: ctrl('KeyT') }, ['Ctrl+W', 'Ctrl+T', 'Ctrl+D']],
  ['a standard key given away', { newPanel: ctrl('KeyW'), close: { code: 'KeyX' } }, ['Ctrl+T', 'Ctrl+W', 'Ctrl+D']],
])('stored with %s, %j becomes %j', (_case, stored, expected) => {
  const shortcuts = readShortcuts(JSON.stringify(stored));
  returnTakenKeys(shortcuts, false);
  const { newPanel, close, dictate } = shortcuts;
  const text = ({ meta, ctrl, alt, code }: Shortcut) =>
    `${meta || ctrl ? 'Ctrl+' : ''}${alt ? 'Alt+' : ''}${code.slice(3)}`;
  expect([newPanel, close, dictate].map(text)).toEqual(expected);
  // A second run must find nothing left to return.
  expect(returnTakenKeys(shortcuts, false)).toEqual([]);
});

test('what a shortcut was and is again is told', () => {
  expect(returnTakenKeys(readShortcuts('{"close":{"code":"KeyX"}}'), false)).toEqual([
    '«X» hace falta para escribir: el de «Cerrar chat» vuelve a ser Ctrl+W.',
  ]);
});
