/*
 * Puts files beside the stored chats under names such as a sync client makes, and checks what
 * becomes of their content and of the files. A store takes them in when it loads or at a later
 * look, and gives a joined copy another name once the file holds the merged list. So the tests
 * load or advance the clock first, await a flush or a verified save, and then compare the file and
 * its neighbours. A second store in the same world, or in one beside it, plays a restart or
 * another computer.
 */
import { existsSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { besideWorld, chatOf, said, startStore } from '../../../test/conversations.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { Conversation } from '../records.ts';
import { waits } from '../waits.ts';

type Started = ReturnType<typeof startStore>;

const STORED = [chatOf('a', 'one'), chatOf('b', 'two')];
const WRITTEN = chatOf('written', 'while it was closed');
/**
 * In seconds, as utimesSync takes it; the names of files set aside carry milliseconds, hence the
 * 000 that is appended there.
 */
const LONG_AGO = 1_700_000_000;

/** Puts a file beside the chats, as a sync client does. It is as old as everything else that was synced. */
function leave({ file }: Started, name: string, content: unknown, time = LONG_AGO): string {
  const path = join(dirname(file.path), name);
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
  utimesSync(path, time, time);
  return path;
}

async function look({ context, store }: Started): Promise<void> {
  // The next look comes due when this time has passed. The flush has to follow, as a copy is
  // renamed once the file holds its chats.
  await context.clock.advance(waits.lookAgain);
  await store.convFlushedRef();
}

const idsIn = async ({ ask }: Started) => (await ask('conv:load')).map(({ id }) => id).sort();

test.each([
  'conversations (conflicted copy 2026-12-01).json',
  'conversations.sync-conflict-20261201-101010-ABCDEFG.json',
  'conversations (1).json',
  'conversations-ana-laptop.json',
])('the chats in "%s" are there from the first list on, once, and no deleted one returns', async (name) => {
  const started = startStore({ stored: STORED });
  await started.ask('conv:load');
  await started.ask('conv:delete-sync', 'b');
  const next = startStore({ world: started.context.world });
  const copy = [...STORED, WRITTEN];
  const path = leave(next, name, copy);
  expect(await idsIn(next)).toEqual(['a', 'written']);
  await next.store.convFlushedRef();
  expect(next.file.chats()).toEqual([STORED[0], WRITTEN]);
  // The copy is kept as older because it still holds b, which was deleted and does not join the
  // list.
  expect([existsSync(path), next.file.beside()]).toEqual([false, { [`older-${LONG_AGO}000`]: JSON.stringify(copy) }]);

  await next.ask('conv:delete-sync', 'written');
  // The new name of the copy begins with the whole name of the chats file, so a later start does
  // not read it again and the chat stays deleted.
  expect(await idsIn(startStore({ world: started.context.world }))).toEqual(['a']);
});

test('a copy that appears later is seen by both computers, which agree and come to rest', async () => {
  const one = startStore({ stored: STORED });
  const other = startStore({ world: besideWorld(one.context.world) });
  for (const { ask } of [one, other]) await ask('conv:load');
  const [chat] = STORED as [Conversation];
  const continued = { ...chat, messages: [...(chat.messages ?? []), said('more', { ts: 5 })] };
  leave(one, 'conversations (1).json', [continued, WRITTEN]);
  // Each has read it before either has written.
  await Promise.all([look(one), look(other)]);
  // Taking turns lets each computer react to what the other wrote, until neither has anything left
  // to change.
  for (const writer of [one, other, one, other]) await look(writer);
  expect(one.file.chats().sort((a, b) => a.id.localeCompare(b.id))).toEqual([continued, STORED[1], WRITTEN]);
  expect([await idsIn(one), await idsIn(other)]).toEqual(Array(2).fill(['a', 'b', 'written']));
  expect([one.merged().length > 0, Object.keys(one.file.beside()).length]).toEqual([true, 1]);

  const writes = () => [one, other].map(({ disk }) => disk.count('writev'));
  const before = writes();
  // All that this copy holds is known already, so it is set aside without a write by either
  // computer.
  leave(one, 'conversations (2).json', [chat, WRITTEN]);
  for (const writer of [one, other, one, other]) await look(writer);
  expect([writes(), Object.keys(one.file.beside()).length]).toEqual([before, 2]);
});

test('an old copy undoes nothing that was changed since, and a newer one brings all that it has', async () => {
  const [first, second] = [said('one', { ts: 1 }), said('two', { ts: 2 })];
  const before: Conversation = { id: 'a', title: 'Presupuesto', folder: '/z/before', updatedAt: 2, messages: [first] };
  // This version has the same time and the same words as the one before it, so neither can decide
  // between them. A rule that took the greater title or folder would choose the old one.
  const after: Conversation = {
    ...before,
    title: 'Archivo',
    folder: '/a/after',
    share: { shareId: 's', ended: true },
    messages: [{ ...first, _reviewStatus: true }],
  };
  const longer = { ...after, id: 'b', updatedAt: 3, messages: [...(after.messages ?? []), second] };
  const older = [before, { ...before, id: 'b' }];
  for (const [stored, copy] of [
    [[after, longer], older],
    [[after, { ...before, id: 'b' }], [longer]],
  ]) {
    const started = startStore({ stored });
    leave(started, 'conversations (1).json', copy);
    await started.ask('conv:load');
    // In the first round the copy brings nothing new; this save makes sure that the list is
    // written before it is compared.
    await started.ask('conv:upsert-sync', WRITTEN);
    expect(started.file.chats()).toEqual([after, longer, WRITTEN]);
  }
});

const [FIRST, SECOND] = [said('one', { ts: 1 }), said('two', { ts: 2 })];

// The first version in each row has one message, the second has two. In the first row the longer
// one gives the title, though its time is 5 against 9. In the second both names are custom, and
// the later time decides for name and model. In the third just one is custom, and it stays. The
// result takes the later of both times.
test.each<[string, Partial<Conversation>, Partial<Conversation>, Partial<Conversation>]>([
  [
    'whichever clock was wrong, the version with more words is the newer one',
    { title: 'Chat', updatedAt: 9, pendingContinue: 1 },
    { title: 'Archivo', updatedAt: 5 },
    { title: 'Archivo', updatedAt: 9 },
  ],
  [
    'what the user has chosen since without a word stays, and so does his stop',
    { title: 'Presupuesto', titleCustom: true, model: 'gpt-5', updatedAt: 9, userStopped: 1, pendingContinue: 1 },
    { title: 'Archivo', titleCustom: true, model: 'claude-opus-5', updatedAt: 5 },
    { title: 'Presupuesto', titleCustom: true, model: 'gpt-5', updatedAt: 9, userStopped: 1 },
  ],
  [
    'a name that the user gave a chat stays, wherever that went on',
    { title: 'Presupuesto', titleCustom: true, updatedAt: 1 },
    { title: 'one', titleCustom: false, updatedAt: 2 },
    { title: 'Presupuesto', titleCustom: true, updatedAt: 2 },
  ],
])('%s', async (_, before, after, expected) => {
  const shorter = { id: 'a', ...before, messages: [FIRST] };
  const longer = { id: 'a', ...after, messages: [FIRST, SECOND] };
  // Either version may be the stored one; the result has to be the same, or two computers would
  // not agree.
  for (const [stored, copy] of [
    [longer, shorter],
    [shorter, longer],
  ]) {
    const started = startStore({ stored: [stored] });
    leave(started, 'conversations (1).json', [copy]);
    await started.ask('conv:load');
    await started.store.convFlushedRef();
    expect(started.file.chats()).toEqual([{ id: 'a', ...expected, messages: [FIRST, SECOND] }]);
  }
});

test('what was deleted on another computer stays deleted', async () => {
  const started = startStore({ stored: STORED });
  // Both copies are equally old. What was deleted is taken first, so b does not join from the
  // chats beside it.
  leave(started, 'conversations-deleted (1).json', { b: { at: 5, upTo: 0 } });
  leave(started, 'conversations (1).json', [...STORED, WRITTEN]);
  expect(await idsIn(started)).toEqual(['a', 'written']);
  await started.store.convFlushedRef();
  expect(await idsIn(startStore({ world: started.context.world }))).toEqual(['a', 'written']);
  const names = readdirSync(dirname(started.file.path)).filter((name) => name.includes('(1)'));
  expect(names).toEqual([]);
});

test('of a damaged copy, what can be read joins, but not while it may still arrive', async () => {
  const text = JSON.stringify([WRITTEN, chatOf('lost', 'half')]);
  const cut = text.slice(0, text.indexOf('half'));
  const started = startStore({ stored: STORED });
  const now = started.context.clock.now() / 1000;
  // A copy changed less than a minute ago may still be arriving, so it neither joins nor gets
  // another name.
  const path = leave(started, 'conversations (1).json', cut, now);
  expect([await idsIn(started), existsSync(path)]).toEqual([['a', 'b'], true]);
  // An hour is well past that minute: the whole chat joins, and the cut text is kept as unread.
  leave(started, 'conversations (1).json', cut, now - 3600);
  await look(started);
  expect(await idsIn(started)).toContain('written');
  expect(Object.entries(started.file.beside())).toEqual([[expect.stringMatching(/^unread-\d+$/), cut]]);
});

test('other files stay as they are, and are read once at most', async () => {
  const started = startStore({ stored: STORED });
  // The first three begin with the whole name conversations.json, as the names given by the store
  // do, and the last begins differently. The two in between have the name of a copy, but hold no
  // list of chats.
  const files = {
    'conversations.json.corrupt-1700000000000': [WRITTEN],
    'conversations.json.unread-1700000000000.json': [WRITTEN],
    'conversations.json.0123abcd.tmp': [WRITTEN],
    'conversations-of-another-program.json': [{ id: 'x', mapping: {} }],
    'conversations-settings.json': { a: 1 },
    'my-conversations.json': [WRITTEN],
  };
  const paths = Object.entries(files).map(([name, content]) => leave(started, name, content));
  dataRoot.zuvRootMovedConv = '/before';
  expect(await idsIn(started)).toEqual(['a', 'b']);
  expect(dataRoot.zuvRootMovedConv).toBe('');
  const reads = started.disk.count('read');
  for (let round = 0; round < 3; round++) await look(started);
  expect([paths.filter((path) => !existsSync(path)), started.disk.count('read')]).toEqual([[], reads]);
});

test('a disk does not fill with copies, but one that alone holds a deleted chat stays', async () => {
  const started = startStore({ stored: STORED });
  await started.ask('conv:load');
  await started.ask('conv:delete-sync', 'b');
  // This copy holds the deleted b and becomes older, a kind that is exempt from clearing. Of the
  // merged ones the newest three remain, those of 3, 4 and 5. The list has a and six new chats, 7
  // in all.
  leave(started, 'conversations - copia.json', STORED, LONG_AGO - 1);
  for (let at = 0; at < 6; at++) leave(started, `conversations (${at}).json`, [chatOf(`c${at}`, 'x')], LONG_AGO + at);
  await look(started);
  expect(started.file.chats()).toHaveLength(7);
  const names = [...[3, 4, 5].map((at) => `merged-${LONG_AGO + at}000`), `older-${LONG_AGO - 1}000`];
  expect(Object.keys(started.file.beside())).toEqual(names);
});

test('the chats in a copy follow a root that has moved', async () => {
  const started = startStore({ stored: STORED });
  const { home, root } = started.context.world;
  // The copy still names a folder under the former root, so Before/work has to become work under
  // the present one, already in the first list.
  dataRoot.zuvRootMovedConv = join(home, 'Before');
  leave(started, 'conversations (1).json', [{ ...WRITTEN, folder: join(home, 'Before', 'work') }]);
  const index = await started.ask('conv:load');
  expect(index.find(({ id }) => id === 'written')?.folder).toBe(join(root, 'work'));
  await started.store.convFlushedRef();
  expect(dataRoot.zuvRootMovedConv).toBe('');
});
