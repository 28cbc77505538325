/*
 * Drives the rule book from a stored list to the tail of a request, over page storage held in
 * memory. `open` stores a list and calls `start`; its `say` then feeds a reply through the rule
 * directives, and the tests compare `NONNEG`, the tail and what was stored. `NONNEG` is one list
 * for the whole module, so each test calls `open` before it looks, or it would see what the test
 * before it left.
 */
import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { memoryStorage } from '../../../test/runner.ts';
import type { ReplyTurn } from '../../outcome/reply-outcome.ts';
import { REVIEW_SENTINEL, tailLangMandate } from '../../turns/language.ts';
import { canonicalProductText } from '../../ui/product-text.ts';
import { NONNEG, ruleBook, ruleDirectives, start } from './index.ts';
import { ANSWER_RULE } from './tail.ts';

const SPANISH = 'Responde siempre en español, independientemente del idioma en que escriba el usuario.';
const SHORT = /^Keep every reply under 50 words, unless /;

const base64 = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64');
/**
 * The payload goes as base64 of its JSON, so no quote, line break or `@@` in a rule's text can end
 * the mark early.
 */
const order = (name: string, payload: unknown) => `@@ZUV:${name}:${base64(payload)}@@`;

/**
 * Without an argument the storage stays empty, as for a new user. A string is stored as it is,
 * which lets a case try broken JSON; anything else is encoded first.
 */
function open(stored?: unknown) {
  const storage = memoryStorage();
  if (stored !== undefined) storage.setItem('nonneg', typeof stored === 'string' ? stored : JSON.stringify(stored));
  const page = { api: {} as never, storage, clock: manualClock() };
  start(page);
  return {
    storage,
    // Starts again on the same storage, so only what was saved comes back.
    reload: () => start(page),
    /** What a reply leaves of its text, and what it did. */
    async say(text: string) {
      const actions: string[] = [];
      let left = text;
      // Each directive gets the text that the one before it left, so their order in
      // `ruleDirectives` decides which orders are carried out first.
      for (const { run } of ruleDirectives)
        left = await run(left, { actions, owns: () => true } as unknown as ReplyTurn);
      return { left, actions };
    },
  };
}

/**
 * Finds the first line of each numbered rule; further lines of the same rule are not counted. No
 * match gives an empty list.
 */
const numbered = (tail: string) => tail.match(/^\d+\. .*/gm) ?? [];
const rule = (text: string, enabled = true) => ({ text, enabled });

test('a new user has the seeded rules, which are written only with the first change', async () => {
  const { storage, say, reload } = open();
  expect(NONNEG).toMatchObject([
    { id: expect.stringMatching(/^nn\w+$/), title: 'Solo español', text: SPANISH, enabled: true },
    { title: 'Menos de 50 palabras', text: expect.stringMatching(SHORT), enabled: false },
  ]);
  // The second seeded rule is switched off, so the tail holds the first one alone.
  expect(numbered(ruleBook.tail())).toEqual([`1. ${SPANISH}`]);
  expect(ruleBook.tail()).toMatch(/you must not commit\.\n\[\[NN_LANG:SPANISH\]\]$/);
  expect(storage.length).toBe(0);

  // The first change saves the whole list. After the reload both seeded rules must therefore be
  // there, the second now on and numbered 2.
  await say(order('rule_toggle', { text: NONNEG[1]?.text }));
  reload();
  expect(numbered(ruleBook.tail())).toEqual([`1. ${SPANISH}`, expect.stringMatching(/^2\. Keep every reply/)]);
  expect(ruleBook.tail().match(/\[\[.*/g)).toEqual(['[[NN_LANG:SPANISH]]']);
});

// What cannot be read as a list falls back to the seeded rules, but an empty list stays empty, so
// a user who deleted every rule does not get them back. An old entry without a title is named by
// the first four words of its `rule`, or by its `desc`, and `null` is dropped.
test.each<[string, unknown, string[]]>([
  ['that is no JSON', '{', ['Solo español', 'Menos de 50 palabras']],
  ['that is no list', {}, ['Solo español', 'Menos de 50 palabras']],
  ['without a rule', [], []],
  [
    'of an old version',
    [{ rule: ' uno  dos\ntres cuatro cinco ' }, { desc: 'Sé breve' }, null],
    ['uno dos tres cuatro…', 'Sé breve'],
  ],
])('a stored list %s', (_name, stored, titles) => {
  open(stored);
  expect(NONNEG.map(({ title }) => title)).toEqual(titles);
});

// The columns are the stored rules, the owner's rules, the numbered lines and the marks. An
// owner's list replaces the stored one altogether, even when empty; `undefined` leaves the stored
// one in force. Blank and disabled rules take no number: with a blank one between them, the two
// others are still 1 and 2.
test.each<[string, ReturnType<typeof rule>[], string[] | undefined, string[], string[]]>([
  ['nothing holds', [rule(SPANISH, false), rule(' \n')], undefined, [], []],
  ['one asks for a review', [rule(' Run codex-review ')], undefined, ['1. Run codex-review'], [REVIEW_SENTINEL]],
  [
    'one asks for a review, one for English',
    [rule('Answer in English'), rule(' '), rule('Run codex-review')],
    undefined,
    ['1. Answer in English', '2. Run codex-review'],
    [REVIEW_SENTINEL, '[[NN_LANG:ENGLISH]]'],
  ],
  ["the chat's owner has others", [rule(SPANISH)], ['Sin emojis', ' '], ['1. Sin emojis'], []],
  ["the chat's owner has none", [rule(SPANISH)], [], [], []],
])('the tail when %s', (_name, stored, owners, rules, marks) => {
  open(stored);
  const tail = ruleBook.tail(owners);
  expect([numbered(tail), tail.match(/\[\[.*/g) ?? []]).toEqual([rules, marks]);
  expect(tail === ANSWER_RULE).toBe(rules.length === 0);
  // Reads the language back out of the finished tail, so the mark that is written and its reader
  // must agree on the form.
  expect(tailLangMandate(tail)).toBe(marks.some((mark) => mark.includes('ENGLISH')) ? 'ENGLISH' : undefined);
});

/**
 * The first and the last share a text, to show which of them an order by text reaches.
 */
const THREE = [
  { id: 'a', title: 'A', desc: 'La a', text: 'Uno', enabled: true },
  { id: 'b', title: 'B', desc: 'La b', text: 'Dos', enabled: false },
  { id: 'c', title: 'C', desc: 'La c', text: 'Uno', enabled: true },
];
/**
 * Eight characters 101 times make 808, or 807 once trimmed, which is refused as too long. The
 * first 800 end in a space and trim to 799, which is accepted.
 */
const LONG = 'palabra '.repeat(101);

// The last column maps a position to what changes there: `null` for a rule that goes, 3 for one
// that is added, and nothing at all for an order that is refused. Deleting by the text "Uno" takes
// both rules that have it, while switching by it reaches only the first.
test.each<[string, unknown, Record<number, object | null>]>([
  [
    'rule_add',
    { text: ` ${LONG.slice(0, 800)}` },
    { 3: { text: LONG.slice(0, 799), title: `${'palabra '.repeat(4).trim()}…` } },
  ],
  ['rule_add', { text: LONG }, {}],
  ['rule_edit', { id: 'b', text: LONG, title: 'Larga' }, {}],
  ['rule_add', { text: 'Tres', title: 'T', desc: 'D' }, { 3: { text: 'Tres', title: 'T', desc: 'D', enabled: true } }],
  ['rule_add', { text: ' ', title: 'T' }, {}],
  ['rule_delete', { text: 'Uno' }, { 0: null, 2: null }],
  ['rule_delete', { id: 'c' }, { 2: null }],
  ['rule_delete', {}, {}],
  ['rule_toggle', { text: 'Uno' }, { 0: { enabled: false } }],
  ['rule_toggle', { id: 'b', enabled: 'yes' }, { 1: { enabled: true } }],
  ['rule_toggle', { id: 'z' }, {}],
  ['rule_edit', { match: 'Dos', text: ' Tres ' }, { 1: { text: 'Tres' } }],
  ['rule_edit', { id: 'b', text: 'Uno', title: '' }, { 1: { text: 'Uno', title: '' } }],
  ['rule_edit', { text: 'Dos', desc: 'Otra' }, { 1: { desc: 'Otra' } }],
  ['rule_edit', { id: 'b', text: ' ' }, {}],
  ['rule_edit', 'no record', {}],
])('%s does what it is told, case %#', async (name, payload, changes) => {
  const { say, storage } = open(THREE);
  const { left, actions } = await say(`Hecho.\n${order(name, payload)}`);
  // The extra `undefined` makes a place at position 3 for an added rule. Where none is added it
  // becomes an empty object, which the filter below drops together with the deleted ones.
  const expected = [...THREE, undefined].map((old, at) =>
    changes[at] === null ? undefined : { ...old, ...changes[at] },
  );
  const hasChanged = Object.keys(changes).length > 0;
  expect(NONNEG).toMatchObject(expected.filter((one) => one && Object.keys(one).length > 0) as object[]);
  expect([left, actions]).toEqual(['Hecho.\n', [expect.stringMatching(hasChanged ? /^\w+ a non-neg/ : /^⚠ rule_/)]]);
  // Compares strings, so the order of the keys counts too. After a refused order, storage must
  // still match the list in memory.
  expect(storage.getItem('nonneg')).toBe(JSON.stringify(NONNEG));
});

test("a rule found by its text keeps all of it, however long the user's own are", async () => {
  const { say } = open([rule(LONG)]);
  await say(order('rule_edit', { text: LONG, title: 'Larga' }));
  // With `match` present, `text` is the new wording and the limit applies: 5 characters of "Otra "
  // and 807 of the trimmed rest make the 812 in the message. In the order before, `text` only
  // finds the rule, so its length does not matter.
  const { actions } = await say(order('rule_edit', { match: LONG, text: `Otra ${LONG}`, title: 'Otra' }));
  expect(NONNEG).toMatchObject([{ text: LONG, title: 'Larga' }]);
  expect(actions).toEqual([expect.stringMatching(/^⚠ rule_edit: too long, no rule was changed: 812 characters/)]);
});

test.each([
  ['rule_edit', 'match'],
  ['rule_toggle', 'text'],
  ['rule_delete', 'text'],
])('%s finds a rule by the words that an agent has read of it', async (name, field) => {
  const { say } = open([rule(' Cita\nel manual ZUV \n')]);
  // Takes the rule from the tail as an agent would see it, trimmed but with its inner line break,
  // which the `s` flag lets the capture cross. The order must still find the stored text, which
  // has spaces and breaks around it.
  const [, read] = /^1\. (.*?)\nHOW TO OBEY/ms.exec(canonicalProductText(ruleBook.tail())) ?? [];
  expect((await say(order(name, { [field]: read, title: 'Cita' }))).actions).toEqual([
    expect.stringMatching(/^\w+ a /),
  ]);
});

test('additions come first, quoted code changes nothing, and what is no payload stays for others to tell', async () => {
  const { say } = open([]);
  const quoted = `\`\`\`\n${order('rule_add', { text: 'Citada' })}\n\`\`\`\n`;
  // The deletion stands before the addition, yet the list ends empty, which works only if
  // additions run first. The last mark has bare braces where base64 belongs, so it stays in the
  // text.
  const reply = `${order('rule_delete', { text: 'Nueva' })}\n${quoted}${order('rule_add', { text: 'Nueva' })}@@ZUV:rule_add:{}@@`;
  const { left, actions } = await say(reply);
  expect([left, NONNEG]).toEqual([`\n${quoted}@@ZUV:rule_add:{}@@`, []]);
  expect(actions).toEqual(['added a non-negotiable rule', 'deleted a non-negotiable rule']);
});

test('a rule that page storage has no room for holds meanwhile, and the reply says so', async () => {
  const { say, storage } = open([]);
  // Replaced only after `open`, so the start succeeds and just the save fails.
  storage.setItem = () => {
    throw new DOMException('Full', 'QuotaExceededError');
  };
  const { actions } = await say(order('rule_add', { text: 'Nueva' }));
  expect([numbered(ruleBook.tail()), actions]).toEqual([
    ['1. Nueva'],
    [expect.stringMatching(/^added a non-negotiable rule, only until \w+ closes/)],
  ]);
});
