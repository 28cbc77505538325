// A page that loads and saves one chat over and over, with answers that come late, and a store that forgets.
import { expect, test } from 'vitest';
import { randomFrom } from '../../../test/random.ts';
import type { SentConversation } from '../channels.ts';
import { createNamedLists } from '../main/named-lists.ts';
import type { ChatMessage } from '../records.ts';
import { UNKNOWN_HISTORY } from './history-changes.ts';
import { createSentLists } from './sent-lists.ts';

const ROUNDS = 40;
const STEPS = 15;

test.each([1, 2, 3, 4, 5])(
  'whenever all is answered, the store has what the page sent last (walk %i)',
  async (seed) => {
    const { below: number } = randomFrom(seed);
    const store = createNamedLists();
    const page = createSentLists();
    const history: ChatMessage[] = [];
    const answers: (() => void)[] = [];
    let stored: ChatMessage[] = [];
    let told = 0;
    let whole = 0;

    const later = <Answer>(answer: Answer) => new Promise<Answer>((resolve) => answers.push(() => resolve(answer)));

    function receive(sent: SentConversation) {
      const patch = store.complete(structuredClone(sent));
      if (sent.changes) told++;
      else whole++;
      if (!patch) return later({ ok: false, error: UNKNOWN_HISTORY });
      stored = patch.messages ?? [];
      // A proof that fails says nothing against the list.
      return later(number(4) > 0 ? { ok: true } : { ok: false, error: 'not_on_disk' });
    }

    const save = () => page.save({ id: 'a', updatedAt: 1, messages: history }, receive);
    const moves: (() => unknown)[] = [
      () => history.push({ role: 'user', content: `message ${number(100)}` }),
      () => history.splice(number(history.length), number(2)),
      () => Object.assign(history[number(history.length)] ?? {}, { _hidden: number(2) === 0 }),
      save,
      save,
      async () => {
        const list = page.nextList();
        store.remember('a', list.name, stored);
        page.loaded('a', list, await later(structuredClone(stored)));
      },
      () => number(4) === 0 && store.forget('a'),
      () => answers.splice(number(answers.length), 1)[0]?.(),
    ];

    for (let round = 0; round < ROUNDS; round++) {
      for (let step = 0; step < STEPS; step++) {
        void moves[number(moves.length)]?.();
        if (number(2) === 0) await new Promise(setImmediate);
      }
      void save();
      while (answers.length > 0) {
        answers.splice(number(answers.length), 1)[0]?.();
        await new Promise(setImmediate);
      }
      expect(JSON.stringify(stored), `round ${round}`).toBe(JSON.stringify(history));
    }
    expect(told).toBeGreaterThan(whole);
  },
);

test.each([1, 2, 3, 4, 5])(
  'a chat that closes during its saves opens again with all that was said (walk %i)',
  async (seed) => {
    const { below: number } = randomFrom(seed);
    const store = createNamedLists();
    const page = createSentLists();
    // Both ways keep their order, and take their time.
    const requests: (() => void)[] = [];
    const answers: (() => void)[] = [];
    let stored: ChatMessage[] = [];

    const ask = <Answer>(serve: () => Answer) =>
      new Promise<Answer>((resolve) => {
        requests.push(() => {
          const answer = serve();
          answers.push(() => resolve(answer));
        });
      });

    const save = (history: ChatMessage[]) =>
      page.save({ id: 'a', updatedAt: 1, messages: history }, (sent) => {
        const copy = structuredClone(sent);
        return ask(() => {
          const patch = store.complete(copy);
          stored = patch?.messages ?? stored;
          return patch ? { ok: true } : { ok: false, error: UNKNOWN_HISTORY };
        });
      });

    async function open(): Promise<ChatMessage[]> {
      for (;;) {
        const list = page.nextList();
        const messages = await ask(() => {
          store.remember('a', list.name, stored);
          return structuredClone(stored);
        });
        page.keepOnly(() => false);
        if (page.loaded('a', list, messages)) return messages;
      }
    }

    async function travel(): Promise<void> {
      while (requests.length + answers.length > 0) {
        const road = requests.length > 0 && (answers.length === 0 || number(2) > 0) ? requests : answers;
        road.shift()?.();
        await new Promise(setImmediate);
      }
    }

    const said: string[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const opening = open();
      await travel();
      const history = await opening;
      expect(
        history.map(({ content }) => content),
        `round ${round}`,
      ).toEqual(said);
      if (number(2) > 0) requests.push(() => store.forget('a'));
      for (let count = number(12); count > 0; count--) {
        said.push(`message ${said.length}`);
        history.push({ role: 'user', content: said.at(-1) ?? '' });
        void save(history);
        if (number(3) === 0) (number(2) > 0 ? requests : answers).shift()?.();
        // Another chat opens.
        if (number(4) === 0) page.keepOnly(() => false);
        if (number(2) > 0) await new Promise(setImmediate);
      }
    }
  },
);
