/*
 * Runs writeUserFile on real files in a folder made for each test, then reads the disk to see what
 * is left. Some tests pass plain `node:fs`; others pass `watchedFs`, whose callback can throw a
 * chosen system error at a named operation. Between them they drive both ways of writing, the
 * draft that is renamed over the file and the overwrite in place.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { systemError, watchedFs } from '../../../../../test/faults.ts';
import { filesIn, put } from '../../../../../test/files.ts';
import { createWorld } from '../../../../../test/world.ts';
import { writeUserFile } from './user-file.ts';

function folderWith(files: Record<string, string>) {
  const folder = join(createWorld().home, 'work');
  put(folder, files);
  return { folder, at: (name: string) => join(folder, name) };
}

test('a file keeps its mode and its owner, and its neighbours stay', async () => {
  const { folder, at } = folderWith({ 'run.sh': 'old', 'run.sh.partial': 'mine' });
  // Only root may give a file to another owner. For other users the check below compares the owner
  // it already had.
  if (process.getuid?.() === 0) fs.chownSync(at('run.sh'), 1234, 5678);
  fs.chmodSync(at('run.sh'), 0o775);
  const { mode, uid, gid } = fs.statSync(at('run.sh'));
  await writeUserFile(fs, at('run.sh'), 'new');
  expect(fs.statSync(at('run.sh'))).toMatchObject({ mode, uid, gid });
  expect(filesIn(folder)).toEqual({ 'run.sh': 'new', 'run.sh.partial': 'mine' });
});

test('links stay, and what they lead to is written', async () => {
  const { at } = folderWith({ 'deep/inner/real': 'old', twin: 'a long old text' });
  // `door` leads to `deep/inner`, so `door/../unborn` means `deep/unborn`. Joining the text alone
  // would cancel `door/..` and write `unborn` at the top.
  const links = { door: 'deep/inner', link: 'door/real', dangling: 'door/../unborn', circle: 'circle' };
  for (const [name, target] of Object.entries(links)) fs.symlinkSync(target, at(name));
  fs.linkSync(at('twin'), at('hard'));

  for (const name of ['link', 'dangling', 'hard']) await writeUserFile(fs, at(name), name);
  await expect(writeUserFile(fs, at('circle'), '')).rejects.toThrow('ELOOP');
  const written = ['deep/inner/real', 'deep/unborn', 'twin'].map((name) => fs.readFileSync(at(name), 'utf8'));
  expect(written).toEqual(['link', 'dangling', 'hard']);
  expect(Object.keys(links).map((name) => fs.readlinkSync(at(name)))).toEqual(Object.values(links));
});

test.each([
  ['its folder is closed', 'writeFile', 'EACCES'],
  ['it belongs to somebody else', 'chown', 'EPERM'],
  ['its volume knows no owners', 'chown', 'ENOSYS'],
  ['it is a mount point', 'rename', 'EBUSY'],
])('a file is written in place when %s', async (_, operation, code) => {
  const { folder, at } = folderWith({ shared: 'a long old text' });
  const { ino } = fs.statSync(at('shared'));
  // Only the draft ends in `.partial`, so the same operation on `shared` itself still works when
  // the overwrite falls back to it.
  const refusing = watchedFs(({ name, path }) => {
    if (name === operation && path.endsWith('.partial')) throw systemError(code);
  });
  await writeUserFile(refusing, at('shared'), 'new');
  // The same inode proves that no rename took place, and the shorter text that the old tail was
  // cut off.
  expect([filesIn(folder), fs.statSync(at('shared')).ino]).toEqual([{ shared: 'new' }, ino]);
});

test('a folder that can never be made is a failure, not an endless wait', async () => {
  await expect(writeUserFile(fs, '/proc/no/such/file', '')).rejects.toThrow('mkdir');
});

test.each([
  ['single', 'access'],
  ['single', 'writeFile'],
  ['single', 'fsync'],
  ['single', 'chmod'],
  ['single', 'rename'],
  ['twin', 'appendFile'],
])('the %s file stays whole when %s fails', async (file, operation) => {
  const { folder, at } = folderWith({ single: 'old', twin: 'old' });
  fs.chmodSync(at('single'), 0o644);
  // A second name raises the link count to 2, which sends `twin` through the overwrite; `single`
  // goes through a draft.
  fs.linkSync(at('twin'), at('hard'));
  const failing = watchedFs(({ name, tear }) => {
    if (name !== operation) return;
    tear?.();
    throw systemError('ENOSPC');
  });
  // The 18 new bytes outgrow the 3 old ones, so `appendFile` has a tail to add, and undoing it
  // means truncating to 3.
  await expect(writeUserFile(failing, at(file), 'a much longer text')).rejects.toThrow('ENOSPC');
  expect(filesIn(folder)).toEqual({ single: 'old', twin: 'old', hard: 'old' });
});
