/*
 * Checks how directives get an identity and how a continuation drops those that the reply before
 * it already ran. `_dirSig` turns a name and payload into a canonical text, whose hash
 * `chainDedupeDirectives` records in the owner's `_turnDirs`. Handed on as `_contDirs`, these keys
 * are what the next reply is filtered by.
 */
import { expect, test } from 'vitest';
import { _dirSig, _stableJson } from '../agents/directives.ts';
import { sha256Hex } from '../base/main/hash.ts';
import { type ChainOwner, chainDedupeDirectives, chainDirectives } from './chain.ts';

const base64 = (text: string) => Buffer.from(text).toString('base64');
/**
 * Encodes the JSON as written, so two spellings of one object yield different directives that must
 * still share an identity.
 */
const card = (json: string) => `@@ZUV:kanban_add:${base64(json)}@@`;
/**
 * Hashes the text as given, so `json` has to be canonical already: sorted keys and no spaces.
 */
const keyOfCard = (json: string) => sha256Hex(`kanban_add|${json}`);

// Keys are sorted as text, which puts "10" before "9", although a plain object would list 9 first.
// A payload that is not readable JSON is kept behind `raw:` without its white space. For the
// panels only the leading number counts: " +03x" gives 3 and "x3" gives 0.
test.each([
  [
    'vault_set',
    base64('{"b": [1.0, {"y":null,"x":"ñ"}], "a": true}'),
    'vault_set|{"a":true,"b":[1,{"x":"ñ","y":null}]}',
  ],
  ['route', base64('{"9":1,"10":2,"__proto__":3,"Z":4}'), 'route|{"10":2,"9":1,"Z":4,"__proto__":3}'],
  ['Route', 'eyJh\r\n Ijox\u00a0fQ', 'Route|{"a":1}'],
  ['route', base64('null'), 'route|null'],
  ['inject', 'aG9s\nYQ==', 'inject|raw:aG9sYQ=='],
  ['route', 'Iv8i', 'route|raw:Iv8i'],
  ['route', 'a=b', 'route|raw:a=b'],
  ['OPEN_PANELS', ' +03x', 'open_panels|3'],
  ['open_panels', 'x3', 'open_panels|0'],
  ['Close_Panel', undefined, 'close_panel'],
  ['sleep_when_idle', undefined, 'sleep_when_idle|raw:'],
])('the identity of %s with %j', (name, payload, identity) => {
  expect(_dirSig(name, payload)).toBe(identity);
});

test('canonical JSON writes absent values as null, and knows no depth limit', () => {
  expect(_stableJson({ b: undefined, a: [undefined] })).toBe('{"a":[null],"b":null}');
  // At this depth a writer that calls itself for each level would exhaust the stack.
  const deep = '['.repeat(50_000) + ']'.repeat(50_000);
  expect(_stableJson(JSON.parse(deep))).toBe(deep);
});

test('only whole directives with side effects, outside code, belong to a chain', () => {
  // None of these belongs to a chain: another name, an empty payload, one that is not base64, and
  // a payload where none is allowed.
  const others = '@@ZUV:kanban_done:a@@ @@ZUV:route:@@ @@ZUV:route:a-b@@ @@ZUV:close_panel:1@@';
  expect(chainDirectives(`${others} @@zuv:CLOSE_PANEL@@ ${card('1')}\n\`\`\`\n${card('2')}`)).toEqual([
    { kind: 'close_panel', identity: 'close_panel' },
    { kind: 'kanban_add', identity: 'kanban_add|1' },
  ]);
});

test("an administrator's command and the computer's sleep are not repeated", () => {
  const reply = `@@ZUV:privileged_run:${base64('{"command":"reboot"}')}@@@@ZUV:sleep_when_idle@@`;
  const owner: ChainOwner = {};
  chainDedupeDirectives(reply, owner);
  expect(chainDedupeDirectives(reply, { _contDirs: owner._turnDirs })).toBe('');
});

test('a continuation loses what the reply before it ran, however it is written now', () => {
  const owner: ChainOwner = {};
  // The same card twice in one reply stays twice, since only the keys of the reply before it
  // remove anything.
  const first = card('{"a":1,"b":2}').repeat(2);
  expect(chainDedupeDirectives(first, owner)).toBe(first);
  owner._contDirs = owner._turnDirs;

  const rest = ` and ${card('3')}\n\`\`\`\n${first}${card('4')}\n\`\`\``;
  expect(chainDedupeDirectives(card('{"b":2, "a":1}') + rest, owner)).toBe(rest);
  // The removed card is recorded again, so a third reply would not repeat it either. Card 4 is
  // missing because it stands in code.
  expect(owner._turnDirs).toEqual([keyOfCard('{"a":1,"b":2}'), keyOfCard('3')]);
});

// When `_directiveReplay` is present it decides alone: with the key of card 2 in it, card 2 goes
// and card 1 stays, whatever `_contDirs` says. An empty set therefore removes nothing.
test.each<[string, ChainOwner | null, string]>([
  ['an old key that is the identity itself', { _contDirs: ['kanban_add|1'] }, card('2')],
  ["the checkpoint's verdict", { _contDirs: [keyOfCard('1')], _directiveReplay: new Set([keyOfCard('2')]) }, card('1')],
  ['an empty verdict too', { _contDirs: [keyOfCard('1')], _directiveReplay: new Set() }, card('1') + card('2')],
  ['nothing without an owner', null, card('1') + card('2')],
])('the filter follows %s', (_name, owner, expected) => {
  expect(chainDedupeDirectives(card('1') + card('2'), owner)).toBe(expected);
  // Both cards are recorded, removed or not; sorting leaves their order out of the comparison.
  if (owner) expect(owner._turnDirs?.toSorted()).toEqual([keyOfCard('1'), keyOfCard('2')].sort());
});
