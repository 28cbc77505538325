/*
 * Finds out when a checkpoint that repeats an earlier one may be answered without the disk. Disk
 * operations are counted around the requests, so a count of reads and writes that stays the same
 * means that the answer came from memory. Several tests begin with one checkpoint already made,
 * then disturb the store, the file or the disk and send the same request again.
 */
import { readdirSync, renameSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { chatOf, startStore } from '../../../test/conversations.ts';
import { MiB } from '../../base/sizes.ts';
import type { SentConversation } from '../channels.ts';
import { createSentLists } from '../record/sent-lists.ts';

const REQUEST = { ...chatOf('a', 'one'), verifyTasks: [] };
const NOT_DURABLE = 'El historial no tiene un guardado durable';

async function checkpointed(request: object = REQUEST, web = true) {
  const started = startStore({ web });
  const { ask, disk } = started;
  await ask('conv:load');
  const checkpoint = (sent = request) => ask('conv:upsert-sync', sent, { webCheckpoint: true });
  async function goesToDisk(sent = request): Promise<boolean> {
    // Reads count as well, since a save is proven by reading the file back.
    const before = disk.count('writev') + disk.count('read');
    expect(await checkpoint(sent)).toEqual({ ok: true, error: '' });
    return disk.count('writev') + disk.count('read') > before;
  }
  await checkpoint();
  return { ...started, checkpoint, goesToDisk };
}

type Checkpointed = Awaited<ReturnType<typeof checkpointed>>;

test.each<[string, (started: Checkpointed) => unknown]>([
  ['a pending save of another chat', ({ ask }) => void ask('conv:upsert', chatOf('b'))],
  ['a save of this chat', ({ ask }) => ask('conv:upsert-sync', chatOf('a', 'other'))],
  ['a checkpoint that differs', async ({ goesToDisk }) => expect(await goesToDisk(chatOf('a', 'one'))).toBe(true)],
  ['a deletion', ({ ask }) => ask('conv:delete-sync', 'a')],
  ['an edit', ({ store }) => store.editEach(() => 1)],
  ['a reload', ({ ask }) => ask('conv:load')],
  ['a touch', ({ file }) => utimesSync(file.path, 1, 1)],
  ['a rewrite', ({ file }) => file.put([])],
])('a repeated checkpoint skips the disk, but not after %s', async (_, disturb) => {
  const started = await checkpointed();
  // Another file in the same folder leaves the remembered proof valid; a touch of the chats file
  // itself does not.
  writeFileSync(`${started.file.path}-neighbour`, '');
  expect(await started.goesToDisk()).toBe(false);
  await disturb(started);
  expect([await started.goesToDisk(), await started.goesToDisk()]).toEqual([true, false]);
});

test('a page that saves an untouched chat again and again reaches the disk no more, whatever its messages', async () => {
  const { ask, disk } = startStore({ web: true });
  await ask('conv:load');
  const page = createSentLists();
  const chat = chatOf('a', 'one', 'two');
  async function save() {
    const before = disk.count('writev') + disk.count('read');
    // As the page tells them of an agent at work.
    const proofs = { verifyQueue: undefined, verifyRk: undefined, verifyTasks: [] };
    const send = (sent: SentConversation) => ask('conv:upsert-sync', { ...sent, ...proofs }, { webCheckpoint: true });
    expect(await page.save({ ...chat, messages: chat.messages ?? [] }, send)).toEqual({ ok: true, error: '' });
    return disk.count('writev') + disk.count('read') > before;
  }
  // A hit needs the same text to the letter. The second request of the page still goes to the
  // disk, and the third is the first that repeats the one before it.
  expect([await save(), await save(), await save(), await save()]).toEqual([true, true, false, false]);
  Object.assign(chat.messages?.[1] ?? {}, { _hidden: true });
  expect([await save(), await save(), await save()]).toEqual([true, true, false]);
});

test('chats that are saved together prove each other, though they arrive one after another', async () => {
  const { ask, disk } = startStore({ web: true });
  await ask('conv:load');
  async function saveAll(): Promise<boolean> {
    const before = disk.count('writev');
    // The saves start up to 8 ms apart, so they do not arrive in one turn. A proof holds just for
    // the file that gave it, so a late save that wrote alone would spoil the proofs of the earlier
    // ones.
    const saves = Array.from({ length: 9 }, async (_, at) => {
      await new Promise((resolve) => setTimeout(resolve, at));
      return ask('conv:upsert-sync', { ...chatOf(`c${at}`, 'one'), verifyTasks: [] }, { webCheckpoint: true });
    });
    expect(await Promise.all(saves)).toEqual(Array(9).fill({ ok: true, error: '' }));
    return disk.count('writev') > before;
  }
  expect([await saveAll(), await saveAll(), await saveAll()]).toEqual([true, false, false]);
});

// An empty queue list is still a list, so that request gets no key. The 32 MiB of letters exceed
// the limit by the rest of the JSON around them.
test.each<[string, () => object, boolean]>([
  ['with queue proofs', () => ({ ...REQUEST, verifyQueue: [] }), true],
  ['of more than 32 MiB', () => chatOf('a', 'x'.repeat(32 * MiB)), true],
  ['on the desktop', () => REQUEST, false],
])('a checkpoint %s is never remembered', { timeout: 60_000 }, async (_, request, web) => {
  const { goesToDisk } = await checkpointed(request(), web);
  expect(await goesToDisk()).toBe(true);
});

test.each(['same turn', 'writev', 'read'])('a checkpoint overtaken by a save (%s) is not remembered', async (when) => {
  const { ask, store, disk, checkpoint, goesToDisk } = await checkpointed(chatOf('b'));
  const overtake = () => void ask('conv:upsert', chatOf('a', 'later'));
  // No disk operation is called "same turn", so in that row the hook stays idle and the save is
  // sent by hand below, right after the checkpoint.
  disk.once(when, overtake);
  const saving = checkpoint(REQUEST);
  if (when === 'same turn') overtake();
  expect((await saving).ok).toBe(true);
  await store.convFlushedRef();
  // The checkpoint was proven and said so, but the later save had changed the generation by then,
  // so its receipt was not remembered.
  expect(await goesToDisk(REQUEST)).toBe(true);
});

test('a file that changes under the read-back proves nothing', async () => {
  const { disk, file, checkpoint } = await checkpointed();
  // Chat b was not saved before, so the request cannot be answered from memory and has to read.
  // The touch then makes the identities before and after the read differ.
  disk.once('read', () => utimesSync(file.path, 1, 1));
  expect(await checkpoint(chatOf('b'))).toEqual({ ok: false, error: 'Conversation store changed during verification' });
});

test('after a failed write nothing counts as durable until one succeeds', async () => {
  const { ask, store, disk, checkpoint } = await checkpointed();
  disk.refuse('fsync');
  await ask('conv:upsert', chatOf('b'));
  await expect(store.convFlushedRef()).rejects.toThrow(NOT_DURABLE);
  // The first of these repeats a remembered checkpoint, which would be a hit if the failed write
  // had not come between.
  const answers = [await checkpoint(), await ask('conv:delete-sync', 'a'), await ask('conv:lines-on-disk', ['k'])];
  expect(answers).toMatchObject(Array(3).fill({ ok: false, error: NOT_DURABLE }));
  disk.mend();
  await store.convFlushedRef();
  // The deletion that was refused has left chat a in place.
  expect(await ask('conv:exists-sync', 'a')).toMatchObject({ exists: true });
});

test('a file that cannot be read is not durable', async () => {
  const { ask, store, disk, file } = startStore({ web: true, stored: [] });
  disk.refuse('open', 'EACCES', file.path);
  await ask('conv:load');
  await expect(store.convFlushedRef()).rejects.toThrow(NOT_DURABLE);
});

test('no write follows a link on the way to the file', async () => {
  const { file, checkpoint, context } = await checkpointed();
  const { root } = context.world;
  const before = file.text();
  renameSync(root, `${root}-elsewhere`);
  // The link leads to the same folder, so the file could be reached as before. The checkpoint is
  // refused all the same, and no temporary file remains beside the chats.
  symlinkSync(`${root}-elsewhere`, root);
  expect(await checkpoint()).toEqual({ ok: false, error: NOT_DURABLE });
  expect([file.text(), readdirSync(dirname(file.path))]).toEqual([before, ['conversations.json']]);
});
