/*
 * Sends requests to a chat store through its channels and compares the answers with what the file
 * then holds. The store starts from three chats with a thread each, and faults are planted in its
 * disk: a refusal lasts until the disk is mended, while a one-time hook acts inside a single
 * operation. Such a hook also slips further requests in while a write is still undecided. What a
 * plain request leaves to be written needs a flush before the file is compared.
 */
import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { chatOf, said, startStore } from '../../../test/conversations.ts';
import { systemError } from '../../../test/faults.ts';

/**
 * A and C share a folder and B lies in one below it, so a deletion of /x shows that the path has
 * to match exactly.
 */
const A = { ...chatOf('a', 'one'), folder: '/x', userStopped: 1 };
const B = { ...chatOf('b', 'two'), folder: '/x/y', model: 'own' };
const C = { ...chatOf('c', 'three'), folder: '/x' };
const PROVEN = { ok: true, error: '' };
const NOT_ON_DISK = { ok: false, error: 'not_on_disk' };

async function loaded() {
  const started = startStore({ stored: [A, B, C] });
  for (const { id } of [A, B, C]) started.threads.set(id, `thread ${id}`);
  await started.ask('conv:load');
  return started;
}

type Loaded = Awaited<ReturnType<typeof loaded>>;

/** The disk of the chats stays full for this write, and that of the profile too. */
function failWriteDuring({ disk }: Loaded, meanwhile: () => unknown): void {
  // The second hook is set from inside the first, so it catches the next write and not this one.
  // The requests of meanwhile are made before the error is thrown, while the outcome of the first
  // write is still open.
  disk.once('writev', () => {
    disk.once('writev', () => {
      throw systemError('ENOSPC');
    });
    meanwhile();
    throw systemError('ENOSPC');
  });
}

test('a save merges by key, and its proofs are checked but not stored', async () => {
  const { ask, file } = await loaded();
  const messages = [said('done', { appRk: 'a|1' })];
  // Three kinds of value meet here: undefined leaves the stored title, null removes userStopped,
  // and a list replaces the messages. The proofs are compared with the file and dropped.
  const patch = { id: 'a', title: undefined, userStopped: null, messages, verifyRk: 'a|1', verifyTasks: [] };
  expect(await ask('conv:upsert-sync', patch)).toEqual(PROVEN);
  await ask('conv:upsert', { id: 'new', userStopped: null, verifyRk: 'a|1' });
  expect(await ask('conv:upsert-sync', { id: 'a', verifyRk: 'a|2' })).toEqual(NOT_ON_DISK);
  expect(file.chats()).toEqual([{ id: 'a', title: 'A', messages, folder: '/x' }, B, C, { id: 'new' }]);
  await expect(ask('conv:upsert', { title: 'no id' })).rejects.toThrow();
});

test.each(['writev', 'fsync', 'rename'])('a stored chat is not confirmed when %s fails', async (operation) => {
  const { ask, disk } = await loaded();
  disk.refuse(operation);
  expect(await ask('conv:upsert-sync', { id: 'a', userStopped: null })).toEqual(NOT_ON_DISK);
});

test.each([
  ['an older copy', [A], false],
  ['the new chat among others', [C, { ...A, title: 'new' }], true],
])('a read-back that finds %s answers by what it finds', async (_, foreign, ok) => {
  const { ask, store, disk, file } = await loaded();
  // The file is swapped at the fsync of a path ending in .zuv, so the read-back meets foreign
  // content. What counts is the chat that was saved: a list without B and in another order still
  // proves it.
  disk.see = ({ name, path }) => {
    if (name !== 'fsync' || !path.endsWith('.zuv')) return;
    disk.mend();
    file.put(foreign);
  };
  expect(await ask('conv:upsert-sync', { id: 'a', title: 'new' })).toEqual(ok ? PROVEN : NOT_ON_DISK);
  await store.convFlushedRef();
  expect(file.chats()).toContainEqual({ ...A, title: 'new' });
});

test.each([
  ['conv:delete', 'a', [B, C], ['a']],
  ['conv:delete-sync', 'a', [B, C], ['a']],
  ['conv:delete-folder', '/x', [B], ['a', 'c']],
] as const)('%s takes chat and thread', async (channel, what, left, dead) => {
  const { ask, store, file, threads } = await loaded();
  expect(await ask(channel, what)).toMatchObject({ ok: true });
  await store.convFlushedRef();
  expect([file.chats(), [...store.deadConvs], [...threads.keys()]]).toEqual([left, dead, left.map(({ id }) => id)]);
});

// Each row names what happens while the deletion of b is being written, and the list that must
// remain. Where b comes back it takes its old place, and a save that carried just a title gets the
// rest of b with it. Another deletion that succeeds keeps b away, though the first one failed.
test.each<[string, (started: Loaded) => unknown, object[]]>([
  [
    'a save of another chat',
    ({ ask }) => ask('conv:upsert', { id: 'c', title: 'new' }),
    [A, B, { ...C, title: 'new' }],
  ],
  ['a save of this one', ({ ask }) => ask('conv:upsert', { id: 'b', title: 'new' }), [A, { ...B, title: 'new' }, C]],
  ['a plain deletion', ({ ask }) => ask('conv:delete', 'b'), [A, C]],
  ['a deletion of its folder', ({ ask }) => ask('conv:delete-folder', '/x/y'), [A, C]],
  ['a second try that works', ({ ask }) => ask('conv:delete-sync', 'b'), [A, C]],
  ['a second try that fails', ({ ask, disk }) => [disk.refuse('writev'), ask('conv:delete-sync', 'b')], [A, B, C]],
])('a failed verified deletion is undone, but not %s meanwhile', async (_, meanwhile, expected) => {
  const started = await loaded();
  const { ask, store, disk, file, threads } = started;
  failWriteDuring(started, () => meanwhile(started));
  expect(await ask('conv:delete-sync', 'b')).toEqual({ ok: false, error: 'still_on_disk' });
  await store.convFlushedRef();
  disk.mend();
  await ask('conv:upsert-sync', { id: 'a' });
  const isBack = expected.length === 3;
  expect([file.chats(), store.deadConvs.has('b'), threads.has('b')]).toEqual([expected, !isBack, isBack]);
});

test('the index decides order, names and which chats stay', async () => {
  const { ask, store, file, threads } = await loaded();
  const meta = { title: 'named', titleCustom: true, updatedAt: 5 };
  // The entry for b replaces all but the messages: its folder and model are absent here and
  // vanish, the 1 becomes true, and state is not stored. The null is skipped, and the unknown id
  // gets an empty chat.
  const index = [{ id: 'b', ...meta, titleCustom: 1, state: 'errored' }, null, { id: 'new', ...meta }];
  expect(await ask('conv:save-meta', index)).toEqual({ ok: true });
  expect(await ask('conv:save-meta', undefined)).toMatchObject({ ok: false });
  expect(file.chats()).toEqual([
    { id: 'b', messages: B.messages, ...meta },
    { id: 'new', messages: [], ...meta },
  ]);
  // Chats a and c fell out of the index and lost their threads, but that is no deletion, so no id
  // is marked dead.
  expect(store.deadConvs.size).toBe(0);
  expect([...threads.keys()]).toEqual(['b']);
});

test('a failed index is undone, and what happened meanwhile stays', async () => {
  const started = await loaded();
  const { ask, store, file } = started;
  await ask('conv:upsert-sync', chatOf('deleted'));
  const messages = [said('later')];
  failWriteDuring(started, () => {
    void ask('conv:upsert', { id: 'c', messages, updatedAt: 9 });
    void ask('conv:upsert', chatOf('added'));
    void ask('conv:delete', 'deleted');
  });
  const index = [{ id: 'c', title: 'renamed', updatedAt: 1 }, { id: 'shell' }, { id: 'b' }];
  expect(await ask('conv:save-meta', index)).toEqual({ ok: false, error: 'no se pudo escribir el almacén de chats' });
  await store.convFlushedRef();
  expect(file.chats()).toEqual([A, B, { ...C, messages, updatedAt: 9 }, chatOf('added')]);
  expect(started.threads.get('a')).toBe('thread a');
});

test.each(['lands', 'fails too'])(
  'after a failed index, a second that repeats it and %s decides alone',
  async (how) => {
    const started = await loaded();
    const { ask, store, disk, file } = started;
    const index = ['c', 'shell', 'a'].map((id) => ({ id, title: 'renamed' }));
    let second: Promise<{ ok: boolean }> | undefined;
    failWriteDuring(started, () => {
      // This index arrives while the first is not yet on disk. If both fail, the way back must
      // lead to A, B and C, and not to what the first one had made of them.
      second = ask('conv:save-meta', index);
      if (how === 'fails too') disk.refuse('writev');
    });
    expect((await ask('conv:save-meta', index)).ok).toBe(false);
    expect((await second)?.ok).toBe(how === 'lands');
    await store.convFlushedRef();
    disk.mend();
    await store.convFlushedRef();
    expect(file.chats()).toMatchObject(how === 'lands' ? index : [A, B, C]);
  },
);

test('a title that a save confirmed outlasts the failed index that had it first', async () => {
  const started = await loaded();
  const { ask, store, file } = started;
  let saving: Promise<unknown> | undefined;
  failWriteDuring(started, () => {
    // The index has already given the chat this title, so the save brings nothing new. It still
    // has to hold the title in its own right when the index is undone.
    saving = ask('conv:upsert-sync', { id: 'a', title: 'renamed' });
  });
  await ask('conv:save-meta', [{ ...A, title: 'renamed' }, B, C]);
  expect(await saving).toEqual(PROVEN);
  await store.convFlushedRef();
  expect(file.chats()).toEqual([{ ...A, title: 'renamed' }, B, C]);
});

test('questions about the file wait for a plain save, and ask the file itself', async () => {
  const { ask, disk, file } = await loaded();
  const lined = { id: 'd', messages: ['k2', 'k1', 'k2', 'late'].map((appRk) => said('', { appRk })) };
  void ask('conv:upsert', lined);
  // Both k1 and k2 and the 4998 others make 5000 usable keys, so late comes after the limit and is
  // not found, though the file has it. The answer follows the order of the messages and names k2
  // once.
  const keys = ['', 7, 'k1', 'k2', ...Array.from({ length: 4998 }, (_, n) => `other${n}`), 'late'];
  expect(await ask('conv:lines-on-disk', keys)).toEqual({ ok: true, lines: ['k2', 'k1'] });
  expect(await ask('conv:exists-sync', 'd')).toEqual({ ok: true, exists: true, conversation: lined });

  const both = async () => [await ask('conv:lines-on-disk', ['k1']), await ask('conv:exists-sync', 'd')];
  const absent = { exists: false, conversation: null };
  file.put([A]);
  expect(await both()).toEqual([
    { ok: true, lines: [] },
    { ok: true, ...absent },
  ]);
  disk.refuse('read');
  expect(await both()).toEqual([
    { ok: false, error: 'error', lines: [] },
    { ok: false, ...absent },
  ]);
  disk.mend();
  file.put('[{');
  const failure = { ok: false, error: 'conversations.json is damaged' };
  expect(await both()).toEqual([{ ...failure, lines: [] }, failure]);
  // A file that is gone holds no lines, but it is no proof that a chat is absent, hence ok is
  // false for the second question.
  rmSync(file.path);
  expect(await both()).toEqual([
    { ok: true, lines: [] },
    { ok: false, ...absent },
  ]);
});

test('a search counts messages, puts most first, and lets other work in', async () => {
  // The match begins at 43, after 40 letters and three blanks. The 30 characters before it are 27
  // letters and those blanks, which shrink to one space; the 40 after its five are the second word
  // with its two spaces, 7, and 33 letters.
  const long = `${'a'.repeat(40)} \n ÁRBOL árbol ${'b'.repeat(60)}`;
  const twice = { id: 'twice', messages: [said('árbol', { _system: true }), said('', { text: long }), said('árbol')] };
  const once = Array.from({ length: 60 }, (_, n) => chatOf(`c${n}`, 'un árbol, árbol', 'nada'));
  const { ask } = startStore({ stored: [...once, twice] });
  let interrupted = false;
  // An immediate can run only if the search gives up its turn before it is done.
  setImmediate(() => {
    interrupted = true;
  });
  const hits = await ask('conv:search', ' Árbol ');
  const snippet = `${'a'.repeat(27)} ÁRBOL árbol ${'b'.repeat(33)}`;
  // The system message does not count, and the two words in the long one count once, hence 2. Of
  // the 61 chats that match, 50 are given, and the one stored last leads.
  expect(hits[0]).toEqual({ id: 'twice', title: 'Chat', folder: null, snippet, count: 2 });
  expect([hits.length, hits[1]?.id, hits[1]?.count, interrupted]).toEqual([50, 'c0', 1, true]);
  expect(await ask('conv:search', '  ')).toEqual([]);
});
