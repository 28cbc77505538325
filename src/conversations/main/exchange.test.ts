// Three writers that do what comes into their heads, with a sync client that puts older files back.
import { expect, test } from 'vitest';
import { besideWorld, said, startStore } from '../../../test/conversations.ts';
import { randomFrom } from '../../../test/random.ts';
import type { ChatMessage } from '../records.ts';
import { waits } from '../waits.ts';

const STEPS = 120;
const LOOKS_UNTIL_REST = 6;

function startWriter(world?: Parameters<typeof besideWorld>[0]) {
  const { context, store, ask, disk, file } = startStore(world ? { world } : { stored: [] });
  const panels = new Map<string, ChatMessage[]>();

  return {
    context,
    file,
    writes: () => disk.count('rename'),

    async look(): Promise<void> {
      await context.clock.advance(waits.lookAgain);
      await store.convFlushedRef();
    },

    /** Goes on from what its panel shows, which may be out of date. The save is under way when this answers. */
    async say(id: string, word: string, ts: number, { isFresh, isProof }: Record<'isFresh' | 'isProof', boolean>) {
      const shown = isFresh ? undefined : panels.get(id);
      const messages = [...(shown ?? (await ask('conv:get', id))), said(word, { ts })];
      panels.set(id, messages);
      const patch = { id, title: `by ${word}`, updatedAt: ts, messages };
      return { saving: ask(isProof ? 'conv:upsert-sync' : 'conv:upsert', patch) };
    },

    async rename(title: string): Promise<void> {
      await ask('conv:save-meta', [...(await ask('conv:load')).map((entry) => ({ ...entry, title }))]);
    },

    async forget(id: string): Promise<void> {
      panels.delete(id);
      await ask('conv:delete-sync', id);
    },

    async words(): Promise<string[]> {
      const index = await ask('conv:load');
      const histories = await Promise.all(index.map(({ id }) => ask('conv:get', id)));
      return index
        .map(({ id, title }, at) => [id, title, ...(histories[at] ?? []).map((m) => m.content)].join(' '))
        .sort();
    },
  };
}

test.each(Array.from({ length: 12 }, (_, seed) => seed + 1))(
  'they agree, lose nothing and come to rest (%i)',
  async (seed) => {
    const { below: number } = randomFrom(seed);
    const first = startWriter();
    const second = startWriter(besideWorld(first.context.world));
    const writers = [first, second, startWriter(besideWorld(second.context.world))];
    const older: string[] = [];
    const kept: string[] = [];
    const pending: Promise<unknown>[] = [];
    for (let step = 0; step < STEPS; step++) {
      const writer = writers[number(3)] ?? first;
      const chat = number(4);
      const what = number(12);
      if (what < 6) {
        const word = `word${step}.`;
        if (chat < 2) kept.push(word);
        const { saving } = await writer.say(`c${chat}`, word, 1000 + step, {
          isFresh: number(4) === 0,
          isProof: number(2) === 0,
        });
        pending.push(saving);
        if (number(3) > 0) await saving;
      } else if (what === 6) pending.push(writer.rename(`title${step}`));
      else if (what === 7 && chat >= 2) await writer.forget(`c${chat}`);
      else if (what === 8) older.push(first.file.text());
      else if (what === 9 && older.length > 0) first.file.put(older[number(older.length)]);
      else await writer.look();
    }
    await Promise.all(pending);

    const settle = async () => {
      for (let look = 0; look < LOOKS_UNTIL_REST; look++) for (const writer of writers) await writer.look();
    };
    await settle();
    const writes = writers.map((writer) => writer.writes());
    await settle();
    expect(writers.map((writer) => writer.writes())).toEqual(writes);
    const [words, ...others] = await Promise.all(writers.map((writer) => writer.words()));
    expect(others).toEqual([words, words]);
    expect(kept.filter((word) => !words?.some((chat) => chat.includes(word)))).toEqual([]);
  },
);
