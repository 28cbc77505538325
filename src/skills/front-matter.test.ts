/*
 * Pins down the head's small grammar by tables of whole texts: first how it is read, then how a
 * category and a name are written into it. The expected texts are compared in full, so a changed
 * line end or body fails too.
 */
import { expect, test } from 'vitest';
import { headOf, reescribeNombre, withCategory } from './front-matter.ts';

// The odd rows set the limits: an empty `name:` yields to a later one, unmatched quotes go, `----`
// closes a head too, and a blank line or a byte order mark before the dashes means no head.
test.each([
  ['---\nname: One\ndescription: "It\'s here"\nicon: 🧪\ncategory:  Docs \n---\n', ['One', "It's here", '🧪', 'Docs']],
  ['--- \r\nname: \'One"\r\ndescription: x\r\n---\r\ncategory: no', ['One', 'x', '', '']],
  ['---\nname:\ndescription: below\nname: Second\nName: no\n icon: no\n---', ['Second', 'below', '', '']],
  ['---\nname: One\n---- more\nicon: no', ['One', '', '', '']],
  ['---\n---\nname: no\n---\n', ['', '', '', '']],
  ['\n---\nname: no\n---', ['', '', '', '']],
  ['\uFEFF---\nname: no\n---', ['', '', '', '']],
  ['---\nname: never closed\n', ['', '', '', '']],
])('%j has the head %j', (text, [name, description, icon, category]) => {
  expect(headOf(text)).toEqual({ name, description, icon, category });
});

// `$& ` in a category must arrive literally, which is why the replacement is a function and not a
// string.
test.each([
  [
    'replaced',
    '---\nname: a\ncategory: b\nicon: c\n---\nx',
    'Q $& A',
    '---\nname: a\ncategory: Q $& A\nicon: c\n---\nx',
  ],
  [
    'removed, with the blank lines',
    '---\nname: a\n\ncategory: b\nicon: c\n---\nx',
    '',
    '---\nname: a\nicon: c\n---\nx',
  ],
  ['added at the end', '---\nname: a\n \n---\nx', 'D', '---\nname: a\ncategory: D\n---\nx'],
  ['added to an empty head', '---\n---\nx', 'D', '---\ncategory: D\n---\nx'],
  ['of a text without a head', 'x\ncategory: b', 'D', '---\ncategory: D\n---\n\nx\ncategory: b'],
  ['of such a text, when it is empty', 'x\n', '', 'x\n'],
  ['not there', '---\nname: a\n\n---\nx', '', '---\nname: a\n\n---\nx'],
  [
    'between Windows line ends',
    '---\r\nname: a\r\ncategory: b\r\nicon: c\r\n---\r\nx',
    '',
    '---\r\nname: a\r\nicon: c\r\n---\r\nx',
  ],
])('a category is %s', (_, text, category, expected) => expect(withCategory(text, category)).toBe(expected));

// Only the first `name:` at a line's start changes; `rename:` does not count, nor does the body.
// `$1-ws` must stay literal.
test.each([
  ['---\nicon: a\nname: old\nname: x\n---\nname: y', '---\nicon: a\nname: $1-ws\nname: x\n---\nname: y'],
  ['---\nrename: a\n---\n', '---\nname: $1-ws\nrename: a\n---\n'],
  ['---\n---\n', '---\nname: $1-ws\n---\n'],
  ['name: old\n', 'name: old\n'],
])('%j gets its new name', (text, expected) => expect(reescribeNombre(text, '$1-ws')).toBe(expected));
