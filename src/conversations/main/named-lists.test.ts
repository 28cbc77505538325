/*
 * Checks that a page may save a chat by telling only what changed since a list of messages it
 * knows by name, and that this ends in the same file as sending the whole chat. `outcome` plays
 * one save in either form after something has come in between, and the results are compared as
 * text. The other tests cover what a name stands for after a purge, and when it is refused.
 */
import { expect, test } from 'vitest';
import { besideWorld, chatOf, said, startStore } from '../../../test/conversations.ts';
import { asSent, changesIn, toldParts } from '../record/history-changes.ts';
import { waits } from '../waits.ts';
import type { ChatEdit } from './ports.ts';

type Started = ReturnType<typeof startStore>;

const CARD = said('card', { ts: 2, kbCardSnap: 'secret' });
const CHAT = { id: 'a', title: 'A', updatedAt: 2, messages: [said('one', { ts: 1 }), CARD] };

/**
 * Edits the chat in place and answers how many messages it changed, here those that carry a card.
 */
const hollow: ChatEdit = ({ messages = [] }) => {
  const carriers = messages.filter(({ kbCardSnap }) => kbCardSnap);
  for (const message of carriers) delete message.kbCardSnap;
  return carriers.length;
};

/**
 * Lets a second store change the same chats, then moves the first store's clock on so that it
 * looks at the file again.
 */
async function beside({ context }: Started, act: (other: Started) => unknown): Promise<void> {
  const other = startStore({ world: besideWorld(context.world) });
  await other.ask('conv:load');
  await act(other);
  await context.clock.advance(waits.lookAgain);
}

/** What the file holds after a page has loaded the chat, something came in between, and the page saves one more message. */
async function outcome(between: (started: Started) => unknown, how: 'whole' | 'by its changes'): Promise<string> {
  const started = startStore({ stored: [CHAT, chatOf('b', 'two')] });
  const { ask, store, file } = started;
  await ask('conv:load');
  // The clone stands for the page's own copy: an edit in place, such as that of `hollow`, must not
  // reach it.
  const loaded = structuredClone(await ask('conv:get', 'a', 'loaded'));
  await between(started);
  const messages = [...loaded, said('more', { ts: 9 })];
  const told = {
    changes: { since: 'loaded', parts: toldParts(changesIn(messages, loaded.map(asSent))) },
    listName: 'saved',
  };
  const patch = { id: 'a', updatedAt: 9, ...(how === 'whole' ? { messages } : told) };
  expect((await ask('conv:upsert-sync', { ...patch, verifyQueue: [] })).ok).toBe(true);
  await store.convFlushedRef();
  return file.text();
}

// The whole chat sets the standard, so a row needs no expected text of its own; both forms must
// merge alike with what came in between.
test.each<[string, (started: Started) => unknown]>([
  ['nothing', () => {}],
  ['a purge', async ({ store }) => expect(await store.editEach(hollow)).toBe(1)],
  ['an older file', ({ file }) => file.put([{ ...CHAT, messages: [] }])],
  ['a new name', ({ ask }) => ask('conv:save-meta', [{ ...CHAT, title: 'B' }, { id: 'b' }])],
  [
    'a version of another program',
    (started) =>
      beside(started, ({ ask }) => ask('conv:upsert-sync', { id: 'a', messages: [CARD, said('x', { ts: 5 })] })),
  ],
  ['a deletion elsewhere', (started) => beside(started, ({ ask }) => ask('conv:delete-sync', 'a'))],
])('after %s, a save told by its changes does what the whole chat would do', async (_, between) => {
  expect(await outcome(between, 'by its changes')).toBe(await outcome(between, 'whole'));
});

test('the filter of purged cards leaves the list that the page knows as it was', async () => {
  const { ask, file, store } = startStore({ stored: [CHAT], purgeFilter: { current: async () => hollow } });
  await ask('conv:get', 'a', 'loaded');
  await ask('conv:upsert-sync', { id: 'a', title: 'B' });
  expect(file.text()).not.toContain('secret');
  // `[0, 2]` stands for both messages of the loaded list. They must still carry the card, since
  // the page counts its changes from the list it was given, not from the purged one.
  expect(store.messagesSince('a', { since: 'loaded', parts: [[0, 2]] })).toEqual(CHAT.messages);
});

// Nobody has fetched the chat under the name "loaded" yet, so the title must not be taken over
// either. After the deletion the name is void again, and a late save can't bring the chat back.
test('changes since an unknown list are refused, and change nothing', async () => {
  const { ask, file } = startStore({ stored: [CHAT] });
  await ask('conv:load');
  const refused = { ok: false, error: 'unknown_history' };
  const sent = { id: 'a', title: 'B', changes: { since: 'loaded', parts: [[0, 2]] }, listName: 'saved' };
  for (const channel of ['conv:upsert', 'conv:upsert-sync'] as const) expect(await ask(channel, sent)).toEqual(refused);
  await ask('conv:get', 'a', 'loaded');
  await ask('conv:delete-sync', 'a');
  expect(await ask('conv:upsert', sent)).toEqual(refused);
  expect(file.chats()).toEqual([]);
});
