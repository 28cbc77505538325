import { expect, test } from 'vitest';
import { digitOf } from './digit.ts';

const held = { ctrlKey: true, metaKey: false, altKey: false, shiftKey: false };

test.each<[string, object, number | undefined]>([
  ['a digit', { key: '3', code: 'Digit3' }, 3],
  ['a French digit, which is behind Shift', { key: '"', code: 'Digit3' }, 3],
  ['a French -, which makes the text smaller', { key: '-', code: 'Digit6' }, undefined],
  ['an arrow of the number pad, which moves by words', { key: 'ArrowLeft', code: 'Numpad4' }, undefined],
  ['the zero', { key: '0', code: 'Digit0' }, undefined],
  ['a letter', { key: 'p', code: 'KeyP' }, undefined],
  ['a digit with Alt', { key: '3', code: 'Digit3', altKey: true }, undefined],
])('%s', (_, press, digit) => {
  expect(digitOf({ ...held, ...press } as Parameters<typeof digitOf>[0])).toBe(digit);
});
