import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type FileOperation, systemError, watchedFs } from '../../../test/faults.ts';
import { filesIn, put } from '../../../test/files.ts';
import { createWorld } from '../../../test/world.ts';
import { MiB } from '../sizes.ts';
import { copyTreeAsync } from './copy.ts';
import { inLanes, removeTreeAsync } from './tree.ts';

const FILES = { 'store.json': 'old', 'store.json.tmp': 'new', 'a/one': '1', 'b/two': '2' };

function setUp() {
  const { folder } = createWorld();
  const [source, target] = [join(folder, 'source'), join(folder, 'target')];
  put(source, FILES);

  /** On a disk that cannot clone, whatever the tests run on. */
  function copy(see: (operation: FileOperation) => void = () => {}) {
    const watched = watchedFs((operation) => {
      if (operation.name === 'copyFile') throw systemError('ENOTSUP');
      see(operation);
    });
    return copyTreeAsync({ fs: watched, platform: 'linux' }, source, target);
  }

  /** Lets another program act just before the first operation of that name on that entry. */
  function copyWhile(name: string, entry: string, act: () => void) {
    let done = false;
    return copy((operation) => {
      if (done || operation.name !== name || operation.path !== join(source, entry)) return;
      done = true;
      act();
    });
  }
  return { folder, source, target, copy, copyWhile };
}

test('links keep their text, modes stay, a FIFO is left out, and a name need not be text', async () => {
  const { source, target, copy } = setUp();
  const notText = (folder: string) => Buffer.concat([Buffer.from(`${folder}/caf`), Buffer.of(0xe9)]);
  fs.writeFileSync(notText(source), 'latin');
  fs.symlinkSync('../nowhere', join(source, 'a/link'));
  fs.symlinkSync(source, join(source, 'a/cycle'));
  execFileSync('mkfifo', [join(source, 'pipe')]);
  fs.chmodSync(join(source, 'b/two'), 0o751);
  fs.chmodSync(join(source, 'b'), 0o555);
  await copy();

  expect(fs.readFileSync(notText(target), 'utf8')).toBe('latin');
  expect(['link', 'cycle'].map((name) => fs.readlinkSync(join(target, 'a', name)))).toEqual(['../nowhere', source]);
  expect(fs.existsSync(join(target, 'pipe'))).toBe(false);
  expect(['b', 'b/two'].map((name) => fs.statSync(join(target, name)).mode & 0o777)).toEqual([0o555, 0o751]);

  const withoutRootRights = watchedFs(({ name, path }) => {
    if (name === 'unlink' && !(fs.statSync(join(path, '..')).mode & 0o200)) throw systemError('EACCES');
  });
  await removeTreeAsync(withoutRootRights, target);
  expect([fs.existsSync(target), fs.existsSync(join(source, 'a/one'))]).toEqual([false, true]);
  await removeTreeAsync(fs, source);
});

test.each(['lstat', 'open'])('a temporary file that is renamed before its %s does no harm', async (name) => {
  const { source, target, copyWhile } = setUp();
  await copyWhile(name, 'store.json.tmp', () => fs.renameSync(`${source}/store.json.tmp`, `${source}/store.json`));
  expect(filesIn(target)).toEqual({ 'store.json': expect.stringMatching(/^(old|new)$/), 'a/one': '1', 'b/two': '2' });
});

test.each(['lstat', 'readdir'])('a folder that is renamed before its %s is copied under its new name', async (name) => {
  const { source, target, copyWhile } = setUp();
  await copyWhile(name, 'b', () => fs.renameSync(join(source, 'b'), join(source, 'c')));
  expect(filesIn(target)).toEqual(filesIn(source));
});

test('a folder that gives way to a file half-way does no harm', async () => {
  const { source, target, copyWhile } = setUp();
  await copyWhile('lstat', 'b/two', () => {
    fs.rmSync(join(source, 'b'), { recursive: true });
    put(source, { b: 'a file' });
  });
  expect(filesIn(target)).toMatchObject({ 'a/one': '1' });
});

test.each<[string, string, (file: string) => void, (bytes: Buffer) => Buffer]>([
  ['gets shorter', 'read', (file) => fs.truncateSync(file, MiB + 1), (bytes) => bytes.subarray(0, MiB + 1)],
  ['grows', 'read', (file) => fs.appendFileSync(file, 'more'), (bytes) => bytes],
  ['grows', 'open', (file) => fs.appendFileSync(file, 'more'), (bytes) => Buffer.concat([bytes, Buffer.from('more')])],
])('the copy of a large file that %s before its %s comes to an end', async (_how, name, change, expected) => {
  const { source, target, copyWhile } = setUp();
  const bytes = randomBytes(2.5 * MiB);
  fs.writeFileSync(join(source, 'log'), bytes);
  await copyWhile(name, 'log', () => change(join(source, 'log')));
  expect(fs.readFileSync(join(target, 'log')).equals(expected(bytes))).toBe(true);
});

test('a file that is missing for a moment is copied', async () => {
  const { target, copy } = setUp();
  const failures = [systemError('ENOENT')];
  await copy(({ name }) => {
    if (name === 'open' && failures.length > 0) throw failures.pop();
  });
  expect(filesIn(target)).toEqual(FILES);
});

test.each(['source', 'target'])('it fails when the whole %s goes away half-way', async (name) => {
  const { folder, copyWhile } = setUp();
  const unplug = () => fs.renameSync(join(folder, name), join(folder, 'elsewhere'));
  await expect(copyWhile('lstat', 'b', unplug)).rejects.toMatchObject({ code: 'ENOENT' });
});

test('it fails when the source is moved half-way and a save makes its name again', async () => {
  const { folder, source, copyWhile } = setUp();
  const copying = copyWhile('lstat', 'b', () => {
    fs.renameSync(source, join(folder, 'elsewhere'));
    put(source, { 'store.json': 'saved' });
  });
  await expect(copying).rejects.toThrow('was replaced during the copy');
});

test('a failure in one lane starts no further work, and is told only when the other lanes have ended', async () => {
  const ended: number[] = [];
  const work = inLanes([1, 2, 3, 4], async (item) => {
    if (item === 1) throw systemError('EIO');
    await new Promise(setImmediate);
    ended.push(item);
  });
  await expect(work).rejects.toMatchObject({ code: 'EIO' });
  expect(ended).toEqual([2, 3]);
});
