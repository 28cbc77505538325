/*
 * Checks what becomes of stored chats when conversations.json is missing, damaged, unreadable, too
 * big or moved away: what the page is shown, what the file then holds and what waits in the
 * profile. A test spoils the file or the disk, speaks to the store through its channels, and often
 * mends the fault to see the waiting work arrive. A restart is a second `startStore` on the world
 * of the first, which finds the same files. `dataRoot` is one object for the whole module, so a
 * test that sets it has to leave it fit for the next one.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { chatOf, said, startStore, storeOn, unsavedChats } from '../../../test/conversations.ts';
import { systemError } from '../../../test/faults.ts';
import { MiB } from '../../base/sizes.ts';
import { dataRoot, noteRootMoved } from '../../workspaces/main/index.ts';
import type { Conversation } from '../records.ts';
import { waits } from '../waits.ts';

type Started = ReturnType<typeof startStore>;

/**
 * The accent and the emoji take more bytes than characters, so a reader that mixed up byte offsets
 * and text offsets would cut these chats wrongly.
 */
const CHATS = [chatOf('a', 'año 🙂'), chatOf('b', 'two', 'three')];
const TEXT = JSON.stringify(CHATS);
const NEW = chatOf('new', 'hi');
const DAMAGED = 'conversations.json is damaged, and not all of it could be read';

const idsOf = (chats: { id: string }[]) => chats.map(({ id }) => id);

// Without a path there is nothing to read or write. The calls must still settle, and must claim
// neither a load nor a failed write.
test('before the data root is known the store does nothing', async () => {
  dataRoot.convFile = null;
  const { store } = storeOn(testContext({ modes: { ZUV_WEB_MODE: true } }));
  await store.loadWithoutPage();
  store.writeConvFull();
  await store.convFlushedRef();
  expect([store.isLoaded(), store.isReadOnly(), store.convWriteFailed()]).toEqual([false, false, false]);
});

// A file that does not exist counts as an empty list and not as a damaged one, so no notice is
// told and the first save creates it.
test('a first run is writable', async () => {
  const { ask, store, file, told } = startStore();
  expect(await ask('conv:load')).toEqual([]);
  expect(await ask('conv:upsert-sync', CHATS[0])).toEqual({ ok: true, error: '' });
  expect([file.chats(), store.isLoaded(), told()]).toEqual([[CHATS[0]], true, []]);
});

const cutIn = (word: string) => TEXT.slice(0, TEXT.indexOf(word));
/**
 * Zero bytes are no blanks to the list reader, so a hole always counts as damage and is not
 * skipped like spaces between elements.
 */
const spoilt = (word: string) => TEXT.replace(word, '\0'.repeat(word.length));

// The third column is what can be saved from the bytes. In the row that ends in a chat, "b" has no
// closing bracket, so it is read message by message: "two" is whole and stays, the cut message
// goes. A hole over the end of "a" leaves its only message open; the reader goes on at the next
// chat start, keeps "a" with no messages, and "b" is untouched. Without its first bytes "a" can't
// be found at all.
test.each<[string, string, Conversation[]]>([
  ['is empty', '', []],
  ['is a record', '{}', []],
  ['is null', 'null', []],
  ['is empty after a power cut', '\0'.repeat(9000), []],
  ['ends in a chat', cutIn('"three'), [chatOf('a', 'año 🙂'), chatOf('b', 'two')]],
  ['ends between two chats', cutIn('{"id":"b"'), [chatOf('a', 'año 🙂')]],
  ['has a hole in a message', spoilt('two"}'), [chatOf('a', 'año 🙂'), chatOf('b', 'three')]],
  ['has a hole over the end of a chat', spoilt('🙂"}]},'), [chatOf('a'), CHATS[1] as Conversation]],
  ['lost its beginning', spoilt('[{"id":"a","ti'), [CHATS[1] as Conversation]],
])('of a file that %s, what can be read is shown, and new work is saved', async (_, stored, served) => {
  const { ask, file, disk, told, context } = startStore({ stored });
  expect(idsOf(await ask('conv:load'))).toEqual(idsOf(served));
  expect(await ask('conv:store-state')).toEqual({ partial: true });
  // Showing a damaged file must not write: until there is new work, the bytes stay exactly as they
  // were found.
  expect([told(), disk.count('writev'), file.text() === stored]).toEqual([[DAMAGED], 0, true]);

  expect(await ask('conv:upsert-sync', NEW)).toEqual({ ok: true, error: '' });
  // The first save replaces the file, but the damaged bytes live on under a second name. The next
  // start then reads a sound list and has nothing to report.
  expect([file.chats(), Object.values(file.beside())]).toEqual([[...served, NEW], [stored]]);
  const next = startStore({ world: context.world });
  expect(idsOf(await next.ask('conv:load'))).toEqual([...idsOf(served), 'new']);
  expect([await next.ask('conv:store-state'), next.told()]).toEqual([{ partial: false }, []]);
});

test('a file that is being written at the start is shown as soon as it is whole', async () => {
  const { ask, file, disk, context, merged } = startStore({ stored: cutIn('"three') });
  // Each read moves the modification time of the file to the count of reads, so the file looks as
  // if another program were still writing it. Its content is then not trusted, and the index stays
  // empty for now.
  disk.see = ({ name, path }) => name === 'read' && path === file.path && utimesSync(path, 1, disk.count('read'));
  expect([await ask('conv:load'), await ask('conv:store-state')]).toEqual([[], { partial: true }]);
  disk.mend();
  file.put(TEXT);
  await context.clock.advance(waits.lookAgain);
  await expect.poll(() => merged().map(({ index }) => idsOf(index))).toEqual([['a', 'b']]);
  expect(await ask('conv:store-state')).toEqual({ partial: false });
});

test('a damaged file is replaced only once it has a second name or a copy', async () => {
  const { ask, file, disk } = startStore({ stored: cutIn('"three') });
  await ask('conv:load');
  // With both the link and the copy failing, `keepDamaged` rejects. The save must then leave the
  // damaged file alone, since replacing it would destroy the only copy.
  disk.see = ({ name }) => {
    if (name === 'link' || name === 'copyFile') throw systemError('ENOSPC');
  };
  await ask('conv:upsert-sync', NEW);
  expect([file.text(), file.beside()]).toEqual([cutIn('"three'), {}]);
  // Now just the link fails, as on a disk that can't give a second name, and `keepDamaged` falls
  // back to `copyWhole`.
  disk.refuse('link', 'EPERM');
  await ask('conv:upsert-sync', NEW);
  expect(Object.values(file.beside())).toEqual([cutIn('"three')]);
});

test.each<[string, (started: Started) => void, string]>([
  ['refuses to be read', ({ disk, file }) => disk.refuse('open', 'EACCES', file.path), 'EACCES'],
  ['is a placeholder', ({ disk, file }) => disk.refuse('read', 'ETIMEDOUT', file.path), 'ETIMEDOUT'],
  [
    'has a folder in its place',
    ({ file }) => [renameSync(file.path, `${file.path}-moved`), mkdirSync(file.path)],
    'conversations.json is not a regular file',
  ],
])('while the file %s, it stays as it is, and new work waits in the profile', async (_, spoil, why) => {
  const first = startStore({ stored: TEXT });
  const { world } = first.context;
  spoil(first);
  expect(await first.ask('conv:load')).toEqual([]);
  expect(await first.ask('conv:store-state')).toEqual({ partial: true });
  expect(await first.ask('conv:upsert-sync', NEW)).toEqual({ ok: true, error: '' });
  // A later change to a chat that already waits must reach the profile too: one entry is expected
  // there, with the new title.
  await first.ask('conv:upsert', { ...NEW, title: 'renamed' });
  expect(await first.store.keepUnsaved()).toBe(true);
  expect(unsavedChats(world)).toEqual([{ ...NEW, title: 'renamed' }]);
  expect([first.store.isReadOnly(), first.store.convWriteFailed()]).toEqual([true, true]);
  expect(first.told()).toEqual([`conversations.json could not be read (${why})`]);

  const next = startStore({ world });
  // The fault lasts beyond the restart, so the index can hold only what the profile kept. The
  // stored chats join it once the file can be read.
  next.disk.refuse('open', 'EACCES', next.file.path);
  expect(idsOf(await next.ask('conv:load'))).toEqual(['new']);
  next.disk.mend();
  // Only the row with the folder made this name. The folder has to go first, because a file can't
  // be renamed onto a directory.
  if (existsSync(`${next.file.path}-moved`)) {
    rmSync(next.file.path, { recursive: true });
    renameSync(`${next.file.path}-moved`, next.file.path);
  }
  await next.context.clock.advance(waits.lookAgain);
  await next.store.convFlushedRef();
  // The chats of the file come first and the waiting one is joined behind them. The profile may be
  // emptied only once the file holds everything, and the page is sent the joined index.
  expect(next.file.chats()).toEqual([...CHATS, { ...NEW, title: 'renamed' }]);
  expect([unsavedChats(world), await next.ask('conv:store-state')]).toEqual([[], { partial: false }]);
  expect(
    next
      .merged()
      .at(-1)
      ?.index.map(({ id }) => id),
  ).toEqual(['a', 'b', 'new']);
});

// The second row makes the file unreadable at the restart too, so the waiting name can't be joined
// during the load and has to be joined at a later look.
test.each([
  ['at once', (_: Started) => {}],
  ['once the file can be read', ({ disk, file }: Started) => disk.refuse('open', 'EACCES', file.path)],
])('a new name that a full disk did not take is there after a restart, %s', async (_, spoil) => {
  const first = startStore({ stored: [{ ...chatOf('a', 'one'), title: 'Presupuesto', updatedAt: 5 }] });
  const index = await first.ask('conv:load');
  first.disk.refuse('writev', 'ENOSPC', first.file.path);
  await first.ask(
    'conv:save-meta',
    index.map((entry) => ({ ...entry, title: 'Archivo' })),
  );
  expect(await first.store.keepUnsaved()).toBe(true);
  const next = startStore({ world: first.context.world });
  spoil(next);
  await next.ask('conv:load');
  next.disk.mend();
  await next.context.clock.advance(waits.lookAgain);
  await next.store.convFlushedRef();
  expect(next.file.chats().map(({ title }) => title)).toEqual(['Archivo']);
});

test('a file over the cap is shown whole, and the work of the day waits in the profile', {
  timeout: 900_000,
}, async () => {
  // A hundred messages of 2 MiB make a chat of about 200 MiB, far over the 1 MiB up to which the
  // list reader parses a chat in one piece.
  const huge = { id: 'huge', messages: Array(100).fill(said('x'.repeat(2 * MiB))) };
  const { ask, store, file, told, context } = startStore({ stored: [...CHATS, huge] });
  expect(idsOf(await ask('conv:load'))).toEqual(['a', 'b', 'huge']);
  expect(await ask('conv:store-state')).toEqual({ partial: false });
  expect(await ask('conv:upsert-sync', NEW)).toEqual({ ok: true, error: '' });
  expect([told(), unsavedChats(context.world)]).toEqual([['too-big'], [NEW]]);
  expect(await store.keepUnsaved()).toBe(true);
  // Deleting the huge chat brings the list back under the cap. The write then goes through, the
  // notice is withdrawn with null, and the profile is emptied.
  await ask('conv:delete-sync', 'huge');
  expect([file.chats(), told(), unsavedChats(context.world)]).toEqual([[...CHATS, NEW], ['too-big', null], []]);
});

test('a drive that is away is neither written to nor taken for an empty history', async () => {
  const { ask, store, file, disk, told, context } = startStore({ stored: TEXT });
  const { root } = context.world;
  dataRoot.rootId = 'zuv-1';
  const id = join(dirname(file.path), 'root-id');
  writeFileSync(id, 'zuv-1');
  await ask('conv:load');
  renameSync(root, `${root}-away`);
  // An empty folder now stands where the drive was, without the `root-id` file. A check for the
  // mere existence of the path would take it for the data root and write a list with nothing but
  // the new chat.
  mkdirSync(dirname(file.path), { recursive: true });
  await ask('conv:upsert', NEW);
  expect(await store.keepUnsaved()).toBe(true);
  expect([readdirSync(dirname(file.path)), told(), unsavedChats(context.world)]).toEqual([[], [], [NEW]]);

  const next = startStore({ world: context.world });
  dataRoot.rootId = 'zuv-1';
  expect(idsOf(await next.ask('conv:load'))).toEqual(['new']);
  expect([await next.ask('conv:store-state'), next.told()]).toEqual([{ partial: true }, []]);
  rmSync(root, { recursive: true });
  renameSync(`${root}-away`, root);
  // `disk` comes from the first start, so the count shows that the first store writes nothing
  // more; the joined list is the work of the second.
  const writes = disk.count('writev');
  await next.context.clock.advance(waits.lookAgain);
  await next.store.convFlushedRef();
  expect([next.file.chats(), disk.count('writev')]).toEqual([[...CHATS, NEW], writes]);
  // Later tests have no `root-id` file, so the expected id has to be cleared again.
  dataRoot.rootId = '';
});

// The list itself is sound and only bytes behind its end are wrong: the reader reports damage but
// nothing partial. So no notice is told, and the file is tidied without waiting for a save. The
// title shows the row's index instead of the unprintable bytes.
test.each(['"}]}]', '\0'.repeat(65_535)])('stray bytes are cut off, after a copy was made (%#)', async (stray) => {
  const { ask, store, file, told, context } = startStore({ stored: TEXT + stray });
  expect(idsOf(await ask('conv:load'))).toEqual(['a', 'b']);
  await store.convFlushedRef();
  expect([file.text(), file.beside(), told()]).toEqual([
    TEXT,
    { [`corrupt-${context.clock.now()}`]: TEXT + stray },
    [],
  ]);
});

// The two bytes of `[]` stand over `[{`, so "a" has lost its opening brace and can't be
// recognised. The reader ends the empty list at offset 2, searches on behind it and finds "b"
// whole.
test('a shorter list that was written over a longer one does not hide what that one still holds', async () => {
  const { ask, file } = startStore({ stored: `[]${TEXT.slice(2)}` });
  await ask('conv:load');
  await ask('conv:upsert-sync', NEW);
  expect(file.chats()).toEqual([CHATS[1], NEW]);
});

// The twins of "a" fold into one chat with the messages of the first and the title of the second.
// Elements without an id are kept apart as strays and written behind the chats. The search must
// also cope with messages that are null, a number or no list.
test('elements that are no chats stay in the file and out of the index, and a chat that stands twice is one', async () => {
  const odd = [
    { id: 'a', messages: [null, 7] },
    { id: 'b', messages: 'none' },
    { id: 'a', title: 'twin' },
  ];
  const { ask, file } = startStore({ stored: [null, ...odd, { title: 'no id' }] });
  const index = await ask('conv:load');
  expect(idsOf(index)).toEqual(['a', 'b']);
  expect(await ask('conv:search', 'x')).toEqual([]);
  expect(await ask('conv:save-meta', index)).toEqual({ ok: true });
  expect(file.chats()).toMatchObject([{ ...odd[0], title: 'twin' }, odd[1], null, { title: 'no id' }]);
});

test('a moved root is followed, and its note goes only after the write', async () => {
  const { ask, store, disk, file, context } = startStore({ stored: [{ id: 'a', folder: '/old/work' }] });
  const note = join(context.profile, 'zuv-root-moved-convs');
  noteRootMoved(context, '/old');
  dataRoot.zuvRootMovedConv = '/old';
  // The new list can't take the place of the old one while renames fail. The note must outlive
  // that: if it went first, a restart would find the old paths and no longer know what to change
  // them to.
  disk.refuse('rename');
  const folder = join(context.world.root, 'work');
  expect(await ask('conv:load')).toMatchObject([{ folder }]);
  await store.convFlushedRef();
  expect(existsSync(note)).toBe(true);
  disk.mend();
  await store.convFlushedRef();
  expect([file.chats(), existsSync(note), dataRoot.zuvRootMovedConv]).toEqual([[{ id: 'a', folder }], false, '']);
});

// The file itself holds no old path here, so its load needs no rewrite. The move must still not be
// forgotten, because "b" waits in the profile with `/old/work` and is joined afterwards.
test('chats that wait in the profile follow the root too', async () => {
  const first = startStore({ stored: [{ id: 'a' }] });
  first.disk.refuse('writev', 'ENOSPC', first.file.path);
  await first.ask('conv:upsert-sync', { id: 'b', folder: '/old/work' });
  const { ask, store, context } = startStore({ world: first.context.world });
  noteRootMoved(context, '/old');
  dataRoot.zuvRootMovedConv = '/old';
  expect(await ask('conv:load')).toMatchObject([{ id: 'a' }, { id: 'b', folder: join(context.world.root, 'work') }]);
  // Its write forgets the old root, also that of the next test.
  await store.convFlushedRef();
});

// A reload with a moved root empties the list in memory and reads the file anew. That is only
// possible once the writer is settled; otherwise a chat saved since the first load would be lost.
test('a restored export copy is followed at the next load, with what was saved meanwhile', async () => {
  const { ask, store, file, context } = startStore({ stored: [{ id: 'a', folder: '/old/work' }] });
  await ask('conv:load');
  await ask('conv:upsert-sync', NEW);
  dataRoot.zuvRootMovedConv = '/old';
  const folder = join(context.world.root, 'work');
  expect(await ask('conv:load')).toMatchObject([{ id: 'a', folder }, { id: 'new' }]);
  await store.convFlushedRef();
  expect([file.chats(), dataRoot.zuvRootMovedConv]).toEqual([[{ id: 'a', folder }, NEW], '']);
});

// Each of these uses the store before a page has asked for the index, so the file has to be loaded
// first. An empty index in particular must not be read as the deletion of everything.
test.each<[string, (started: Started) => unknown]>([
  ['a write', ({ store }) => store.writeConvFull()],
  ['a save', ({ ask }) => ask('conv:upsert', { id: 'a', title: 'renamed' })],
  ['a verified save', ({ ask }) => ask('conv:upsert-sync', { id: 'a' })],
  ['a deletion', ({ ask }) => ask('conv:delete-sync', 'unknown')],
  ['an empty index', ({ ask }) => ask('conv:save-meta', [])],
])('%s before any load keeps the stored chats', async (_, act) => {
  const started = startStore({ stored: TEXT });
  await act(started);
  await started.store.convFlushedRef();
  expect(started.disk.count('rename', 'conversations.json')).toBe(1);
  expect(started.file.chats().map(({ messages }) => messages)).toEqual(CHATS.map(({ messages }) => messages));
});

test('the page hears of the damage that a load without it has met', async () => {
  const { ask, store, told } = startStore({ stored: cutIn('"three') });
  await store.loadWithoutPage();
  // The earlier load may have told its notice already, so only what comes after the page's arrival
  // is compared.
  const before = told().length;
  expect(idsOf(await ask('conv:load'))).toEqual(['a', 'b']);
  expect(told().slice(before)).toEqual([DAMAGED]);
});

test.each(['pending', 'failed'])('a reload keeps a change whose write is %s', async (how) => {
  const { ask, store, disk, file } = startStore({ stored: TEXT });
  await ask('conv:load');
  if (how === 'failed') disk.refuse('writev');
  // Neither save is awaited, so the reload runs across both. Its answer is built from the list
  // after the look at the file, which is why "during" is in it too.
  void ask('conv:upsert', chatOf('before'));
  const reloading = ask('conv:load');
  void ask('conv:upsert', chatOf('during'));
  expect(idsOf(await reloading)).toEqual(['a', 'b', 'before', 'during']);
  await store.convFlushedRef();
  // In the failed row the first flush can't write. The change has to stay pending, so that the
  // second flush delivers it after the disk is mended.
  disk.mend();
  await store.convFlushedRef();
  expect(idsOf(file.chats())).toEqual(['a', 'b', 'before', 'during']);
});

test('a reload merges an older file that was put back, or that cannot be read', async () => {
  const { ask, disk, file } = startStore({ stored: TEXT });
  await ask('conv:load');
  await ask('conv:upsert-sync', NEW);
  // The older file lacks the new chat. That must not count as a deletion, neither while the file
  // is unreadable nor once it can be read.
  file.put(TEXT);
  disk.refuse('open', 'EACCES', file.path);
  expect(idsOf(await ask('conv:load'))).toEqual(['a', 'b', 'new']);
  disk.mend();
  expect(idsOf(await ask('conv:load'))).toEqual(['a', 'b', 'new']);
  await ask('conv:upsert-sync', { id: 'a' });
  expect(file.chats()).toEqual([...CHATS, NEW]);
});

// A write that created missing folders would leave a second, nearly empty data root at the old
// place. The write fails instead, and the list in memory goes on serving the page.
test('a data root that was moved away is not made anew, and its chats stay on show', async () => {
  const { ask, store, context } = startStore({ stored: TEXT });
  await ask('conv:load');
  await ask('conv:upsert-sync', chatOf('confirmed'));
  const { root } = context.world;
  renameSync(root, `${root}-moved`);
  expect(idsOf(await ask('conv:load'))).toEqual(['a', 'b', 'confirmed']);
  await store.convFlushedRef();
  expect([existsSync(root), store.convWriteFailed()]).toEqual([false, true]);
});
