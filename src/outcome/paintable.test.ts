import { expect, test } from 'vitest';
import { textoPintable } from './paintable.ts';

const QUOTED = '```\n@@ZUV:a@@\n```';

test.each([
  ['a reply without marks is untouched', ' a\n\n\n\nb ', ' a\n\n\n\nb '],
  ['marks go, with the gap that they leave', 'a\n\n@@ZUV:mail:x@y.es@@\n\nb @@ZUV:c@@ d\n', 'a\n\nb  d'],
  ['a half-written mark takes only its line', 'uno @@ZUV:sum y más\ndos\n@@ZUV:b@@tres', 'uno \ndos\ntres'],
  ['a closed block quotes them', `${QUOTED}\n@@ZUV:b@@`, QUOTED],
  ['an unclosed one does not', `${QUOTED}\n~~~\nlog @@ZUV:b@@`, `${QUOTED}\n~~~\nlog`],
  ['nothing but marks', '@@ZUV:a@@\n @@ZUV:b', '(sin texto: el borrador sólo traía marcas internas)'],
])('%s', (_, text, shown) => expect(textoPintable(text)).toBe(shown));
