/*
 * Feeds printed text through a tail into linkIn and deviceCodeIn, whole or cut at each possible
 * length. The cuts stand for output that arrives in pieces, where a half-printed link or code must
 * not pass for a finished one.
 */
import { expect, test } from 'vitest';
import { createTail } from '../../../base/tail.ts';
import { deviceCodeIn, linkIn } from './printed.ts';

const PAGES = ['https://claude.example/cai/oauth/authorize', 'https://platform.example/oauth/authorize'];
const LINK = `${PAGES[0]}?code=true&scope=user%3Aprofile&state=a-b_c`;

function heard(...pieces: string[]) {
  const printed = createTail(10_000);
  pieces.forEach(printed.add);
  return printed;
}

const linkOf = (text: string) => linkIn(heard(text), PAGES);

test.each([
  ['between words', `If it didn't open, visit: ${LINK}\n\nPaste code here > `],
  ['between quotes', `"${LINK}"`],
  ['in colours', `\x1b[1m${LINK}\x1b[0m\n`],
  ['behind the words of a hyperlink', `\x1b]8;;${LINK}\x07Sign in\x1b]8;;\x07\n`],
  ['behind others', `https://docs.example/ ${PAGES[1]}?old ${LINK} https://claude.example/help\n`],
])('a link %s is found whole, however it comes', (_, text) => {
  expect(linkOf(text)).toBe(LINK);
  const early = new Set(Array.from(text, (_, at) => linkOf(text.slice(0, at))));
  // The allowed values stand on the left, so each early find must be among them; a shortened LINK
  // would fail.
  expect([undefined, `${PAGES[1]}?old`, LINK]).toEqual(expect.arrayContaining([...early]));
});

// The address with 8192 x's still fits into the tail of 10,000, so its beginning is not what it
// lacks.
test.each([
  'http://claude.example/cai/oauth/authorize',
  'https://claude.example:8443/cai/oauth/authorize',
  'https://claude.example/cai/oauth/authorize/more',
  'https://platform.example/cai/oauth/authorize',
  'https://claude.example.evil.example/cai/oauth/authorize',
  'https://ana@claude.example/cai/oauth/authorize',
  `${PAGES[0]}?${'x'.repeat(8192)}`,
  'https://',
])('%.60s is no link', (address) => {
  expect(linkOf(`visit ${address} now`)).toBeUndefined();
});

test('the first device code counts, once it is whole', () => {
  const text = 'Codex [v0.177.3] 2026-01-01\n   your code: \x1b[94mABCD-12345\x1b[0m.\n WXYZ-98765\n';
  // The cut after ABCD-1234 already has the shape of a code, yet has to give undefined because
  // nothing follows it.
  const found = Array.from(text, (_, at) => deviceCodeIn(heard(text.slice(0, at))));
  expect(new Set(found)).toEqual(new Set([undefined, 'ABCD-12345']));
});
