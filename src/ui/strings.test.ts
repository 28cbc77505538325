/*
 * Checks the merged text table, the lookup and the three string helpers against fixed values. The
 * first test reads TR directly, so an empty or unbranded text shows up there even though t would
 * hide an empty Spanish one behind the English. The others feed edge cases to t,
 * canonicalProductText, fillPlaceholder and escapeHtml. They share no state and can run in any
 * order. A new text or a new placeholder must also be entered in the first test.
 */
import { expect, test } from 'vitest';
import { escapeHtml } from './escape.ts';
import { canonicalProductText } from './product-text.ts';
import { fillPlaceholder, type TextKey, TR, t } from './strings.ts';

test('both languages hold every text, with the product name put in', () => {
  for (const column of [TR.es, TR.en]) {
    const rows = Object.entries(column);
    // Counts the keys after the four tables are merged. A key used in two tables is counted once,
    // so an accidental clash lowers the number, just as a new text raises it.
    expect(rows).toHaveLength(187);
    // Comparing the offending rows with an empty list, rather than testing a boolean, makes a
    // failure show the key and its text.
    expect(rows.filter(([, text]) => !text.trim() || text.includes('ZUV'))).toEqual([]);
    // Each mark is joined to its key, so `{pct}` in savedTokens gives `savedTokens{pct}`. Both
    // languages must give the same list: a mark lost or misspelt in one translation fails here,
    // and so does a mark written twice.
    expect(rows.flatMap(([key, text]) => text.match(/\{\w+\}/g)?.map((mark) => key + mark) ?? []).sort()).toEqual([
      'kbNewCardOn{board}',
      'savedTokens{pct}',
      'wsFolderMissingCtx{name}',
    ]);
  }
  // Covers the whole path: LANG picks the Spanish column, and the short word in the stored text
  // has already been replaced when the column was built.
  expect(t('confirmQuit')).toBe('¿Seguro que quieres salir de Telvano?');
});

// `constructor` is the hard case: TR.en is an ordinary object and inherits a member of that name,
// so without the Object.hasOwn test in t the answer would be a function instead of the key.
test.each(['noSuchKey', 'constructor'])('the unknown key %s answers itself', (key) => {
  expect(t(key as TextKey)).toBe(key);
});

// A hyphen, a bracket or a full stop ends a word, so the name next to it is replaced. One `@` does
// not block it either, as the pattern looks for two. Null and undefined become an empty text, and
// a number is turned into its digits.
test.each([
  ['Pide a ZUV. (ZUV) ZUV-copia', 'Pide a Telvano. (Telvano) Telvano-copia'],
  ['@ZUV', '@Telvano'],
  [undefined, ''],
  [null, ''],
  [42, '42'],
])('the product text of %j is %j', (text, expected) => {
  expect(canonicalProductText(text)).toBe(expected);
});

// The first five cases are stopped by the look at the neighbouring characters, `@@` or a slash of
// either kind. In the next three an underscore or a digit continues the word, so there is no word
// boundary. The last fails because the match is case-sensitive.
test.each([
  '@@ZUV:kanban_done@@',
  '/home/ZUV',
  'ZUV/skills',
  'C:\\ZUV',
  'ZUV\\x',
  'ZUV_LOCAL',
  'MY_ZUV',
  'ZUV2',
  'Zuv zuv',
])('%s is not the product name', (text) => expect(canonicalProductText(text)).toBe(text));

// `$&` and its kin have a meaning in a replacement string, which fillPlaceholder avoids by passing
// a function. The value `{name}` shows that inserted text is not searched again, and the second
// mark stays because only the first is replaced.
test.each(['{name}', "$& $' $$"])('a placeholder takes the value %s literally, once', (value) => {
  expect(fillPlaceholder('“{name}” {name}', 'name', value)).toBe(`“${value}” {name}`);
});

test('escaped text can end neither a tag nor an attribute', () => {
  // The `&amp;` in the input must come out as `&amp;amp;`: text that already looks escaped is
  // escaped again, so the reader sees exactly the characters that were given.
  expect(escapeHtml(`<a b="c" d='e'>&amp;`)).toBe('&lt;a b=&quot;c&quot; d=&#39;e&#39;&gt;&amp;amp;');
  // Zero must give its digit and not an empty text, as a test for falsy values would.
  expect(escapeHtml(0)).toBe('0');
});
