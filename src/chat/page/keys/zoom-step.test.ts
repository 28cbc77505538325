import { expect, test } from 'vitest';
import { zoomStepOf } from './zoom-step.ts';

test.each([
  ['a Spanish +', '+', 'BracketRight', 1],
  ['a Spanish −', '-', 'Slash', -1],
  ['a Spanish =, on the key of 0', '=', 'Digit0', 1],
  ['a Swedish +, in the place of −', '+', 'Minus', 1],
  ['a French −, in the place of 6', '-', 'Digit6', -1],
  ['a French 0 without Shift', 'à', 'Digit0', 0],
  ['an English = without Shift', '=', 'Equal', 1],
  ['the 0 of the number pad', '0', 'Numpad0', 0],
  ['a letter', 'p', 'KeyP', undefined],
])('%s', (_, key, code, step) => {
  expect(zoomStepOf({ key, code })).toBe(step);
});
