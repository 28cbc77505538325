/*
 * Feeds HTML to aTexto and looks only at the string that comes back. A table of pairs pins the
 * exact text, blanks included. The other cases use input near or beyond the length that aTexto
 * reads, where the time limit of a test counts as much as the result.
 */
import { expect, test } from 'vitest';
import { aTexto } from './html-text.ts';

/**
 * Leaves its span open on purpose. A caller that adds the closing tag loses the inner text, one
 * that does not keeps "a.pdf".
 */
const chip = (inner: string) => `Ver <span class="x kb-file" data-path="/tmp/a b.pdf">${inner}`;

test.each([
  [
    '<p>Hola&nbsp;&nbsp;<b>mundo</b></p><ul><li>uno</li><li>dos</li></ul><img src="file:///tmp/a%20b.png">',
    'Hola **mundo**\n\n- uno\n- dos\n [imagen: /tmp/a b.png]',
  ],
  ['<p></p><br>', ''],
  [
    '<a title="a > b" href=https://x.org/?a=1&amp;b=2>sitio</a> y <a href="javascript:x">nada</a>',
    'sitio (https://x.org/?a=1&b=2) y nada',
  ],
  [
    '<img src="FILE://localhost/tmp/%C3%B1.png"> <img src="file://otro/tmp/%zz"> <img src="data:x">',
    '[imagen: /tmp/ñ.png]   [imagen: otro/tmp/%zz]   [imagen]',
  ],
  [`${chip('<span>a.pdf</span><img src="http://i/">')}</span> hoy`, 'Ver  [archivo: /tmp/a b.pdf]  hoy'],
  [chip('a.pdf'), 'Ver  [archivo: /tmp/a b.pdf] a.pdf'],
  ['&#65;&#x1F600;&#x110000;&eacute;&LT;b&gt; <!-- nota --> 1 < 2', 'A😀&#x110000;&eacute;<b> <!-- nota --> 1 < 2'],
])('%s', (html, text) => {
  expect(aTexto(html)).toBe(text);
});

// In quadratic time, each would outlast its test.
test.each(['<', '<a =" ', '< ', '<a b', '&#', '<p title=\'x" ', '\n '])(
  'a text full of %j is read in one go',
  (piece) => {
    expect(aTexto(piece.repeat(100_000)).length).toBeLessThanOrEqual(200_000);
  },
);

test('a tag of blanks alone is text', () => {
  // At 190,002 units the input stays below ENTRADA_MAX, so the closing ">" is still read.
  expect(aTexto(`<${' '.repeat(190_000)}>`)).toBe('< >');
});
