/*
 * Feeds small replies to the reader of delivery blocks and compares the chunks, the validity and
 * the hidden messages that come out. Replies are put together from `open`, `block` and `END`, then
 * read against scopes with a card (`A`, `B`) or without one (`PLAIN`). With cards, a wrong marker
 * costs the reply its validity; without them, the whole text is delivered instead. The last table
 * checks progress markers against the same scope `A`.
 */
import { expect, test } from 'vitest';
import { deliveryMessages, deliveryProtocol } from './delivery-blocks.ts';
import { reportedFor, reportedProgress } from './progress-reports.ts';

const A = { owner: 't1', cardId: 'a', executionId: 'x' };
/**
 * Has the same owner as `A`, so only the card id can tell the two apart.
 */
const B = { owner: 't1', cardId: 'b', executionId: 'y' };
const PLAIN = { owner: 't2', cardId: null, executionId: null };
const END = '@@ZUV:end_delivery@@';
const open = (id: string) => `@@ZUV:delivery:[${id}]@@`;
/**
 * Ends in a newline, so that whatever a test appends starts on a line of its own, as a marker
 * must.
 */
const block = (id: string, text: string) => `${open(id)}\n${text}\n${END}\n`;

test('each block delivers its card or task, and what stands between them nobody', () => {
  const quoted = `\`\`\`\n${END}\n\`\`\``;
  // The quoted end marker is code and closes nothing. Tabs, spaces and `\r` around a marker are
  // trimmed off, and `t2` names `PLAIN` by its owner, since that scope has no card id.
  const reply = `Hi\n${block('a', `One\n${quoted}`)}Aside\n\t${open('t2')} \r\nTwo @@ZUV:summary:x@@\r\n ${END}\r\n`;
  expect(deliveryProtocol(reply, [A, PLAIN])).toEqual({
    structured: true,
    valid: true,
    chunks: [
      { text: `One\n${quoted}`, scopes: [A] },
      { text: 'Two', scopes: [PLAIN] },
    ],
  });
});

test('of several cards, each needs its block', () => {
  const reply = `All of it. Verify your age.\n~~~\n${open('a')}\n~~~`;
  const chunks = [{ text: `All of it.\n~~~\n${open('a')}\n~~~`, scopes: [A] }];
  expect(deliveryProtocol(reply, [A])).toEqual({ structured: false, valid: true, chunks });
  expect(deliveryProtocol(reply, [A, B])).toEqual({ structured: false, valid: false, chunks: [] });
  expect(deliveryProtocol(reply, [])).toEqual({ structured: false, valid: true, chunks: [] });
});

// Each fault leaves the depth at 0 again, so the block after it opens at depth 1 and is read as
// usual.
test.each([
  ['an unknown id', block('zz', 'x')],
  ["the owner of a card's task", block('t1', 'x')],
  ['a block inside a block', block('a', `x\n${block('a', 'y')}z`)],
  ['a stray end', `${END}\n`],
  ['a marker with text beside it', `See ${open('a')}\n`],
  ['a marker in another case', '@@zuv:END_delivery@@\n'],
  ['an id with other characters', `${open('a-1')}\n`],
  ['a bad marker inside a block', block('a', `x ${END}\ny`)],
])('%s makes the reply invalid, and the sound block still delivers', (_name, fault) => {
  expect(deliveryProtocol(fault + block('a', 'Good'), [A])).toEqual({
    structured: true,
    valid: false,
    chunks: [{ text: 'Good', scopes: [A] }],
  });
});

// The first two end at depth 1, as an end marker inside an open fence does not count. The other
// two close well, but nothing is left of their text once the waits are taken out, so the chunk is
// dropped.
test.each([
  ['never closes', `${open('b')}\nx`],
  ['ends inside an open fence', block('b', '```\nx')],
  ['holds only a wait', block('b', 'Verify your age.')],
  ['holds only the question of a directive', `${block('b', 'Which branch?')}@@ZUV:await_user:[b]:Which branch?@@`],
])('a block that %s leaves its card undelivered', (_name, second) => {
  const { valid, chunks } = deliveryProtocol(block('a', 'Good') + second, [A, B]);
  expect([valid, chunks.length]).toEqual([false, 1]);
});

test('a reply that was cut inside a block is invalid, also when every scope has its chunk', () => {
  expect(deliveryProtocol(`${block('a', 'Good')}${open('a')}\nMore`, [A]).valid).toBe(false);
});

test.each([
  ['no block', 'Both'],
  ['a block for one of them', `${block('t2', 'One')}Two`],
  ['a marker with text beside it', `${open('t2')} Both ${END}`],
  ['a block that never closes', `${open('t2')}\nBoth`],
])('without cards, a reply with %s delivers all tasks', (_name, reply) => {
  const scopes = [PLAIN, { ...PLAIN, owner: 't3' }];
  expect(deliveryProtocol(reply, scopes)).toMatchObject({ valid: true, chunks: [{ scopes }] });
});

test('one block serves every task that asked for its card', () => {
  const scopes = [A, { ...A, executionId: 'z' }, { ...A, owner: 't3' }];
  expect(deliveryProtocol(block('a', 'One'), scopes).valid).toBe(true);
  // Three scopes share one chunk, hence one message; the owners t1, t1, t3 are reduced to two.
  expect(deliveryMessages(block('a', 'One'), scopes, 7)).toStrictEqual([
    {
      role: 'assistant',
      content: 'One',
      _deliveryChunk: 'One',
      _hidden: true,
      _deliveryScopes: scopes,
      _countedDraftOwners: ['t1', 't3'],
      ts: 7,
    },
  ]);
});

// A report without an id, or with the id of the task's owner, counts for card a too; one for card
// b is a report, but not for a.
test.each([
  ['@@ZUV:progreso:[a]: 1.200 / 3\u202f000|note@@', true, true],
  ['@@ZUV:progreso:[t1]:1/2@@', true, true],
  ['@@ZUV:progreso:9/0@@', true, true],
  ['@@ZUV:progreso:[b]:1/2@@', false, true],
  ['@@ZUV:progreso:[a]:half/2@@ @@ZUV:progreso:1/2', false, false],
  ['```\n@@ZUV:progreso:1/2@@\n```', false, false],
])('%s reports for card a: %s; at all: %s', (text, forCard, atAll) => {
  expect([reportedFor(text, [A]), reportedProgress(text)]).toEqual([forCard, atAll]);
});
