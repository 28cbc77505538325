import { existsSync, mkdirSync, renameSync, rmSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { chatOf, said, startStore, storeOn } from '../../../test/conversations.ts';
import { systemError } from '../../../test/faults.ts';
import { dataRoot, noteRootMoved } from '../../workspaces/main/index.ts';
import { CONV_MAX } from './store-file.ts';

type Started = ReturnType<typeof startStore>;

const CHATS = [chatOf('a', 'año 🙂'), chatOf('b', 'two')];
const TEXT = JSON.stringify(CHATS);
const UNREPAIRABLE = 'conversations.json could not be parsed or repaired';

const idsOf = (chats: { id: string }[]) => chats.map(({ id }) => id);

test('before the data root is known the store does nothing', async () => {
  dataRoot.convFile = null;
  const { store } = storeOn(testContext({ modes: { ZUV_WEB_MODE: true } }));
  await store.loadWithoutPage();
  store.writeConvFull();
  await store.convFlushedRef();
  expect([store.isLoaded(), store.isReadOnly(), store.convWriteFailed()]).toEqual([false, false, false]);
});

test('a first run is writable', async () => {
  const { ask, store, file, told } = startStore();
  expect(await ask('conv:load')).toEqual([]);
  expect(await ask('conv:upsert-sync', CHATS[0])).toEqual({ ok: true, error: '' });
  expect([file.chats(), store.isLoaded(), told()]).toEqual([[CHATS[0]], true, []]);
});

test.each<[string, (started: Started) => void, string, string[]]>([
  ['an empty file', ({ file }) => file.put(''), UNREPAIRABLE, []],
  ['a record', ({ file }) => file.put('{}'), UNREPAIRABLE, []],
  ['null', ({ file }) => file.put('null'), UNREPAIRABLE, []],
  ['a truncated file', ({ file }) => file.put(TEXT.slice(0, -9)), UNREPAIRABLE, []],
  ['an empty list before stray bytes', ({ file }) => file.put(`[]${TEXT.slice(2)}`), UNREPAIRABLE, []],
  [
    'too many stray bytes',
    ({ file }) => file.put(TEXT + 'ñ'.repeat(32_768)),
    'the repair discarded 64 KB — too much to adopt on disk',
    ['a', 'b'],
  ],
  [
    'a repair without its copy',
    ({ file, disk }) => [file.put(`${TEXT}x`), disk.refuse('copyFile', 'ENOSPC')],
    'the original could not be backed up before repair',
    ['a', 'b'],
  ],
  [
    'an unreadable file',
    ({ disk }) => disk.refuse('read', 'EACCES'),
    'conversations.json could not be read (EACCES)',
    [],
  ],
  [
    'a folder',
    ({ file }) => [rmSync(file.path), mkdirSync(file.path)],
    'conversations.json could not be read (conversations.json is not a regular file)',
    [],
  ],
  [
    'one byte too many',
    ({ file }) => truncateSync(file.path, CONV_MAX + 1),
    'conversations.json is 192 MB, over the 192 MB safety cap',
    [],
  ],
])('%s makes the store read-only until a load succeeds', async (_, spoil, why, served) => {
  const started = startStore({ stored: TEXT });
  const { ask, store, disk, file, told, logged } = started;
  spoil(started);
  expect(idsOf(await ask('conv:load'))).toEqual(served);
  expect(await ask('conv:store-state')).toEqual({ partial: true });

  expect(await ask('conv:upsert', chatOf('new', 'hi'))).toEqual({ ok: true });
  expect(await ask('conv:get', 'new')).toEqual([said('hi')]);
  const refused = { ok: false, error: 'store_read_only' };
  expect(await ask('conv:upsert-sync', chatOf('new'))).toEqual(refused);
  expect(await ask('conv:delete-sync', 'a')).toEqual(refused);
  expect(await ask('conv:save-meta', [])).toEqual(refused);
  await store.convFlushedRef();
  expect(disk.count('writev')).toBe(0);
  expect(told()).toEqual([why]);
  expect(logged()).toEqual([
    `conv store READ-ONLY — ${why} (the file on disk is untouched; ZUV will not write to it until it loads cleanly)`,
  ]);

  disk.mend();
  rmSync(file.path, { recursive: true });
  file.put(TEXT);
  expect(idsOf(await ask('conv:load'))).toEqual(['a', 'b']);
  expect(await ask('conv:store-state')).toEqual({ partial: false });
});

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

test('elements that are no chats stay in the file and out of the index', async () => {
  const odd = [
    { id: 'a', messages: [null, 7] },
    { id: 'b', messages: 'none' },
    { id: 'a', title: 'twin' },
  ];
  const { ask, file } = startStore({ stored: [null, ...odd, { title: 'no id' }] });
  const index = await ask('conv:load');
  expect(idsOf(index)).toEqual(['a', 'b', 'a']);
  expect(await ask('conv:search', 'x')).toEqual([]);
  expect(await ask('conv:save-meta', index)).toEqual({ ok: true });
  expect(file.chats()).toMatchObject([...odd, null, { title: 'no id' }]);
});

test('a moved root is followed, and its note goes only after the write', async () => {
  const { ask, store, disk, file, context } = startStore({ stored: [{ id: 'a', folder: '/old/work' }] });
  const note = join(context.profile, 'zuv-root-moved-convs');
  noteRootMoved(context, '/old');
  dataRoot.zuvRootMovedConv = '/old';
  disk.refuse('rename');
  const folder = join(context.world.root, 'work');
  expect(await ask('conv:load')).toMatchObject([{ folder }]);
  await store.convFlushedRef();
  expect(existsSync(note)).toBe(true);
  disk.mend();
  await store.convFlushedRef();
  expect([file.chats(), existsSync(note), dataRoot.zuvRootMovedConv]).toEqual([[{ id: 'a', folder }], false, '']);
});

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
  expect(started.disk.count('rename')).toBe(1);
  expect(started.file.chats().map(({ messages }) => messages)).toEqual(CHATS.map(({ messages }) => messages));
});

test('the page takes over a list loaded without it, and hears what it missed', async () => {
  const { ask, store, file, told } = startStore({ stored: TEXT + 'x'.repeat(70_000) });
  await store.loadWithoutPage();
  const before = told().length;
  expect(idsOf(await ask('conv:load'))).toEqual(['a', 'b']);
  expect(told().slice(before)).toEqual(['the repair discarded 68 KB — too much to adopt on disk']);
  expect(Object.keys(file.beside())).toHaveLength(1);
});

test.each(['pending', 'failed'])('a reload keeps a change whose write is %s', async (how) => {
  const { ask, store, disk, file } = startStore({ stored: TEXT });
  await ask('conv:load');
  if (how === 'failed') disk.refuse('writev');
  void ask('conv:upsert', chatOf('before'));
  const reloading = ask('conv:load');
  void ask('conv:upsert', chatOf('during'));
  expect(idsOf(await reloading)).toEqual(['a', 'b', 'before', 'during']);
  await store.convFlushedRef();
  disk.mend();
  await store.convFlushedRef();
  expect(idsOf(file.chats())).toEqual(['a', 'b', 'before', 'during']);
});

test('a reload takes a restored older file, and keeps what was confirmed since beside it', async () => {
  const { ask, file, told } = startStore({ stored: TEXT });
  await ask('conv:load');
  await ask('conv:upsert-sync', chatOf('confirmed'));
  const confirmed = file.text();
  file.put(TEXT);
  expect(idsOf(await ask('conv:load'))).toEqual(['a', 'b']);
  expect([Object.values(file.beside()), told()]).toEqual([[confirmed], ['replaced']]);
});

test('a reload that cannot read the file put in its place keeps what was confirmed too', async () => {
  const { ask, disk, file } = startStore({ stored: TEXT });
  await ask('conv:upsert-sync', chatOf('confirmed'));
  await ask('conv:load');
  const confirmed = file.text();
  file.put(TEXT);
  disk.see = ({ name, path }) => {
    if (name === 'open' && path === file.path) throw systemError('EACCES');
  };
  expect(await ask('conv:load')).toEqual([]);
  expect(Object.values(file.beside())).toEqual([confirmed]);
});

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
