import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { besideWorld, chatOf, said, startStore } from '../../../test/conversations.ts';
import type { Conversation } from '../records.ts';
import { waits } from '../waits.ts';
import { deletionsFile } from './deleted-chats.ts';

type Started = ReturnType<typeof startStore>;

/** Two profiles, on one computer or on two, that share a data root. */
async function startBoth(stored: Conversation[] = []): Promise<[Started, Started]> {
  const one = startStore({ stored });
  const other = startStore({ world: besideWorld(one.context.world) });
  for (const { ask } of [one, other]) await ask('conv:load');
  return [one, other];
}

async function look({ context, store }: Started): Promise<void> {
  await context.clock.advance(waits.lookAgain);
  await store.convFlushedRef();
}

async function exchange(...writers: Started[]): Promise<void> {
  for (let round = 0; round < 3; round++) for (const writer of writers) await look(writer);
}

const idsIn = async ({ ask }: Started) => (await ask('conv:load')).map(({ id }) => id).sort();

const wordsIn = (chats: Conversation[]) =>
  new Set(chats.flatMap(({ messages = [] }) => messages).map((m) => m.content));

test('200 turns of two profiles outlast a sync client that puts an older file back ten times', async () => {
  const writers = await startBoth([chatOf('shared', 'start')]);
  const [{ file }] = writers;
  const said200: string[] = [];
  const older: string[] = [];
  const histories = new Map<string, ReturnType<typeof said>[]>();
  for (let turn = 0; turn < 200; turn++) {
    const who = turn % 2;
    const { ask } = writers[who] as Started;
    const id = `c${who}-${turn % 14}`;
    const messages = [...(histories.get(id) ?? []), said(`turn ${turn}`, { ts: 1000 + turn })];
    histories.set(id, messages);
    said200.push(`turn ${turn}`);
    const saving = ask(turn % 3 === 0 ? 'conv:upsert-sync' : 'conv:upsert', {
      id,
      title: id,
      updatedAt: turn,
      messages,
    });
    if (turn % 5 > 0) await saving;
    if (turn % 20 === 7) older.push(file.text());
    if (turn % 20 === 19) file.put(older[turn % 3 === 0 ? 0 : older.length - 1]);
    if (turn % 9 === 0) await look(writers[turn % 4 === 0 ? 0 : 1] as Started);
  }
  await exchange(...writers);
  for (const { ask } of writers) {
    const index = await ask('conv:load');
    const chats = await Promise.all(index.map(async ({ id }) => ({ id, messages: await ask('conv:get', id) })));
    expect(said200.filter((word) => !wordsIn(chats).has(word))).toEqual([]);
    expect(index).toHaveLength(15);
  }
  expect([wordsIn(file.chats()).size, file.beside()]).toEqual([201, {}]);
});

test('what another program wrote arrives at an idle application, and its page hears of it', async () => {
  const [one, other] = await startBoth([chatOf('a', 'first'), chatOf('b')]);
  await one.ask('conv:get', 'a');
  await other.ask('conv:upsert-sync', { ...chatOf('a', 'first', 'second'), title: 'renamed' });
  await other.ask('conv:upsert-sync', chatOf('new', 'hi'));
  const reads = one.disk.count('read');
  await look(one);
  expect(one.merged()).toMatchObject([
    { index: [{ id: 'a', title: 'renamed' }, { id: 'b' }, { id: 'new' }], changed: ['a'], forked: [] },
  ]);
  expect(await one.ask('conv:get', 'a')).toHaveLength(2);
  const after = one.disk.count('read');
  expect(after).toBeGreaterThan(reads);
  await exchange(one, other);
  expect([one.disk.count('read') - after, one.disk.count('rename'), one.merged().length]).toEqual([0, 0, 1]);
});

test('both go on with one chat: the newer history keeps it, and the other stands beside it once, on both sides', async () => {
  const start = [said('start', { ts: 1 })];
  const [one, other] = await startBoth([{ id: 'x', title: 'X', messages: start }]);
  const histories = [start, start];
  for (let turn = 2; turn < 12; turn++) {
    const who = turn % 2;
    histories[who] = [...(histories[who] ?? []), said(`turn ${turn}`, { ts: turn })];
    const { ask } = (who ? other : one) as Started;
    expect((await ask('conv:upsert-sync', { id: 'x', updatedAt: turn, messages: histories[who] })).ok).toBe(true);
  }
  await exchange(one, other);
  const chats = one.file.chats();
  expect(chats).toMatchObject([{ id: 'x' }, { branchOf: 'x', title: 'X (otra versión)' }]);
  expect(chats.map(({ messages }) => messages)).toEqual([histories[1], histories[0]]);
  expect([await idsIn(one), await idsIn(other)]).toEqual(Array(2).fill(chats.map(({ id }) => id).sort()));
  expect(one.merged().flatMap(({ forked }) => forked)).toHaveLength(1);
});

test('a panel that still shows less than the store takes nothing from it', async () => {
  const [one, other] = await startBoth([chatOf('a', 'one')]);
  await other.ask('conv:upsert-sync', chatOf('a', 'one', 'two'));
  await look(one);
  await one.ask('conv:upsert-sync', { ...chatOf('a', 'one'), title: 'renamed' });
  expect(one.file.chats()).toEqual([{ ...chatOf('a', 'one', 'two'), title: 'renamed' }]);
});

test('an index leaves out on purpose only what its page knew of', async () => {
  const [one, other] = await startBoth([chatOf('a', 'one'), chatOf('b', 'two')]);
  await other.ask('conv:upsert-sync', chatOf('new', 'hi'));
  await look(one);
  await one.ask('conv:save-meta', [{ id: 'b', title: 'B' }]);
  expect(one.file.chats().map(({ id }) => id)).toEqual(['b', 'new']);
  await one.ask('conv:save-meta', [{ id: 'b' }, { id: 'new' }]);
  await one.ask('conv:save-meta', [{ id: 'b' }]);
  expect(one.file.chats().map(({ id }) => id)).toEqual(['b']);
  await exchange(other, one);
  expect(await idsIn(other)).toEqual(['b']);
});

test('an index that was on its way when its page was told of a new chat does not drop it', async () => {
  const [one, other] = await startBoth([chatOf('a', 'one')]);
  await other.ask('conv:upsert-sync', chatOf('new', 'hi'));
  await one.ask('conv:load');
  await one.ask('conv:save-meta', [{ id: 'a', title: 'renamed' }]);
  expect(one.file.chats()).toMatchObject([{ id: 'a', title: 'renamed' }, { id: 'new' }]);
});

test("two writers at the same moment stand in nobody's way", async () => {
  const [one, other] = await startBoth([chatOf('a', 'one')]);
  one.disk.once('rename', (operation) => {
    operation.until = other.ask('conv:upsert-sync', chatOf('c', 'three'));
  });
  await one.ask('conv:upsert-sync', chatOf('b', 'two'));
  await exchange(one, other);
  expect([await idsIn(one), await idsIn(other), one.told(), other.told()]).toEqual([
    ['a', 'b', 'c'],
    ['a', 'b', 'c'],
    [],
    [],
  ]);
});

test.each<[string, (page: Started) => unknown, string[]]>([
  ['nothing', () => {}, ['b']],
  ['an index that lists it', ({ ask }) => ask('conv:save-meta', [{ id: 'a', title: 'A' }, { id: 'b' }]), ['b']],
  ['a flag of it', ({ ask }) => ask('conv:upsert-sync', { id: 'a', userStopped: null }), ['b']],
  ['an open panel without news', ({ ask }) => ask('conv:upsert', chatOf('a', 'one')), ['b']],
  [
    'a later message',
    ({ ask }) => ask('conv:upsert', { id: 'a', messages: [said('one'), said('more', { ts: Date.UTC(2030, 0) })] }),
    ['a', 'b'],
  ],
])('a chat that one side deleted, and %s from the other side', async (_, act, left) => {
  const [one, other] = await startBoth([chatOf('a', 'one'), chatOf('b', 'two')]);
  const before = one.file.text();
  expect((await one.ask('conv:delete-sync', 'a')).ok).toBe(true);
  await look(other);
  await act(other);
  await exchange(one, other);
  one.file.put(before);
  await exchange(one, other);
  expect([await idsIn(one), await idsIn(other), one.file.chats().length]).toEqual([left, left, left.length]);
});

test('a deletion outlasts an older state of its own record, and its undo too', async () => {
  const [one, other] = await startBoth([chatOf('a', 'one'), chatOf('b', 'two')]);
  const before = one.file.text();
  const record = deletionsFile(one.file.path);
  await one.ask('conv:delete-sync', 'a');
  expect(existsSync(record)).toBe(true);
  const deleted = readFileSync(record);
  rmSync(record);
  one.file.put(before);
  await exchange(other, one);
  expect([await idsIn(one), await idsIn(other)]).toEqual([['b'], ['b']]);

  await one.ask('conv:upsert-sync', chatOf('a', 'one'));
  writeFileSync(record, deleted);
  await exchange(other, one);
  expect([await idsIn(one), await idsIn(other)]).toEqual([
    ['a', 'b'],
    ['a', 'b'],
  ]);
});

test('an older file undoes no rename, and no cut of a history', async () => {
  const [one] = await startBoth([chatOf('a', 'one', 'two')]);
  const before = one.file.text();
  await one.ask('conv:upsert-sync', { ...chatOf('a', 'one'), title: 'renamed' });
  one.file.put(before);
  await look(one);
  expect(one.file.chats()).toEqual([{ ...chatOf('a', 'one'), title: 'renamed' }]);
});

test('a quit merges what another program wrote since the last save', async () => {
  const [one] = await startBoth([chatOf('a', 'one')]);
  const before = one.file.text();
  await one.ask('conv:upsert-sync', chatOf('b', 'two'));
  one.file.put(before);
  await one.store.convFlushedRef();
  expect(one.file.chats()).toEqual([chatOf('a', 'one'), chatOf('b', 'two')]);
});
