/*
 * Checks that a chat split over two storage texts survives refused writes, stays cheap to save and
 * loses nothing to a delayed write. A storage that stops accepting writes after a set number plays
 * the dying page, and also counts the characters written. One table of changes to the history
 * drives both the failure test and the delay test, so a new kind of change added there is tried in
 * both.
 */
import { expect, test } from 'vitest';
import { memoryStorage } from '../../../test/runner.ts';
import type { ChatMessage } from '../records.ts';
import { openOwnHistory, readOwnHistory } from './own-history.ts';

const KEY = 'zuvHistory';

const said = (text: string, length = 1000): ChatMessage => ({ role: 'user', content: text.padEnd(length, '.') });

/** Page storage that can die: it takes so many more writes and then none, like a page that was killed. */
function mortalStorage() {
  const storage = memoryStorage();
  const { setItem, removeItem } = storage;
  const life = { writes: Number.POSITIVE_INFINITY, written: 0 };
  function write(key: string, value: string): void {
    // Infinity less one is still Infinity, so all writes pass until a test sets a number. With 2,
    // two pass and the third throws. Removals bypass the count.
    if (life.writes-- <= 0) throw new Error('full');
    life.written += value.length;
    setItem(key, value);
  }
  return Object.assign(storage, { life, setItem: write, removeItem });
}

/**
 * Each change edits the live list in place. The one that leaves 260 copies hits the very number
 * that 300 messages put under the chat's own key, where the count alone cannot tell the old state
 * from the new.
 */
const CHANGES: Record<string, (history: ChatMessage[]) => unknown> = {
  'a message at the end': (history) => history.push(said('new')),
  'a mark on a late message': (history) => Object.assign(history.at(-3) ?? {}, { _taskPending: true }),
  'a mark on an early one': (history) => Object.assign(history[3] ?? {}, { _hidden: true }),
  'an early one taken out': (history) => history.splice(5, 1),
  'an early one moved to the end': (history) => history.push(...history.splice(5, 1)),
  'a cut': (history) => history.splice(20),
  'nearly nothing left': (history) => history.splice(1),
  'as many messages as lie settled': (history) =>
    history.splice(0, 300, ...history.slice(0, 260).map(({ ...one }) => one)),
  'a note for the agent': (history) => history.push({ ...said('note'), _system: true }),
  'a lot of new ones': (history) => history.push(...Array.from({ length: 500 }, (_, at) => said(`new ${at}`))),
};

const isStored = ({ _system }: ChatMessage) => !_system;

test.each(Object.entries(CHANGES))('%s is stored as a whole or not at all, wherever the page dies', (_, change) => {
  // Ten messages of 1000 characters fit in one text. 199 and 300 exceed 200,000 characters and are
  // split, with 159 and 260 messages under the chat's own key.
  for (const length of [10, 199, 300]) {
    // Settling takes three writes: the end for both states, the settled messages, then the new end
    // alone. Limits of 0 to 3 stop it before each one or let it finish; after the second, the save
    // already counts as done.
    for (let writes = 0; writes < 4; writes++) {
      const storage = mortalStorage();
      const first = openOwnHistory(storage, KEY);
      const history = Array.from({ length }, (_, at) => said(`${at}`));
      expect(first.save(history)).toBe(true);
      // Some changes modify the message objects themselves, so a shallow copy would change along
      // with them.
      const before = structuredClone(history);
      change(history);
      const now = history.filter(isStored);
      storage.life.writes = writes;
      const isSaved = first.save(history);
      expect(readOwnHistory(storage, KEY)).toEqual(isSaved ? now : before);
      expect(first.readBack()).toEqual(isSaved ? now : before);

      storage.life.writes = Number.POSITIVE_INFINITY;
      const next = openOwnHistory(storage, KEY);
      expect(next.stored).toEqual(isSaved ? now : before);
      next.stored.push(said('later'));
      expect(next.save(next.stored)).toBe(true);
      expect(readOwnHistory(storage, KEY)).toEqual(next.stored);
    }
  }
});

test.each([
  [5000, 1000, 200_000],
  [500, 10_000, 1_000_000],
])(
  'a chat of %i messages is not written again for each new one, and gives up what is taken out',
  (count, length, most) => {
    const storage = mortalStorage();
    const history = Array.from({ length: count }, (_, at) => said(`${at}`, length));
    const chat = openOwnHistory(storage, KEY);
    chat.save(history);
    storage.life.written = 0;
    for (let turn = 0; turn < 100; turn++) {
      history.push(said(`order ${turn}`, length), said(`reply ${turn}`, length));
      chat.save(history);
      Object.assign(history.at(-2) ?? {}, { _taskPending: false });
      chat.save(history);
    }
    // A hundred turns save twice each, hence 200. Both chats hold about five million characters,
    // so writing everything on each save would far exceed the limit. Settling runs at once here
    // and is counted too.
    expect(storage.life.written / 200).toBeLessThan(most);

    // Message 7 lies among the settled ones, so this edit forces them to be replaced. Its old text
    // must then be gone from every key, including the end text that briefly held both states.
    Object.assign(history[7] ?? {}, { content: 'gone' });
    chat.save(history);
    const texts = Array.from({ length: storage.length }, (_, at) => storage.getItem(storage.key(at) ?? ''));
    expect(texts.join().includes('"7..')).toBe(false);
  },
);

test('what else is saved before the page has time for the long write is not lost', () => {
  for (const change of Object.values(CHANGES)) {
    const storage = memoryStorage();
    const idle: (() => void)[] = [];
    const chat = openOwnHistory(storage, KEY, (run) => void idle.push(run));
    const history = Array.from({ length: 300 }, (_, at) => said(`${at}`));
    chat.save(history);
    history.push(...Array.from({ length: 300 }, (_, at) => said(`more ${at}`)));
    chat.save(history);
    change(history);
    chat.save(history);
    expect(idle).not.toEqual([]);
    const saved = structuredClone(history.filter(isStored));
    history.push(said('not saved yet'));
    // The delayed run reads its messages back from storage instead of the live list, so the
    // message pushed just before must stay out until the next save.
    for (const run of idle.splice(0)) run();
    expect(readOwnHistory(storage, KEY)).toEqual(saved);
    chat.save(history);
    expect(readOwnHistory(storage, KEY)).toEqual(history.filter(isStored));
  }
});

test('what cannot be read is kept aside', () => {
  const storage = memoryStorage();
  storage.setItem(KEY, '[{"role":"user","content":"perdi');
  const chat = openOwnHistory(storage, KEY);
  chat.save([said('Hola')]);
  // A text cut off midway opens as an empty chat, and saving works again under the usual key.
  expect([chat.stored, readOwnHistory(storage, KEY)]).toEqual([[], [said('Hola')]]);
  expect(storage.getItem(`${KEY}:damaged:1`)).toContain('perdi');
});
