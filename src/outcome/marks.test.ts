import { expect, test } from 'vitest';
import { limpiaColaAbierta, sinMarcas, vallaAbiertaDesde } from './marks.ts';

test.each([
  ['only marks', '@@ZUV:a@@\n@@ZUV:b:c@@', ''],
  ['a mark in code', '```\nx @@ZUV:a@@\t\n```', '```\nx\n```'],
  ['an at sign inside', 'a @@ZUV:summary:x@y.z@@b', 'a b'],
  ['a half-written mark, which ends with its line', 'a @@ZUV:half\nkept\n@@ZUV:b@@ c', 'a\nkept\n c'],
  ['the gaps that marks leave', 'a \n \n@@ZUV:b@@\n\nc', 'a\n\nc'],
  ['no text', undefined, ''],
])('sinMarcas: %s', (_name, text, expected) => {
  expect(sinMarcas(text)).toBe(expected);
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
