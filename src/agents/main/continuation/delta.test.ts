import { expect, test } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { deltaTolerante, seenHistory } from './delta.ts';
import { claveMsg, huellaPeticion, type SentMessage } from './fingerprints.ts';
import { digestAhead, firmaVisible, histSha } from './history-digests.ts';

const user = (content: string): SentMessage => ({ role: 'user', content });
const said = (content: string): SentMessage => ({ role: 'assistant', content });
const hidden = (message: SentMessage): SentMessage => ({ ...message, _hidden: true });

test('the stored digests keep their form', () => {
  const history = [user('a😀'), hidden(said('n')), {}];
  expect(histSha(history, 9)).toBe(sha256Hex('4:user|3:a😀\n9:assistant|1:n\n0:|0:\n'));
  expect(histSha(history, 1)).toBe(sha256Hex('4:user|3:a😀\n'));
  expect(firmaVisible(history)).toBe(sha256Hex('4:user|3:a😀\n0:|0:\n'));
  expect(claveMsg({ ...user('a'), _mid: '' })).toBe(`h:${sha256Hex('user|a')}`);
  expect(claveMsg({ ...user('a'), _mid: 'm1' })).toBe('mid:m1');
  expect(huellaPeticion(' a😀\n')).toEqual({ ph: sha256Hex('a😀'), pl: 3 });
  expect(huellaPeticion(' \n')).toEqual({ ph: '', pl: 0 });
});

test('digests made ahead are the same, wherever a step or a waypoint falls', async () => {
  // Each shifts the end of a step to another byte of a character.
  const long = ['', 'a', 'ab', 'abc', '\ud83d'].map((head) => user(head + '😀'.repeat(40_000)));
  const history = [...long, user('a'), hidden(said('ñ'.repeat(70_000))), null, ...long, user('b')];
  const plainly = (messages: typeof history) => {
    const texts = messages.map((message) => [message?.role ?? '', message?.content ?? '']);
    return sha256Hex(texts.map((pair) => `${pair.map((text) => `${text.length}:${text}`).join('|')}\n`).join(''));
  };
  await digestAhead(manualClock(), history);
  for (let n = 0; n <= history.length; n++) expect(histSha(history, n)).toBe(plainly(history.slice(0, n)));
  expect(firmaVisible(history)).toBe(plainly(history.filter((message) => !message?._hidden)));
  expect(seenHistory(history, 'reply', 'r')).toEqual(seenHistory([...history], 'reply', 'r'));
});

test.each([
  ['a new message', 'abcde', 'e'],
  ['an edited message', 'abXd', 'Xd'],
  ['a message less', 'acd', 'cd'],
  ['nothing but the beginning', 'ab', ''],
  ['another first message', 'Xbcd', 'Xbcd'],
])('a list with %s is read from the first change on, and its digests are the same', async (_, names, changed) => {
  const read = new Set<string>();
  const chat = new Map(
    [...'abcdeX'].map((name): [string, SentMessage] => [
      name,
      {
        role: 'user',
        _hidden: name === 'b',
        get content() {
          read.add(name);
          return name.repeat(70_000);
        },
      },
    ]),
  );
  const listOf = (letters: string) => [...letters].map((name) => chat.get(name));
  const digestsOf = (list: ReturnType<typeof listOf>) => [
    firmaVisible(list),
    ...[1, 2, 3, 9].map((n) => histSha(list, n)),
  ];
  await digestAhead(manualClock(), listOf('abcd'));
  read.clear();
  const list = listOf(names);
  await digestAhead(manualClock(), list);
  const digests = digestsOf(list);
  expect([...read].join('')).toBe(changed);
  expect(digests).toEqual(digestsOf([...list]));
});

const go = user('sigue');
const earlier = [go, said('one'), hidden(user('reminder')), go, said('two')];
const seen = [...earlier, go];
const reply = said('three');
const note = hidden(said('note'));
const next = user('next');

test.each<[string, (SentMessage | null)[], SentMessage[] | null]>([
  ['the reply and a question', [...seen, reply, next], [next]],
  ['the same question once more', [...seen, reply, go], [go]],
  ['a hidden note before the question', [...seen, reply, note, next], [note, next]],
  ['a hidden note before the reply', [...seen, note, reply, next], [note, next]],
  ['a reply that was never stored', [...seen, next], [next]],
  ['a hidden copy of the reply', [...seen, reply, hidden(reply), next], [hidden(reply), next]],
  ['earlier hidden notes gone and added', [note, ...seen.filter((m) => !m._hidden), reply, next], [next]],
  ['another visible reply', [...seen, reply, said('more'), next], null],
  ['an edited reply', [...seen, said('3'), next], null],
  ['the reply after a question', [...seen, next, reply, next], null],
  ['no question at the end', [...seen, reply, next, note], null],
  ['nothing new', seen, null],
  ['an edited earlier message', [user('start'), ...seen.slice(1), reply, next], null],
  ['an anchor that occurs twice', [...seen, hidden(go), next], null],
  ['an anchor with another identity', [...earlier, { ...go, _mid: 'm' }, reply, next], null],
  ['a gap', [...seen, reply, null, next], null],
])('the delta after %s', (_name, messages, delta) => {
  expect(deltaTolerante(seenHistory(seen, 'three', 'r'), messages)).toEqual(delta);
});

test('a hidden anchor counts, but not when it was edited under the same identity', () => {
  const anchor = { ...hidden(user('retry')), _mid: 'm' };
  const entry = seenHistory([...earlier, anchor], 'three', 'r');
  expect(deltaTolerante(entry, [...earlier, anchor, reply, next])).toEqual([next]);
  expect(deltaTolerante(entry, [...earlier, { ...anchor, content: 'other' }, reply, next])).toBeNull();
  expect(deltaTolerante({ ...entry, firmaVis: undefined }, [...earlier, anchor, reply, next])).toBeNull();
});
