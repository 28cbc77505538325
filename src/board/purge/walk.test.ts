/*
 * Checks the purge of card snapshots from three sides: whose snapshot counts as purged, where in a
 * nested value it is looked for, and how little of a JSON text changes. Most cases call `purge`,
 * which answers the number of changes, and then compare the whole value. Many purge twice, because
 * a second run must find nothing left. The last table calls reescribeMinimo directly, without a
 * cleaner.
 */
import { describe, expect, test } from 'vitest';
import { cascara } from './husk.ts';
import { reescribeMinimo } from './rewrite.ts';
import { purgaInstantaneas } from './walk.ts';

const BLANK = { purged: true, title: 'Tarjeta borrada', content: '', priority: 'none' };
/**
 * The id stands before executionId, as in cascara, because some cases compare the serialized text,
 * where the order of keys counts.
 */
const husk = (id?: string) => ({ ...BLANK, ...(id && { id }), executionId: null });
/**
 * Without an id the snapshot names no card, so its owner has to come from the carrier.
 */
const snap = (id?: string | number) => ({ title: 'Secret', content: '<p>secret</p>', ...(id && { id }) });
const json = JSON.stringify;

/**
 * The cards `gone` and `7` are purged and `live` is alive. `vanished`, used below, is neither.
 */
const purge = (value: unknown, vivas = ['live']) => purgaInstantaneas([value], ['gone', '7'], new Set(vivas));

test('a husk keeps the structure of its snapshot and nothing that was written', () => {
  const full = { ...snap(7), workspaceName: 'Shop', agentTitle: 'Secret', priority: 'high', executionId: 'e1' };
  // Compared as text, so that an agentTitle left behind, even as undefined among other keys, or a
  // changed order would show.
  expect(json(cascara(full))).toBe(json({ ...BLANK, id: '7', executionId: 'e1', workspaceName: 'Shop' }));
  // Values of a wrong type could carry written text, so they are dropped: no id, a null
  // executionId, no workspaceName.
  expect(cascara({ id: { secret: 1 }, executionId: ['secret'], workspaceName: {} })).toEqual(husk());
});

describe('whose snapshot it is', () => {
  test.each<[string, object, unknown, object]>([
    ["the carrier's card", { kbCard: 'gone' }, snap(), husk()],
    ['its own card, under a living carrier', { kbCard: 'live' }, snap('gone'), husk('gone')],
    ['a numeric id', {}, snap(7), husk('7')],
    ['a task with no living card', { _ownedCardIds: ['gone', 'vanished'] }, snap(), husk()],
    ['a text', { kbCard: 'gone' }, json(snap()), husk('gone')],
    ['a text that names its card', {}, json(snap('gone')), husk('gone')],
    ['a text that does not parse', { _ownedCardIds: ['gone'] }, '{"title":"Secr', husk()],
    ['a husk with content', {}, { ...husk('gone'), content: 'secret' }, husk('gone')],
    ['a husk with a title', {}, { ...husk('gone'), title: 'Secret' }, husk('gone')],
    ['a husk with an agent title', {}, { ...husk('gone'), agentTitle: 'Secret' }, husk('gone')],
    ['a husk with a further field', {}, { ...husk('gone'), constructor: 'secret' }, husk('gone')],
  ])('emptied, once: %s', (_, fields, kbCardSnap, expected) => {
    const message = { ...fields, kbCardSnap };
    // The second run answers 0 because a clean husk is recognised and not counted again.
    expect([purge(message), purge(message)]).toEqual([1, 0]);
    expect(message).toEqual({ ...fields, kbCardSnap: expected });
  });

  test.each<[string, object, unknown]>([
    ['of another card', { kbCard: 'gone' }, snap('live')],
    ['a text of another card', { kbCard: 'gone' }, json(snap('live'))],
    ['of a task with a living card', { _ownedCardIds: ['gone', 'live'] }, snap()],
    ["of the carrier's living card, in a purged task", { kbCard: 'live', _ownedCardIds: ['gone'] }, snap()],
    ['of a task without a purged card', { _ownedCardIds: ['vanished'] }, snap()],
    ['absent', { kbCard: 'gone' }, null],
  ])('kept: %s', (_, fields, kbCardSnap) => {
    const message = { ...fields, kbCardSnap };
    // The text is taken before the purge, since the purge works on the message itself.
    const before = json(message);
    expect(purge(message)).toBe(0);
    expect(json(message)).toBe(before);
  });

  test('without a set of living cards every sibling counts as alive', () => {
    // Here `vanished` is not purged and no set says that it is dead, so it protects the snapshot.
    // With the set that `purge` passes, the same task is emptied above.
    expect(purgaInstantaneas([{ _ownedCardIds: ['gone', 'vanished'], kbCardSnap: snap() }], ['gone'])).toBe(0);
  });

  test('of several cards only the purged ones go', () => {
    const messages = [
      { kbCardSnaps: { gone: snap(), 7: json(snap()), live: snap() } },
      { kbCardSnaps: { gone: null } },
    ];
    // The two changes are `gone` and the text under `7`. `live` is not purged, and the null in the
    // second message is no snapshot.
    expect([purge(messages), purge(messages)]).toEqual([2, 0]);
    // An object's husk takes its id from the snapshot, so `gone` has none; a text's husk takes it
    // from the key, here `7`.
    expect(messages).toEqual([
      { kbCardSnaps: { gone: husk(), 7: husk('7'), live: snap() } },
      { kbCardSnaps: { gone: null } },
    ]);
  });

  test('in place, whoever holds the snapshot sees the husk', () => {
    const [one, other] = [{ ...snap(), agentTitle: 'Secret' }, snap()];
    const messages = [{ kbCard: 'gone', kbCardSnap: one }, { kbCardSnaps: { gone: other } }];
    expect(purgaInstantaneas(messages, ['gone'], undefined, { inPlace: true })).toBe(2);
    // The snapshot objects themselves are compared, not the messages: a husk put in their place
    // would leave `one` and `other` unchanged.
    expect(json([one, other])).toBe(json([husk(), husk()]));
  });
});

describe('where it looks', () => {
  const carrier = () => ({ kbCard: 'gone', kbCardSnap: snap() });
  const emptied = { kbCard: 'gone', kbCardSnap: husk() };
  const pasted = json(carrier());

  test('never into what somebody wrote, but into a record that stands there', () => {
    const chat = {
      text: pasted,
      notes: [[pasted], carrier()],
      msg: { ...carrier(), content: pasted, cache: [pasted] },
    };
    // The three are the record in `notes`, the one in `msg`, and the text in its `cache`. The same
    // text under `text`, `content` or in the nested list of `notes` stays.
    expect(purge(chat)).toBe(3);
    expect(chat).toEqual({
      text: pasted,
      notes: [[pasted], emptied],
      msg: { ...emptied, content: pasted, cache: [json(emptied)] },
    });
  });

  test('a list that is both text and structure is walked both ways, a cycle once', () => {
    const list: unknown[] = [pasted];
    const chat = { notes: list, queue: list, text: list };
    // The list now holds its own holder and itself, so a walk that did not remember where it had
    // been would never end.
    list.push(chat, list);
    expect(purge(chat)).toBe(1);
    expect(list[0]).toBe(json(emptied));
  });

  test('a record that cannot be changed stops no other', () => {
    const chat = [carrier(), Object.freeze({ ...carrier(), cache: pasted }), carrier()];
    // Neither the snapshot nor the cached text of the frozen record can be replaced, so only its
    // two neighbours count.
    expect(purge(chat)).toBe(2);
  });

  test('at any depth, in records and in texts', () => {
    const depth = 20_000;
    // The key `a` is repeated at each level. In `wrap` the record lies under the last one, which a
    // parser keeps; in `hide` under the first, which a parser drops in favour of 0.
    const wrap = (inner: object) => `${'{"a":0,"a":['.repeat(depth)}${json(inner)}${']}'.repeat(depth)}`;
    const hide = (inner: object) => `${'{"a":'.repeat(depth)}${json(inner)}${',"a":0}'.repeat(depth)}`;
    const chat = { tree: JSON.parse(wrap(carrier())), shown: wrap(carrier()), hidden: hide(carrier()) };
    expect(purge(chat)).toBe(3);
    expect([chat.shown === wrap(emptied), chat.hidden === hide(emptied)]).toEqual([true, true]);
  }, 30_000);
});

describe('inside a JSON text only the snapshot changes', () => {
  // The title holds an escaped quote, closing brackets and a backslash, so a scan that misreads
  // escapes would end the string too early.
  const SECRET = '{ "title" : "Secret \\" ]}\\\\", "content":"\\u00e9" }';
  // Parsing and serializing again would alter each field: the escape becomes a plain K, 1.50
  // becomes 1.5 and 1e999 becomes null.
  const KEPT = '{ "title" : "\\u004bept", "n": 1.50, "big": 1e999 }';

  // "@" is the purged snapshot, "#" one that stays.
  test.each([
    ['spacing', '[\r\n\t{ "kbCard": "gone", "kbCardSnap":  @ },\n\t{ "kbCard": "live", "kbCardSnap": # }\n] '],
    ['keys that parse in another order', '{"b":1, "2":-0, "kbCardSnaps":{"live":#,"gone":@}, "1":true}'],
    ['a key named like the prototype', '{"__proto__":{"kbCard":"gone","kbCardSnap":@}}'],
    ['an escaped key', ' {"kbCard":"g\\u006fne","kb\\u0043ardSnap":@}'],
    ['a repeated key', '{"kbCardSnap":@,"kbCard":"gone","kbCardSnap":null}'],
    ['both occurrences', '{"kbCardSnap":@,"kbCard":"gone","kbCardSnap":@}'],
    ['a hidden owner', '{"kbCard":"live","kbCard":"gone","kbCardSnap":@,"kbCard":"live","kbCardSnap":#}'],
    ['a hidden task', '{"_ownedCardIds":["gone"],"kbCardSnap":@,"_ownedCardIds":["live"],"kbCardSnap":#}'],
    ['a repeated card', '{"kbCardSnaps":{"gone":@},"kbCardSnaps":{"live":#}}'],
    ['hidden twice', '{"q":{"m":{"kbCard":"gone","kbCardSnap":@},"m":#},"q":[]}'],
    ['nothing purged in the hidden value', '[{"kbCardSnap":#,"kbCard":"live","kbCardSnap":#},"gone"]'],
  ])('%s', (_, pattern) => {
    const fill = (snapshot: string) => pattern.replaceAll('#', KEPT).replaceAll('@', snapshot);
    // `deeper` holds the same text as a string inside another JSON text, with outer spaces that
    // must stay as well.
    const chat = { queue: fill(SECRET), deeper: ` [${json(fill(SECRET))} ]` };
    expect(purge(chat) > 0).toBe(pattern.includes('@'));
    expect(chat).toEqual({ queue: fill(json(husk())), deeper: ` [${json(fill(json(husk())))} ]` });
    expect(purge(chat)).toBe(0);
  });

  test('a text that does not parse stays, however it is made', () => {
    // The second text is a string that never closes: an escape, then 500,000 backslashes.
    const texts = ['{"kbCard":"gone","kbCardSnap":{"title":"Secr', `["\\u0041${'\\'.repeat(500_000)}`];
    const chat = { texts: [...texts] };
    expect(purge(chat)).toBe(0);
    expect(chat).toEqual({ texts });
  });
});

// A stretch is replaced whole when its keys or length differ, so `[ 1 ]` becomes `[1,2]`, while a
// changed element keeps the spaces around it, as in `[ 2 ]`. An undefined value would be written
// as `{"a":undefined}`, which does not parse, so the answer is undefined.
test.each([
  ['keys in another order', '[ {"a": 1, "b": 2} ]', [{ b: 2, a: 1 }], '[ {"b":2,"a":1} ]'],
  ['a longer list', '{ "a": [ 1 ], "b": [ 1 ] }', { a: [1, 2], b: [2] }, '{ "a": [1,2], "b": [ 2 ] }'],
  ['a hidden value that does not parse', '{"a":nope,"a":1}', { a: 2 }, undefined],
  ['a value that would not read back', '{"a":1}', { a: undefined }, undefined],
])('the minimal rewrite with %s', (_, text, value, expected) => {
  expect(reescribeMinimo(text, value)).toBe(expected);
});
