import { expect, test } from 'vitest';
import { limit, outsideCode, protocolText, replaceOutsideCode, visible } from './visible.ts';

test.each([
  ['a block with a language', 'a\n```js\nb\n```\nc', 'A\n```js\nb\n```\nC'],
  [
    'any indentation, and carriage returns',
    'a\r\n\t      ~~~\r\nb\r\n ~~~ \t\r\nc',
    'A\r\n\t      ~~~\r\nb\r\n ~~~ \t\r\nC',
  ],
  ['a longer closing run', '```\nb\n````\nc', '```\nb\n````\nC'],
  ['a shorter closing run', '````\nb\n```\nc', '````\nb\n```\nc'],
  ['the other character', '```\nb\n~~~\nc\n```\nd', '```\nb\n~~~\nc\n```\nD'],
  ['text behind a closing run', '```\nb\n```js\nc\n```\nd', '```\nb\n```js\nc\n```\nD'],
  ['a fence that opens and seems to close on one line', 'a\n```b```\nc', 'A\n```b```\nc'],
  ['runs that are short or not first on their line', '``\na ```\nb', '``\nA ```\nB'],
  ['two blocks in a row', '```\na\n```\n~~~\nb\n~~~', '```\na\n```\n~~~\nb\n~~~'],
])('fenced code: %s', (_name, text, expected) => {
  expect(outsideCode(text, (stretch) => stretch.toUpperCase())).toBe(expected);
});

test('readers and replacements see no code', () => {
  const text = 'x1\n```\nx2\n```\nx3';
  expect(protocolText(text)).toBe('x1\n\nx3');
  expect(replaceOutsideCode(text, /x(\d)/g, '$1y')).toBe('1y\n```\nx2\n```\n3y');
  expect(replaceOutsideCode(text, /x(\d)/g, (_match, digit) => `${digit}!`)).toBe('1!\n```\nx2\n```\n3!');
});

test.each([
  ['a directive between paragraphs', 'a\n\n@@ZUV:summary:x@@\n\nb\n', 'a\n\nb'],
  ['one wrapped over lines', 'a @@ZUV:inject:QQ\nQQ@@ b', 'a  b'],
  ['one that never closes', 'a @@ZUV:summary:x\nb', 'a \nb'],
  ['one with an at sign', 'a @@ZUV:summary:x@y.z@@ lost\nb', 'a \nb'],
  ['a quoted one', '```\n@@ZUV:close_panel@@\n\n\n\n```', '```\n@@ZUV:close_panel@@\n\n\n\n```'],
])('visible: %s', (_name, text, expected) => {
  expect(visible(text)).toBe(expected);
});

test('only a positive whole cap that is exceeded cuts a text', () => {
  const text = 'one\ntwo  @@ZUV:x@@ three';
  expect(limit(text, 2)).toBe('one two…');
  for (const count of [3, 0, -1, 1.5, undefined]) expect(limit(text, count)).toBe('one\ntwo   three');
});
