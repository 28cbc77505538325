/*
 * Checks which HTML `plainText` reads by itself, including input cut off in a tag or entity, and
 * which it refuses: odd attributes, unlisted entities, comments and scripts.
 */
import { expect, test } from 'vitest';
import { plainText } from './plain-text.ts';

// Null leaves it to the parser.
test.each([
  ['<div>Uno</div><div class="x">d<b>o</b>s<br></div>', 'Uno dos'],
  ['1 &lt; 2 &amp;&nbsp;&nbsp;3 &amp;lt;', '1 < 2 & 3 &lt;'],
  ['Foto <img src="file:///a.png" alt="">\n y <a href="https://a.es/?b&amp;c">enlace</a>', 'Foto y enlace'],
  ['Cortado <div class="', 'Cortado'],
  ['Cortado &nb', 'Cortado'],
  ['a <img alt="x > y"> b', null],
  ['Caf&eacute;', null],
  ['a <!-- b --> c', null],
  ['a <script>b()</script>', null],
])('%j reads %j', (html, text) => {
  expect(plainText(html)).toBe(text);
});
