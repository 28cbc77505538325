import { expect, test } from 'vitest';
import { renderMarkdown } from './index.ts';

/** The fixed parts of blocks and links made short: {code}, ⟦path|line|column⟧label⟦/⟧. */
function rendered(text: string): string {
  return renderMarkdown(text)
    .replace(
      /<div class="code-wrap"><button[^>]*>📋<\/button><pre><code>(.*?)<\/code><\/pre><button[^>]*>📋<\/button><\/div>/gs,
      '{$1}',
    )
    .replace(
      /<a href="#" class="file-link"([^>]*)>(.*?)<\/a><span class="file-reveal"\1 title="Show in Finder"[^>]*>📁<\/span>/gs,
      (_link, place: string, label) =>
        `⟦${Array.from(place.matchAll(/"([^"]*)"/g), ([, value]) => value).join('|')}⟧${label}⟦/⟧`,
    );
}

test.each([
  ['', ''],
  ['a\nb\n \nc', '<p>a<br>b</p><p>c</p>'],
  ['a\n```js\n<b> **x** /tmp/ab\n\n```\nb', '<p>a</p>{&lt;b&gt; **x** /tmp/ab}<p>b</p>'],
  ['```\n  a\n\n  b\n```', '{  a\n\n  b}'],
  ['``` c++\nint a;\n```', '{int a;}'],
  ['# a\r\n```sh\r\nls\r\n```\r\nb\r\nc', '<h1>a</h1>{ls}<p>b<br>c</p>'],
  ['1. a\n   ```sh\n   ls\n   ```\nb', '<ol><li>a</li></ol>{   ls}<p>b</p>'],
  ['run ```ls -l``` now', '<p>run </p>{ls -l}<p> now</p>'],
  ['[a](x```b```y)', '<p>[a](x</p>{b}<p>y)</p>'],
  ['```\na\n```\n```js\n- b', '{a}<p>```js</p><ul><li>b</li></ul>'],
  ['~~~\n    a', '<p>~~~<br>    a</p>'],
  ['- a\nb\n* c\n   + d', '<ul><li>a</li></ul><p>b</p><ul><li>c</li><li>d</li></ul>'],
  ['- a\n3. b\n7. c\n\n1. d', '<ul><li>a</li></ul><ol><li>b</li><li>c</li></ol><ol><li>d</li></ol>'],
  ['> a\n >b', '<blockquote>a</blockquote><blockquote>b</blockquote>'],
  ['###### *a*\n####### b\n # c\n#d', '<h6><em>a</em></h6><p>####### b<br> # c<br>#d</p>'],
  ['a\n***\n --- \n___\n----\n* * *', '<p>a</p><hr><hr><hr><p>----</p><ul><li>* *</li></ul>'],
  ['*a\nb*', '<p>*a<br>b*</p>'],
])('blocks: %j', (text, markup) => {
  expect(rendered(text)).toBe(markup);
});

const web = (address: string, label: string) => `<a href="${address}" target="_blank">${label}</a>`;

test.each([
  ['**a** *b* 1*2*3 a * b', '<strong>a</strong> <em>b</em> 1<em>2</em>3 a * b'],
  ['`**a**` _b_ ~~c~~ https://x.es <i>', '<code><strong>a</strong></code> _b_ ~~c~~ https://x.es &lt;i&gt;'],

  ['![**a**](HTTPS://x.es/?a=1&b=%22)', `!${web('HTTPS://x.es/?a=1&amp;b=%22', '<strong>a</strong>')}`],
  ['[a](b.ts:12:3) [a](b.ts:0) [a](b:007) [a](:4)', '⟦b.ts|12|3⟧a⟦/⟧ ⟦b.ts⟧a⟦/⟧ ⟦b|7⟧a⟦/⟧ ⟦:4⟧a⟦/⟧'],
  ['[a](FILE:///x%20y) [a](file:///x%2) [a](/x%20y)', '⟦/x y⟧a⟦/⟧ ⟦/x%2⟧a⟦/⟧ ⟦/x%20y⟧a⟦/⟧'],
  ['[a] b [c](d)', '⟦d⟧a] b [c⟦/⟧'],
  ['[a]( ) [a](<>) [a](<b) [a](b [c](d)', '[a]( ) [a](&lt;&gt;) [a](&lt;b) [a](b ⟦d⟧c⟦/⟧'],
  ['[a](<b c).d>) [a](b(c(d))e) [a](b\\)\\ c\\\\)', '⟦b c).d⟧a⟦/⟧ ⟦b(c(d))e⟧a⟦/⟧ ⟦b) c\\⟧a⟦/⟧'],
  ['[a](javascript:alert(1))', '⟦javascript:alert(1)⟧a⟦/⟧'],

  // A target is what was written, whatever marks it holds.
  ['[a](http://x/*b*/**c**/`d`)', web('http://x/*b*/**c**/`d`', 'a')],
  ['[a](x<em>&lt;y)', '⟦x&lt;em&gt;&amp;lt;y⟧a⟦/⟧'],
  ['2*3 [a](http://x/*) [b](y`) c`', `2*3 ${web('http://x/*', 'a')} ⟦y\`⟧b⟦/⟧ c\``],
  ['*a [b](c*d*e) f*', '<em>a ⟦c*d*e⟧b⟦/⟧ f</em>'],
  ['[a](file:///%22%20onclick=%22x%3E%26lt;)', '⟦/&quot; onclick=&quot;x&gt;&amp;lt;⟧a⟦/⟧'],

  ['en /Users/a/b.txt, y más.', 'en ⟦/Users/a/b.txt, y más⟧/Users/a/b.txt⟦/⟧, y más.'],
  ['(/tmp/a)', '(⟦/tmp/a⟧/tmp/a⟦/⟧)'],
  ['~/1. Fotos — listo', '⟦~/1. Fotos — listo⟧~/1. Fotos⟦/⟧ — listo'],
  ['/etc/a (y /etc/b)', '⟦/etc/a (y /etc/b⟧/etc/a⟦/⟧ (y /etc/b)'],
  ['**/opt/a** ~/ab', '<strong>⟦/opt/a⟧/opt/a⟦/⟧</strong> ⟦~/ab⟧~/ab⟦/⟧'],
  ['/tmp/a & b\'s"', '⟦/tmp/a &amp; b&#39;s⟧/tmp/a &amp; b&#39;s⟦/⟧&quot;'],
  ['/tmp /home/a x/tmp/a "/tmp/a" ~/a', '/tmp /home/a x/tmp/a &quot;/tmp/a&quot; ~/a'],
  ['`/tmp/a` [`b` /tmp/a](c)', '<code>/tmp/a</code> ⟦c⟧<code>b</code> /tmp/a⟦/⟧'],
])('in a line: %j', (text, markup) => {
  expect(rendered(text)).toBe(`<p>${markup}</p>`);
});

// A quadratic step would need far longer than a test may take.
test.each([
  ['', '[a](', ''],
  ['', '[a](<', ''],
  ['', '[', ']('],
  ['', '[a](b*)', ''],
  ['[a](', ':1', 'x)'],
  ['[a](b:', '1', 'x)'],
  ['', ' ', 'x'],
  ['', '1', 'x'],
  ['', '*', ''],
  ['```', 'a', ''],
  ['```', 'a', ' \n```'],
  ['```\nx', '\n', 'x```'],
  ['```\nx', '\n ', 'x```'],
  ['/tmp/', '. ', 'x'],
  ['', '(~/', ''],
])('ends on %j, a million characters of %j, and %j', (head, piece, tail) => {
  expect(renderMarkdown(head + piece.repeat(1e6 / piece.length) + tail)).toMatch(/^<.*>$/s);
});
