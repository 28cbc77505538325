import { readdirSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { chatOf, said, startStore, unsavedChats } from '../../../test/conversations.ts';
import type { Conversation } from '../records.ts';
import { waits } from '../waits.ts';
import { writePieces } from './pieces.ts';
import type { ChatEdit } from './ports.ts';

const A = chatOf('a', 'one');
const B = chatOf('b', 'two');

async function loaded(options: Parameters<typeof startStore>[0] = {}) {
  const started = startStore({ stored: [A], ...options });
  await started.ask('conv:load');
  return started;
}

const longChat = (id: string) => chatOf(id, ...Array.from({ length: 400 }, (_, n) => `${n} ñ🙂"\\${'x'.repeat(1000)}`));

const hollow: ChatEdit = ({ messages = [] }) => {
  const purged = messages.filter(({ kbCardSnap }) => kbCardSnap);
  for (const message of purged) delete message.kbCardSnap;
  return purged.length;
};

test('a private file is flushed before it gets its name, and the folder after', async () => {
  const { ask, disk, file } = await loaded();
  const steps: string[] = [];
  disk.see = ({ name, path }) => /fsync|rename/.test(name) && steps.push(`${name} ${basename(path)}`);
  await ask('conv:upsert-sync', B);
  const draft = expect.stringMatching(/ conversations\.json\.\w+\.tmp$/);
  expect(steps).toEqual([draft, draft, 'fsync .zuv']);
  expect(steps.map((step) => step.split(' ')[0])).toEqual(['fsync', 'rename', 'fsync']);
  expect(statSync(file.path).mode & 0o777).toBe(0o600);
});

test('all saves during a write share one more', async () => {
  const { ask, store, disk, file } = await loaded();
  disk.once('writev', () => {
    for (let n = 0; n < 10; n++) void ask('conv:upsert', chatOf(`c${n}`));
  });
  await ask('conv:upsert', B);
  await store.convFlushedRef();
  expect([disk.count('rename'), file.chats().length]).toEqual([2, 12]);
});

test('a verified save is answered although other saves never stop', async () => {
  const { ask, store, disk } = await loaded();
  disk.see = ({ name }) => name === 'writev' && ask('conv:upsert', A);
  expect(await ask('conv:upsert-sync', B)).toEqual({ ok: true, error: '' });
  disk.mend();
  await store.convFlushedRef();
});

test('the file is the plain JSON of the chats, whichever part of a long one changed', async () => {
  const { ask, file } = await loaded({ stored: [] });
  const chat = { ...longChat('long'), state: 'clear' as const };
  const messages = chat.messages ?? [];
  const steps = [
    () => {},
    () => messages.push(said('one more')),
    () => Object.assign(messages[3] ?? {}, { attachments: [{ name: 'a', path: '/a' }] }),
    () => Object.assign(messages[3]?.attachments?.[0] ?? {}, { path: '/b' }),
    () => messages.splice(200, 1, { content: String(messages[200]?.content), role: 'user' }),
    () => messages.shift(),
    () => messages.splice(150),
    () => messages.splice(0),
  ];
  for (const step of steps) {
    step();
    expect((await ask('conv:upsert-sync', chat)).ok).toBe(true);
    expect(file.text() === JSON.stringify([chat]), String(step)).toBe(true);
  }
});

test('a write that stops short goes on from where it stopped', async () => {
  const writeFile = vi.fn();
  const handle = { writev: async () => ({ bytesWritten: 4 }), writeFile } as unknown as FileHandle;
  await writePieces(handle, [Buffer.from('abc'), Buffer.from('def'), Buffer.from('gh')]);
  expect(writeFile.mock.calls.join('|')).toBe('ef|gh');
});

test('a full disk is told of until everything is saved, and costs nothing at a quit when another has room', async () => {
  const { ask, store, disk, file, told, logged, context } = await loaded();
  disk.refuse('writev', 'ENOSPC');
  for (let n = 0; n < 3; n++) expect(await ask('conv:upsert-sync', B)).toEqual({ ok: false, error: 'not_on_disk' });
  expect([store.convWriteFailed(), told(), logged().length]).toEqual([true, ['disk-full'], 1]);
  expect([file.chats(), file.beside(), await store.keepUnsaved()]).toEqual([[A], {}, false]);
  await ask('conv:load');
  expect(told()).toEqual(['disk-full', 'disk-full']);

  disk.refuse('writev', 'ENOSPC', file.path);
  await context.clock.advance(waits.writeAgain);
  await ask('conv:delete-sync', 'a');
  for (let quit = 0; quit < 2; quit++) expect(await store.keepUnsaved()).toBe(true);
  expect([file.chats(), unsavedChats(context.world)]).toEqual([[A], [B]]);
  const left = readdirSync(context.profile).filter((name) => name.startsWith('unsaved-chats'));
  expect(left.map((name) => statSync(join(context.profile, name)).mode & 0o777)).toEqual([0o600]);

  const next = await loaded({ world: context.world, stored: undefined });
  await next.store.convFlushedRef();
  expect([next.file.chats(), unsavedChats(context.world), next.told()]).toEqual([[B], [], []]);

  disk.mend();
  await context.clock.advance(waits.writeAgain);
  await expect.poll(store.convWriteFailed).toBe(false);
  expect([file.chats(), told().at(-1)]).toEqual([[B], null]);
  disk.refuse('rename');
  await ask('conv:upsert-sync', A);
  expect(told().at(-1)).toBe('write-failed');
});

test('what waits in the profile is not replaced before the list holds it', async () => {
  const first = await loaded();
  const { world } = first.context;
  first.disk.refuse('writev', 'ENOSPC', first.file.path);
  await first.ask('conv:upsert-sync', B);
  const next = startStore({ world });
  next.disk.refuse('open', 'EIO', 'unsaved-chats');
  await next.ask('conv:upsert', chatOf('c'));
  await next.store.convFlushedRef();
  expect([next.file.chats(), unsavedChats(world)]).toEqual([[A, chatOf('c')], [B]]);
  next.disk.mend();
  await next.ask('conv:load');
  await next.store.convFlushedRef();
  expect([next.file.chats(), unsavedChats(world)]).toEqual([[A, chatOf('c'), B], []]);
});

test.each<[string, Conversation[], Conversation[]]>([
  ['a newer file', [A, chatOf('foreign')], [A, chatOf('foreign'), B]],
  ['an older file', [], [A, B]],
  ['the same bytes', [A], [A, B]],
])('%s that arrives in the middle of a write is merged', async (_, foreign, merged) => {
  const { ask, disk, file, told } = await loaded();
  disk.once('fsync', () => {
    writeFileSync(`${file.path}-synced`, JSON.stringify(foreign));
    utimesSync(`${file.path}-synced`, 1, 1);
    renameSync(`${file.path}-synced`, file.path);
  });
  expect((await ask('conv:upsert-sync', B)).ok).toBe(true);
  expect(new Set(file.chats())).toEqual(new Set(merged));
  expect([file.beside(), told()]).toEqual([{}, []]);
});

test('a program that writes all the time is not overwritten, and loses nothing of ours', async () => {
  const { ask, disk, file, store, told } = await loaded();
  let version = 0;
  disk.see = ({ name, path }) => {
    if (name === 'fsync' && path.startsWith(file.path)) file.put([A, chatOf('foreign', `version ${version++}`)]);
  };
  await ask('conv:upsert-sync', B);
  expect([told(), file.chats().length, await store.keepUnsaved()]).toEqual([['write-failed'], 2, true]);
  disk.mend();
  await store.convFlushedRef();
  expect(file.chats().map(({ id }) => id)).toEqual(expect.arrayContaining(['a', 'b', 'foreign']));
});

test('of the damaged versions that another program leaves, what can be read is merged, and three are kept', async () => {
  const { ask, file, context, told } = await loaded();
  const damaged = [1, 2, 3, 4].map((n) => JSON.stringify([chatOf(`c${n}`, 'whole'), chatOf('cut')]).slice(0, -20));
  for (const text of damaged) {
    file.put(text);
    await context.clock.advance(1);
    expect((await ask('conv:upsert-sync', B)).ok).toBe(true);
  }
  expect(file.chats().map(({ id }) => id)).toEqual(expect.arrayContaining(['a', 'b', 'c1', 'c2', 'c3', 'c4']));
  expect([Object.values(file.beside()), told()]).toEqual([damaged.slice(1), Array(4).fill('replaced')]);
});

test.each<[string, (path: string) => void]>([
  ['removed', (path) => rmSync(path)],
  ['only touched', (path) => utimesSync(path, 1, 1)],
])('a file that was %s holds the confirmed chats after a quit, with no copy beside it', async (_, disturb) => {
  const { ask, store, file, told } = await loaded();
  await ask('conv:upsert-sync', B);
  disturb(file.path);
  await store.convFlushedRef();
  expect([file.chats(), file.beside(), told()]).toEqual([[A, B], {}, []]);
});

test('the purge filter sees what is new to it, and cannot stop a write', async () => {
  const carrying = { id: 'b', messages: [said('card', { kbCardSnap: 'secret' })] };
  const current = vi.fn<() => ChatEdit | undefined>();
  const { ask, file } = await loaded({ stored: [A, carrying], purgeFilter: { current: async () => current() } });
  const fail = () => {
    throw new Error('no board');
  };
  for (const filter of [fail, () => fail]) {
    current.mockImplementation(filter);
    expect((await ask('conv:upsert-sync', A)).ok).toBe(true);
  }
  current.mockReturnValue(undefined);
  await ask('conv:upsert-sync', A);
  expect(file.text()).toContain('secret');

  const filter = vi.fn(hollow);
  current.mockReturnValue(filter);
  await ask('conv:upsert-sync', A);
  expect(file.text()).not.toContain('secret');
  filter.mockClear();
  await ask('conv:upsert-sync', carrying);
  expect(file.text()).not.toContain('secret');
  expect(filter.mock.calls.map(([{ id }]) => id)).toEqual(['b']);
});

test('the purge filter is spared the unchanged start of a long chat, and misses no snapshot put into it', async () => {
  const filter = vi.fn(hollow);
  const { ask, file } = await loaded({ stored: [], purgeFilter: { current: async () => filter } });
  const { messages = [] } = longChat('a');
  for (let save = 0; save < 2; save++) await ask('conv:upsert-sync', { id: 'a', messages });
  expect(filter.mock.lastCall?.[0].messages?.length).toBeLessThan(messages.length / 2);
  for (const at of [0, messages.length >> 1, messages.length - 1]) {
    await ask('conv:upsert-sync', { id: 'a', messages: messages.with(at, said('card', { kbCardSnap: 'secret' })) });
    expect(file.text() === JSON.stringify([{ id: 'a', messages: messages.with(at, said('card')) }])).toBe(true);
    await ask('conv:upsert-sync', { id: 'a', messages });
  }
});

test('a filter that works through a long chat in slices reaches every message and field', async () => {
  const filterOf =
    (word: string): ChatEdit =>
    (chat) => {
      const holders = [chat, ...(chat.messages ?? [])].filter((holder) => Reflect.get(holder, 'kbCardSnap') === word);
      for (const holder of holders) Reflect.set(holder, 'kbCardSnap', 'husk');
      return holders.length;
    };
  const places = [0, 1999, 2000, 4499];
  const chatWith = (own: string, atPlaces: string) => ({
    id: 'a',
    kbCardSnap: own,
    messages: Array.from({ length: 4500 }, (_, at) =>
      said('x'.repeat(100), places.includes(at) ? { kbCardSnap: atPlaces } : {}),
    ),
  });
  let filter = filterOf('first');
  const { ask, file } = await loaded({ stored: [], purgeFilter: { current: async () => filter } });
  async function expectSaved(sent: object, expected: object) {
    expect((await ask('conv:upsert-sync', sent)).ok).toBe(true);
    expect(file.text() === JSON.stringify([expected])).toBe(true);
  }

  for (let save = 0; save < 2; save++) await expectSaved(chatWith('first', 'first'), chatWith('husk', 'husk'));
  await expectSaved(chatWith('second', 'second'), chatWith('second', 'second'));
  filter = filterOf('second');
  await expectSaved({ id: 'a' }, chatWith('husk', 'husk'));
  await expectSaved({ id: 'a', kbCardSnap: 'second', messages: [] }, { id: 'a', kbCardSnap: 'husk', messages: [] });
});

test('catching up does not wait for saves to cease, and tells of a write that failed', async () => {
  const { ask, store, disk, file } = await loaded();
  disk.see = ({ name }) => name === 'rename' && void ask('conv:upsert', A);
  await ask('conv:upsert', B);
  expect(await store.caughtUp()).toBe(true);
  expect(file.chats()).toContainEqual(B);
  disk.refuse('rename');
  await ask('conv:upsert', A);
  expect(await store.caughtUp()).toBe(false);
});

test('an edit reaches the file also when it comes in the middle of a write or of saves', async () => {
  const carrying = (id: string) => ({
    id,
    messages: [said('card', { kbCardSnap: 'secret' }), ...(longChat(id).messages ?? [])],
  });
  const { ask, store, file } = await loaded({ stored: [carrying('a'), carrying('b')] });
  store.writeConvFull();
  await new Promise(setImmediate);
  const editing = store.editEach(hollow);
  void ask('conv:upsert', carrying('b'));
  expect(await editing).toBe(2);
  store.writeConvFull();
  await store.convFlushedRef();
  expect(file.text().includes('secret')).toBe(false);
});

test('a quit does not wait for a drive that no longer answers', async () => {
  const { ask, store, context, disk, file } = await loaded();
  disk.see = (operation) => {
    if (operation.name === 'rename' && operation.path.startsWith(file.path)) operation.until = new Promise(() => {});
  };
  await ask('conv:upsert', B);
  const quitting = store.keepUnsaved();
  await context.clock.advance(waits.hangingWrite);
  expect([await quitting, unsavedChats(context.world)]).toEqual([true, [B]]);
});
