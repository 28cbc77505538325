/*
 * Pins the markup that renderMarkdown gives for short texts, then checks that it copes with very
 * long ones. The groups of cases go from blocks to numbered lists, columns and marks within a
 * line, and pass through `rendered`, which shortens the bulky fixed markup of code blocks and file
 * links so that the expected strings stay readable. The last two tests call renderMarkdown
 * directly, since there only the outer shape or the length of the result counts.
 */
import { expect, test } from 'vitest';
import { renderMarkdown, unescapeMarkup } from './index.ts';

/** Sheltered marks as a browser shows them, and the fixed parts made short: {code}, ⟦path|line|column⟧label⟦/⟧. */
function rendered(text: string): string {
  return renderMarkdown(text)
    .replace(/&#(?:42|9[13]);/g, unescapeMarkup)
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

// Several cases sit at the edge of a pattern. Seven "#" are no heading, "----" is no rule because
// a rule takes exactly three marks, and "* * *" becomes a list item holding "* *", since items are
// tried before rules. A fence that never closes stays text, and words after a closing fence start
// a paragraph.
test.each([
  ['', ''],
  ['a\nb\n \nc', '<p>a<br>b</p><p>c</p>'],
  ['a\n```js\n<b> **x** /tmp/ab\n\n```\nb', '<p>a</p>{&lt;b&gt; **x** /tmp/ab}<p>b</p>'],
  ['```\n  a\n\n  b\n```', '{  a\n\n  b}'],
  ['``` c++\nint a;\n```', '{int a;}'],
  ['# a\r\n```sh\r\nls\r\n```\r\nb\r\nc', '<h1>a</h1>{ls}<p>b<br>c</p>'],
  ['- a\n  ```py\n  if b:\n      c\n  ```\n- d', '<ul><li>a{if b:\n    c}</li><li>d</li></ul>'],
  ['````md\n```sh\nls\n```\n````\na', '{```sh\nls\n```}<p>a</p>'],
  ["```js\na = '```';\n```\nb", '{a = &#39;```&#39;;}<p>b</p>'],
  ['```\na\n``` b\n```\nc\n```', '{a}<p>b</p>{c}'],
  ['run ```ls -l``` now', '<p>run </p>{ls -l}<p>now</p>'],
  ['[a](x```b```y)', '<p>[a](x</p>{b}<p>y)</p>'],
  ['```\na\n```\n```js\n- b', '{a}<p>```js</p><ul><li>b</li></ul>'],
  ['~~~\n    a', '<p>~~~<br>    a</p>'],
  ['- a\nb\n* c', '<ul><li>a</li></ul><p>b</p><ul><li>c</li></ul>'],
  ['- a\n1. b', '<ul><li>a</li></ul><ol><li>b</li></ol>'],
  ['> a\n >b', '<blockquote>a</blockquote><blockquote>b</blockquote>'],
  ['###### *a*\n####### b\n # c\n#d', '<h6><em>a</em></h6><p>####### b<br> # c<br>#d</p>'],
  ['a\n***\n --- \n___\n----\n* * *', '<p>a</p><hr><hr><hr><p>----</p><ul><li>* *</li></ul>'],
  ['*a\nb*', '<p>*a<br>b*</p>'],
])('blocks: %j', (text, markup) => {
  expect(rendered(text)).toBe(markup);
});

// A `value` is expected just where the browser's own count would go wrong. After 9 comes 10 by
// itself, but 7 after 3 has to be written, and so does 2 when a code block has cut the list in
// two. Items that all say "1." get none and are counted up. Five digits make no item, so "20250."
// stays text.
test.each([
  ['1. a\n\n2. b', '<ol><li>a</li><li>b</li></ol>'],
  [
    '1. a\n```\nb\n```\n2. c\n\nd\n\n3. e',
    '<ol><li>a</li></ol>{b}<ol><li value="2">c</li></ol><p>d</p><ol><li value="3">e</li></ol>',
  ],
  ['3. a\n7. b\n\n1. c', '<ol><li value="3">a</li><li value="7">b</li><li value="1">c</li></ol>'],
  ['1. a\n1. b\n\n1. c', '<ol><li>a</li><li>b</li><li>c</li></ol>'],
  ['2024. a\n20250. b', '<ol><li value="2024" class="long-number">a</li></ol><p>20250. b</p>'],
  ['1. a\n  - b\n  - c\n\t1. d\n2. e', '<ol><li>a<ul><li>b</li><li>c<ol><li>d</li></ol></li></ul></li><li>e</li></ol>'],
  [' 9. a\n10. b\n    c\n\n    d\ne', '<ol><li value="9">a</li><li>b<br>c<p>d</p></li></ol><p>e</p>'],
])('a list reads as it was written: %j', (text, markup) => {
  expect(rendered(text)).toBe(markup);
});

/**
 * The cases add "joined" by replacing the first "columns" in the result. That is the one in the
 * class, as it stands before the rows.
 */
const columns = (...lines: string[]) => `<pre class="columns">${lines.join('<br>')}</pre>`;

// Two lines in a row with a wide gap start a listing, while a single one, as in "a  b", stays a
// paragraph. Tables are measured as shown, without tags: the code cell 1|2 is 3 wide in a column
// of 6, so its right-aligned rule puts 3 blanks before it. The emoji counts as 2 and gets one
// blank to reach the least width of 3.
test.each([
  [
    'folder tree',
    'a:\n├── b\n│   └── c',
    `<p>a:</p>${columns('├── b', '│   └── c').replace('columns', 'columns joined')}`,
  ],
  [
    'tree in an item',
    '- a\n  |-- b\n  |   `-- c',
    `<ul><li>a${columns('|-- b', '|   `-- c').replace('columns', 'columns joined')}</li></ul>`,
  ],
  [
    'listing',
    'a b\na    1\nbbb  2\ncccc 3',
    `<p>a b</p>${columns('a    1', 'bbb  2', 'cccc 3').replace('columns', 'columns joined')}`,
  ],
  ['slip of the pen', 'a  b\nc', '<p>a  b<br>c</p>'],
  [
    'table',
    '|a|b \\| c|\n|---|--:|\n| **dd** | `1|2` |',
    columns('| a   | b \\| c |', '| --- | -----: |', '| <strong>dd</strong>  |    <code>1|2</code> |'),
  ],
  ['code in a table', 'a|b\n-|-\n`c \\| d`|e', columns('a     | b  ', '----- | ---', '<code>c | d</code> | e  ')],
  ['table without edges', 'a | b\n:-: | -\nccccc | ✅', columns('  a   | b  ', ':---: | ---', 'ccccc | ✅ ')],
])('columns stay: %s', (_, text, markup) => {
  expect(rendered(text)).toBe(markup);
});

/**
 * The address is expected as it stands in the markup, so a caller writes "&amp;" for an ampersand.
 */
const web = (address: string, label: string) => `<a href="${address}" target="_blank">${label}</a>`;

test.each([
  ['**a** *b*. (*c*)', '<strong>a</strong> <em>b</em>. (<em>c</em>)'],
  ['**src/a/**: b', '<strong>src/a/</strong>: b'],
  ['__a__ _b_ ~~c~~ https://x.es <i>', '__a__ _b_ ~~c~~ https://x.es &lt;i&gt;'],
  [
    '**a *b* c** ***d*** *e **f** g*',
    '<strong>a <em>b</em> c</strong> <em><strong>d</strong></em> <em>e <strong>f</strong> g</em>',
  ],
  ...[
    '1*2*3',
    'a * b * c',
    '2*x + 3*y',
    '*.ts y *.js',
    'x ** 2 + y ** 2',
    'x**2 + y**2',
    'SELECT *, count(*)',
    'a/**/*.ts b/**/*.ts',
    '**/a/** **/b/**',
    'a_*_b a_*_c',
  ].map((text) => [text, text]),

  // Code is shown as written.
  [
    '`ls *.ts *.js` `[a](b)` `&lt;` `/tmp/a`',
    '<code>ls *.ts *.js</code> <code>[a](b)</code> <code>&amp;lt;</code> <code>/tmp/a</code>',
  ],
  ['**a `*` b** `` `c` `` `d', '<strong>a <code>*</code> b</strong> <code>`c`</code> `d'],

  ['![**a**](HTTPS://x.es/?a=1&b=%22)', `!${web('HTTPS://x.es/?a=1&amp;b=%22', '<strong>a</strong>')}`],
  ['[a](b.ts:12:3) [a](b.ts:0) [a](b:007) [a](:4)', '⟦b.ts|12|3⟧a⟦/⟧ ⟦b.ts⟧a⟦/⟧ ⟦b|7⟧a⟦/⟧ ⟦:4⟧a⟦/⟧'],
  ['[a](FILE:///x%20y) [a](file:///x%2) [a](/x%20y)', '⟦/x y⟧a⟦/⟧ ⟦/x%2⟧a⟦/⟧ ⟦/x%20y⟧a⟦/⟧'],
  ['[x] `a[` [b[0]](c)', '[x] <code>a[</code> ⟦c⟧b[0]⟦/⟧'],
  ['[a]( ) [a](<>) [a](<b) [a](b [c](d)', '[a]( ) [a](&lt;&gt;) [a](&lt;b) [a](b ⟦d⟧c⟦/⟧'],
  ['[a](<b c).d>) [a](b(c(d))e) [a](b\\)\\ c\\\\)', '⟦b c).d⟧a⟦/⟧ ⟦b(c(d))e⟧a⟦/⟧ ⟦b) c\\⟧a⟦/⟧'],
  ['[a](javascript:alert(1))', '⟦javascript:alert(1)⟧a⟦/⟧'],

  // A target is what was written, whatever marks it holds.
  ['[a](http://x/*b*/**c**/`d`)', web('http://x/*b*/**c**/`d`', 'a')],
  ['[a](x<em>&lt;y)', '⟦x&lt;em&gt;&amp;lt;y⟧a⟦/⟧'],
  ['2*3 [a](http://x/*) [b](y`) c`', `2*3 ${web('http://x/*', 'a')} ⟦y\`⟧b⟦/⟧ c\``],
  ['**a [**b**](c)', '**a ⟦c⟧**b**⟦/⟧'],
  ['*a [b](c*d*e) f*', '<em>a ⟦c*d*e⟧b⟦/⟧ f</em>'],
  ['[a](file:///%22%20onclick=%22x%3E%26lt;)', '⟦/&quot; onclick=&quot;x&gt;&amp;lt;⟧a⟦/⟧'],

  ['en /Users/a/b.txt, y más.', 'en ⟦/Users/a/b.txt, y más⟧/Users/a/b.txt⟦/⟧, y más.'],
  ['(/tmp/a (1).b) y c', '(⟦/tmp/a (1).b) y c⟧/tmp/a⟦/⟧ (1).b) y c'],
  ['(/tmp/a) y b', '(⟦/tmp/a) y b⟧/tmp/a⟦/⟧) y b'],
  ['(/tmp/a)', '(⟦/tmp/a⟧/tmp/a⟦/⟧)'],
  ['~/1. Fotos — listo', '⟦~/1. Fotos — listo⟧~/1. Fotos⟦/⟧ — listo'],
  ['/etc/a (y /etc/b)', '⟦/etc/a (y⟧/etc/a⟦/⟧ (y ⟦/etc/b⟧/etc/b⟦/⟧)'],
  ['/home/a/Año 1/b.ts:1:2 no va', '⟦/home/a/Año 1/b.ts:1:2 no va⟧/home/a/Año 1/b.ts:1:2⟦/⟧ no va'],
  ['/tmp/a.pdf. Y b', '⟦/tmp/a.pdf. Y b⟧/tmp/a.pdf⟦/⟧. Y b'],
  ['/root/a/ y b', '⟦/root/a/ y b⟧/root/a/⟦/⟧ y b'],
  ['**/opt/a** ~/ab', '<strong>⟦/opt/a⟧/opt/a⟦/⟧</strong> ⟦~/ab⟧~/ab⟦/⟧'],
  ['/tmp/a & b\'s"', '⟦/tmp/a &amp; b&#39;s⟧/tmp/a &amp; b&#39;s⟦/⟧&quot;'],
  ['/tmp /srv/a http://x/home/a "/tmp/a" ~/a', '/tmp /srv/a http://x/home/a &quot;/tmp/a&quot; ~/a'],
  ['`/tmp/a` [`b` /tmp/a](c)', '<code>/tmp/a</code> ⟦c⟧<code>b</code> /tmp/a⟦/⟧'],
])('in a line: %j', (text, markup) => {
  // Each case is a single line, so exactly one paragraph must surround it.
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
  ['', '```a\n', ''],
  ['', '````a\n```\n', ''],
  ['', 'a ` `` ', ''],
  ['a|b\n-|-\n', 'a|\n', ''],
  ['```\nx', '\n', 'x```'],
  ['```\nx', '\n ', 'x```'],
  ['/tmp/', '. ', 'x'],
  ['', '(~/', ''],
])('ends on %j, a million characters of %j, and %j', (head, piece, tail) => {
  // `repeat` cuts a fraction off the count, so a piece of three characters comes 333,333 times.
  // The `s` flag lets the dot pass over line breaks within the markup.
  expect(renderMarkdown(head + piece.repeat(1e6 / piece.length) + tail)).toMatch(/^<.*>$/s);
});

test('long cells above many short rows do not fill the memory with blanks', () => {
  // Filled up, the 502 rows would take 800 characters each, about 400,000 from a table of some
  // 2,800. That is past the limit of 40 times, so its lines are left without filling. The empty
  // line at the end keeps the forty copies apart, so that each is measured by itself.
  const table = `|${'a'.repeat(800)}|\n|-|\n${'|b|\n'.repeat(500)}\n`;
  const reply = table.repeat(40);
  // The factor lies above the 40 that a table may grow by, which leaves room for tags.
  expect(renderMarkdown(reply).length).toBeLessThan(reply.length * 50);
});
