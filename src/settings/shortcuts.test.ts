import { expect, test } from 'vitest';
import { asPressedOn, matchSc, type Shortcut, toAccelerator } from './shortcuts.ts';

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

test.each<[Shortcut, string, string]>([
  [CLOSE, 'Cmd+W', 'Ctrl+W'],
  [{ ctrl: true, code: 'Enter' }, 'Ctrl+Return', 'Ctrl+Return'],
  [{ meta: true, ctrl: true, alt: true, shift: true, code: 'Digit4' }, 'Cmd+Ctrl+Alt+Shift+4', 'Ctrl+Alt+Shift+4'],
  [{ code: 'F4' }, 'F4', 'F4'],
])('%o reads %s on a Mac and %s elsewhere', (shortcut, ...texts) => {
  expect([true, false].map((mac) => toAccelerator(asPressedOn(mac, shortcut)))).toEqual(texts);
});
