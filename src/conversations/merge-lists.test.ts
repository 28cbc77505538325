import { expect, test } from 'vitest';
import { foldTwins, joinWith } from './merge-lists.ts';
import type { ChatMessage, Conversation } from './records.ts';

/** A history in short: each letter is a message, and its place in the alphabet its time. */
const historyOf = (letters: string): ChatMessage[] =>
  [...letters].map((letter) => ({ role: 'user', content: letter, ts: letter.charCodeAt(0) }));

const chat = (id: string, letters: string, more: Partial<Conversation> = {}): Conversation => ({
  id,
  title: id,
  updatedAt: letters.charCodeAt(letters.length - 1) || 0,
  messages: historyOf(letters),
  ...more,
});

const lettersOf = ({ messages = [] }: Conversation) => messages.map(({ content }) => content).join('');

interface Lists {
  base?: Conversation[];
  ours: Conversation[];
  theirs: Conversation[];
  deleted?: string[];
}

function join({ base = [], ours, theirs, deleted = [] }: Lists): Conversation[] {
  return joinWith({
    theirs,
    base: new Map(base.map((known) => [known.id, known])),
    isDeleted: ({ id }) => deleted.includes(id),
    isOutdated: () => false,
  }).join(ours);
}

const inShort = (chats: Conversation[]) =>
  chats.map((joined) => `${joined.branchOf ? `${joined.branchOf}'` : joined.id}:${lettersOf(joined)}`).join(' ');

test.each<[string, string, string, string, string]>([
  ['ours went on', 'ab', 'abc', 'ab', 'abc'],
  ['theirs went on', 'ab', 'ab', 'abc', 'abc'],
  ['an older copy is no cut', 'abc', 'abc', 'a', 'abc'],
  ['both went on', 'ab', 'abc', 'abd', "abd x':abc"],
  ['both went on, ours later', 'ab', 'abd', 'abc', "abd x':abc"],
  ['both began', '', 'b', 'ac', "ac x':b"],
  ['one holds the other in its midst', 'a', 'ac', 'abcd', 'abcd'],
  ['nothing is known of before', '', 'abc', 'ab', 'abc'],
])('of two histories of a chat no word is lost: %s', (_, before, mine, other, expected) => {
  const base = before ? [chat('x', before)] : [];
  const [ours, theirs] = [[chat('x', mine)], [chat('x', other)]];
  const joined = join({ base, ours, theirs });
  expect(inShort(joined)).toBe(`x:${expected}`);
  // The other side meets the joined list, and keeps it as it is.
  expect(inShort(join({ base: theirs, ours: theirs, theirs: joined }))).toBe(`x:${expected}`);
  expect(join({ base: joined, ours: joined, theirs: structuredClone(joined) })).toEqual(joined);
});

test('what was cut from a history here is not brought back by a copy that has not changed', () => {
  expect(inShort(join({ base: [chat('x', 'abc')], ours: [chat('x', 'ab')], theirs: [chat('x', 'abc')] }))).toBe('x:ab');
});

test('a branch keeps its id and grows, and goes once its chat holds all of it', () => {
  const start = [chat('x', 'ab')];
  const first = join({ base: start, ours: [chat('x', 'abc')], theirs: [chat('x', 'abd')] });
  const branch = first[1] as Conversation;
  expect(branch).toMatchObject({ title: 'x (otra versión)', titleCustom: true, userStopped: 1, branchOf: 'x' });

  const grown = join({ base: start, ours: [chat('x', 'abce')], theirs: [chat('x', 'abdf'), branch] });
  expect([inShort(grown), grown[1]?.id]).toEqual(["x:abdf x':abce", branch.id]);

  // The chat that gave way is the newer one again, so the two change places.
  const back = join({ ours: [chat('x', 'abceg')], theirs: grown });
  expect(inShort(back)).toBe("x:abceg x':abdf");
  expect(back[1]?.id).not.toBe(branch.id);

  const used = { ...(grown[1] as Conversation), title: 'mine', messages: historyOf('abcez') };
  expect(inShort(join({ ours: [chat('x', 'abdf'), used], theirs: [chat('x', 'abceg')] }))).toContain("x':abcez");
});

test('a notice of the application alone makes no branch', () => {
  const notice: ChatMessage = { role: 'assistant', content: 'Sin conexión', ts: 999, _aviso: true };
  const ours = [chat('x', 'a', { messages: [...historyOf('a'), notice] })];
  expect(inShort(join({ base: [chat('x', 'a')], ours, theirs: [chat('x', 'ab')] }))).toBe('x:ab');
});

test('a message of a shared chat is the same one, whenever each side received it', () => {
  const shared = (ts: number, more: object = {}): ChatMessage => ({ role: 'user', content: 'hi', ts, ...more });
  const ours = [chat('x', 'a', { messages: [shared(1), shared(5, { _mid: 'm2' })] })];
  const theirs = [chat('x', 'a', { messages: [shared(1, { _mid: 'm1' }), shared(7, { _mid: 'm2' }), shared(9)] })];
  expect(join({ ours, theirs })).toMatchObject([{ id: 'x', messages: [{ ts: 1 }, { _mid: 'm2' }, { ts: 9 }] }]);
});

test('marks, husks and repairs in a shared message follow the side that made them', () => {
  const base = [chat('x', 'abc')];
  const marked = (at: number, mark: object) =>
    [0, 1, 2].map((place) => ({ ...historyOf('abc')[place], ...(place === at && mark) })) as ChatMessage[];
  const ours = [chat('x', 'abc', { messages: marked(0, { appRk: 'x|1' }) })];
  const theirs = [chat('x', 'abc', { messages: [...marked(1, { content: 'repaired' }), ...historyOf('d')] })];
  const [joined] = join({ base, ours, theirs });
  expect(joined?.messages).toMatchObject([
    { appRk: 'x|1' },
    { content: 'repaired' },
    { content: 'c' },
    { content: 'd' },
  ]);
});

test.each<[string, Partial<Conversation>, Partial<Conversation>, Partial<Conversation>, Partial<Conversation>]>([
  ['ours', { title: 'old' }, { title: 'new' }, { title: 'old' }, { title: 'new' }],
  ['theirs', { title: 'old' }, { title: 'old' }, { title: 'new' }, { title: 'new' }],
  ['one each', { title: 'old' }, { title: 'new' }, { title: 'old', model: 'm' }, { title: 'new', model: 'm' }],
  ['a flag that went', { userStopped: 1 }, { userStopped: 1 }, {}, { userStopped: undefined }],
  ['both, ours later', {}, { title: 'mine', updatedAt: 200 }, { title: 'other', updatedAt: 150 }, { title: 'mine' }],
  ['both, theirs later', {}, { title: 'mine', updatedAt: 150 }, { title: 'other', updatedAt: 200 }, { title: 'other' }],
  [
    'an older copy',
    { updatedAt: 150 },
    { updatedAt: 150 },
    { title: 'old', updatedAt: 120 },
    { title: 'x', updatedAt: 150 },
  ],
])('a field follows the side that changed it: %s', (_, before, mine, other, expected) => {
  const [base, ours, theirs] = [before, mine, other].map((fields) => [chat('x', 'a', fields)]) as [
    Conversation[],
    Conversation[],
    Conversation[],
  ];
  expect({ ...expected, ...join({ base, ours, theirs })[0] }).toMatchObject(expected);
});

test('a chat that is missing in one list stays, in its place, unless it was deleted', () => {
  const [a, b, c, d, e] = ['a', 'b', 'c', 'd', 'e'].map((id) => chat(id, 'a')) as [
    Conversation,
    Conversation,
    Conversation,
    Conversation,
    Conversation,
  ];
  expect(join({ base: [a, b], ours: [b, a, c], theirs: [d, a, e, b] })).toEqual([d, b, a, e, c]);
  expect(join({ base: [a, b], ours: [a, b, c], theirs: [a, d], deleted: ['b', 'd'] })).toEqual([a, c]);
});

test('a list that holds a chat twice holds it once, with the words of both', () => {
  const chats = [chat('x', 'ab'), chat('y', 'a'), chat('x', 'abc'), chat('x', 'abd')];
  expect(inShort(foldTwins(chats))).toBe("x:abd y:a x':abc");
});
