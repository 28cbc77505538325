/*
 * Changes a list of 400 messages in place and sends the difference through the whole round:
 * `changesIn` finds the parts, `toldParts` makes them ready to travel, and `joinParts` rebuilds
 * the list from the older one. Each row tells how many messages may travel in full.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '../records.ts';
import { asSent, changesIn, joinParts, toldParts } from './history-changes.ts';

const said = (content: string): ChatMessage => ({ role: 'user', content, attachments: [{ name: 'a', path: '/a' }] });

const keysReversed = (message: ChatMessage) => Object.fromEntries(Object.entries(message).reverse()) as never;

type Change = (messages: ChatMessage[]) => unknown;

// With one put behind each, the first 200 new messages cost 200 looks each, so the 50,000 looks
// run out on the way. The single look that remains still finds the next old message. One that
// moved to the end is sent again, because the search only goes forward.
test.each<[string, Change, number]>([
  ['nothing', () => {}, 0],
  ['a new message', (messages) => messages.push(said('new')), 1],
  ['a mark', ([, second]) => Object.assign(second ?? {}, { _hidden: true }), 1],
  ['a field deep inside', ([first]) => Object.assign(first?.attachments?.[0] ?? {}, { path: '/b' }), 1],
  ['the order of keys alone', (messages) => messages.splice(3, 1, keysReversed(said('3'))), 1],
  ['some taken out', (messages) => messages.splice(2, 150), 0],
  ['one put in the middle', (messages) => messages.splice(200, 0, said('new')), 1],
  ['one put behind each', (messages) => messages.splice(0, 400, ...messages.flatMap((old) => [old, said('new')])), 400],
  ['a mark on most', (messages) => messages.slice(50).map((message) => Object.assign(message, { _hidden: true })), 350],
  ['one that moved to the end', (messages) => messages.push(...messages.splice(5, 1)), 1],
  ['a cut', (messages) => messages.splice(7), 0],
  ['another chat', (messages) => messages.splice(0, 400, said('new'), said('newer')), 2],
])('of %s, no more travels than what is new', (_, change, sent) => {
  const before = Array.from({ length: 400 }, (_, n) => said(`${n}`));
  const stored = structuredClone(before);
  const messages = structuredClone(before);
  change(messages);
  const known = before.map(asSent);
  const parts = changesIn(messages, known);
  expect(parts.filter((part) => !Array.isArray(part))).toHaveLength(sent);
  const joined = joinParts(stored, structuredClone(toldParts(parts)));
  // Compared as text, since `toEqual` would overlook a different order of keys.
  expect(JSON.stringify(joined)).toBe(JSON.stringify(messages));
  // The joined list of sent messages must serve as `known` for the next save, which then finds one
  // unbroken run.
  expect(changesIn(messages, joinParts(known, parts)).flat()).toEqual(messages.length > 0 ? [0, messages.length] : []);
  expect(joined.filter((message) => !stored.includes(message))).toHaveLength(sent);
});
