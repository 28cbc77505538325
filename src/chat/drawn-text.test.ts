/*
 * Checks the texts made from a reply: cut to the cap, with its review folded, split into drawn
 * words, or as plain text. The last two go through the real markdown rendering, so a change of its
 * markup shows here too.
 */
import { expect, test } from 'vitest';
import { capForRender, collapseReviewBlock, plainReply, RENDER_MSG_CAP, textsOfMarkup } from './drawn-text.ts';
import { renderMarkdown } from './markdown/index.ts';

test('a text is cut only beyond the cap, and says how much is missing', () => {
  const fits = 'a'.repeat(RENDER_MSG_CAP);
  expect(capForRender(fits)).toBe(fits);
  expect(capForRender(`${fits}b`)).toBe(`${fits}\n\n… [1 more characters not shown — kept in memory]`);
});

/**
 * The same separator that the fold looks for; a reviewer other than codex or claude does not match
 * it.
 */
const split = (reviewer: string) => `\n\n---\n\n**${reviewer}-review (NN-enforced)**\n\n`;
const words = (count: number) => Array.from({ length: count }, (_, index) => `w${index}`).join(' ');

// A line with a verdict word wins over later ones, so "Approved" loses to the line above it. Lines
// that are only marks, such as "---", are dropped before the last one is taken.
test.each([
  ['the first verdict', 'codex', '# Notas\n> - **VEREDICTO:**  bien \nApproved', 'VEREDICTO: bien'],
  ['else the last line', 'claude', 'uno\n* dos\n\n---\n', 'dos'],
  ['thirty words whole', 'claude', words(30), words(30)],
  ['more words cut', 'claude', words(31), `${words(30)}…`],
  ['no line at all', 'codex', '***', ''],
])('a cross-review folds to one line: %s', (_, reviewer, review, verdict) => {
  expect(collapseReviewBlock(` Hecho. ${split(reviewer)}${review}`)).toBe(`Hecho.\n\n> ${reviewer}-review: ${verdict}`);
});

// In turn: no reply before the review, no review after the separator, and an unknown reviewer.
test.each([` ${split('codex')}Approved`, `Hecho.${split('codex')} `, `Hecho.${split('other')}Approved`])(
  'what is no reply with a review stays whole: %j',
  (text) => expect(collapseReviewBlock(text)).toBe(text),
);

test.each([
  ['formatting cuts a word', 'ga**to** y `gato`', ['ga', 'to', ' y ', 'gato']],
  ['markup of the reply is text', '<b title=">">a &lt; b</b>', ['<b title=">">a &lt; b</b>']],
  ['targets and icons are no text', 'ver [esto](/tmp/a.ts), ya', ['ver ', 'esto', ', ya']],
  ['nor are the buttons of code', '```ts\na < b\n```', ['a < b']],
])('the words of a drawn reply: %s', (_, reply, texts) => {
  expect(textsOfMarkup(renderMarkdown(reply))).toEqual(texts);
});

test.each([
  [
    '# Hecho\n\n**Dos** cambios:\n* `a*b*c` en [x.ts](/tmp/x.ts:3)\n  - 2 * 3\n1. listo',
    'Hecho\n\nDos cambios:\n• a*b*c en x.ts\n  • 2 * 3\n1. listo',
  ],
  [
    'Prueba:\n```sh\n# **no** es título\nls *.ts\n```\n---\n<b>fin</b> &lt;',
    'Prueba:\n# **no** es título\nls *.ts\n\n<b>fin</b> &lt;',
  ],
  [
    '[El **informe**](https://a.es/i?x=1&y=2), [a.es](https://a.es) y /tmp/uno.pdf',
    'El informe (https://a.es/i?x=1&y=2), a.es y /tmp/uno.pdf',
  ],
])('a reply as plain text loses its marks and no line: %j', (reply, text) => {
  expect(plainReply(reply)).toBe(text);
});
