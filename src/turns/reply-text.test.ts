/*
 * Fixes what the two repairs of a reply change and, just as much, what they must leave alone. Each
 * has a table of texts that it repairs and one of near misses that must come back unchanged. The
 * last test runs both in a row on huge inputs.
 */
import { expect, test } from 'vitest';
import { cierraOrdenes, sinFirmaContexto } from './reply-text.ts';

// In the first row the next "@@" belongs to a diff, yet `kanban_done` never goes on in another
// line, so it is closed before the line break. In the fourth the wrapped payload is part of the
// directive, so the "@@" goes after its last line.
test.each([
  ['@@ZUV:kanban_done:[a1]\ndiff\n@@ -1 +1 @@', '@@ZUV:kanban_done:[a1]@@\ndiff\n@@ -1 +1 @@'],
  [
    '\t@@ZUV:Delivery:[a1] \t\r\nHecho\r\n@@ZUV:end_delivery@@',
    '\t@@ZUV:Delivery:[a1]@@\r\nHecho\r\n@@ZUV:end_delivery@@',
  ],
  ['@@ZUV:end_delivery\nver @@ZUV:x@@', '@@ZUV:end_delivery@@\nver @@ZUV:x@@'],
  ['@@ZUV:a:\neyJ0\naXRsZSI6\n@@ZUV:b@@', '@@ZUV:a:\neyJ0\naXRsZSI6@@\n@@ZUV:b@@'],
  ['@@ZUV:a:eyJhIjoxfQ==\nTypeScript\n@@ZUV:b@@', '@@ZUV:a:eyJhIjoxfQ==@@\nTypeScript\n@@ZUV:b@@'],
  [`@@ZUV:a:${'eyJ9'.repeat(20)}\nListo\n@@ZUV:b@@`, `@@ZUV:a:${'eyJ9'.repeat(20)}@@\nListo\n@@ZUV:b@@`],
  ['@@ZUV:a:1\ntexto\n  @@ZUV:b:2\n@@ZUV:c', '@@ZUV:a:1@@\ntexto\n  @@ZUV:b:2@@\n@@ZUV:c'],
])('the open directive of %j is closed', (text, closed) => {
  expect(cierraOrdenes(text)).toBe(closed);
});

// The first has no later "@@" that could swallow text. In the third, "dos" stands before the next
// directive, so that one does not open a line.
test.each([
  'Hecho\n@@ZUV:kanban_done:[a1]',
  '@@ZUV:kanban_add:eyJ0\naXRsZSI6\nIkEifQ==@@\n@@ZUV:b@@',
  '@@ZUV:summary:uno\ndos @@ZUV:b@@',
  '@@ZUV:kanban_done:[a1]@@\n@@ZUV:b@@',
  'usa @@ZUV:kanban_done:[a1]\n@@ZUV:b@@',
  '@@ZUV:kanban_done:a@b\n@@ZUV:b@@',
])('%j has nothing to close', (text) => {
  expect(cierraOrdenes(text)).toBe(text);
});

test.each([
  ['Hecho.\n\nI have the context.\n', 'Hecho.'],
  ['Hecho.\r\n** i DON’T have the context! **.\r\n@@ZUV:a:b@@ \r\n', 'Hecho.\r\n@@ZUV:a:b@@'],
  ['Hecho.\n`I do not have the context`\n@@ZUV:a@@\n_I have the context_', 'Hecho.\n@@ZUV:a@@'],
  ['I have the context\nHecho.\nI have the context', 'I have the context\nHecho.'],
])('%j loses its signature', (text, rest) => {
  expect(sinFirmaContexto(text)).toBe(rest);
});

// In the second row nothing but signatures and directives is said, so both signatures stay.
test.each([
  'I have the context.\n',
  '@@ZUV:a@@\nI have the context\nI have the context',
  'Hecho. \n\n',
  'Hecho.\nI have the context of it.',
  'Hecho.\nI have the context\n@@ZUV:open',
])('%j keeps every byte', (text) => {
  expect(sinFirmaContexto(text)).toBe(text);
});

test('a megabyte of near misses does not hang the repairs', () => {
  // A pattern that tried again from each blank would need about 10^12 steps on this.
  const blanks = ' '.repeat(1_000_000);
  const texts = [
    `x\nI have the context${blanks}x`,
    `${blanks}x`,
    `@@ZUV:delivery:${blanks}x\n@@`,
    `@@ZUV:a\n${blanks}@@`,
    `@@ZUV:a:b\n${blanks}x`,
    `@@ZUV:${'@@ '.repeat(300_000)}x`,
    '@@ZUV:a\n'.repeat(130_000),
    `x${'\nI have the context'.repeat(60_000)}`,
  ];
  for (const text of texts) expect(sinFirmaContexto(cierraOrdenes(text))).not.toBe('');
});
