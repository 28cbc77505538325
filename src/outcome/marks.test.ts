import { expect, test } from 'vitest';
import { limpiaColaAbierta, sinMarcas, vallaAbiertaDesde, withoutDirectives } from './marks.ts';

const WRAPPED = `${'eyJu'.repeat(19)}\n${'YW1l'.repeat(19)}`;

test.each([
  ['only marks', '@@ZUV:a@@\n@@ZUV:b:c@@', ''],
  ['a mark in code', '```\nx @@ZUV:a@@\t\n```', '```\nx\n```'],
  ['an at sign inside', 'a @@ZUV:summary:x@y.z@@b', 'a b'],
  ['a half-written mark, which ends with its line', 'a @@ZUV:half\nkept\n@@ZUV:b@@ c', 'a\nkept\n c'],
  ['one that a later one follows', 'a\n@@ZUV:b:eyJ0\n@@ZUV:b:eyJ0@@ @@ZUV:c @@ZUV:d@@', 'a'],
  ['wrapped base64', `a\n@@ZUV:b:\n${WRAPPED}\nabcd@@\nc`, 'a\n\nc'],
  ['wrapped base64 that is cut', `a\n@@ZUV:b:${WRAPPED}\r\nabcd`, 'a'],
  ['narrow base64 that is cut', '@@ZUV:b:eyJuYW1l\nIjoiYWNj\nY2xh@\nListo\nc3', 'Listo\nc3'],
  ['JSON that is not encoded', 'a @@ZUV:b:{\n "c": "d@e"\n}@@\nf\n@@ZUV:b:{"c":\n"d@e\n\ng', 'a\nf\n\ng'],
  [
    'a half-written one above other text',
    '@@ZUV:b:eyJ0\nsrc/app es la carpeta\n@@ZUV:b\n2026',
    'src/app es la carpeta\n\n2026',
  ],
  ['JSON that is not encoded, nor closed, above other text', 'a @@ZUV:b:{\n "c": {}\n}\nd\n\ne', 'a\nd\n\ne'],
  ['a name of one in the line of one that is cut', `a @@ZUV:b y @@ZUV:b:${WRAPPED}\nabcd`, 'a'],
  ['one whose halves stand around another', 'a @@Z@@ZUV:b:c\nd@@UV:b:eyJ0@@\ne', 'a\ne'],
  ['the gaps that marks leave', 'a \n \n@@ZUV:b@@\n\nc', 'a\n\nc'],
  ['no text', undefined, ''],
])('sinMarcas: %s', (_name, text, expected) => {
  expect(sinMarcas(text)).toBe(expected);
});

test.each([
  ['one over several lines', 'a @@ZUV:b:c, d\ne@@ f', 'a  f'],
  ['base64 with empty lines', `a\n@@ZUV:b:\n\n${WRAPPED}\n\n@@\nc`, 'a\n\nc'],
  [
    'text that only names one, above a diff',
    'Uso @@ZUV:b para eso.\n\nEl cambio:\n@@ -1 +1 @@',
    'Uso \n\nEl cambio:\n@@ -1 +1 @@',
  ],
])('withoutDirectives: %s', (_name, text, expected) => {
  expect(withoutDirectives(text)).toBe(expected);
});

const CLOSED = '@@ZUV:a@@\n```\n@@ZUV:b@@ \n```';

test.each([
  ['no open fence', CLOSED, -1, CLOSED],
  ['an open fence after a closed one', `${CLOSED}\n\n ~~~\nx @@ZUV:c@@\n`, 5, `${CLOSED}\n\n~~~\nx`],
  ['a shorter run', '````\n```\n@@ZUV:c@@', 0, '````\n```'],
  ['the other character', 'a\n```\n~~~\n@@ZUV:c@@', 1, 'a\n```\n~~~'],
  ['a closing run with text behind it', '```\n@@ZUV:c@@\n``` end', -1, '```\n@@ZUV:c@@\n``` end'],
  ['no text', undefined, -1, ''],
])('an open tail: %s', (_name, text, line, cleaned) => {
  expect(vallaAbiertaDesde(text)).toBe(line);
  expect(limpiaColaAbierta(text)).toBe(cleaned);
});
