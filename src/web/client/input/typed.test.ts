import { expect, test } from 'vitest';
import { withoutSent } from './typed.ts';

/** "|" is the caret. */
const read = (text: string) => {
  const at = text.indexOf('|');
  return { value: text.replace('|', ''), selectionStart: at, selectionEnd: at };
};

test.each([
  ['at the end', 'uno', 'unodos|', 'dos|'],
  ['with the same last letter', 'dos', 'dostres|', 'tres|'],
  ['in the middle', 'hola mundo', 'hola y| mundo', ' y|'],
  ['at the beginning', 'uno', '😁|uno', '😁|'],
  ['and gone back', 'uno', 'uno|dos', '|dos'],
  ['and gone back by a letter that ends both', 'uno', 'unohola mund|o', 'hola mund|o'],
  ['nothing', 'uno', 'uno|', '|'],
  ['into an empty field', '', 'uno|', 'uno|'],
  ['nothing, and taken some away', 'uno', 'un|', '|'],
  ['in place of it', 'hola', 'hasta luego|', 'hasta luego|'],
])('%s', (_where, sent, now, typed) => {
  expect(withoutSent(read(now), sent, '')).toEqual(read(typed));
});

test('what the page has left stands in front', () => {
  expect(withoutSent(read('@mar hola|'), '@mar', '@maria')).toEqual(read('@maria hola|'));
});

test('what was written in the place of all stands alone, whatever the page has left', () => {
  expect(withoutSent(read('nuevo|'), 'borrador', 'regla')).toEqual(read('nuevo|'));
});
