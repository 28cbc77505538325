import { expect, test } from 'vitest';
import { startPageBench } from '../../../test/page.ts';
import { randomFrom } from '../../../test/random.ts';
import { renderMarkdown } from './index.ts';

const PIECES = [
  ...'* ** ` ``` [ ] ]( ) ( < > \\ " \' & ; : :1 = # - 1. / ~/ a'.split(' '),
  ...'file:// http:// javascript: /tmp/ %22 %27 %3C %3E %20 %26 %00 %0A % &quot; &lt; &#34; $1 $& $`'.split(' '),
  ...'<em> </code> </a> <!-- <script> onclick=x [a]( [a](< >) [a](file:// [a](http://'.split(' '),
  ...['\n|', '\n|-|\n', '\n2. ', '\n123. ', '\n  - ', '├', '  ', '*', '**'],
  ...[' ', ' ', ' ', ')', ')', '\n', '\r', '\t', '\0', '\u2028', '\ud83d', '<img src=x onerror=x>'],
];

function* hostileReplies(count: number): Generator<string> {
  const { below, pick } = randomFrom(1);
  for (let made = 0; made < count; made++) {
    yield Array.from({ length: 2 + below(40) }, () => pick(PIECES)).join('');
  }
}

/** Each element that the browser builds, with its attributes. Of a value that a reply chooses, only the kind. */
function shapesIn(replies: string[]): string[] {
  const chosen: Record<string, RegExp> = {
    href: /^https?:\/\//i,
    'data-path': /^/,
    value: /^[1-9]\d*$/,
    'data-line': /^[1-9]\d*$/,
    'data-column': /^[1-9]\d*$/,
  };
  const shapes = new Set<string>();
  const host = document.createElement('div');
  for (const markup of replies) {
    host.innerHTML = `${markup}end`;
    if (host.lastChild?.nodeValue !== 'end') shapes.add(`left open: ${markup}`);
    for (const { localName, attributes } of host.querySelectorAll('*')) {
      const shown = Array.from(attributes, ({ name, value }) =>
        chosen[name]?.test(value) ? name : `${name}=${value}`,
      );
      if ([...attributes].some(({ value }) => /<strong>|<code>|📋|📁/.test(value))) shapes.add(`leaked: ${markup}`);
      shapes.add([localName, ...shown.filter((name) => name !== 'data-line' && name !== 'data-column')].join(' '));
    }
  }
  return [...shapes];
}

test('no reply makes an element or an attribute of its own, or leaves one open', async ({ onTestFinished }) => {
  const bench = await startPageBench<{ ui: unknown }>(['ui']);
  onTestFinished(bench.close);
  const { page } = await bench.open();
  const shapes = await page.evaluate(shapesIn, ['---', ...hostileReplies(40_000)].map(renderMarkdown));
  expect(shapes.filter((shape) => !/^h[1-6]$/.test(shape)).sort()).toEqual(
    [
      ...'p br hr ul ol li blockquote pre code strong em'.split(' '),
      'pre class=columns',
      'p class=joined',
      'pre class=columns joined',
      'li value',
      'li value class=long-number',
      'li class=long-number',
      'div class=code-wrap',
      'button class=code-copy code-copy-top title=Copy code aria-label=Copiar código',
      'button class=code-copy code-copy-bot title=Copy code aria-label=Copiar código',
      'a href target=_blank',
      'a href=# class=file-link data-path',
      'span class=file-reveal data-path title=Show in Finder role=button tabindex=0 aria-label=Abrir en Finder',
    ].sort(),
  );
});
